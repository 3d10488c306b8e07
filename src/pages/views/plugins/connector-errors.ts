import type { UnifiedError } from '#shared-types/local-cli-chat/errors.ts';
import type { Translate } from '#pages/messages/locale.ts';

/** What to tell the user of a failure. */
export function connectorErrorText(error: UnifiedError | null, t: Translate): string {
  const key = `connectors.errors.${error?.code}`;
  const text = t(key);
  return text === key ? t('connectors.errors.connector_failed') : text;
}
