import { shallowRef } from 'vue';
import { uiConfirm, uiToast } from '#pages/kit/ui-feedback.ts';
import { translate } from '#pages/messages/locale.ts';

/** Confirms and sends a request to the main agent, which deletes. `leave` closes the panel of what goes. */
export function useAskedDeletion(section: 'groupLifecycle' | 'agentLifecycle', leave: () => void) {
  const deleting = shallowRef(false);
  const words = (key: string): string => translate(`${section}.${key}`);

  /** `request` answers whether the main agent was asked. */
  function deleteOnDemand(request: () => Promise<boolean>, isThere: () => boolean): void {
    if (deleting.value) return;
    void uiConfirm({
      title: words('deleteConfirmTitle'),
      message: words('deleteConfirmMessage'),
      confirmText: words('deleteConfirm'),
      confirmTone: 'danger',
      isThere,
      async onConfirm() {
        deleting.value = true;
        leave();
        try {
          if (await request()) return;
          uiToast.error(words('mainAgentUnavailable'));
          throw new Error('no main agent');
        } catch (error) {
          uiToast.error(words('deleteSendFailed'));
          throw error;
        } finally {
          deleting.value = false;
        }
      },
    });
  }

  return { deleting, deleteOnDemand };
}
