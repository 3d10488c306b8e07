import { cutGraphemes } from '#app-shared/base/text.ts';
import type { JsonObject } from '../../kit/json.ts';

export const finiteIn = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined;

export const countIn = (value: unknown): number | undefined => {
  const number = finiteIn(value);
  return number !== undefined && number >= 0 ? number : undefined;
};

export const ordinalIn = (value: unknown): number | undefined =>
  Number.isSafeInteger(value) && Number(value) > 0 ? Number(value) : undefined;

/** The record without the members that have no value. */
export const present = <T extends object>(record: T): T =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T;

/** The UTC text that the records hold, of a time in seconds, in milliseconds or as any date text. */
export const timeIn = (value: unknown): string | undefined => timeText(millisecondsIn(value));

/** The same of a time that can only be in milliseconds. */
export const timeOfMillisecondsIn = (value: unknown): string | undefined => timeText(finiteIn(value) ?? NaN);

function timeText(milliseconds: number): string | undefined {
  const date = new Date(milliseconds);
  return Number.isNaN(date.getTime()) ? undefined : date.toISOString();
}

function millisecondsIn(value: unknown): number {
  if (typeof value === 'string') return Date.parse(value);
  const number = finiteIn(value) ?? NaN;
  const isSeconds = number < 10_000_000_000;
  return isSeconds ? number * 1000 : number;
}

/** The title that an agent gives a session, as lists show it. Empty when there is nothing to show. */
export const normalizeSessionTitle = (title: string): string => cutGraphemes(title.replace(/\s+/g, ' ').trim(), 255);

const interruptMarkers = ['[Request interrupted by user]', '[Request interrupted by user for tool use]'];

/** What the agents write into the conversation when the user stops them. */
export const isInterruptMarkerText = (text: string): boolean => interruptMarkers.includes(text.trim());

/** With what a tool is going to be called. */
export const toolInputText = (input: JsonObject): string | undefined =>
  Object.keys(input).length > 0 ? JSON.stringify(input, null, 2) : undefined;

/** The computer's own: another program may only be called so. */
const SHELL_CALLS = [
  /^(?:\/usr)?\/bin\/(?:ba|da|z)?sh -l?c /,
  /^"[a-z]:\\\\Windows\\\\System32\\\\WindowsPowerShell\\\\v1\.0\\\\powershell\.exe" (?:-NoProfile )?-Command /i,
  /^"[a-z]:\\\\Program Files\\\\PowerShell\\\\\d+\\\\pwsh\.exe" (?:-NoProfile )?-Command /i,
];
const ONE_WORD = /^(?:'[^']*'|"(?:[^"\\]|\\[^])*"|\\[^]|[^\s'"\\])+$/;

/** What the shell is to run: Codex tells the whole call of it. */
export function commandInShell(command: string | undefined): string | undefined {
  const call = SHELL_CALLS.find((pattern) => pattern.test(command ?? ''));
  const script = call && command?.replace(call, '');
  if (!script || !ONE_WORD.test(script)) return command;
  return script.replace(
    /'([^']*)'|"((?:[^"\\]|\\[^])*)"|\\([^])/g,
    (_, plain?: string, quoted?: string, escaped?: string) =>
      plain ?? quoted?.replace(/\\([$`"\\])/g, '$1') ?? escaped!,
  );
}
