import type { MessageKey } from '#pages/messages/locale.ts';

const longestName = 100;

export const trimUnicodeWhitespace = (text: string): string =>
  text.replace(/^[\p{White_Space}\uFEFF]+|[\p{White_Space}\uFEFF]+$/gu, '');

/** Why an agent cannot be called that, or nothing. The trimmed name is the one that counts. */
export function agentNameProblem(name: string): MessageKey | undefined {
  const trimmed = trimUnicodeWhitespace(name);
  if (trimmed === '') return 'createDialog.agentNameRequired';
  if (trimmed.length > longestName) return 'createDialog.agentNameLength';
  return trimmed.includes('\0') ? 'createDialog.agentNameUnsupportedCharacter' : undefined;
}
