import { jsonIn, type JsonObject, listIn, objectIn, textIn } from '../../../kit/json.ts';

interface UntoldItem {
  item: JsonObject;
  /** The item of the thread that it came behind; without one it came last. */
  after?: string;
}

const HEAD_LENGTH = 500;

/**
 * What Codex does not count among the items of a turn, from the log of the thread: commands that were refused, cut off or
 * left running, the list of steps, and what the turn had said when it was cut off, which the program has put behind its end.
 */
export class CodexUntoldItems {
  readonly #told: ReadonlySet<unknown>;
  readonly #workingDirectory: string;
  readonly #byTurn = new Map<string, Map<string, UntoldItem>>();
  #turnId = '';
  #untold = new Map<string, UntoldItem>();
  #latestTold: string | undefined;
  #hasEnded = false;

  constructor(told: ReadonlySet<unknown>, workingDirectory: string) {
    this.#told = told;
    this.#workingDirectory = workingDirectory;
  }

  /** All items of the turn, each in its place. */
  complete({ items }: JsonObject, turnId: string): JsonObject[] {
    const told = listIn(items).map(objectIn);
    const ids = new Set(told.map(({ id }) => id));
    const untold = [...(this.#byTurn.get(turnId)?.values() ?? [])];
    const isPlaced = ({ after }: UntoldItem): boolean => after !== undefined && ids.has(after);
    const behind = Map.groupBy<unknown, UntoldItem>(untold.filter(isPlaced), ({ after }) => after);
    const last = untold.filter((found) => !isPlaced(found));
    return [...told.flatMap((item) => [item, ...itemsOf(behind.get(item.id))]), ...itemsOf(last)];
  }

  /** Most lines are long, and say at their beginning that they are not needed. */
  read(line: string): void {
    const head = line.slice(0, HEAD_LENGTH);
    const kind = /"payload":\{"type":"(\w+)"/.exec(head)?.[1];
    if (kind === 'item_completed') {
      const id = /"item":\{"type":"\w+","id":"([^"]+)"/.exec(head)?.[1];
      // A command may end in a later turn.
      if (this.#told.has(id) && head.includes(this.#turnId)) this.#latestTold = id;
    } else if (kind === 'function_call_output') {
      const callId = /"call_id":"([^"]+)"/.exec(head)?.[1] ?? '';
      const call = this.#untold.get(callId);
      if (call) this.#end(callId, call.item, payloadOf(line));
    } else if (kind === 'task_started' || kind === 'turn_aborted') {
      this.#enter(textIn(payloadOf(line).turn_id) ?? '');
      this.#hasEnded = kind === 'turn_aborted';
    } else if (kind === 'function_call') this.#addCall(payloadOf(line));
    else if (kind === 'message' && this.#hasEnded) this.#addAnswer(payloadOf(line));
  }

  #enter(turnId: string): void {
    this.#turnId = turnId;
    this.#untold = this.#byTurn.get(turnId) ?? new Map<string, UntoldItem>();
    this.#byTurn.set(turnId, this.#untold);
    this.#latestTold = undefined;
  }

  #addCall({ name, call_id: callId, arguments: given }: JsonObject): void {
    const id = textIn(callId);
    const call = objectIn(jsonIn(textIn(given) ?? ''));
    if (name === 'update_plan') {
      const planId = `plan:${this.#turnId}`;
      const after = this.#untold.get(planId)?.after ?? this.#latestTold;
      const item = { type: 'plan', id: planId, text: call.explanation, steps: call.plan, status: 'completed' };
      this.#untold.set(planId, { item, after });
    } else if (name === 'exec_command' && id && !this.#told.has(id)) {
      const cwd = call.workdir ?? this.#workingDirectory;
      const item = { type: 'commandExecution', id, command: call.cmd, cwd, status: 'cancelled' };
      this.#untold.set(id, { item, after: this.#latestTold });
    }
  }

  #end(callId: string, item: JsonObject, { output }: JsonObject): void {
    const words = textIn(output) ?? '';
    if (/^Process running with session ID /m.test(words)) item.status = 'completed';
    // It never was a command: a hook has refused it, or the model has called it wrongly.
    else if (!/rejected by user|^aborted by user/m.test(words)) this.#untold.delete(callId);
  }

  #addAnswer({ role, content }: JsonObject): void {
    if (role !== 'assistant') return;
    const id = `${this.#turnId}:cut-off`;
    const words = listIn(content).map((part) => textIn(objectIn(part).text) ?? '');
    this.#untold.set(id, { item: { type: 'agentMessage', id, text: words.join('') } });
  }
}

const itemsOf = (untold: readonly UntoldItem[] = []): JsonObject[] => untold.map(({ item }) => item);

const payloadOf = (line: string): JsonObject => objectIn(objectIn(jsonIn(line)).payload);
