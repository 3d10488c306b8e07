/** Which supplier, model and effort each session, draft and new chat runs with. */
import { computed, shallowRef, watch } from 'vue';
import { Scope } from '#app-shared/base/scope.ts';
import {
  succeeded,
  type DraftSession,
  type ExecutionSelection,
  type NewSessionSelection,
  type ResolvedExecutionSelection,
  type ResultEnvelope,
  type SelectionChoice,
  type SessionRef,
  type SupplierSummary,
  type VendorType,
  type VoidResult,
} from '#shared-types/local-cli-chat/codecs.ts';
import type { CatalogSupplier } from '#shared-types/model-catalog.ts';
import type { BridgeCalls, ModelCatalogSource } from './bridge-calls.ts';
import type { Conversation } from './conversations/conversation.ts';
import { sessionKeyOf, toSessionRef, type SessionKey } from './keys.ts';
import { createPendingChoices } from './pending-choices.ts';
import { omit } from './plain-values.ts';
import {
  emptyExecutionSelectionState,
  type ExecutionSelectionOptionsState,
  type ExecutionSelectionState,
} from './records.ts';

/**
 * Sessions and drafts share one store of pending choices; the prefix keeps their keys apart.
 */
type PendingKey = SessionKey | `draft:${string}`;
const draftSelectionKey = (draftId: string): PendingKey => `draft:${draftId}`;

/**
 * Keeps a state for each session and one set of options for new chats, both corrected when the
 * catalog changes. Choices on their way to the host are held apart in `pending`, so that what runs
 * and what was asked for can differ for a while. `runtimeSelectionOf` tells what a live agent runs
 * with.
 */
