import { agentTools } from './agent-tools.ts';
import { type Answer, type Question, say, think } from './conversation.ts';

const WORD_MS = 20;

/** What the agents ask by themselves: summaries, titles, a word on a task that has ended. */
export function answerToAgent({ typed, system, tools }: Question): Answer | undefined {
  if (typed.includes('<task-notification>')) return { parts: [say('The background task has ended.')] };
  if (/create a (detailed|handoff) summary|context checkpoint compaction/i.test(typed))
    return { parts: [say('<summary>The user tries the stand-in models.</summary>')] };
  if (tools.size === 0 && /title/i.test(system)) return { parts: [say(JSON.stringify({ title: titleOf(typed) }))] };
  return undefined;
}

/** What somebody reads who just types. */
export function friendlyAnswer({ typed, step, tools }: Question): Answer {
  if (tools.size === 0) return { parts: [say('Hello.')] };
  if (step > 0) return { parts: [say('That is done. What is next?')], wordMs: WORD_MS };
  const command = /^(?:please )?run `?(.+?)`?$/i.exec(typed)?.[1];
  const parts = command
    ? [say(`I run \`${command}\`.`), ...(agentTools(tools).run?.(command) ?? [])]
    : [think('Somebody types to a model that cannot think. I say what can be tried here.'), say(welcome(typed))];
  return { parts, wordMs: WORD_MS };
}

function titleOf(typed: string): string {
  const session = /<session>\s*([\s\S]*?)\s*<\/session>/.exec(typed)?.[1] ?? typed;
  return session.split(/\s+/).slice(0, 6).join(' ').slice(0, 60);
}

const welcome = (typed: string): string => `You said: *${typed.split('\n')[0]}*

I am the **stand-in model** of this computer. I do not think, but the agent around me is real: it runs commands, \
changes files and asks for your permission. Type one of these:

| Message | What happens |
| --- | --- |
| \`run ls -la\` | a shell command |
| \`write: notes.md Hello\` | a new file |
| \`ask\` | a question to you |
| \`plan\` | a plan with two steps |
| \`slow: 100\` | a long answer, to stop or to queue behind |
| \`fail: 400\` | a model service that refuses |

Several lines are played one after the other:

\`\`\`text
write: greeting.txt Hello
edit: greeting.txt Hello => Good morning
run: cat greeting.txt
say: The file is **ready**.
\`\`\`
`;
