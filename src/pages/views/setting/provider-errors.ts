import type { UnifiedError } from '#shared-types/local-cli-chat/errors.ts';
import { translate } from '#pages/messages/locale.ts';

/** What to tell the user of a failure. */
export function providerErrorText({ code }: Pick<UnifiedError, 'code'>): string {
  if (code === 'unsupported_capability') return translate('modelProviders.unsupported');
  const key = `modelProviders.errors.${code}`;
  const text = translate(key);
  return text === key ? translate('modelProviders.errorWithCode', { code }) : text;
}