export function createExecutionSelections(
  calls: BridgeCalls,
  catalog: ModelCatalogSource,
  runtimeSelectionOf: (session: SessionRef) => ExecutionSelection | undefined,
) {
  const modelCatalogRevision = computed(() => catalog.snapshot?.catalogRevision ?? null);
  const modelCatalogSuppliers = computed<readonly CatalogSupplier[]>(() => catalog.snapshot?.suppliers ?? []);
  // Undefined without a snapshot, which differs from an empty list: only then are the host's own
  // suppliers used.
  const catalogSummaries = computed(() => catalog.snapshot?.suppliers.flatMap(toSupplierSummaries));

  const options = shallowRef<ExecutionSelectionOptionsState>({ status: 'idle', suppliers: [], productDefaults: {} });
  const states = shallowRef<ReadonlyMap<SessionKey, ExecutionSelectionState>>(new Map());
  const pending = createPendingChoices<PendingKey, SelectionChoice>();
  const newChatChoice = new Scope();
  /** Rises with each change of a session's choice. */
  let changes = 0;

  // ---- For new chats ----

  async function loadExecutionSelectionOptions(): Promise<void> {
    // The host forgets a choice whose model was taken away. Without it the new chat would take another one by itself.
    const { newSessionSelection } = options.value;
    // Carried through loading and through a failure alike; a selection in the host's reply takes
    // its place, as the reply is spread after it.
    const last = newSessionSelection && { newSessionSelection };
    options.value = { ...last, status: 'loading', suppliers: [], productDefaults: {} };
    const reply = await calls.plain((api) => api.listExecutionSelectionOptions());
    options.value = reply.ok
      ? { ...last, status: 'ready', ...reply.data, suppliers: catalogSummaries.value ?? reply.data.suppliers }
      : { ...last, status: 'error', suppliers: [], productDefaults: {}, error: reply.error };
  }

  async function setNewSessionExecutionSelection(
    vendorType: VendorType,
    selection: SelectionChoice,
  ): Promise<VoidResult> {
    // Renewed before the request leaves, so that of two quick choices only the later one may be
    // written to the options, in whatever order the replies come.
    const latest = newChatChoice.renew();
    const operationId = crypto.randomUUID();
    const reply = await calls.plain((api) =>
      api.setNewSessionExecutionSelection({ operationId, vendorType, ...selection }),
    );
    // Outside "ready" the options are left alone, but the caller gets the reply either way.
    if (reply.ok && latest.isCurrent && options.value.status === 'ready') {
      options.value = { ...options.value, newSessionSelection: { vendorType, ...selection } };
    }
    return reply;
  }

  /** The host has forgotten the choice when its model was taken away. */
  const rememberAgain = ({ vendorType, ...selection }: NewSessionSelection): Promise<VoidResult> =>
    setNewSessionExecutionSelection(vendorType, selection);

  /** What the catalog no longer has can no longer be chosen, and what runs with it says so. */
  watch(
    () => catalog.snapshot,
    () => {
      // Read anew on each change of the snapshot; while there is none, the lists stay as they are.
      const suppliers = catalogSummaries.value;
      if (!suppliers) return;
      if (options.value.status === 'error') return void loadExecutionSelectionOptions();
      const { newSessionSelection: last, suppliers: former } = options.value;
      // Sent again only when the model has come back: it fits the new suppliers and did not fit
      // the former ones. With the last choice m2, going from [m1] to [m1, m2] sends it; a further
      // change that keeps m2 does not.
      if (last && fits(last, suppliers) && !fits(last, former)) void rememberAgain(last);
      const { claude_code, codex } = options.value.productDefaults;
      // A default whose model is gone is left out, while `newSessionSelection` stays and can be
      // found fitting again later.
      options.value = {
        ...options.value,
        suppliers,
        productDefaults: {
          ...(claude_code && fits(claude_code, suppliers) && { claude_code }),
          ...(codex && fits(codex, suppliers) && { codex }),
        },
      };
      states.value = new Map(
        [...states.value].map(([key, state]) => {
          // The agent's type is read back from the key, as the part before its first colon, so
          // keys of sessions must begin with it.
          const vendorType = key.slice(0, key.indexOf(':')) as VendorType;
          return [key, revalidated(state, ofVendor(suppliers, vendorType))];
        }),
      );
    },
    { flush: 'sync' },
  );

  // ---- For sessions ----

  const stateOf = (session: SessionRef | undefined): ExecutionSelectionState =>
    (session && states.value.get(sessionKeyOf(session))) ?? emptyExecutionSelectionState;

  // The map is replaced, not changed in place, because a shallow ref tells its watchers only of a
  // new value.
  function setState(session: SessionRef, state: ExecutionSelectionState): void {
    states.value = new Map(states.value).set(sessionKeyOf(session), state);
  }

  // The session's own list goes first; until it has one, the options' suppliers for its agent
  // stand in.
  const suppliersOf = (session: SessionRef): readonly SupplierSummary[] => {
    const { suppliers } = stateOf(session);
    return suppliers.length > 0 ? suppliers : ofVendor(options.value.suppliers, session.vendorType);
  };

  function resolve(session: SessionRef, { supplierId, modelId, requestedReasoningEffort }: SelectionChoice): void {
    // Picked field by field, since callers also pass a whole draft, whose other fields must not
    // get into the state. Without an effort the key is left out.
    const selection = { supplierId, modelId, ...(requestedReasoningEffort && { requestedReasoningEffort }) };
    setState(session, { status: 'resolved', suppliers: suppliersOf(session), selection });
  }

  async function loadExecutionSelection(session: SessionRef): Promise<void> {
    const { status, selection } = stateOf(session);
    // A resolved selection stays on show while it is asked for again; any other state turns to
    // loading but keeps the selection it names.
    if (status !== 'resolved') {
      setState(session, { status: 'loading', suppliers: suppliersOf(session), ...(selection && { selection }) });
    }
    // If the counter is 3 here and 4 after the reply, a choice was made in between and the
    // question is put again. The counter is shared, so a change in another session also causes
    // this.
    const before = changes;
    const reply = await calls.synced((api) => api.resolveExecutionSelection({ session: toSessionRef(session) }));
    // The answer may tell what was chosen before.
    if (changes !== before) return loadExecutionSelection(session);
    // The state is read again after the wait, since the catalog or the agent may have changed it
    // meanwhile.
    setState(session, settled(reply, stateOf(session), session, runtimeSelectionOf(session)));
  }

  /** The running agent tells what it runs with; a choice that it has followed is no longer pending. */
  function followRuntime(session: SessionRef, selection: ExecutionSelection): void {
    const key = sessionKeyOf(session);
    const chosen = pending.values.value.get(key);
    // A pending choice that differs from what the agent reports stays pending: the agent has not
    // followed it yet.
    if (chosen && sameExecutionSelection(chosen, selection)) pending.settle(key);
    const { status, selection: known } = stateOf(session);
    // The agent goes on naming a model that nobody offers any more.
    const isSettled = status === 'resolved' || status === 'unavailable';
    // An unchanged selection is not resolved again, so "unavailable" lasts while the agent names
    // the same model. From loading or error, the report settles the state at once.
    if (!isSettled || !sameExecutionSelection(known, selection)) resolve(session, selection);
  }

  async function changeExecutionSelection(session: SessionRef, selection: SelectionChoice): Promise<VoidResult> {
    const request = () => requestChange({ session: toSessionRef(session) }, selection);
    // The callback raises the counter along with the new state, so that a `loadExecutionSelection`
    // still waiting for its reply does not put the former choice back.
    return pending.change(sessionKeyOf(session), selection, request, () => {
      changes++;
      resolve(session, selection);
    });
  }

  function requestChange(
    target: { session: SessionRef } | { draftId: string },
    selection: SelectionChoice,
  ): Promise<VoidResult> {
    const operationId = crypto.randomUUID();
    return calls.plain((api) => api.changeExecutionSelection({ operationId, ...target, ...selection }));
  }

  /** A first message that is under way keeps the model it left with: the choice is then for the session it begins. */
  function changeDraftExecutionSelection(
    { draft, session, deliveries }: Pick<Conversation, 'draft' | 'session' | 'deliveries'>,
    { draftId, catalogRevision }: DraftSession,
    selection: SelectionChoice,
  ): Promise<VoidResult> {
    // The target is decided only when the queue of deliveries reaches this, not at the click. By
    // then the first message may have turned the draft into a session, which gets the choice; if
    // neither is there any more, it succeeds without asking the host.
    const request = () =>
      deliveries.run(() => {
        if (session.value) return changeExecutionSelection(session.value, selection);
        return draft.value ? requestChange({ draftId }, selection) : succeeded(undefined);
      });
    return pending.change(draftSelectionKey(draftId), selection, request, () => {
      // The conversation may hold another draft by now, or none; the choice was not made for that
      // one.
      if (draft.value?.draftId !== draftId) return;
      // The old effort is taken out first, because a choice without one would otherwise inherit it
      // from the draft through the spread.
      const kept = omit(draft.value, 'requestedReasoningEffort');
      draft.value = { ...kept, ...selection, catalogRevision: modelCatalogRevision.value ?? catalogRevision };
    });
  }

  /** What was chosen meanwhile shows on until the session has it. */
  function begin(session: SessionRef, draft: DraftSession): void {
    // The session starts out with the model of the draft it came from. A choice still pending for
    // that draft is then copied to the session's key, and the entry under the draft's key stays.
    resolve(session, draft);
    const chosen = pending.values.value.get(draftSelectionKey(draft.draftId));
    if (chosen) pending.values.value = new Map(pending.values.value).set(sessionKeyOf(session), chosen);
  }

  // Drops the state and the pending choice together; `stateOf` gives the empty state from then on.
  function forget(session: SessionRef): void {
    const remaining = new Map(states.value);
    remaining.delete(sessionKeyOf(session));
    states.value = remaining;
    pending.settle(sessionKeyOf(session));
  }

  return {
    modelCatalogRevision,
    modelCatalogSuppliers,
    executionSelectionOptions: options,
    loadExecutionSelectionOptions,
    setNewSessionExecutionSelection,
    loadExecutionSelection,
    stateOf,
    begin,
    followRuntime,
    changeExecutionSelection,
    changeDraftExecutionSelection,
    forget,
    pendingOf: (session: SessionRef | undefined) => session && pending.values.value.get(sessionKeyOf(session)),
    pendingOfDraft: (draftId: string | undefined) =>
      draftId === undefined ? undefined : pending.values.value.get(draftSelectionKey(draftId)),
  };
}

