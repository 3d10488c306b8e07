/*
 * Lets a component open a workspace folder on the desktop, one at a time, and shows a toast if
 * that fails. The opener does the work and can be cancelled; this code decides when.
 */
import { onScopeDispose, shallowRef, watch } from 'vue';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import type { DesktopWorkspaceScope } from '#shared-types/desktop-results.ts';
import { useTranslation } from '#pages/messages/locale.ts';
import { DesktopWorkspaceOpener } from './desktop-workspace-opener.ts';

/** Opens the folder of the conversation that `scope` names. Another one, or none, ends what is under way. */
export function useWorkspaceOpening(scope: () => DesktopWorkspaceScope | undefined) {
  const { t } = useTranslation();
  const opener = new DesktopWorkspaceOpener();
  const opening = shallowRef(false);
  // Compared as text, so a new object with the same content does not cancel an opening.
  watch(
    () => JSON.stringify(scope()),
    () => void opener.cancel(),
  );
  onScopeDispose(() => void opener.cancel());

  async function openWorkspace(): Promise<void> {
    const wanted = scope();
    // A second call while one is under way does nothing.
    if (!wanted || opening.value) return;
    opening.value = true;
    const answer = await opener.open(wanted);
    opening.value = false;
    // Any other status, not just success, passes without a message.
    if (answer.status !== 'failed') return;
    const isBusy = answer.errorCode === 'operation_capacity_exceeded';
    uiToast.error(t(isBusy ? 'workspace.operationCapacityExceeded' : 'workspace.openFailed'));
  }

  return { canOpenWorkspace: opener.available, opening, openWorkspace };
}
