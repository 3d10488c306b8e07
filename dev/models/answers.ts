/*
 * Composes the answers that need no script. answerToAgent recognises what an agent asks for its
 * own use and returns undefined for the rest, so that the caller can go on to a script or to
 * friendlyAnswer. That one greets, guides, runs a single command or shows a menu, and once a tool
 * has answered it quotes the result.
 */
import { agentTools } from './agent-tools.ts';
import { type Answer, type Question, say, think } from './conversation.ts';
import { guide, isTourWanted } from './tour.ts';

const WORD_MS = 20;
const LINES_QUOTED = 30;

/** What the agents ask by themselves: summaries, titles, a word on a task that has ended. */
export function answerToAgent({ typed, system, tools }: Question): Answer | undefined {
  if (typed.includes('<task-notification>')) return { parts: [say('The background task has ended.')] };
  if (/create a (detailed|handoff) summary|context checkpoint compaction/i.test(typed))
    return { parts: [say('<summary>The user tries the stand-in models.</summary>')] };
  // Both signs are needed: a plain chat may also come without tools, and then gets the greeting
  // below.
  if (tools.size === 0 && /title/i.test(system)) return { parts: [say(JSON.stringify({ title: titleOf(typed) }))] };
  return undefined;
}

/** What somebody reads who just types. */
export function friendlyAnswer(question: Question): Answer {
  const { typed, step, tools, results } = question;
  if (tools.size === 0) return { parts: [say('Hello.')] };
  // Comes before the check of the step, so that the later steps of a tour reach the guide and not
  // the report.
  if (isTourWanted(typed)) return guide(question, agentTools(tools));
  // The typed text is still the same after the tool has run. Without this line the command would
  // be called again and again.
  if (step > 0) return { parts: [say(report(results.at(-1)))], wordMs: WORD_MS };
  // "Please run `ls -l`" gives "ls -l": the lazy group leaves the closing backtick to the optional
  // one. The dot stops at line breaks, so a message of several lines gets the welcome.
  const command = /^(?:please )?(?:run|运行) ?`?(.+?)`?$/i.exec(typed)?.[1];
  const parts = command
    ? [say(`I run \`${command}\`.`), ...(agentTools(tools).run?.(command) ?? [])]
    : [think('Somebody types to a model that cannot think. I say what can be tried here.'), say(welcome(typed))];
  return { parts, wordMs: WORD_MS };
}

/** The end of what a command has printed. */
function report(result = ''): string {
  const lines = result.split('\n').slice(-LINES_QUOTED).join('\n');
  // A lone line in brackets that ends in "no output" counts as nothing printed. The fence has four
  // backticks, so three in the output do not close it.
  return lines && !/^\(.+ no output\)$/.test(lines)
    ? `This is what came back:\n\n\`\`\`\`text\n${lines}\n\`\`\`\``
    : 'That is done; nothing was printed.';
}

function titleOf(typed: string): string {
  const session = /<session>\s*([\s\S]*?)\s*<\/session>/.exec(typed)?.[1] ?? typed;
  const spoken = session.replace(/(^|\s)@(?:"[^"]*\/([^"]*)"|\S*\/)/g, '$1$2');
  return spoken.split(/\s+/).slice(0, 6).join(' ').slice(0, 60);
}

/**
 * Quotes the first line only, since the emphasis would not hold across paragraphs.
 */
const welcome = (typed: string): string => `You said: *${typed.split('\n')[0]}*

I am the **stand-in model** of this computer. I do not think, but the agent around me is real: it runs commands, \
changes files and asks for your permission. Type one of these:

| Message | What happens |
| --- | --- |
| \`Show me around\` | a first look at everything |
| \`run ls\` | a shell command |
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
