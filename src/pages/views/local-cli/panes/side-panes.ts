/** What stands beside the conversation on screen, and how its files come to be shown there. */
import { computed, nextTick, onScopeDispose, shallowRef, watch } from 'vue';
import type { ResourceDescriptor } from '#shared-types/local-cli-chat/codecs.ts';
import type { SessionDetailPane } from '#pages/components/agent/session-detail/summary-rows.ts';
import { isPathWithinDirectory } from '#pages/components/agent/sidebar/working-directories.ts';
import type {
  PathLocationRequest,
  ResourceLocationRequest,
} from '#pages/components/agent/timeline/resource-requests.ts';
import { reportUnopened } from '#pages/components/agent/workbench/reasons.ts';
import type {
  DiffPreviewRequest,
  LocationRequest,
  ResourcePreviewRequest,
} from '#pages/components/agent/workbench/workbench-requests.ts';
import { revealFile } from '#pages/kit/links.ts';
import { type FileWorkbenchState, useLocalCliChatStore, type WorkbenchGroup } from '#pages/local-cli-chat/index.ts';
import { useProductResources } from './product-resources.ts';
import { findProductResource, isOutsideWorkingDirectory } from './resource-places.ts';

/** At most one of them: what the workbench is asked to show. */
interface Shown {
  readonly previewRequest?: ResourcePreviewRequest;
  readonly diffPreviewRequest?: DiffPreviewRequest;
  readonly locationRequest?: LocationRequest;
}

/** In a conversation of this width the summary covers no text. */
const ROOM_FOR_SUMMARY = 1248;

export type SidePanes = ReturnType<typeof useSidePanes>;

/**
 * Call it within a component's setup or an effect scope, which ends its watchers and the window
 * listener. The layout lives in the chat store for each session; the request, the fullscreen flag
 * and the wish for the summary live here and are reset when the session changes.
 */
