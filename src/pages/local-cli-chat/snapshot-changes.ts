/** New snapshots out of old ones: only what changes is replaced, everything else is shared. */
import type {
  MessagePart,
  RuntimeSnapshot,
  UnifiedContentItem,
  UnifiedEventOf,
  UnifiedTurn,
  WorkspaceSnapshot,
} from '#shared-types/local-cli-chat/codecs.ts';
import { sameSession } from './keys.ts';

export type TextIncrement = UnifiedEventOf<'item.delta'>;

export function withRuntime(snapshot: WorkspaceSnapshot, next: RuntimeSnapshot): WorkspaceSnapshot {
  const { runtimes } = snapshot;
  const place = runtimes.findIndex(({ session }) => sameSession(session, next.session));
  return { ...snapshot, runtimes: place < 0 ? [...runtimes, next] : runtimes.with(place, next) };
}

/** The message has left the queue, which the runtime's next record tells only later. */
export function withoutQueued(
  snapshot: WorkspaceSnapshot,
  { session, operationId }: UnifiedEventOf<'input.settled'>,
): WorkspaceSnapshot {
  const runtime = snapshot.runtimes.find((entry) => sameSession(entry.session, session));
  if (!runtime) return snapshot;
  return withRuntime(snapshot, { ...runtime, queue: runtime.queue.filter((item) => item.operationId !== operationId) });
}

/** Lists of items that were copied for text to grow in; the host's records stay as they came. */
const growing = new WeakSet<UnifiedTurn['items']>();

/** Joins increments of one item to it. Nothing when the snapshot has no place for them. */
export function withText(
  snapshot: WorkspaceSnapshot,
  increments: readonly TextIncrement[],
): WorkspaceSnapshot | undefined {
  const { session, runtimeInstanceId, turnId, itemId, delta } = increments[0]!;
  const runtime = snapshot.runtimes.find((entry) => sameSession(entry.session, session));
  const turn = runtime?.currentTurn;
  if (runtime?.runtimeInstanceId !== runtimeInstanceId || turn?.turnId !== turnId) return undefined;
  const place = turn.items.findLastIndex((item) => item.itemId === itemId);
  const text = increments.map((increment) => increment.delta.text).join('');
  const item = place < 0 ? undefined : grown(turn.items[place]!, delta.kind, text);
  if (!item) return undefined;
  const items = growing.has(turn.items) ? turn.items : [...turn.items];
  items[place] = item;
  growing.add(items);
  return withRuntime(snapshot, { ...runtime, currentTurn: { ...turn, items } });
}

function grown(item: UnifiedContentItem, kind: 'text' | 'output', text: string): UnifiedContentItem | undefined {
  if (kind === 'output') {
    return item.type === 'tool_call' ? { ...item, outputSummary: (item.outputSummary ?? '') + text } : undefined;
  }
  switch (item.type) {
    case 'assistant_message':
      return { ...item, parts: withLastText(item.parts, text) };
    case 'reasoning':
      return { ...item, summaries: [...item.summaries.slice(0, -1), (item.summaries.at(-1) ?? '') + text] };
    case 'plan':
      return { ...item, text: item.text + text };
    default:
      return undefined;
  }
}

function withLastText(parts: MessagePart[], text: string): MessagePart[] {
  const place = parts.findLastIndex(({ type }) => type === 'text');
  const part = parts[place];
  return part?.type === 'text'
    ? parts.with(place, { ...part, text: part.text + text })
    : [...parts, { type: 'text', text }];
}
