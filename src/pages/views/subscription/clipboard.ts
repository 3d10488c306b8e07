/*
 * Writes text to the clipboard and turns either outcome into a toast, so a refused write does not
 * reject.
 */
import { uiToast } from '#pages/kit/ui-feedback.ts';
import { translate } from '#pages/messages/locale.ts';

export const copyText = (text: string): Promise<void> =>
  navigator.clipboard.writeText(text).then(
    () => void uiToast.success(translate('subscription.copied')),
    () => void uiToast.error(translate('subscription.copyFailed')),
  );