// ---- Rules ----

/** One for each agent that can use it. */
const toSupplierSummaries = ({
  supplierId,
  displayName,
  availableVendorTypes,
  models,
}: CatalogSupplier): SupplierSummary[] =>
  availableVendorTypes.map((vendorType) => ({
    supplierId,
    displayName,
    vendorType,
    compatibleModelIds: models.map(({ modelId }) => modelId),
  }));

const ofVendor = (suppliers: readonly SupplierSummary[], vendorType: VendorType): SupplierSummary[] =>
  suppliers.filter((supplier) => supplier.vendorType === vendorType);

/**
 * Missing efforts on both sides count as equal, but one given and one missing do not, so a change
 * of effort alone is a change.
 */
const sameExecutionSelection = (a: SelectionChoice | undefined, b: SelectionChoice | undefined): boolean =>
  a?.supplierId === b?.supplierId &&
  a?.modelId === b?.modelId &&
  a?.requestedReasoningEffort === b?.requestedReasoningEffort;

/**
 * Neither the agent nor the effort is looked at. Where the agent matters, callers narrow the list
 * with `ofVendor` first.
 */
const fits = ({ supplierId, modelId }: SelectionChoice, suppliers: readonly SupplierSummary[]): boolean =>
  suppliers.some((supplier) => supplier.supplierId === supplierId && supplier.compatibleModelIds.includes(modelId));

