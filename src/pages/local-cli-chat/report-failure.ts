/*
 * Shows a failed result as a toast and hands back whether it succeeded, so that a caller can
 * report and branch in one step.
 */
import { uiToast } from '#pages/kit/ui-feedback.ts';
import type { ResultEnvelope } from '#shared-types/local-cli-chat/codecs.ts';
import { translate } from '#pages/messages/locale.ts';
import { presentLocalCliError } from './error-presentation.ts';

/** Tells a failure, unless the user has chosen something else meanwhile. */
export function reportFailure(result: ResultEnvelope<unknown>): boolean {
  // A superseded selection still returns false, only without a toast.
  if (result.ok || result.error.code === 'session_selection_superseded') return result.ok;
  const { title, description } = presentLocalCliError(result.error, translate);
  uiToast.error([title, description].filter(Boolean).join('\n'));
  return false;
}
