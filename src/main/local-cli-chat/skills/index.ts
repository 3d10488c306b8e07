/** The skills that both agents find in the user's home. */
import { tmpdir } from 'node:os';
import type { PageRequest, PageResponse } from '#desktop/index.ts';
import { unlessAborted } from '#app-shared/base/abort.ts';
import { hostLocale, message } from '#app-shared/messages/messages.ts';
import { succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type { SkillErrorCode } from '#shared-types/skills.ts';
import type { Chat } from '../contract/chat.ts';
import { RecommendedSkillApiClient } from './recommended-skill-client.ts';
import { ClaudeSkillDisplayNames } from './skill-display-names.ts';
import { toSkillError } from './skill-error.ts';
import { LocalSkillManagementService, type SkillManagementOptions } from './skill-service.ts';
import { removeAbandonedSources } from './skill-sources.ts';

export interface Skills {
  /** For skills whose names in Claude Code nobody chose. */
  readonly displayNames: ClaudeSkillDisplayNames;
  /** Nothing for what is no icon. */
  serveIcon(request: PageRequest): Promise<PageResponse | undefined>;
}

/**
 * Builds the service, ties it to the account and registers the skill operations. What it returns
 * is for callers that need display names or icons without going through those operations.
 */
export function startSkills(
  { desktop, account, serve }: Chat,
  { invalidateDiscovery }: Pick<SkillManagementOptions, 'invalidateDiscovery'>,
): Skills {
  const { folders, onlineService, services } = desktop;
  // Not awaited, so starting does not wait for the clean-up. It looks in the same directory that
  // the service gets as its temporaryDirectory.
  void removeAbandonedSources(tmpdir());
  const service = new LocalSkillManagementService({
    homeDirectory: folders.home,
    codexHomeDirectory: folders.codexHome,
    userDataDirectory: folders.userData,
    temporaryDirectory: tmpdir(),
    recommended: new RecommendedSkillApiClient({ ...onlineService, currentAccountContext: account.context }),
    // Asks for the current account context at each call instead of keeping one. A request whose
    // windowId matches but whose authEpoch is from an earlier context is refused, and so is one
    // made when there is no context.
    isContextAuthorized({ windowId, authEpoch }) {
      const signedIn = account.context();
      return signedIn?.windowId === windowId && signedIn.authEpoch === authEpoch;
    },
    invalidateDiscovery,
  });
  account.onEnd((closed) => service.clearContext(closed));
  // A function, so that the title follows the locale at the time the dialog opens.
  const title = () => message(hostLocale(services.locale), 'localCliSkills.import.title');
  const selectFolders = () => services.dialogs.open({ title: title(), select: 'folder', multiple: true });
  const selectArchive = () =>
    services.dialogs.open({
      title: title(),
      select: 'file',
      filters: [{ name: 'Skill archives', extensions: ['zip'] }],
    });

  serve({
    listSkills: (wanted, request) => answer(() => service.listSkills(request, wanted)),
    inspectFolderImport: ({ replacement }, request) =>
      answer(async () => {
        // The wait for the dialog is tied to the signal of the request's lease, as the user may
        // leave the dialog open for longer than the request lasts.
        const paths = await unlessAborted(request.lease.signal, selectFolders());
        // An empty selection is no failure: the operation succeeds with undefined, and the service
        // is not called.
        return paths.length > 0 ? service.inspectFolders(request, paths, { replacement }) : undefined;
      }),
    inspectArchiveImport: ({ replacement, archivePath }, request) =>
      answer(async () => {
        // A path that came with the request skips the dialog. Otherwise the first selected file is
        // taken, and with none selected `path` is undefined, which again succeeds without data.
        const [path] =
          archivePath === undefined ? await unlessAborted(request.lease.signal, selectArchive()) : [archivePath];
        return path === undefined ? undefined : service.inspectFile(request, path, { replacement });
      }),
    inspectGitHubImport: ({ replacement, repositoryUrl }, request) =>
      answer(() => service.inspectRepository(request, repositoryUrl, { replacement })),
    // Whatever is left of the payload after `replacement` is passed on as the description of the
    // skill.
    inspectRecommendedImport: ({ replacement, ...skill }, request) =>
      answer(() => service.inspectRecommended(request, skill, { replacement }), 'recommended_skill_download_failed'),
    commitSkillImport: (commit, request) => answer(() => service.commitSkillImport(request, commit)),
    cancelSkillImport: ({ importSessionId }, request) =>
      answer(() => service.cancelSkillImport(request, importSessionId), 'skill_import_session_invalid'),
    removeSkill: (removal, request) => answer(() => service.removeSkill(request, removal)),
  });
  return {
    displayNames: new ClaudeSkillDisplayNames(folders.home),
    // Looks up `icons` on the service and calls handle as its method, so the caller can pass
    // serveIcon around freely.
    serveIcon: (request) => service.icons.handle(request),
  };
}

/**
 * Common ending of the operations above: a result is wrapped by succeeded, and a failure is thrown
 * again as a skill error. The code goes to toSkillError with the failure, so an operation can name
 * one that fits better than the default.
 */
async function answer<T>(work: () => Promise<T>, code: SkillErrorCode = 'skill_source_unavailable') {
  try {
    // The await has to stay inside the try; without it a rejected promise would get past the
    // catch.
    return succeeded(await work());
  } catch (failure) {
    throw toSkillError(failure, code);
  }
}
