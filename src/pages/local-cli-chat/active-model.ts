/** The model that the conversation on screen runs with, or is going to. */
import { computed } from 'vue';
import type { ActiveConversation } from './active-conversation.ts';
import type { createExecutionSelections } from './execution-selections.ts';

export function createActiveModel(
  { activeSession, activeRuntime, activeDraft }: ActiveConversation,
  selections: ReturnType<typeof createExecutionSelections>,
) {
  const activeExecutionSelection = computed(() => selections.stateOf(activeSession.value));
  const activePendingExecutionSelection = computed(() => selections.pendingOf(activeSession.value));

  const wanted = computed(() => {
    const selection =
      activePendingExecutionSelection.value ??
      activeRuntime.value?.selection ??
      activeExecutionSelection.value.selection;
    for (const supplier of selections.modelCatalogSuppliers.value) {
      const model = supplier.models.find(({ modelId }) => modelId === selection?.modelId);
      if (model && supplier.supplierId === selection?.supplierId) return { supplier, model };
    }
    return undefined;
  });

  return {
    activeExecutionSelection,
    activePendingExecutionSelection,
    activeDraftPendingExecutionSelection: computed(() => selections.pendingOfDraft(activeDraft.value?.draftId)),
    activeDesiredRouteEvidence: computed(() => {
      const catalogRevision = selections.modelCatalogRevision.value;
      if (catalogRevision === null || !activeSession.value || !wanted.value) return undefined;
      const { vendorType, supplierId } = wanted.value.supplier;
      const { modelId: canonicalModelId, maximumContextWindowTokens: maximum } = wanted.value.model;
      const limit = maximum === undefined ? {} : { maximumContextWindowTokens: maximum };
      return { vendorType, supplierId, canonicalModelId, catalogRevision, ...limit };
    }),
  };
}
