/*
 * Tells a fixed story in which the step of the question picks the answer. Nothing is remembered
 * between answers: the note's name and title are worked out anew from the results so far, so these
 * have to stand in the order of the steps, one for each. If the agent lacks a tool, its step is
 * told in words alone.
 */
import { type AgentTools } from './agent-tools.ts';
import { type Answer, type Part, type Question, say, think } from './conversation.ts';

/** "Show me around": a short story that reads, asks, changes a file and tells what to try next. */
export const isTourWanted = (typed: string): boolean => /^(please )?show me around\b|^带我(转|看|逛)/i.test(typed);

const TITLES = ['A greeting', 'A list of steps'] as const;
const STEPS_LEFT = '- [ ] Open this file in the workbench\\n- [ ] Ask for a change';

const GO_ON = `You could go on with

- \`run ls\` for a command,
- \`plan\` for a list of steps,
- a provider with your own key (settings, models) for an agent that thinks.`;

/** The n-th answer is what the n-th of these says. */
const STEPS: ((tools: AgentTools, results: readonly string[]) => Part[])[] = [
  ({ run }) => [
    think('Somebody is here for the first time. I look at the project, ask one thing and change one file.'),
    say('Gladly. First I look at what lies here.'),
    ...(run?.('ls') ?? []),
  ],
  ({ read, run }, [listing = '']) => {
    // The first match in the order of the listing wins, not the order of the names in the pattern.
    const known = filesIn(listing).find((name) => /^(readme|package\.json|notes|tour)/i.test(name));
    return known
      ? [say(`\`${known}\` tells most about a project, so I read it.`), ...(read?.(known) ?? [])]
      : [say('Nothing here tells what it is about. Where are we?'), ...(run?.('pwd') ?? [])];
  },
  ({ ask }) => [
    say('Before I change anything, one question.'),
    ...(ask?.(`What shall I write? | ${TITLES.join(' | ')}`) ?? []),
  ],
  ({ write }, results) => [
    say('Thank you. I write a note; you are asked before anything is changed.'),
    ...(write?.(`${noteName(results)} # ${titleIn(results)}\\n\\n${STEPS_LEFT}`) ?? []),
  ],
  ({ edit }, results) =>
    /denied|rejected/i.test(results[3] ?? '')
      ? [say(`You said no, so nothing was changed. ${GO_ON}`)]
      : [
          say('And I tick off what we have done.'),
          ...(edit?.(`${noteName(results)} - [ ] Ask for a change => - [x] Ask for a change`) ?? []),
        ],
  (_, results) => [
    say(`That was a whole turn: I **read**, **asked** and **changed** a file.

The card below shows \`${noteName(results)}\`; open it to see each line. ${GO_ON}`),
  ],
];

export function guide({ step, results }: Question, tools: AgentTools): Answer {
  // Steps past the end repeat the last answer.
  const tell = STEPS[Math.min(step, STEPS.length - 1)]!;
  return { parts: tell(tools, results), wordMs: 20 };
}

/**
 * results[2] is the reply to the question about the title; if it holds neither title, the note
 * gets a neutral one.
 */
const titleIn = (results: readonly string[]): string =>
  TITLES.find((title) => results[2]?.includes(title)) ?? 'A look around';

/** What PowerShell tells of a file before its name. */
const DETAILS = /^[a-z-]{5,6}\s{2,}\S+\s+\S+(?:\s+[AP]M)?\s+(?:\d+\s+)?/i;

/**
 * Lines without such details stay whole, so a plain listing works too.
 */
const filesIn = (listing: string): string[] => listing.split('\n').map((line) => line.trim().replace(DETAILS, ''));

/**
 * Looks at the first listing, made before the note was written, so each later step arrives at the
 * same name. With tour.md and tour-2.md taken it is tour-3.md.
 */
function noteName([listing = '']: readonly string[]): string {
  const taken = new Set(filesIn(listing));
  const names = ['tour.md', ...Array.from({ length: 99 }, (_, index) => `tour-${index + 2}.md`)];
  return names.find((name) => !taken.has(name)) ?? 'tour.md';
}
