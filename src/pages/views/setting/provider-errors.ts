import type { UnifiedError } from '#shared-types/local-cli-chat/errors.ts';
import type { Translate } from '#pages/messages/locale.ts';

/** What to tell the user of a failure. */
export function providerErrorText({ code }: Pick<UnifiedError, 'code'>, t: Translate): string {
  if (code === 'unsupported_capability') return t('modelProviders.unsupported');
  const key = `modelProviders.errors.${code}`;
  const text = t(key);
  return text === key ? t('modelProviders.errorWithCode', { code }) : text;
}
