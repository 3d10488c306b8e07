import { useRouter } from 'vue-router';
import { pauseInWriting } from '#pages/kit/controls/writing.ts';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import { translate } from '#pages/messages/locale.ts';

/**
 * Calls `leave` for a channel that goes away, and tells whoever has it before him. While he writes it waits: the next
 * channel would get the rest of his words.
 */
export function useLeaveAfterWriting() {
  const router = useRouter();
  return async (channelId: string, leave: () => unknown): Promise<void> => {
    const isShown = (): boolean => router.currentRoute.value.params.channelId === channelId;
    if (isShown()) await pauseInWriting();
    if (isShown()) uiToast.warn(translate('channelUnavailable.title'));
    await leave();
  };
}
