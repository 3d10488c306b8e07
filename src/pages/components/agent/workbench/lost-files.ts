import { computed } from 'vue';
import { pathRules, pathStyleOf } from '#app-shared/base/paths.ts';
import { useLocalCliChatStore } from '#pages/local-cli-chat/index.ts';
import { useFileDrafts } from '#pages/stores/file-drafts.ts';
import type { TreeNode } from './file-tree.ts';

/** Files that are gone while the user has unsaved text in them. Nothing but their rows leads to that. */
export function useLostFiles(childrenOf: (folder?: TreeNode) => readonly TreeNode[] | undefined) {
  const chat = useLocalCliChatStore();
  const drafts = useFileDrafts();
  /** Each key changes what is written, but not where. */
  const unsavedPaths = computed(() => drafts.unsaved.join('\0'));

  /** In the last folder on its way that is still there; nothing for a file that is there, or in a folder not yet read. */
  function rowOf(displayPath: string): { folder: TreeNode; row: TreeNode } | undefined {
    const rules = pathRules(pathStyleOf(displayPath));
    const directory = chat.agentWorkingDirectory;
    const way = directory && rules.relative(directory, displayPath);
    const names = way ? way.split('/') : [];
    let folder = childrenOf()?.[0];
    while (folder && names.length > 0) {
      const next = childrenOf(folder)?.find(({ entry }) => rules.key(entry.name) === rules.key(names[0]!));
      const isGone = !next || (names.length === 1 && next.entry.git?.status === 'deleted');
      if (isGone) return childrenOf(folder) && { folder, row: rowIn(folder, names.join('/'), displayPath) };
      folder = next;
      names.shift();
    }
    return undefined;
  }

  return computed(() => unsavedPaths.value.split('\0').flatMap((path) => rowOf(path) ?? []));
}

function rowIn({ path, level }: TreeNode, name: string, displayPath: string): TreeNode {
  const file = { name, kind: 'file' } as const;
  const resource = {
    ...file,
    resourceId: displayPath,
    displayPath,
    preview: 'text',
    availability: 'available',
  } as const;
  const entry = { ...file, entryId: displayPath, hidden: false, expandable: false, resource };
  return { entry, path: `${path}/${name}`, level: level + 1 };
}
