import { createReadStream } from 'node:fs';
import { join } from 'node:path';
import { isText, objectIn, jsonIn } from '../../../kit/json.ts';
import { normalizeSessionTitle } from '../../adapters/native-values.ts';

const LONGEST_LINE = 256 * 1024;
const CHUNK_BYTES = 64 * 1024;

/** The names that threads were given, which Codex keeps beside its database. Without that file there are none. */
export class CodexThreadNameResolver {
  readonly #path: string;

  constructor(codexHome: string) {
    this.#path = join(codexHome, 'session_index.jsonl');
  }

  async resolve(threadIds: ReadonlySet<string>): Promise<Map<string, string>> {
    const names = new Map<string, string>();
    if (threadIds.size === 0) return names;
    try {
      for await (const line of completeLines(this.#path)) {
        const { id, thread_name: threadName } = objectIn(jsonIn(line));
        if (!isText(id) || !threadIds.has(id) || !isText(threadName)) continue;
        const name = normalizeSessionTitle(threadName);
        if (name) names.set(id, name);
      }
      return names;
    } catch {
      return new Map();
    }
  }
}

/** A line that is too long is left out, and so is the last one while Codex still writes it. */
async function* completeLines(path: string): AsyncGenerator<string> {
  let rest = '';
  let isOverlong = false;
  for await (const chunk of createReadStream(path, { encoding: 'utf8', highWaterMark: CHUNK_BYTES })) {
    const lines = (rest + chunk).split('\n');
    rest = lines.pop() ?? '';
    for (const line of lines) {
      if (!isOverlong && line.length <= LONGEST_LINE) yield line;
      isOverlong = false;
    }
    if (rest.length > LONGEST_LINE) {
      isOverlong = true;
      rest = '';
    }
  }
}
