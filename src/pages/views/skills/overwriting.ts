/*
 * Picks the import candidates that clash with installed skills and has the user agree before they
 * are replaced. What conflictsIn returns goes straight into mayOverwrite, whose answer tells the
 * caller whether to go on.
 */
import { uiConfirm } from '#pages/kit/ui-feedback.ts';
import type { SkillImportCandidate } from '#shared-types/skills.ts';
import { translate, useLocale } from '#pages/messages/locale.ts';

export const conflictsIn = (candidates: readonly SkillImportCandidate[]) =>
  candidates.filter((candidate) => candidate.status === 'conflict');

/** Whether installed skills of these names may go. Without any there is nothing to ask. */
export async function mayOverwrite(conflicts: ReturnType<typeof conflictsIn>): Promise<boolean> {
  if (conflicts.length === 0) return true;
  // Joins the names by the rules of the current locale: in 'en', three of them become "a, b, and
  // c".
  const names = new Intl.ListFormat(useLocale().locale.value).format(conflicts.map(({ name }) => name));
  return uiConfirm({
    title: translate('localCliSkills.import.title'),
    message: translate('localCliSkills.inspection.conflictConfirmMessage', { names }),
    confirmText: translate('localCliSkills.inspection.confirmInstall'),
    compact: true,
  });
}