/** A model that is gone stays named, so that the user sees what is missing. */
function revalidated(state: ExecutionSelectionState, suppliers: readonly SupplierSummary[]): ExecutionSelectionState {
  const { selection, status } = state;
  if (!selection) return { ...state, suppliers };
  // Built without the old state's other fields, so an error kept there goes away once the model is
  // found.
  if (fits(selection, suppliers)) return { status: 'resolved', suppliers, selection };
  // While loading, the verdict is left to the reply that is still to come.
  return { ...state, suppliers, status: status === 'loading' ? 'loading' : 'unavailable' };
}

/** What a session runs with: the live agent knows best, then the host; a choice that still fits outlives a failure. */
function settled(
  reply: ResultEnvelope<ResolvedExecutionSelection>,
  { suppliers: known, selection }: ExecutionSelectionState,
  { vendorType }: SessionRef,
  live: ExecutionSelection | undefined,
): ExecutionSelectionState {
  if (!reply.ok) {
    // The list known before the failure is the measure here, as a failed reply brings none.
    const isUsable = selection && fits(selection, ofVendor(known, vendorType));
    if (isUsable) return { status: 'resolved', suppliers: known, selection };
    return { status: 'error', suppliers: known, ...(selection && { selection }), error: reply.error };
  }
  const { suppliers } = reply.data;
  // Tested against the fresh suppliers, before the host's own status is read. A live model that is
  // not among them does not count, and the host's answer decides.
  if (live && fits(live, ofVendor(suppliers, vendorType))) {
    const { supplierId, modelId, requestedReasoningEffort } = live;
    const running = { supplierId, modelId, ...(requestedReasoningEffort && { requestedReasoningEffort }) };
    return { status: 'resolved', suppliers, selection: running };
  }
  if (reply.data.status === 'resolved') return { status: 'resolved', suppliers, selection: reply.data.selection };
  // The model that the host names as missing goes first, then the one known here; with neither,
  // the state names none.
  const gone = reply.data.selection ?? selection;
  return { status: 'unavailable', suppliers, ...(gone && { selection: gone }) };
}
