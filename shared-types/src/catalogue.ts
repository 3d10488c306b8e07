/**
 * What passes between pages and host, as data: one entry for each operation and each pushed stream, one table for each
 * family. The bridge in the pages, the surface of the host and the types of both follow from the tables.
 */
import { defineCodec } from './codec.ts';
import type { Codec, Infer } from './codec.ts';

/** What the host asks of the window's sign-in: nothing, a current one, or one that is held while the operation runs. */
export type Admission = 'open' | 'signed_in' | 'leased';

export interface Operation<
  Input extends Codec<unknown> | undefined = Codec<unknown> | undefined,
  Result extends Codec<unknown> = Codec<unknown>,
> {
  /** Of a "notice" nobody awaits the answer; for an "immediate" one the page stands still. */
  readonly kind: 'request' | 'notice' | 'immediate';
  /** Without an input the operation takes no argument at all. */
  readonly input: Input;
  /** Checks the whole answer, on both sides. */
  readonly result: Result;
  readonly admission: Admission;
}

export interface Stream<Payload extends Codec<unknown> | undefined = Codec<unknown> | undefined> {
  readonly kind: 'stream';
  readonly payload: Payload;
}

export type Family = Readonly<Record<string, Operation | Stream>>;

/** The name under which pages and host exchange the messages of one entry. */
export const channelOf = (family: string, entry: string): string => `${family}.${entry}`;

/** For answers and pushes that reach the page as the host built them. */
export const unchecked = <T>(): Codec<T> => defineCodec((value) => value as T);

// ---- Types that follow from a table ----

export type OperationName<F extends Family> = {
  [Name in keyof F & string]: F[Name] extends Operation ? Name : never;
}[keyof F & string];
export type StreamName<F extends Family> = Exclude<keyof F & string, OperationName<F>>;

export type InputOf<Entry> = Entry extends { input: infer Input extends Codec<unknown> } ? Infer<Input> : undefined;
export type ResultOf<Entry> = Entry extends { result: infer Result } ? Infer<Result> : never;
export type PayloadOf<Entry> = Entry extends { payload: infer Payload extends Codec<unknown> }
  ? Infer<Payload>
  : undefined;

/** What the operation takes: one value or none. */
export type ArgumentsOf<Entry> = Entry extends { input: undefined } ? [] : [input: InputOf<Entry>];

/** The operations of a family as methods that answer later. */
export type MethodsOf<F extends Family> = {
  [Name in OperationName<F>]: (...input: ArgumentsOf<F[Name]>) => Promise<ResultOf<F[Name]>>;
};
