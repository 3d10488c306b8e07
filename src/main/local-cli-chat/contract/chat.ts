import type { PayloadOf, StreamName } from '#shared-types/catalogue.ts';
import type { LocalCliChatChannels } from '#shared-types/local-cli-chat/operations.ts';
import type { Desktop } from '../../desktop.ts';
import type { CurrentAccount } from '../authentication/index.ts';
import type { GuardedOperations, GuardedSurface } from '../ipc/guarded-surface.ts';
import type { EventOutlet, RemoteCaller, RevisionClock } from './ports.ts';

/** What every room of the local chat finds when it starts, and where it hangs itself in. */
export interface Chat {
  readonly desktop: Desktop;
  /** Who is signed in; a room that keeps something of an account forgets it with `onEnd`. */
  readonly account: CurrentAccount;
  readonly remoteCaller: RemoteCaller;
  readonly revisionClock: RevisionClock;
  readonly outlet: EventOutlet;
  /** For families of operations other than the chat's own. */
  readonly surface: Pick<GuardedSurface, 'serve'>;
  /** Answers these operations of the chat's own family. Only while the chat is composed. */
  serve(operations: GuardedOperations<LocalCliChatChannels>): void;
  /** Tells the signed-in page; false when there is none. */
  publish<Name extends StreamName<LocalCliChatChannels>>(
    stream: Name,
    news: PayloadOf<LocalCliChatChannels[Name]>,
  ): boolean;
  /** The lists of sessions look different now. */
  publishIndex(indexRevision: string): void;
}
