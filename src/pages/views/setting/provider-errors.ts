import type { UnifiedError } from '#shared-types/local-cli-chat/errors.ts';
import type { Translate } from '#pages/messages/locale.ts';

/** Failures that ask the same of the user. */
const sameAs: Readonly<Record<string, string>> = {
  model_discovery_credentials_required: 'credential_reentry_required',
};

/** The host refuses an address that is none before it asks anybody. */
export const isAboutBaseUrl = (error: Pick<UnifiedError, 'code'> | null): boolean =>
  error?.code?.startsWith('$.baseUrl') ?? false;

/** What to tell the user of a failure. */
export function providerErrorText({ code = 'unknown' }: Pick<UnifiedError, 'code'>, t: Translate): string {
  if (isAboutBaseUrl({ code })) return t('modelProviders.validation.baseUrl');
  if (code === 'unsupported_capability') return t('modelProviders.unsupported');
  const key = `modelProviders.errors.${sameAs[code] ?? code}`;
  const text = t(key);
  return text === key ? t('modelProviders.errorWithCode', { code }) : text;
}
