/*
 * Describes the answers that Claude Code gives to control requests and checks at run time that
 * they have the expected shape. The guards take a loosely typed object and narrow it, so a caller
 * can use the fields without further checks. They accept or refuse an answer as a whole: one
 * malformed entry in a list is enough to refuse it. `titleOutcome` sorts the answer to a title
 * request into an outcome instead.
 */
import { isObject, isText, isTextList, type JsonObject, objectIn } from '../../../kit/json.ts';

/** `timeout`, in milliseconds, is how long a tool may be silent. */
export type ClaudeMcpServer = { timeout?: number } & (
  | { type: 'http'; url: string; headers?: Record<string, string> }
  | { type: 'stdio'; command: string; args: string[]; env?: Record<string, string> }
);

export interface McpServersAnswer extends JsonObject {
  added: string[];
  removed: string[];
  /** By server key. */
  errors: Record<string, string>;
}

export interface McpServerStatus {
  name: string;
  displayName?: string;
  status: 'connected' | 'failed' | 'needs-auth' | 'pending' | 'disabled';
}

export interface SkillsAnswer extends JsonObject {
  skills: { name: string; description: string; argumentHint: string; aliases?: string[] }[];
}

export interface PluginsAnswer extends JsonObject {
  plugins: unknown[];
  error_count: number;
}

export const isMcpServersAnswer = (answer: JsonObject): answer is McpServersAnswer =>
  isTextList(answer.added) &&
  isTextList(answer.removed) &&
  isObject(answer.errors) &&
  Object.values(answer.errors).every(isText);

/**
 * Typed as unknown so that `includes` takes an unchecked status. It has to be kept in step with
 * the union in `McpServerStatus`.
 */
const serverStates: unknown[] = ['connected', 'failed', 'needs-auth', 'pending', 'disabled'];

export const isMcpStatusAnswer = (answer: JsonObject): answer is JsonObject & { mcpServers: McpServerStatus[] } =>
  isListOf(
    answer.mcpServers,
    ({ name, displayName, status }) => isName(name) && isOptionalText(displayName) && serverStates.includes(status),
  );

export const isSkillsAnswer = (answer: JsonObject): answer is SkillsAnswer =>
  isListOf(
    answer.skills,
    ({ name, description, argumentHint, aliases }) =>
      isName(name) && isText(description) && isText(argumentHint) && (aliases === undefined || isTextList(aliases)),
  );

/**
 * Asks for four lists, though the type promises only `plugins`, whose entries stay unchecked.
 */
export const isPluginsAnswer = (answer: JsonObject): answer is PluginsAnswer =>
  [answer.commands, answer.agents, answer.plugins, answer.mcpServers].every(Array.isArray) &&
  typeof answer.error_count === 'number';

export type NativeTitleOutcome =
  'generated' | 'retryable_null' | 'protocol_mismatch' | 'native_error' | 'closed' | 'wait_timed_out';

export interface NativeTitleResult {
  requestId: string;
  outcome: NativeTitleOutcome;
  durationMs: number;
}

/**
 * A title of null may be asked for again, while a missing, blank or non-text title counts as a
 * mismatch. The outcomes `closed` and `wait_timed_out` do not come from reading an answer.
 */
export function titleOutcome({ subtype, response }: JsonObject): NativeTitleOutcome {
  if (subtype !== 'success') return 'native_error';
  const { title } = objectIn(response);
  if (title === null) return 'retryable_null';
  return isName(title) ? 'generated' : 'protocol_mismatch';
}

/**
 * An empty list passes, as no entry fails.
 */
const isListOf = (value: unknown, fits: (entry: JsonObject) => boolean): boolean =>
  Array.isArray(value) && value.every((entry) => isObject(entry) && fits(entry));

const isName = (value: unknown): boolean => isText(value) && value.trim() !== '';

const isOptionalText = (value: unknown): boolean => value === undefined || isText(value);
