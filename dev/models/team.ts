/*
 * Gives the answers of a team's agent to one typed message all at once: a script becomes one
 * answer for each of its steps, and other text gets a single friendly one, in Chinese if the text
 * holds a Chinese character.
 */
import { type Answer, say, think } from './conversation.ts';
import { isScript, play } from './script.ts';

const WORD_MS = 20;

/** What an agent of a team answers in a conversation between people: a script line by line, or something friendly. */
export function teamAnswers(typed: string, agent: { name: string; description: string | null }): Answer[] {
  const text = typed.replace(/^(@\S+\s+)+/, '').trim();
  if (!isScript(text))
    return [{ parts: [think('What may he want?'), say(friendlyWords(text, agent))], wordMs: WORD_MS }];
  const question = { model: '', typed: text, system: '', tools: new Map(), results: [], inputTokens: 0 };
  // Splits as play does, so each step finds its line.
  return text.split(/\n(?!\+ )/).map((_, step) => play(text, { ...question, step }));
}

export const isChinese = (text: string): boolean => /\p{Script=Han}/u.test(text);

function friendlyWords(text: string, { name, description }: { name: string; description: string | null }): string {
  const quote = `> ${text.split('\n')[0]}`;
  if (isChinese(text))
    return `${quote}\n\n收到。我是 **${name}**，这里的话都是事先写好的。可以试试 \`slow: 40\`、\`run: ls\`、\`wait: 5000 say: 好了\` 或 \`fail: 500\`。`;
  return `${quote}

I am **${name}**${description ? ` (${description.toLowerCase()})` : ''}, and my words are scripted. Try one of these:

- \`slow: 40\`: a long answer
- \`run: ls\`: I use a tool
- \`wait: 5000 say: Done\`: I think for five seconds
- \`fail: 500\`: I cannot answer`;
}