export function useSidePanes(focusComposer: () => unknown, contentWidth: () => number) {
  const chat = useLocalCliChatStore();
  const { products, reload } = useProductResources();
  const shown = shallowRef<Shown>({});
  const isFullscreen = shallowRef(false);
  // Only its changing matters: a new number means that files should be read again.
  const refreshRevision = shallowRef(0);
  const isSummaryAskedFor = shallowRef(false);
  // The element that gets the focus back. Nothing is drawn from it, so it need not be reactive.
  let trigger: HTMLElement | undefined;

  const layout = computed(() => chat.activeSession && chat.getSessionFileWorkbenchState(chat.activeSession));
  const pane = computed(() => layout.value?.rightPane ?? 'none');
  // Without an active session the change is dropped.
  function change(changes: Partial<FileWorkbenchState>): void {
    if (chat.activeSession) chat.setSessionFileWorkbenchState(chat.activeSession, changes);
  }

  function show(request: Shown, changes: Partial<FileWorkbenchState>): void {
    shown.value = request;
    // An empty request, or one without a trigger, keeps the former element.
    trigger = Object.values(request)[0]?.trigger ?? trigger;
    change({ rightPane: 'files', ...changes });
  }

  watch(
    () => chat.activeSessionKey,
    () => {
      shown.value = {};
      isFullscreen.value = false;
      isSummaryAskedFor.value = false;
      trigger = undefined;
    },
  );

  // ---- The summary ----

  /** By itself it only comes where it is in nobody's way. */
  const isSummaryShown = computed(() => {
    // An ephemeral chat never counts as having room, however wide it is; there the summary has to
    // be asked for.
    const hasRoom = contentWidth() >= ROOM_FOR_SUMMARY && chat.activePersistenceMode !== 'ephemeral';
    return layout.value?.summaryVisible === true && (hasRoom || isSummaryAskedFor.value);
  });

  function toggleSummary(): void {
    // Starts from what is seen, not from the stored flag. At a width of 1000 the flag may be true
    // while the summary is hidden; the click then shows it instead of storing false.
    const summaryVisible = !isSummaryShown.value;
    isSummaryAskedFor.value = summaryVisible;
    change({ summaryVisible });
  }

  function showDetail(rightPane: SessionDetailPane): void {
    // In a narrow view this hides the summary when a detail opens; where there is room it stays.
    isSummaryAskedFor.value = false;
    change({ rightPane, selectedActivityId: undefined });
  }

  // ---- Files that the conversation names ----

  function preview(request: ResourcePreviewRequest): void {
    const { resource, previewOnly } = request;
    // While the products are not known yet, nothing is found among them and the file falls to the
    // working directory.
    const isProduct = findProductResource(resource, products.value ?? []) !== undefined;
    const sourceGroup = request.sourceGroup ?? (isProduct ? 'products' : 'workingDirectory');
    // Decides whether the list stays visible next to the file. A product opened while the pane is
    // closed gets 'preview'; with the files pane already open it gets 'overview'. previewOnly
    // forces 'preview' in either case.
    const hasListBeside =
      request.sourceGroup === 'workingDirectory' || (pane.value === 'files' && sourceGroup === 'products');
    show(
      { previewRequest: { ...request, sourceGroup } },
      {
        activeGroup: sourceGroup,
        mode: hasListBeside && !previewOnly ? 'overview' : 'preview',
        selectedResourceId: resource.resourceId,
      },
    );
  }

  function locate(request: ResourceLocationRequest | PathLocationRequest): void {
    const workingDirectory = chat.agentWorkingDirectory;
    if ('resource' in request) {
      const { resource } = request;
      const product = findProductResource(resource, products.value ?? []);
      // Passes on the product and not the resource asked for: the ids may differ, and the watcher
      // on the products looks the selection up by id.
      if (product) return preview({ resource: product, trigger: request.trigger, sourceGroup: 'products' });
      if (isOutsideWorkingDirectory(resource, workingDirectory)) return void openOutside(resource);
    } else {
      const { pathReference, revealIfOutsideWorkingDirectory } = request;
      const isInside = isPathWithinDirectory(workingDirectory, pathReference.sourceText);
      // Without the flag even a path outside the folder goes on to the tree.
      if (revealIfOutsideWorkingDirectory && !isInside) {
        return void revealFile(pathReference.sourceText);
      }
    }
    show(
      { locationRequest: { ...request, ...(workingDirectory !== undefined && { workingDirectory }) } },
      {
        activeGroup: 'workingDirectory',
        mode: 'overview',
        ...('resource' in request && { selectedResourceId: request.resource.resourceId }),
      },
    );
  }

  const openOutside = async ({ resourceId }: ResourceDescriptor): Promise<void> =>
    reportUnopened(await chat.openLocalResource(resourceId));

  // ---- What the workbench asks for ----

  const showDiff = (request: DiffPreviewRequest): void =>
    show(
      { diffPreviewRequest: request },
      { activeGroup: 'workingDirectory', mode: 'overview', selectedResourceId: undefined },
    );

  function showGroup(activeGroup: WorkbenchGroup): void {
    // Only a file that is shown has the button that ends it.
    isFullscreen.value = false;
    show({}, { activeGroup, mode: 'overview' });
  }

  async function returnFocus(): Promise<void> {
    // Waits for the DOM to be updated, since the trigger may be removed by the very change that
    // came before.
    await nextTick();
    if (trigger?.isConnected) trigger.focus();
    else focusComposer();
  }

  function back(): void {
    shown.value = {};
    isFullscreen.value = false;
    change({ mode: 'overview' });
    // Unlike close, this does not fall back to the composer: the pane stays open, so the focus is
    // left where it is when the trigger is gone.
    if (trigger?.isConnected) void returnFocus();
  }

  function close(): void {
    isFullscreen.value = false;
    change({ rightPane: 'none', selectedActivityId: undefined });
    void returnFocus();
  }

  // Reads the products again as well; the other places that raise the number leave them alone.
  function refresh(): void {
    refreshRevision.value++;
    void reload();
  }

  /** An agent may have written files, also that of another chat. A short turn is never seen running. */
  const endedTurnIds = computed(() =>
    (chat.snapshot?.runtimes ?? []).flatMap(({ currentTurn: turn }) =>
      turn && turn.status !== 'running' ? [turn.turnId] : [],
    ),
  );
  watch(endedTurnIds, (turnIds, former) => {
    // Only an id that was not among the ended ones before counts. Several turns that end together
    // raise the number once, and one that drops out of the list does not raise it.
    if (turnIds.some((turnId) => !former.includes(turnId))) refreshRevision.value++;
  });
  watch(
    () => chat.workingDirectoryMissing,
    () => refreshRevision.value++,
  );
  /** The user may have changed some too, in another program. */
  const listening = new AbortController();
  // The controller serves as the options object: its signal property is what removes the listener
  // on abort.
  window.addEventListener('focus', () => refreshRevision.value++, listening);
  onScopeDispose(() => listening.abort());

  /** What was selected among the products may be gone, or known only now. */
  watch([products, layout], ([items, current]) => {
    // Undefined products are still being loaded and must not cost the user his selection; an empty
    // list is an answer and does clear it.
    if (!items || current?.rightPane !== 'files' || current.activeGroup !== 'products') return;
    if (!current.selectedResourceId) return;
    const product = items.find(({ resource }) => resource.resourceId === current.selectedResourceId);
    const { previewRequest } = shown.value;
    if (!product) {
      shown.value = {};
      change({ selectedResourceId: undefined });
    } else if (previewRequest?.resource.resourceId !== product.resource.resourceId) {
      // Rebuilds the preview when the layout remembers a product but the request was reset, as
      // after a change of session. A request that already shows this product is left as it is,
      // along with its trigger.
      shown.value = { previewRequest: { resource: product.resource, sourceGroup: 'products' } };
    }
  });

  return {
    layout,
    pane,
    change,
    products,
    shown,
    isFullscreen,
    refreshRevision,
    preview,
    locate,
    showDiff,
    showGroup,
    back,
    close,
    refresh,
    // From another pane this switches to the files and keeps their group, mode and selection; it
    // closes only when the files are already showing.
    toggleFiles: () => (pane.value === 'files' ? close() : change({ rightPane: 'files' })),
    isSummaryShown,
    toggleSummary,
    showDetail,
  };
}
