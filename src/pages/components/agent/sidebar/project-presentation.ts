import { computed } from 'vue';
import type { Project } from '#shared-types/local-cli-chat/codecs.ts';
import { recentSessions, useLocalCliChatStore, type SessionGroupSelector } from '#pages/local-cli-chat/index.ts';
import { isPathWithinDirectory, isSameWorkingDirectory } from './working-directories.ts';

export const LONGEST_PROJECT_NAME = 100;

/** A project as lists and pickers show it. */
export interface ProjectPresentation {
  readonly groupKey: string;
  readonly projectId: string;
  readonly displayName: string;
  readonly workingDirectory: string;
  readonly rootPaths: readonly string[];
  readonly directoryExists: boolean;
  readonly count: number;
  readonly isPinned: boolean;
}

/** The projects that the user has not hidden: pinned ones first, then the newest. */
export function useLocalCliProjectPresentation() {
  const chat = useLocalCliChatStore();
  const projects = computed(() =>
    chat.projectCatalog.projects
      .filter(({ hidden }) => !hidden)
      .toSorted((a, b) => Number(b.pinned) - Number(a.pinned) || b.createdAt - a.createdAt || b.id.localeCompare(a.id))
      .map(presentationOf),
  );
  const projectIn = (workingDirectory: string | undefined): ProjectPresentation | undefined =>
    projects.value.find((project) => isSameWorkingDirectory(project.workingDirectory, workingDirectory));

  /** Also of a project that the user has removed from the list: its chats go on in it. */
  const projectNameOf = (workingDirectory: string | undefined): string | undefined =>
    chat.projectCatalog.projects.find(({ rootPaths }) =>
      rootPaths.some((root) => isSameWorkingDirectory(root, workingDirectory)),
    )?.name;

  /** That to which chats in this folder belong, if the user has removed it from the list. */
  function removedProjectAround(workingDirectory: string | undefined): Project | undefined {
    const [innermost] = chat.projectCatalog.projects
      .flatMap((project) => project.rootPaths.map((root) => ({ project, root })))
      .filter(({ root }) => isPathWithinDirectory(root, workingDirectory))
      .toSorted((a, b) => b.root.length - a.root.length);
    return innermost?.project.hidden ? innermost.project : undefined;
  }

  /** Where the new chat on screen is going to work; the sidebar marks that project. */
  function beginIn(workingDirectory: string | undefined): void {
    const project = projectIn(workingDirectory);
    chat.chooseWorkingDirectory(workingDirectory);
    void chat.selectSessionGroup(project ? selectorOf(project) : recentSessions, { load: false });
  }

  return { projects, projectIn, projectNameOf, removedProjectAround, beginIn };
}

const presentationOf = ({ id, name, rootPaths, directoryExists, count, pinned }: Project): ProjectPresentation => ({
  groupKey: `project:${id}`,
  projectId: id,
  displayName: name,
  workingDirectory: rootPaths[0]!,
  rootPaths,
  directoryExists: directoryExists ?? true,
  count,
  isPinned: pinned,
});

export const selectorOf = (project: ProjectPresentation): SessionGroupSelector => ({
  scope: 'project',
  groupKey: project.groupKey,
  displayName: project.displayName,
  projectId: project.projectId,
  workingDirectory: project.workingDirectory,
});
