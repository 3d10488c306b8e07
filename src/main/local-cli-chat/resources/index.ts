/** The files of this computer, as far as pages, paired browsers and agents' output name them. */
import { join } from 'node:path';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { ResolveInlineMedia, ResolveResource } from '../adapters/unified/local-resources.ts';
import type { ResourceOwner } from '../authentication/resource-owner.ts';
import type { Chat } from '../contract/chat.ts';
import type { SessionIndex } from '../history/index.ts';
import { createApplicationCatalog } from './application-catalog.ts';
import { serveLocalMedia } from './local-media.ts';
import { type ChatOfFile, LocalResourceRegistry } from './local-resource-registry.ts';
import { createResourceOperations } from './resource-operations.ts';
import { WorkingDirectoryTree } from './working-directory-tree.ts';

export { type ChatOfFile, LocalResourceRegistry };
export { isUntracked } from './git.ts';
export { deriveProductResources, deriveProductResourcesNow } from './product-resources.ts';

export interface Resources {
  readonly registry: LocalResourceRegistry;
  /** For what agents say and no request asks for: it belongs to the page that is signed in. */
  readonly ofPage: {
    resolveResource: ResolveResource;
    createInlineMediaResolver(session: SessionRef): ResolveInlineMedia;
    materialize: ReturnType<LocalResourceRegistry['createInlineMediaMaterializer']>;
  };
  /** For what stored sessions name. */
  readonly ofSessions: {
    createResourceResolver(session: SessionRef, owner: ResourceOwner): ResolveResource;
    createInlineMediaResolver(session: SessionRef, owner: ResourceOwner): ResolveInlineMedia;
  };
}

type ServeResource = Parameters<Chat['desktop']['serveResources']>[0];

/** `serveOther` answers the addresses that name no file of the user's. */
export async function startResources(
  { desktop, account }: Chat,
  serveOther: ServeResource,
  isTemporary: (chat: ChatOfFile) => boolean,
): Promise<Resources> {
  const storageDirectory = join(desktop.folders.userData, 'local-cli/input-resources');
  const registry = new LocalResourceRegistry({ storageDirectory, isTemporary });
  await registry.initialize();
  account.onEnd(() => Promise.all([registry.clear(), registry.clearTemporary()]));
  desktop.exit.onExit(() => registry.clearTemporary());
  const windowId = () => account.context()?.windowId;
  desktop.serveResources(
    async (request) => (await serveOther(request)) ?? serveLocalMedia(request, registry, windowId()),
  );
  const ofOwner = <T>(resolve: (owner: number) => T): T | undefined => {
    const owner = windowId();
    return owner === undefined ? undefined : resolve(owner);
  };
  return {
    registry,
    ofPage: {
      resolveResource: (path, kind) => ofOwner((owner) => registry.createOutputResolver(owner)(path, kind)),
      createInlineMediaResolver: (session) => (media) =>
        ofOwner((owner) => registry.createInlineMediaResolver(owner, session)(media)),
      materialize: (media) => ofOwner((owner) => registry.createInlineMediaMaterializer(owner)(media)),
    },
    ofSessions: {
      createResourceResolver: (session, owner) => registry.createOutputResolver(owner, session),
      createInlineMediaResolver: (session, owner) => registry.createInlineMediaResolver(owner, session),
    },
  };
}

/** Opens the files of sessions to the pages. */
export function serveResources(
  { desktop, account, serve }: Chat,
  resources: LocalResourceRegistry,
  sessionIndex: Pick<SessionIndex, 'findSession'>,
): void {
  const { folders, services } = desktop;
  const tree = new WorkingDirectoryTree({
    resources,
    homeDirectory: folders.home,
    async resolveWorkingDirectory({ vendorType, nativeSessionId }) {
      return (await sessionIndex.findSession(vendorType, nativeSessionId, account.id()))?.workingDirectory;
    },
  });
  account.onEnd(() => tree.clear());
  serve(
    createResourceOperations({
      resources,
      tree,
      sessionIndex,
      openPath: (path) => services.opener.openPath(path),
      applications: createApplicationCatalog(services.opener),
    }),
  );
}
