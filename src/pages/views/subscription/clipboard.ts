import { translate } from '#pages/messages/locale.ts';
import { uiToast } from '#pages/stores/ui-feedback.ts';

export const copyText = (text: string): Promise<void> =>
  navigator.clipboard.writeText(text).then(
    () => void uiToast.success(translate('subscription.copied')),
    () => void uiToast.error(translate('subscription.copyFailed')),
  );
