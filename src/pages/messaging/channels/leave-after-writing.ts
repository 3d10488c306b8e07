import { useRouter } from 'vue-router';
import { pauseInWriting } from '#pages/kit/controls/writing.ts';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import { translate } from '#pages/messages/locale.ts';

/** Channels that have gone, and wait for a pause of whoever writes there. */
const going = new Set<{ readonly channelId: string }>();

/** For a channel that is there again: nobody leaves it. */
export function noteReturn(channelId: string): void {
  for (const one of going) if (one.channelId === channelId) going.delete(one);
}

/**
 * Calls `leave` for a channel that goes away, and tells whoever has it before him. While he writes it waits: the next
 * channel would get the rest of his words.
 */
export function useLeaveAfterWriting() {
  const router = useRouter();
  return async (channelId: string, leave: () => unknown): Promise<void> => {
    const isShown = (): boolean => router.currentRoute.value.params.channelId === channelId;
    const own = { channelId };
    going.add(own);
    if (isShown()) await pauseInWriting();
    if (!going.delete(own)) return;
    if (isShown()) uiToast.warn(translate('channelUnavailable.title'));
    await leave();
  };
}
