/**
 * For long JSON texts of others, of which little is needed. Whoever reads 10 MB of tiny values does nothing else for up
 * to a second; to find the places of the few that count takes a small part of that.
 */

/** Where a value begins and ends. */
export interface JsonPlace {
  readonly start: number;
  readonly end: number;
}

/** A member of an object, or of a list, where it has no name. */
export interface JsonMember extends JsonPlace {
  readonly name: string;
}

/** The members of the object or list that begins here; none when it is neither. Fails when they do not end. */
export function* membersIn(text: string, start = 0): Generator<JsonMember, void> {
  let at = afterSpace(text, start);
  const isList = text[at] === '[';
  if (!isList && text[at] !== '{') return;
  at = afterSpace(text, at + 1);
  while (text[at] !== (isList ? ']' : '}')) {
    let name = '';
    if (!isList) {
      const end = endOfValue(text, at);
      name = JSON.parse(text.slice(at, end)) as string;
      // Behind the colon.
      at = afterSpace(text, afterSpace(text, end) + 1);
    }
    const end = endOfValue(text, at);
    yield { name, start: at, end };
    at = afterSpace(text, end);
    if (text[at] === ',') at = afterSpace(text, at + 1);
  }
}

/** The text with other values in these places, which come in their order. */
export function withValues(text: string, values: readonly (readonly [place: JsonPlace, json: string])[]): string {
  let changed = '';
  let copied = 0;
  for (const [{ start, end }, json] of values) {
    changed += text.slice(copied, start) + json;
    copied = end;
  }
  return changed + text.slice(copied);
}

function afterSpace(text: string, start: number): number {
  let at = start;
  while (text.charCodeAt(at) <= 0x20) at++;
  return at;
}

const SIMPLE_VALUE = /[^\s"[\]{},:]+/y;
const QUOTE = 0x22;
const BACKSLASH = 0x5c;

function endOfValue(text: string, start: number): number {
  SIMPLE_VALUE.lastIndex = start;
  if (SIMPLE_VALUE.test(text)) return SIMPLE_VALUE.lastIndex;
  let at = start;
  let depth = 0;
  do {
    const code = text.charCodeAt(at);
    if (code === QUOTE) at = endOfText(text, at);
    else if (code === 0x5b || code === 0x7b) depth++;
    else if (code === 0x5d || code === 0x7d) depth--;
    else if (Number.isNaN(code)) throw new SyntaxError('The JSON text ends too early');
    at++;
  } while (depth > 0);
  return at;
}

/** The place of the quote that ends the text which this one begins. */
function endOfText(text: string, start: number): number {
  for (let at = text.indexOf('"', start + 1); at !== -1; at = text.indexOf('"', at + 1)) {
    let before = at;
    while (text.charCodeAt(before - 1) === BACKSLASH) before--;
    if ((at - before) % 2 === 0) return at;
  }
  throw new SyntaxError('The JSON text ends too early');
}
