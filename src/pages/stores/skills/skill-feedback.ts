/*
 * Tells by toast how work on skills went: an error when the call itself failed, a success when no
 * skill was refused, and otherwise a warning that names each refused skill with its reason.
 */
import { uiToast } from '#pages/kit/ui-feedback.ts';
import { type SkillImportFailure, skillErrorCodes } from '#shared-types/skills.ts';
import { type MessageKey, translate } from '#pages/messages/locale.ts';

/**
 * A code that is missing or not listed in skillErrorCodes ends as "unknown", so the key is built
 * from listed codes only.
 */
export const skillErrorMessageKey = (code?: string): MessageKey =>
  `localCliSkills.error.${skillErrorCodes.find((known) => known === code) ?? 'unknown'}`;

const explained = (title: string, description: string): string =>
  translate('localCliSkills.feedbackMessage', { title, description });

export function tellFailedOperation(code?: string): void {
  uiToast.error(explained(translate('localCliSkills.operationFailed'), translate(skillErrorMessageKey(code))));
}

/** How many skills were installed or removed, and why others were not. */
export function tellOutcome(succeeded: number, failures: readonly SkillImportFailure[]): void {
  const title = translate('localCliSkills.result.title', { succeeded, failed: failures.length });
  if (failures.length === 0) return void uiToast.success(title);
  const reasons = failures.map(({ name, reason }) => explained(name, translate(`localCliSkills.failure.${reason}`)));
  uiToast.warn(explained(title, reasons.join(' ')));
}
