/**
 * Values as text, for the line between pages and host. Unlike plain JSON the text keeps apart a missing member, a
 * member without a value and null, and it keeps byte arrays and every number.
 */

/** Marks a text in which every list begins with the kind of thing that it stands for. */
const TAGGED = '!';

export function encodeValue(value: unknown): string {
  if (isPlain(value)) return JSON.stringify(value);
  const bytes: Uint8Array[] = [];
  const text = TAGGED + JSON.stringify(tag(value, bytes));
  // JSON would look at each letter of a picture. No text of somebody's looks like this: its quotes are escaped.
  const [start, ...parts] = text.split('["bytes"]');
  return parts.reduce((whole, part, index) => `${whole}["bytes","${toBase64(bytes[index]!)}"]${part}`, start!);
}

export function decodeValue(text: string): unknown {
  return text.startsWith(TAGGED) ? untag(JSON.parse(text.slice(TAGGED.length))) : JSON.parse(text);
}

/** Whether plain JSON gives the value back as it is. What cannot cross at all is refused here. */
function isPlain(value: unknown): boolean {
  switch (typeof value) {
    case 'string':
    case 'boolean':
      return true;
    case 'number':
      return Number.isFinite(value) && !Object.is(value, -0);
    case 'undefined':
      return false;
    case 'object':
      if (value === null) return true;
      if (Array.isArray(value)) return allPlain(value);
      if (value instanceof Uint8Array) return false;
      if (isRecord(value)) return allPlain(Object.values(value));
      if (value instanceof ArrayBuffer) return false;
  }
  throw new TypeError(`A ${typeof value} of this kind cannot pass between page and host`);
}

/** Looks at every value, so that one that cannot cross is found wherever it stands. */
function allPlain(values: readonly unknown[]): boolean {
  let plain = true;
  for (const value of values) plain = isPlain(value) && plain;
  return plain;
}

function isRecord(value: object): value is Record<string, unknown> {
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}

/** Byte arrays are put into `bytes`, in their order in the text. */
function tag(value: unknown, bytes: Uint8Array[]): unknown {
  if (value === undefined) return ['none'];
  if (typeof value === 'number') return isPlain(value) ? value : ['number', Object.is(value, -0) ? '-0' : `${value}`];
  if (typeof value !== 'object' || value === null) return value;
  if (value instanceof Uint8Array) {
    bytes.push(value);
    return ['bytes'];
  }
  if (value instanceof ArrayBuffer) return tag(new Uint8Array(value), bytes);
  if (Array.isArray(value)) return ['list', ...Array.from(value, (member) => tag(member, bytes))];
  return mapMembers(value, (member) => tag(member, bytes));
}

function untag(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value;
  if (!Array.isArray(value)) return mapMembers(value, untag);
  const [kind, content] = value as [unknown, string];
  switch (kind) {
    case 'none':
      return undefined;
    case 'number':
      return Number(content);
    case 'bytes':
      return fromBase64(content);
    default:
      return value.slice(1).map(untag);
  }
}

const mapMembers = (value: object, change: (member: unknown) => unknown): object =>
  Object.fromEntries(Object.entries(value).map(([key, member]) => [key, change(member)]));

/** In pieces that fit an argument list; a multiple of three bytes needs no filling at its end. */
const PIECE = 3 * 8192;

function toBase64(bytes: Uint8Array): string {
  const { buffer, byteOffset, length } = bytes;
  // The host does nothing else meanwhile, and has a way that takes a tenth of the time.
  if (typeof Buffer !== 'undefined') return Buffer.from(buffer, byteOffset, length).toString('base64');
  let text = '';
  for (let start = 0; start < bytes.length; start += PIECE) {
    text += btoa(Reflect.apply(String.fromCharCode, undefined, bytes.subarray(start, start + PIECE)));
  }
  return text;
}

function fromBase64(text: string): Uint8Array {
  const characters = atob(text);
  const bytes = new Uint8Array(characters.length);
  for (let index = 0; index < characters.length; index++) bytes[index] = characters.charCodeAt(index);
  return bytes;
}

// ---- Messages ----

/** A request or a push: the name of its channel and the values given with it, none included. */
export interface Message {
  readonly channel: string;
  readonly values: readonly unknown[];
}

export const encodeMessage = ({ channel, values }: Message): string => encodeValue([channel, ...values]);

export function decodeMessage(text: string): Message {
  const message = decodeValue(text);
  if (!Array.isArray(message) || typeof message[0] !== 'string') throw new TypeError('Not a message');
  return { channel: message[0], values: message.slice(1) };
}

export const encodeAnswer = (value: unknown): string => encodeValue([true, value]);
export const encodeFailure = (failure: unknown): string =>
  encodeValue([false, failure instanceof Error ? failure.message : String(failure)]);

/** The value that the host answered; a failure there is thrown here, with its message. */
export function decodeAnswer(text: string): unknown {
  const answer = decodeValue(text);
  if (!Array.isArray(answer) || answer.length !== 2) throw new TypeError('Not an answer');
  if (answer[0] !== true) throw new Error(String(answer[1]));
  return answer[1];
}
