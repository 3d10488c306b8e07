import type { ModelCatalogSnapshot } from '#shared-types/model-catalog.ts';
import { errorResult, LocalCliOperationError, type ResultEnvelope } from '#shared-types/local-cli-chat/errors.ts';
import type { ProjectList } from '#shared-types/local-cli-chat/listings.ts';
import type { ExecutionSelectionOptions } from '#shared-types/local-cli-chat/results.ts';
import type { RemoteInput, RemoteOperation } from '#shared-types/local-cli-chat/remote-operations.ts';
import { isSameSession, type SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { UnreadState } from '#shared-types/local-cli-chat/snapshots.ts';
import type { SessionIndex } from '../history/index.ts';
import type { DraftOperations } from '../interaction/drafts/draft-operations.ts';
import type { LocalCliChatOperations } from '../LocalCliChatHost.ts';
import type { RemoteDirectorySelector } from './directory-selector.ts';
import { withOwnValues } from './question-options.ts';
import {
  isRemoteExecutionContextCurrent,
  type RemoteExecutionContext,
  remoteFailure,
  requestOf,
} from './remote-context.ts';
import { RemoteProjects, type RemoteProjectsOptions } from './remote-projects.ts';
import { projectSuppliers } from './remote-suppliers.ts';

export interface RemoteServices extends RemoteProjectsOptions {
  /** Those that answer the page. */
  readonly operations: LocalCliChatOperations;
  readonly index: RemoteProjectsOptions['index'] &
    Pick<SessionIndex, 'findSession' | 'projectForEntry' | 'listWorkspaceSessions'>;
  readonly drafts: Pick<
    DraftOperations,
    | 'list'
    | 'assertRemoteDraftOwner'
    | 'updateDraftProject'
    | 'resolveDraftImplicitDirectory'
    | 'setDraftPermissionMode'
    | 'setProjectMetadata'
  >;
  readUnread(accountId: string): Promise<UnreadState>;
  getModelCatalog(accountId: string): Promise<ModelCatalogSnapshot>;
  /** Settles when all models are known. A browser may ask sooner than that after a sign-in. */
  modelsArrived(): Promise<unknown>;
  /** Nothing when it is not known. */
  getSubscriptionAvailability(accountId: string): Promise<boolean | undefined>;
}

/** Each answers its data, or fails. */
export type RemoteOperations = { readonly [Name in RemoteOperation]: (input: RemoteInput<Name>) => unknown };

/** What an operation answers, before anything is left out for the browser. */
export type RemoteData<Name extends RemoteOperation> = Awaited<
  ReturnType<ReturnType<typeof createRemoteOperations>[Name]>
>;

const capabilities = {
  workspaceRevision: 6,
  projects: true,
  directorySelection: true,
  executionConfiguration: true,
  fork: true,
  finalFileSummary: true,
  inlineImages: true,
  newSessionSelection: true,
  sessionManagement: true,
  sessionReadState: true,
} as const;

/** For one request. `check` fails once the browser has lost its access; it is asked after the waits. */
export function createRemoteOperations(
  services: RemoteServices,
  directories: RemoteDirectorySelector,
  context: RemoteExecutionContext,
  check: () => void,
) {
  const { operations: local, index, drafts } = services;
  const request = requestOf(context);
  const { accountId } = request;
  const projects = new RemoteProjects(services, accountId, check);

  // ---- What the browser may see ----

  const findEntry = async ({ vendorType, nativeSessionId }: SessionRef) =>
    vendorType === 'claude_code' ? index.findSession(vendorType, nativeSessionId, accountId) : undefined;

  async function assertSession(session: SessionRef): Promise<void> {
    if (!(await findEntry(session))) throw remoteFailure('session_not_visible');
    check();
  }

  const ofVisibleSession =
    <Input extends { session: SessionRef }, Data>(work: (input: Input) => Promise<Data>) =>
    async (input: Input): Promise<Data> => {
      await assertSession(input.session);
      return work(input);
    };

  /** Nothing for a session that the browser does not see. */
  async function withProject<Shown extends { session: SessionRef }>(shown: Shown, catalog: ProjectList) {
    const entry = await findEntry(shown.session);
    check();
    const project =
      entry &&
      index.projectForEntry(
        entry,
        catalog.projects.filter(({ hidden }) => !hidden),
      );
    return entry && { ...shown, ...(project && { project }) };
  }

  /** What was read while the access ended is not told. */
  async function listed<Page>(listing: Answer<Page>): Promise<Page> {
    const page = await dataOf(listing);
    if (isRemoteExecutionContextCurrent(context)) return page;
    throw new LocalCliOperationError('authentication', 'authentication_required');
  }

  async function unread(): Promise<UnreadState> {
    const { revision, sessions } = await services.readUnread(accountId);
    check();
    return { revision, sessions: sessions.filter(({ vendorType }) => vendorType === 'claude_code') };
  }

  /** A process that has slept and woken since is another one. */
  async function assertRuntime(session: SessionRef, runtimeInstanceId: string): Promise<void> {
    const { runtimes } = await listed(local.getSnapshot?.(request));
    const isLive = runtimes.some(
      (live) => isSameSession(live.session, session) && live.runtimeInstanceId === runtimeInstanceId,
    );
    if (!isLive) throw remoteFailure('runtime_not_found');
  }

  // ---- Models ----

  async function withCatalog(summaries: ExecutionSelectionOptions['suppliers']) {
    const catalog = await services.getModelCatalog(accountId);
    check();
    const suppliers = await projectSuppliers(summaries, catalog, () => services.getSubscriptionAvailability(accountId));
    check();
    return { suppliers, catalogRevision: catalog.catalogRevision };
  }

  async function selectionOptions() {
    await services.modelsArrived();
    const { suppliers, productDefaults, newSessionSelection } = await dataOf(
      local.listExecutionSelectionOptions?.(request),
    );
    const { claude_code } = productDefaults;
    return {
      ...(await withCatalog(suppliers)),
      productDefaults: claude_code ? { claude_code } : {},
      ...(newSessionSelection?.vendorType === 'claude_code' && { newSessionSelection }),
    };
  }

  return {
    getWorkspaceCapabilities: () => capabilities,

    async getSnapshot() {
      const { runtimes, ...snapshot } = await dataOf(local.getSnapshot?.(request));
      const catalog = await projects.catalog();
      const shown = await Promise.all(runtimes.map((runtime) => withProject(runtime, catalog)));
      return { ...snapshot, runtimes: shown.filter((runtime) => runtime !== undefined), unread: await unread() };
    },

    // ---- Projects and drafts ----

    listProjects: (input) => projects.page(input),
    listProjectDirectories: (input) => directories.list(input, context),
    createProject: ({ name, directoryId }) => projects.create(name, () => directories.resolve(directoryId, context)),
    updateProject: (input) => projects.update(input),

    async createDraftSession({ projectId, persistenceMode = 'persistent', ...input }) {
      const target = projectId === undefined ? undefined : await projects.prepare(projectId);
      await target?.assertCurrent();
      const { workingDirectory, project } = target ?? {};
      const draft = await dataOf(
        local.createDraftSession?.({ ...input, persistenceMode, ...(target && { workingDirectory }) }, request),
      );
      drafts.assertRemoteDraftOwner(draft.draftId);
      drafts.setProjectMetadata(draft.draftId, project);
      return { ...draft, ...(project && { project }) };
    },
    async setDraftProject({ draftId, operationId, projectId }) {
      const updated = drafts.updateDraftProject(draftId, operationId, async (draft) =>
        projectId === null
          ? projects.prepareDirectory(await drafts.resolveDraftImplicitDirectory(draft))
          : projects.prepare(projectId),
      );
      return { draft: await dataOf(updated) };
    },
    setDraftPermissionMode: (input) => dataOf(drafts.setDraftPermissionMode(input)),

    // ---- Lists and histories ----

    listSessionGroups: (input) => listed(local.listSessionGroups?.(input, request)),
    async listSessions({ scope, groupKey, ...input }) {
      if (scope !== 'all_recent' && scope !== 'project') {
        return listed(
          local.listSessions?.({ ...input, scope, ...(groupKey && { workingDirectory: groupKey }) }, request),
        );
      }
      const catalog = await projects.catalog();
      const page = await index.listWorkspaceSessions(
        { ...input, scope },
        catalog.projects,
        catalog.revision,
        accountId,
      );
      return listed(!page.ok && page.error.code === 'invalid_cursor' ? errorResult('history_changed') : page);
    },
    async listMessages(input) {
      const history = await dataOf(local.listMessages?.(input, request));
      return (await withProject(history, await projects.catalog())) ?? history;
    },
    listSubagentMessages: (input) => dataOf(local.listSubagentMessages?.(input, request)),
    listProductResources: (input) => dataOf(local.listProductResources?.(input, request)),

    // ---- Turns ----

    submitMessage: (input) => dataOf(local.submitMessage?.(input, request)),
    async respondToInteractionRequest(input) {
      const { session, interactionId, response } = input;
      const runtimes = response.kind === 'question' ? (await dataOf(local.getSnapshot?.(request))).runtimes : [];
      const asked = runtimes
        .find((live) => isSameSession(live.session, session))
        ?.interactions.find((interaction) => interaction.interactionId === interactionId);
      check();
      const answer = { ...input, response: withOwnValues(response, asked) };
      return dataOf(local.respondToInteractionRequest?.(answer, request));
    },
    async cancelTurn({ runtimeInstanceId, ...input }) {
      await assertRuntime(input.session, runtimeInstanceId);
      return dataOf(local.cancelTurn?.(input, request));
    },
    async stopSessionActivity(input) {
      await assertRuntime(input.session, input.runtimeInstanceId);
      return dataOf(local.stopSessionActivity?.(input, request));
    },

    // ---- Choices ----

    listExecutionSelectionOptions: selectionOptions,
    resolveExecutionSelection: ofVisibleSession(async (input) => {
      const resolved = await dataOf(local.resolveExecutionSelection?.(input, request));
      const { suppliers } = await withCatalog(resolved.suppliers);
      return resolved.status === 'resolved' ? { ...resolved, suppliers } : { status: 'unavailable', suppliers };
    }),
    async changeExecutionSelection(input) {
      if (input.session) await assertSession(input.session);
      else drafts.assertRemoteDraftOwner(input.draftId ?? '');
      return dataOf(local.changeExecutionSelection?.(input, request));
    },
    async setNewSessionExecutionSelection(input) {
      const lease = { ...request.lease, assertCurrent: () => isRemoteExecutionContextCurrent(context) };
      const answer = await local.setNewSessionExecutionSelection?.(input, { ...request, lease });
      check();
      await dataOf(answer);
      return selectionOptions();
    },
    getPermissionPreferences: () => dataOf(local.getPermissionPreferences?.(request)),
    setPermissionMode: ofVisibleSession((input) => dataOf(local.setPermissionMode?.(input, request))),

    // ---- Stored sessions ----

    renameSession: ofVisibleSession((input) => dataOf(local.renameSession?.(input, request))),
    deleteSession: ofVisibleSession((input) => dataOf(local.deleteSession?.(input, request))),
    forkSession: ofVisibleSession(async (input) => {
      const forked = await local.forkSession?.(input, request);
      const hasNoBoundary = forked?.ok === false && forked.error.message === 'fork_boundary_missing';
      return dataOf(hasNoBoundary ? errorResult('fork_boundary_missing') : forked);
    }),
    getSessionUnreadState: unread,
    markSessionRead: ofVisibleSession(async (input) => {
      await dataOf(local.markSessionRead?.(input, request));
      return unread();
    }),
  } satisfies RemoteOperations;
}

type Answer<Data> = ResultEnvelope<Data> | undefined | Promise<ResultEnvelope<Data> | undefined>;

/** What a local service refuses, the browser hears unchanged. */
async function dataOf<Data>(answer: Answer<Data>): Promise<Data> {
  const answered = await answer;
  if (!answered) throw remoteFailure('unsupported_capability');
  if (answered.ok) return answered.data;
  throw new LocalCliOperationError(answered.error.category, answered.error.code ?? 'request_failed', answered.error);
}
