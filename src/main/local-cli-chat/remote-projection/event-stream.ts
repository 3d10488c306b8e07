import type { UnifiedEventOf } from '#shared-types/local-cli-chat/events.ts';
import type { RemoteEvent } from '#shared-types/local-cli-chat/remote-runtime.ts';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { RuntimeSnapshot, WorkspaceSnapshot } from '#shared-types/local-cli-chat/snapshots.ts';
import type { UnifiedContentItem, UnifiedTurn } from '#shared-types/local-cli-chat/turns.ts';
import { beforeOf, PathRedaction, pathStartOffset } from './local-paths.ts';
import { type HeldBack, type RemoteProjection, type SourcedEvent, unfinishedPath } from './projection.ts';
import { streamedTextOf } from './streamed-text.ts';
import { ToldSessions } from './told-sessions.ts';

/** Of a text that grows: what the browser does not have yet, and what stands before it. */
interface Stream {
  readonly held: string;
  readonly before: string;
}

type Runtime = Pick<RuntimeSnapshot, 'session' | 'runtimeInstanceId'>;

/**
 * The events of the chat for one browser. Text comes in pieces, and half a path would not be known for one: a piece that
 * may end within a path stays here until the path is complete. Its event goes on without it, so nothing else has to wait.
 */
export class RemoteEventStream {
  readonly #projection: RemoteProjection;
  readonly #streams = new Map<string, Stream>();
  readonly #told = new ToldSessions();

  constructor(projection: RemoteProjection) {
    this.#projection = projection;
  }

  isNews(event: SourcedEvent): boolean {
    return this.#told.isNews(event);
  }

  async project(event: SourcedEvent): Promise<RemoteEvent | undefined> {
    if (!('runtimeInstanceId' in event)) return this.#projection.event(event);
    const projection = this.#projection.holdingBack(this.#heldBackOf(event));
    const shown = await projection.event(event.type === 'item.delta' ? this.#withWholePaths(event) : event);
    this.#follow(event);
    return shown;
  }

  rebaseSnapshot({ runtimes }: Pick<WorkspaceSnapshot, 'runtimes'>): void {
    this.#streams.clear();
    this.#told.forget();
    for (const runtime of runtimes) this.#followRuntime(runtime);
  }

  #withWholePaths(event: UnifiedEventOf<'item.delta'>): UnifiedEventOf<'item.delta'> {
    const key = keyOf(event, event.turnId, event.itemId);
    const stream = this.#streams.get(key);
    // It may go on with the rest of a path. The browser gets the text with the next snapshot, or when it is complete.
    if (!stream) return { ...event, delta: { ...event.delta, text: '' } };
    const { held, before } = stream;
    const text = held + event.delta.text;
    const start = pathStartOffset(text, before) ?? text.length;
    // What began in an earlier piece may have ended in this one.
    const end = start === text.length || (held !== '' && start >= held.length) ? start : 0;
    const told = text.slice(0, end);
    this.#streams.set(key, { held: text.slice(end), before: beforeOf(told, before) });
    return { ...event, delta: { ...event.delta, text: PathRedaction.general.piece(told, before) } };
  }

  /** A running item goes on where its last piece has ended. */
  #heldBackOf =
    (runtime: Runtime): HeldBack =>
    (item, text) => {
      const held = this.#streams.get(keyOf(runtime, item.turnId, item.itemId))?.held;
      return held !== undefined && text.endsWith(held) ? held.length : unfinishedPath(item, text);
    };

  #follow(event: SourcedEvent & Runtime): void {
    switch (event.type) {
      case 'turn.started':
        return this.#followTurn(event, event.turn);
      case 'item.started':
      case 'item.completed':
        return this.#followItem(event, event.item, event.type === 'item.started');
      case 'turn.completed':
        return this.#forget(keyOf(event, event.turnId));
      case 'runtime.snapshot.changed':
        return this.#followRuntime(event.snapshot);
    }
  }

  #followRuntime(runtime: RuntimeSnapshot): void {
    const turns = [runtime.currentTurn, ...(runtime.subagentTurns ?? []).map(({ turn }) => turn)];
    for (const turn of turns) if (turn) this.#followTurn(runtime, turn);
  }

  #followTurn(runtime: Runtime, turn: UnifiedTurn): void {
    if (turn.status !== 'running') return this.#forget(keyOf(runtime, turn.turnId));
    for (const item of turn.items) this.#followItem(runtime, item, true);
  }

  #followItem(runtime: Runtime, item: UnifiedContentItem, isTurnRunning: boolean): void {
    const key = keyOf(runtime, item.turnId, item.itemId);
    const streamed = isTurnRunning && item.status === 'running' ? streamedTextOf(item) : undefined;
    if (!streamed) return void this.#streams.delete(key);
    const { text } = streamed;
    const end = text.length - this.#heldBackOf(runtime)(item, text);
    this.#streams.set(key, { held: text.slice(end), before: beforeOf(text.slice(0, end)) });
  }

  #forget(prefix: string): void {
    for (const key of this.#streams.keys()) if (key.startsWith(prefix)) this.#streams.delete(key);
  }
}

const keyOf = (
  { session, runtimeInstanceId }: { session: SessionRef; runtimeInstanceId: string },
  turnId: string,
  itemId = '',
): string => [session.nativeSessionId, runtimeInstanceId, turnId, itemId].join('\0');
