import { isObject, jsonIn, type JsonObject, listIn, objectIn, textIn } from '../../../kit/json.ts';
import { itemOfCall, withResult } from './codex-logged-calls.ts';

/** Threads that an older Codex has begun name no items in their log, but have an event for each. */
const typeOfEvent: ReadonlyMap<unknown, string> = new Map([
  ['user_message', 'userMessage'],
  ['agent_message', 'agentMessage'],
  ['agent_reasoning', 'reasoning'],
  ['patch_apply_end', 'fileChange'],
  ['mcp_tool_call_end', 'mcpToolCall'],
  ['web_search_end', 'webSearch'],
  ['image_generation_end', 'imageGeneration'],
  ['context_compacted', 'contextCompaction'],
]);

interface UntoldItem {
  item: JsonObject;
  /** The item of the thread that it came behind; without one it came last. */
  after?: string;
}

const HEAD_LENGTH = 500;

/**
 * What Codex does not count among the items of a turn, from the log of the thread: commands that were refused, cut off or
 * left running, the list of steps, and what the turn had said when it was cut off, which the program has put behind its end.
 * In threads that an older Codex has begun it counts no command at all, and no subagent.
 */
export class CodexUntoldItems {
  /** The turns whose message has called a skill. */
  readonly skillTurnIds = new Set<string>();
  /** The items that Codex tells, by turn. */
  readonly #toldByTurn: ReadonlyMap<string, readonly JsonObject[]>;
  readonly #told: ReadonlySet<unknown>;
  readonly #workingDirectory: string;
  readonly #byTurn = new Map<string, Map<string, UntoldItem>>();
  #turnId = '';
  #untold = new Map<string, UntoldItem>();
  #latestTold: string | undefined;
  #hasEnded = false;

  constructor(toldByTurn: ReadonlyMap<string, readonly JsonObject[]>, workingDirectory: string) {
    this.#toldByTurn = toldByTurn;
    this.#told = new Set([...toldByTurn.values()].flat().map(({ id }) => id));
    this.#workingDirectory = workingDirectory;
  }

  /** All items of the turn, each in its place. */
  complete(turnId: string): JsonObject[] {
    const told = this.#toldByTurn.get(turnId) ?? [];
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
      if (call) this.#end(callId, call, payloadOf(line).output);
    } else if (kind === 'task_started' || kind === 'turn_aborted' || kind === 'task_complete') {
      const { turn_id: turnId, error } = payloadOf(line);
      this.#enter(textIn(turnId) ?? '');
      this.#hasEnded = kind === 'turn_aborted' || isObject(error);
    } else if (kind === 'function_call') this.#addCall(payloadOf(line));
    else if (kind === 'message' && head.includes('"<skill>')) this.skillTurnIds.add(this.#turnId);
    else if (kind === 'message' && this.#hasEnded) this.#addAnswer(payloadOf(line));
    else if (typeOfEvent.has(kind)) this.#passTold(typeOfEvent.get(kind));
  }

  /** Thoughts that follow each other are one item. */
  #passTold(type: string | undefined): void {
    const items = this.#toldByTurn.get(this.#turnId) ?? [];
    const next = items.findIndex(({ id }) => id === this.#latestTold) + 1;
    const place = type === 'reasoning' ? next : items.findIndex((item, index) => index >= next && item.type === type);
    if (items[place]?.type === type) this.#latestTold = textIn(items[place]?.id);
  }

  #enter(turnId: string): void {
    this.#turnId = turnId;
    this.#untold = this.#byTurn.get(turnId) ?? new Map<string, UntoldItem>();
    this.#byTurn.set(turnId, this.#untold);
    this.#latestTold = undefined;
  }

  #addCall(call: JsonObject): void {
    const id = textIn(call.call_id);
    if (call.name === 'update_plan') {
      const planId = `plan:${this.#turnId}`;
      const { item: earlier, after = this.#latestTold } = this.#untold.get(planId) ?? {};
      const { explanation: text = earlier?.text, plan: steps } = objectIn(jsonIn(textIn(call.arguments) ?? ''));
      this.#untold.set(planId, { item: { type: 'plan', id: planId, text, steps, status: 'completed' }, after });
    } else if (id && !this.#told.has(id)) {
      const item = itemOfCall(call, this.#workingDirectory);
      if (item) this.#untold.set(id, { item, after: this.#latestTold });
    }
  }

  #end(callId: string, call: UntoldItem, output: unknown): void {
    const item = withResult(call.item, output);
    if (item) call.item = item;
    else this.#untold.delete(callId);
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
