/*
 * Asks the user to confirm the end of a messenger link and then carries it out. The caller
 * supplies the binding and the configuration calls, so the same steps serve any platform. The
 * binding is removed first and the bot's configuration after it, with a toast for either outcome.
 */
import { translate } from '#pages/messages/locale.ts';
import { uiConfirm, uiToast } from '#pages/stores/ui-feedback.ts';
import type { ImBinding } from '#pages/workspace/im-binding-service.ts';
import { useImBindingStore } from '#pages/workspace/im-binding-store.ts';

interface Link {
  readonly platform: string;
  /** For a bot that nobody is bound to. */
  readonly botName: string;
  /**
   * A function because it is called twice: for the account named in the question, and again on
   * confirming, when the binding may have changed.
   */
  readonly binding: () => ImBinding | undefined;
  readonly readConfig: () => Promise<object | null>;
  readonly deleteConfig: () => Promise<unknown>;
}

/** Asks first. A bot that stays set up would go on answering, so it goes with the binding. */
export function confirmUnlink({ platform, botName, binding, readConfig, deleteConfig }: Link): Promise<boolean> {
  const { platformUsername, externalUserId } = binding() ?? {};
  return uiConfirm({
    title: translate('imBinding.unbindConfirmTitle'),
    message: translate('imBinding.unbindWarning', {
      platform,
      account: platformUsername || externalUserId || botName,
    }),
    confirmText: translate('imBinding.card.unlink'),
    confirmTone: 'danger',
    async onConfirm() {
      try {
        const bound = binding();
        if (bound) await useImBindingStore().unbind(bound.id);
        if (!bound || (await readConfig())) await deleteConfig();
      } catch (error) {
        uiToast.error(translate('imBinding.unbindFailed'));
        // Thrown again so that uiConfirm learns of the failure and the success toast is not
        // reached.
        throw error;
      }
      uiToast.success(translate('imBinding.unbindSuccess'));
    },
  });
}
