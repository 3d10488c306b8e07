import { randomUUID } from 'node:crypto';

/** What all three services ask and answer, whatever their wire form. */
export interface Question {
  model: string;
  /** What the user typed last, without what the agent itself puts around it. */
  typed: string;
  /** How many answers the model has given since. */
  step: number;
  /** What the tools have answered since, in order. */
  results: readonly string[];
  system: string;
  tools: OfferedTools;
  inputTokens: number;
}

export type OfferedTools = ReadonlyMap<string, OfferedTool>;

export interface OfferedTool {
  /** Takes plain text in place of an object. */
  freeform?: boolean;
  namespace?: string;
}

export interface Answer {
  parts: Part[];
  /** Waits before the first word. */
  waitMs?: number;
  /** Waits after each word. */
  wordMs?: number;
  /** Streams in pieces of this length in place of words (Claude Code). */
  pieceLength?: number;
  /** What the answer claims that the question was long. */
  inputTokens?: number;
  /** Breaks off after a few words: with an error event, or with the connection. */
  breaksOff?: 'error' | 'connection';
  /** So many times an HTTP error comes first. */
  failure?: { status: number; times: number };
}

export type Part = { type: 'text'; text: string } | { type: 'thinking'; text: string } | ToolCall;

export interface ToolCall {
  type: 'tool';
  name: string;
  input: Record<string, unknown> | string;
}

export const say = (text: string): Part => ({ type: 'text', text });
export const think = (text: string): Part => ({ type: 'thinking', text });
export const call = (name: string, input: ToolCall['input']): ToolCall => ({ type: 'tool', name, input });

/** What is left of a typed text. Of the reminders that Claude Code adds, only the end of a task asks for an answer. */
export const withoutReminders = (text: string): string =>
  text.replace(/<system-reminder>((?!<task-notification>)[^])*?<\/system-reminder>/g, '').trim();

/** Text as the services take it: plain, or in parts. */
export type Content = string | readonly { text?: string }[] | null;
export const plainText = (content: Content = ''): string =>
  (typeof content === 'string' ? content : (content ?? []).map(({ text = '' }) => text).join('\n')).trim();

export const wordsOf = (text: string): string[] => text.match(/\s*\S+\s*$|\s*\S+/g) ?? [text];
export const piecesOf = (text: string, length = 40): string[] =>
  Array.from({ length: Math.ceil(text.length / length) }, (_, index) =>
    text.slice(index * length, (index + 1) * length),
  );
export const countTokens = (content: unknown): number => Math.ceil(JSON.stringify(content).length / 4);
export const newId = (prefix: string): string => `${prefix}_${randomUUID().replaceAll('-', '').slice(0, 16)}`;

/** One service: how it reads a question and writes an answer. */
export interface Wire {
  read(body: unknown): Question;
  /** The answer as a stream. */
  events(question: Question, answer: Answer): Iterable<StreamEvent>;
  /** The event that ends a stream with an error. */
  breakOff(question: Question): StreamEvent;
  /** The answer as one record. */
  whole(question: Question, answer: Answer): unknown;
  failure(status: number, message: string): unknown;
}

export interface StreamEvent {
  name?: string;
  data: unknown;
  /** Carries a word of the answer, so it may be slow and the stream may break here. */
  word?: boolean;
}
