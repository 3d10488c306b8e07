import { mended } from '#shared-types/codec.ts';
import { type UnifiedEvent, unifiedEventCodec } from '#shared-types/local-cli-chat/events.ts';
import { RepeatedItems } from '#shared-types/local-cli-chat/repeated-items.ts';

/** Which sessions are unread is asked for; the stream only tells that it is time to. */
export interface SessionUnreadChangedEvent {
  readonly schemaVersion: 1;
  readonly revision: number;
  readonly type: 'session_unread.changed';
  readonly unreadRevision: number;
}

export type PublicEvent = UnifiedEvent | SessionUnreadChangedEvent;

export interface PublicRevisions {
  current(): number;
  /** Every event with a lower number has been published when this answers. */
  next(): number;
}

/** The chat's news for others than the page, whether or not a window is signed in. It costs nothing while nobody listens. */
export class PublicEventStream {
  readonly #revisions: PublicRevisions;
  #latest = 0;
  readonly #subscribers = new Set<(event: PublicEvent) => void>();
  readonly #given = new RepeatedItems();
  readonly #checkedItems = new RepeatedItems();

  /** Without the clock of the chat, the numbers go on from the last event. */
  constructor(revisions?: PublicRevisions) {
    this.#revisions = revisions ?? { current: () => this.#latest, next: () => ++this.#latest };
  }

  /** What a subscriber gets from now on is newer than this. */
  get watermark(): number {
    return this.#revisions.current();
  }

  subscribe(subscriber: (event: PublicEvent) => void): () => void {
    this.#subscribers.add(subscriber);
    return () => {
      this.#subscribers.delete(subscriber);
      if (this.#subscribers.size === 0) this.#forgetItems();
    };
  }

  publishEvent(event: UnifiedEvent): void {
    this.#latest = Math.max(this.#latest, event.revision);
    const checked = this.#subscribers.size > 0 ? this.#checked(event) : undefined;
    if (checked) this.#tell(checked);
  }

  /** Items that were checked with an earlier event are not checked again, and stay the same objects. */
  #checked(event: UnifiedEvent): UnifiedEvent | undefined {
    const [shortened, ...given] = this.#given.leaveOut(event);
    const checked = mended(unifiedEventCodec, shortened);
    if (checked) return this.#checkedItems.putBack([checked, ...given]);
    this.#forgetItems();
    return undefined;
  }

  #forgetItems(): void {
    this.#given.forget();
    this.#checkedItems.forget();
  }

  publishUnreadChanged(unreadRevision: number): void {
    if (this.#subscribers.size === 0) return;
    this.#tell({ schemaVersion: 1, revision: this.#revisions.next(), type: 'session_unread.changed', unreadRevision });
  }

  #tell(event: PublicEvent): void {
    for (const subscriber of this.#subscribers) {
      try {
        subscriber(event);
      } catch {
        // The others, and the page, still get it.
      }
    }
  }
}
