import { type AccountCall, type Routes, ServiceError } from './routes.ts';

const TEMPLATES = {
  en: [
    {
      category: 'Work',
      title: 'Plan my week',
      description: 'From a list to a calendar',
      prompt: 'Plan my week with me.',
    },
    {
      category: 'Work',
      title: 'Read a contract',
      description: 'What to ask before signing',
      prompt: 'What should I look for in a contract?',
    },
    {
      category: 'Research',
      title: 'Compare three products',
      description: 'A table with a clear advice',
      prompt: 'Compare three products for me in a table.',
    },
    {
      category: 'Writing',
      title: 'Write a newsletter',
      description: 'Short, friendly, with one picture',
      prompt: 'Draft a short newsletter.',
    },
  ],
  zh: [
    { category: '工作', title: '规划我的一周', description: '从清单到日历', prompt: '和我一起规划这一周。' },
    { category: '工作', title: '阅读合同', description: '签字前该问什么', prompt: '看合同时要注意什么？' },
    { category: '研究', title: '比较三款产品', description: '一张表和明确的建议', prompt: '用表格为我比较三款产品。' },
    { category: '写作', title: '写一份简报', description: '简短友好，配一张图', prompt: '起草一份简短的简报。' },
  ],
};

const templatesIn = (culture: string) =>
  TEMPLATES[culture.startsWith('zh') ? 'zh' : 'en'].map((template, place) => ({
    id: `template-${place}`,
    ...template,
  }));

/** What somebody can ask for who does not know how to begin. */
export const templateRoutes: Routes<AccountCall> = {
  'GET /onboarding-templates': ({ query }) => templatesIn(query.get('culture') ?? ''),
  'POST /onboarding-templates/{id}/click'({ parameters }) {
    if (!templatesIn('').some(({ id }) => id === parameters.id)) throw new ServiceError(404, 'App:NotFound');
  },
};
