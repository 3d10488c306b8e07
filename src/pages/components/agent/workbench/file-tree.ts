/*
 * Keeps a lazily loaded folder tree for one session and flattens it into the rows a view shows.
 * Listings are stored by folder path and apart from the set of open folders, so a refresh can
 * replace nodes without closing anything. All requests go through `list`, which also maintains the
 * loading and failure state; `refresh`, `toggle` and `reveal` build on it. Reveals share one
 * scope, in which a newer reveal or a selection by the user overrides a reveal still under way.
 */
import { computed, reactive, ref, shallowReactive } from 'vue';
import { pathRules, pathStyleOf } from '#app-shared/base/paths.ts';
import { KeyedSerialQueue } from '#app-shared/base/queues.ts';
import { Scope } from '#app-shared/base/scope.ts';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import type { DirectoryEntry, DirectoryListing, SessionRef } from '#shared-types/local-cli-chat/codecs.ts';
import { useLocalCliChatStore } from '#pages/local-cli-chat/index.ts';
import { translate } from '#pages/messages/locale.ts';
import { useLostFiles } from './lost-files.ts';
import { pathReferenceSegments } from './path-reference.ts';
import { fileReasonKey } from './reasons.ts';
import type { LocationRequest } from './workbench-requests.ts';

export interface TreeNode {
  readonly entry: DirectoryEntry;
  /** Of all names from the top, each behind a "/". */
  readonly path: string;
  /** Counted from 1. */
  readonly level: number;
}

/**
 * Key of the top listing. A node's path is its folder's path plus a slash and a name, so no node
 * can have this key.
 */
const TOP = '';

/** The working directory of one session, as far as the user has opened it. */
export function useFileTree(session: SessionRef) {
  const chat = useLocalCliChatStore();
  /** By the path of the folder that holds them. */
  const listings = shallowReactive(new Map<string, readonly TreeNode[]>());
  // Closing a folder removes just its own path, so subfolders that were open are open again when
  // it is reopened.
  const openFolders = reactive(new Set<string>());
  const selectedPath = ref<string>();
  const hasFailed = ref(false);
  // A count and not a flag, because a refresh lists several folders at once and the first answer
  // must not end the loading state.
  const runningCount = ref(0);
  const order = new KeyedSerialQueue<string>();
  const reveals = new Scope();

  const childrenOf = (folder?: TreeNode): readonly TreeNode[] => listings.get(folder?.path ?? TOP) ?? [];
  const isOpen = ({ path }: TreeNode): boolean => openFolders.has(path);
  const withOpenChildren = (node: TreeNode): TreeNode[] =>
    isOpen(node) ? [node, ...rowsIn(node).flatMap(withOpenChildren)] : [node];
  // Passes on undefined for a folder that is not listed, where `childrenOf` would make it look
  // empty.
  const lostFiles = useLostFiles((folder) => listings.get(folder?.path ?? TOP));
  function rowsIn(folder: TreeNode): readonly TreeNode[] {
    const lost = lostFiles.value.flatMap((file) => (file.folder.path === folder.path ? file.row : []));
    // A lost file replaces a listed node of the same path, so no row appears twice, and comes
    // after the remaining children.
    return [...childrenOf(folder).filter(({ path }) => lost.every((row) => row.path !== path)), ...lost];
  }
  const nodes = computed(() => childrenOf().flatMap(withOpenChildren));

  async function list(folder?: TreeNode, targetResourceId?: string): Promise<DirectoryListing | undefined> {
    const { path, level } = folder ?? { path: TOP, level: 0 };
    const parentEntryId = folder?.entry.entryId;
    runningCount.value++;
    const answer = await order.run(path, () =>
      chat.listWorkingDirectoryEntries({
        session,
        ...(parentEntryId !== undefined && { parentEntryId }),
        ...(targetResourceId !== undefined && { targetResourceId }),
      }),
    );
    runningCount.value--;
    hasFailed.value = !answer.ok;
    if (!answer.ok) {
      // `toggle` relies on this: a folder without a listing after a refresh is one that could not
      // be read.
      listings.delete(path);
      return undefined;
    }
    // Under "/app" at level 1, the entry "src" becomes "/app/src" at level 2.
    const nodes = answer.data.items.map((entry) => ({ entry, path: `${path}/${entry.name}`, level: level + 1 }));
    // Happens just when there is no top listing yet, so that a later refresh does not reopen what
    // the user has closed.
    if (!folder && !listings.has(TOP)) for (const top of nodes) openFolders.add(top.path);
    listings.set(path, nodes);
    return answer.data;
  }

  /** Everything that is open, as it is now. The host keeps its names for what is still there. */
  async function refresh(folder?: TreeNode): Promise<void> {
    await list(folder);
    // Reads the children after the new listing is in, so folders that have disappeared are not
    // asked for. A folder that failed has no children left, which ends the descent there.
    await Promise.all(childrenOf(folder).filter(isOpen).map(refresh));
  }

  async function toggle(folder: TreeNode): Promise<void> {
    if (openFolders.delete(folder.path)) return;
    openFolders.add(folder.path);
    await refresh(folder);
    if (listings.has(folder.path)) return;
    // It may have been deleted since it was listed, which the others need not suffer for.
    openFolders.delete(folder.path);
    await refresh();
    // The refresh has overwritten the failure. If the folder is still among the rows, it exists
    // but cannot be read, so the failure is put back.
    hasFailed.value ||= nodes.value.some(({ path }) => path === folder.path);
  }

  function select({ path }: TreeNode): void {
    reveals.renew();
    selectedPath.value = path;
  }

  /** Opens the folders on the way. Nothing when the place is not there, which the user is told, or he has turned to another one. */
  async function reveal(request: LocationRequest): Promise<TreeNode | undefined> {
    const own = reveals.renew();
    const { workingDirectory = '' } = request;
    const isByPath = 'pathReference' in request;
    const top = await list(undefined, isByPath ? undefined : request.resource.resourceId);
    const names = isByPath ? pathReferenceSegments(request.pathReference, workingDirectory) : top?.targetPathSegments;
    const { key } = pathRules(pathStyleOf(workingDirectory));
    // The walk starts at the first top node, which `names` does not include: from "/app", the
    // names "src" and "main.ts" lead to "/app/src" and then "/app/src/main.ts".
    let [node] = childrenOf();
    for (const name of names ?? []) {
      if (!node || !own.isCurrent) break;
      openFolders.add(node.path);
      await list(node);
      // Names are compared by the path rules of the working directory, not letter by letter.
      node = childrenOf(node).find(({ entry }) => key(entry.name) === key(name));
    }
    // These cases end without a toast; a failed listing already shows in `hasFailed`.
    if (!own.isCurrent || hasFailed.value || names?.length === 0) return undefined;
    if (!node || !names) {
      // With names, the walk lost its way and the file is missing; without them, no path inside
      // the tree is known.
      uiToast.error(translate(fileReasonKey(names ? 'missing' : 'elsewhere')));
      return undefined;
    }
    selectedPath.value = node.path;
    return node;
  }

  return {
    nodes,
    isEmpty: computed(() => listings.get(TOP)?.length === 0),
    isLoading: computed(() => runningCount.value > 0),
    hasFailed,
    selectedPath,
    isOpen,
    refresh: () => refresh(),
    toggle,
    select,
    reveal,
    stopReveal: () => void reveals.renew(),
  };
}
