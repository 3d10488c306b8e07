import { ref, type Ref } from 'vue';
import { onAccountEnd } from '#pages/kit/account-scope.ts';

export interface ReadMarkPorts {
  readonly currentChannelId: Readonly<Ref<string | null>>;
  markRead(channelId: string, seq: number): Promise<void>;
}

const pause = 500;

/** Only what the user can see counts as read. */
export function createReadMarks({ currentChannelId, markRead }: ReadMarkPorts) {
  /** The page of the current channel is on the screen. It says so itself. */
  const pageSeen = ref(false);
  const waiting = new Map<string, { readonly seq: number; readonly timer: ReturnType<typeof setTimeout> }>();

  function schedule(channelId: string, seq: number): void {
    const former = waiting.get(channelId);
    clearTimeout(former?.timer);
    const highest = Math.max(seq, former?.seq ?? 0);
    const timer = setTimeout(() => {
      waiting.delete(channelId);
      markRead(channelId, highest).catch(() => {});
    }, pause);
    waiting.set(channelId, { seq: highest, timer });
  }

  onAccountEnd(() => {
    for (const { timer } of waiting.values()) clearTimeout(timer);
    waiting.clear();
  });

  return {
    pageSeen,
    isSeen: (channelId: string): boolean => pageSeen.value && currentChannelId.value === channelId,
    schedule,
  };
}
