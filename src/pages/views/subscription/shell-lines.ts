import type { RevealedCredential } from '#pages/stores/billing/subscription-api.ts';

/** Made to be pasted into a shell, where the service's words must stay words. */
const exported = (name: string, value: string): string[] =>
  /^[A-Za-z_]\w*$/.test(name) ? [`export ${name}="${value.replaceAll(/[\\"$`]/g, String.raw`\$&`)}"`] : [];

export const claudeLines = ({ apiKey, claude }: RevealedCredential): string =>
  [
    ...exported('ANTHROPIC_BASE_URL', claude.baseUrl),
    ...exported(claude.authEnv, apiKey),
    ...exported('ANTHROPIC_MODEL', claude.model),
  ].join('\n');

export const codexLine = ({ apiKey, codex }: RevealedCredential): string => exported(codex.envKey, apiKey).join('');
