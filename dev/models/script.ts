import { sample } from '../look/markdown/sample.ts';
import { agentTools, headAndRest, withBreaks } from './agent-tools.ts';
import { type Answer, call, type Question, say, think } from './conversation.ts';

/*
 * What the user types can be a script, one command a line. The n-th answer after it plays line n; when the lines are
 * used up, the answer is "Done." and the turn ends. A line that begins with "+ " belongs to the answer of the line before.
 *
 *   say: TEXT              an answer; any other line is said as it stands
 *   think: TEXT            thinking, then TEXT
 *   slow: N                N words, 150 ms apart
 *   pour: N KIND           N characters of markdown, 200 pieces of 50 a second; KIND is code, table, list or thinking
 *   wait: MS COMMAND       the command, after a wait
 *   tokens: N TEXT         an answer to a question of N tokens
 *   fail: STATUS xN        an HTTP error, N times or always
 *   cut                    the connection is lost in the middle of the answer
 *   break                  an error event in the middle of the answer
 *   tool: NAME JSON        any tool call
 *   run: COMMAND           a shell command             escalate: COMMAND     outside the sandbox (Codex)
 *   bg: COMMAND            in the background (Claude Code)
 *   read: PATH             write: PATH TEXT            edit: PATH OLD => NEW
 *   ask                    questions to the user       plan                  a plan of two steps
 *   ask: TEXT | A | B      a question with these answers
 *   exitplan               a plan to approve (Claude Code)
 *   agent: SCRIPT          a subagent                  agentbg: SCRIPT       one in the background (Claude Code)
 *
 * "\n" is a line break in every TEXT and SCRIPT.
 */

type Command = (argument: string, question: Question) => Answer;

/** What can be poured besides everything that a message can hold: how it begins, and how it goes on. */
const POURED: Record<string, [head: string, body: string]> = {
  code: [
    '```ts\n',
    'export const renewLease = async (id: string, ttl = 30_000): Promise<Lease> => update(id, ttl); // Only once.\n',
  ],
  table: ['| Run | What |\n| --- | --- |\n', '| Monday | The job **starts twice**: see `renewLease` |\n'],
  list: ['', '- The export job **starts twice** when a lease runs out: see `renewLease`.\n'],
};

const COMMANDS: Record<string, Command> = {
  say: (text) => ({ parts: [say(withBreaks(text))] }),
  think: (text) => ({
    parts: [think('Let me think about it. It is quite simple.'), say(withBreaks(text || 'That was easy.'))],
  }),
  slow: (count) => ({
    parts: [say(Array.from({ length: Number(count) || 40 }, (_, index) => `word${index + 1}`).join(' '))],
    wordMs: 150,
  }),
  pour(argument) {
    const [length, kind] = headAndRest(argument);
    const [head = '', body = sample] = POURED[kind] ?? [];
    const text = (head + body.repeat(Math.ceil(Number(length) / body.length))).slice(0, Number(length));
    return { parts: [kind === 'thinking' ? think(text) : say(text)], pieceLength: 50, wordMs: 5 };
  },
  wait(argument, question) {
    const [ms, line] = headAndRest(argument);
    return { ...playLine(line, question), waitMs: Number(ms) };
  },
  tokens(argument) {
    const [count, text] = headAndRest(argument);
    return { parts: [say(withBreaks(text || 'Counted.'))], inputTokens: Number(count) };
  },
  fail(argument) {
    const [status, times] = headAndRest(argument);
    return {
      parts: [say('It works again.')],
      failure: { status: Number(status), times: Number(times.slice(1)) || Infinity },
    };
  },
  cut: () => ({ parts: [say('The connection is lost in the middle of this answer.')], breaksOff: 'connection' }),
  break: () => ({ parts: [say('An error comes in the middle of this answer.')], breaksOff: 'error' }),
  tool(argument) {
    const [name, input] = headAndRest(argument);
    return { parts: [call(name, JSON.parse(input || '{}') as Record<string, unknown>)] };
  },
};

const TOOL_COMMANDS = 'run escalate bg read write edit ask plan exitplan agent agentbg'.split(' ');
const COMMANDS_WITHOUT_ARGUMENT = 'think slow cut break ask plan exitplan'.split(' ');

export const isScript = (text: string): boolean => parseLine(text.split('\n')[0] ?? '') !== undefined;

/** The answer that a script gives at this step. */
export function play(script: string, question: Question): Answer {
  const together = script.split(/\n(?!\+ )/)[question.step];
  if (together === undefined) return { parts: [say('Done.')] };
  const answers = together.split('\n+ ').map((line) => playLine(line.trim(), question));
  return Object.assign({}, ...answers, { parts: answers.flatMap(({ parts }) => parts) }) as Answer;
}

function playLine(line: string, question: Question): Answer {
  const parsed = parseLine(line);
  if (!parsed) return { parts: [say(line)] };
  const command = COMMANDS[parsed.word];
  if (command) return command(parsed.argument, question);
  const parts = agentTools(question.tools)[parsed.word]?.(parsed.argument);
  return { parts: parts ?? [say(`This agent has no tool for "${parsed.word}".`)] };
}

function parseLine(line: string): { word: string; argument: string } | undefined {
  const [, word = '', colon, argument = ''] = /^(\w+)(?:(:)\s*(.*))?$/.exec(line.trim()) ?? [];
  const known = colon ? word in COMMANDS || TOOL_COMMANDS.includes(word) : COMMANDS_WITHOUT_ARGUMENT.includes(word);
  return known ? { word, argument } : undefined;
}
