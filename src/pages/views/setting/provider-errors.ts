import type { UnifiedError } from '#shared-types/local-cli-chat/errors.ts';
import type { Translate } from '#pages/messages/locale.ts';

/** Failures that ask the same of the user. */
const sameAs: Readonly<Record<string, string>> = {
  model_discovery_credentials_required: 'credential_reentry_required',
};

/** What to tell the user of a failure. */
export function providerErrorText({ code = 'unknown' }: Pick<UnifiedError, 'code'>, t: Translate): string {
  if (code === 'unsupported_capability') return t('modelProviders.unsupported');
  const key = `modelProviders.errors.${sameAs[code] ?? code}`;
  const text = t(key);
  return text === key ? t('modelProviders.errorWithCode', { code }) : text;
}
