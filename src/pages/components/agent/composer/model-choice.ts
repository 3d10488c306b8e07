/** The model that answers in the conversation on screen, be it a session, or a chat that is still to begin. */
import { computed, reactive, shallowRef } from 'vue';
import {
  errorResult,
  type SelectionChoice,
  type SessionRef,
  type VendorType,
} from '#shared-types/local-cli-chat/codecs.ts';
import type { CatalogSupplier } from '#shared-types/model-catalog.ts';
import { onAccountEnd } from '#pages/kit/account-scope.ts';
import { until } from '#pages/kit/until.ts';
import { reportFailure, useLocalCliChatStore } from '#pages/local-cli-chat/index.ts';
import { isFableModel, optionFor, successorOf, type ModelOption } from './model-groups.ts';

/**
 * `fableUpgradeRequired` is called anew inside the computed values instead of being read once
 * here, so a change of plan can still alter the model offered.
 */
export function useModelChoice(fableUpgradeRequired: () => boolean) {
  const chat = useLocalCliChatStore();
  /** What the user has chosen for new chats. */
  const chosen = shallowRef<SelectionChoice>();
  // Without this, the choice made under one account would carry over to the next.
  onAccountEnd(() => void (chosen.value = undefined));

  const suppliersFor = (vendorType: VendorType): CatalogSupplier[] =>
    chat.modelCatalogSuppliers.filter(({ availableVendorTypes }) => availableVendorTypes.includes(vendorType));

  // ---- New chats ----

  const offered = computed(() => suppliersFor('claude_code'));

  /** A choice of the user that is gone leaves none: another model may cost him more. */
  const forNewChat = computed<SelectionChoice | undefined>(() => {
    const { status, newSessionSelection, productDefaults } = chat.executionSelectionOptions;
    if (status !== 'ready') return undefined;
    if (chosen.value) return optionFor(offered.value, chosen.value) && chosen.value;
    // The last selection counts only if it was made for Claude Code, the one vendor new chats are
    // offered here.
    const last = newSessionSelection?.vendorType === 'claude_code' ? choiceOf(newSessionSelection) : undefined;
    const isOffered = optionFor(offered.value, last) !== undefined;
    // A missing custom supplier leaves no choice, while any other last selection that is gone
    // falls through to the product default.
    if (last?.supplierId.startsWith('custom:') && !isOffered) return undefined;
    const choice = isOffered ? last : productDefaults.claude_code;
    const option = optionFor(offered.value, choice);
    return choice && option && includedInPlan(choice, option);
  });

  // Swaps a Fable model that the plan lacks for the next model in the supplier's list that is not
  // one. With models Fable A, Fable B and C, a choice of A becomes C; if none follows, there is no
  // choice. `model` must be the very object from `supplier.models`, since `indexOf` compares by
  // identity and a copy would start the search at the top.
  function includedInPlan(choice: SelectionChoice, { supplier, model }: ModelOption): SelectionChoice | undefined {
    if (supplier.supplierKind !== 'official' || !isFableModel(model) || !fableUpgradeRequired()) return choice;
    const later = supplier.models.slice(supplier.models.indexOf(model) + 1);
    const next = later.find((other) => !isFableModel(other));
    if (!next) return undefined;
    // The effort chosen before belonged to the other model, so it is taken afresh from the new
    // one.
    const requestedReasoningEffort = next.defaultReasoningEffort ?? next.reasoningEfforts[0];
    return choiceOf({ supplierId: supplier.supplierId, modelId: next.modelId, requestedReasoningEffort });
  }

  // ---- Whatever is on screen ----

  const pending = computed(() => chat.activePendingExecutionSelection ?? chat.activeDraftPendingExecutionSelection);
  // The order matters: a change under way hides the selection it is to replace, an open session
  // comes before a draft, and the choice for new chats counts only when neither exists.
  const selection = computed(() => {
    if (pending.value) return pending.value;
    if (chat.activeSession) return chat.activeExecutionSelection.selection;
    return chat.activeDraft ? choiceOf(chat.activeDraft) : forNewChat.value;
  });
  const status = computed(() => {
    if (chat.modelCatalogRevision === null) return 'loading';
    return chat.activeSession ? chat.activeExecutionSelection.status : chat.executionSelectionOptions.status;
  });
  /** An incognito chat keeps to the supplier that it began with. */
  const isBound = computed(
    () => chat.activePersistenceMode === 'ephemeral' && (chat.activeSession ?? chat.activeDraft) !== undefined,
  );
  // May read `selection` without a cycle, because `forNewChat` is checked against `offered` and
  // not against this list.
  const suppliers = computed(() =>
    suppliersFor(chat.activeSession?.vendorType ?? 'claude_code').filter(
      ({ supplierId }) => !isBound.value || supplierId === selection.value?.supplierId,
    ),
  );
  const option = computed(() => optionFor(suppliers.value, selection.value));

  /** What the session has worked with, and nobody offers any more. The service's own are unknown until it has answered. */
  const gone = computed(() => {
    const { activeSession } = chat;
    if (!activeSession || pending.value || status.value !== 'unavailable' || !selection.value) return undefined;
    const { supplierId } = selection.value;
    const isKnown = supplierId.startsWith('custom:') || suppliers.value.some((one) => one.supplierId === supplierId);
    return isKnown ? selection.value : undefined;
  });
  // The plan may replace the proposed model once more, so the option is looked up again for its
  // name. Otherwise the name could belong to a different model than `choice`.
  const successor = computed(() => {
    const next = gone.value && successorOf(suppliers.value, gone.value);
    if (!next) return undefined;
    const { modelId, defaultReasoningEffort: requestedReasoningEffort } = next.model;
    const choice = includedInPlan(
      choiceOf({ supplierId: next.supplier.supplierId, modelId, requestedReasoningEffort }),
      next,
    );
    const option = optionFor(suppliers.value, choice);
    return choice && option && { choice, name: option.model.displayName };
  });

  /** A change is on its way, or the model is still being looked up. */
  const isUnsettled = computed(() => {
    if (pending.value || chat.status === 'idle' || chat.status === 'loading') return true;
    const isLookedUp = !selection.value && (status.value === 'idle' || status.value === 'loading');
    // A history that failed to load ends the wait, or `settled` would wait on a selection that may
    // not come.
    return isLookedUp && chat.status === 'ready' && chat.activeHistoryState.status !== 'error';
  });

  /** The lookup has failed; the next message asks again. */
  const isUnknown = computed(
    () => chat.activeSession !== undefined && !selection.value && !isUnsettled.value && status.value !== 'unavailable',
  );

  async function lookAgain(session: SessionRef): Promise<void> {
    await chat.loadExecutionSelection(session);
    const { error = errorResult('provider_unavailable').error } = chat.activeExecutionSelection;
    // The session is checked again because the user may have left it during the request.
    if (chat.activeSession && !selection.value) reportFailure({ ok: false, error });
  }

  /** Whether a message that is entered now gets its model: one that was just chosen may still be refused. */
  async function settled(): Promise<boolean> {
    // Noted before the wait, to be compared with what holds afterwards. If X was wanted and the
    // selection falls back to Y, the result is false and the message does not go to Y. Effort is
    // not compared. If nothing was selected at first, any model found will do.
    const wanted = selection.value;
    await until(() => !isUnsettled.value);
    // `isUnknown` is true only with an active session, which is what the `!` relies on.
    if (isUnknown.value) await lookAgain(chat.activeSession!);
    else if (!selection.value) reportFailure(errorResult('provider_unavailable'));
    const { supplierId, modelId } = selection.value ?? {};
    return wanted ? wanted.supplierId === supplierId && wanted.modelId === modelId : modelId !== undefined;
  }

  async function choose(choice: SelectionChoice): Promise<void> {
    const { activeSession, activeDraft } = chat;
    // A change within a session ends here and leaves the choice for new chats as it was.
    if (activeSession) return void reportFailure(await chat.changeExecutionSelection(activeSession, choice));
    if (activeDraft && !reportFailure(await chat.changeDraftExecutionSelection(activeDraft.draftId, choice))) return;
    // Set before the request, so that `forNewChat` follows at once and does not wait for the
    // store.
    chosen.value = choice;
    reportFailure(await chat.setNewSessionExecutionSelection('claude_code', choice));
  }

  // `reactive` unwraps the refs, so callers read `selection` without `.value`. Destructuring the
  // result would freeze the values at that moment.
  return reactive({
    forNewChat,
    selection,
    status,
    gone,
    successor,
    isUnsettled,
    isUnknown,
    isBound,
    suppliers,
    option,
    settled,
    choose,
  });
}

/**
 * Copies just these three fields, so that nothing else of a draft or stored selection travels
 * along. An empty effort is left out altogether instead of being set to undefined.
 */
const choiceOf = ({ supplierId, modelId, requestedReasoningEffort: effort }: SelectionChoice): SelectionChoice => ({
  supplierId,
  modelId,
  ...(effort && { requestedReasoningEffort: effort }),
});
