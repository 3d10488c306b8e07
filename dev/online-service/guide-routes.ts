import type { Account } from './records/account.ts';
import { type AccountCall, type Routes, ServiceError } from './routes.ts';

const cards = [
  {
    id: 'first-steps',
    title: { en: 'First steps', 'zh-Hans': '第一步' },
    subtitle: { en: 'Type “Show me around” and see an agent at work', 'zh-Hans': '输入“带我逛逛”，看看智能体如何工作' },
  },
  {
    id: 'claude-code',
    title: { en: 'About Claude Code', 'zh-Hans': '了解 Claude Code' },
    subtitle: { en: 'What the agent behind this chat can do', 'zh-Hans': '这个对话背后的智能体能做什么' },
    linkUrl: 'https://code.claude.com/docs',
  },
  {
    id: 'own-model',
    title: { en: 'Your own model', 'zh-Hans': '自己的模型' },
    subtitle: { en: 'Add a provider with your key in the settings', 'zh-Hans': '在设置中用您的密钥添加服务商' },
  },
];

/** The cards that an account has opened, or "all" when it wants to see none. */
const done = new WeakMap<Account, readonly string[] | 'all'>();

/** Suggestions for somebody who is new. */
export const guideRoutes: Routes<AccountCall> = {
  'GET /guide-cards/{placement}'({ account, headers }) {
    const language = headers['accept-language'] === 'zh-Hans' ? 'zh-Hans' : 'en';
    const opened = done.get(account) ?? [];
    if (opened === 'all') return { dismissed: true, items: [] };
    const items = cards
      .filter(({ id }) => !opened.includes(id))
      .map((card) => ({ ...card, title: card.title[language], subtitle: card.subtitle[language] }));
    return { dismissed: false, items };
  },
  'POST /guide-cards/{id}/click'({ account, parameters: { id = '' } }) {
    if (!cards.some((card) => card.id === id)) throw new ServiceError(404, 'App:NotFound');
    const opened = done.get(account) ?? [];
    if (opened !== 'all') done.set(account, [...opened, id]);
  },
  'POST /guide-cards/{placement}/dismiss'({ account }) {
    done.set(account, 'all');
  },
};
