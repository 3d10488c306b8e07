import {
  authenticationRequiredResult,
  errorResult,
  invalidRequestResult,
  succeeded,
} from '#shared-types/local-cli-chat/errors.ts';
import type { LocalCliChatChannels } from '#shared-types/local-cli-chat/operations.ts';
import type { PermissionMode, SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { CredentialChangeCoordinator } from '../credential-resolution/subscription-credential-change.ts';
import type { Chat } from '../contract/chat.ts';
import {
  createSessionMutations,
  type History,
  sessionMutationPort,
  type SessionMutationsOptions,
} from '../history/index.ts';
import type { Interaction } from '../interaction/index.ts';
import { catalogResult } from '../ipc/catalog-result.ts';
import { type GuardedOperations, type OperationRequest, ownerOf } from '../ipc/guarded-surface.ts';
import type { SessionNotifications } from '../notifications/index.ts';
import type { ProjectCoordinator } from '../projects/index.ts';
import { deriveProductResources } from '../resources/index.ts';

export interface ChatOperationsOptions
  extends Interaction, Pick<SessionMutationsOptions, 'selections' | 'resources' | 'draftDirectories'> {
  history: History;
  projects: ProjectCoordinator;
  notifications: SessionNotifications;
  credentialChanges: Pick<CredentialChangeCoordinator, 'handle'>;
}

/** What the page asks about its sessions, with the rules that no single service knows. */
export function createChatOperations(chat: Chat, options: ChatOperationsOptions) {
  const { interaction, execution, titles, permissions, selections } = options;
  const { history, projects, notifications, credentialChanges } = options;
  const { temporarySessions } = history;
  const mutations = sessionMutationPort(
    createSessionMutations(chat, history, {
      runtime: execution,
      activeMutation: titles,
      manualTitleFence: titles,
      deletionRuntime: interaction,
      selections,
      resources: options.resources,
      draftDirectories: options.draftDirectories,
    }),
  );
  const isTemporary = temporarySessions.isTemporary.bind(temporarySessions);

  /** Of a temporary session nothing can be changed that only stored ones have. */
  const ofStored =
    <Input extends { session: SessionRef }, Result>(change: (input: Input, accountId: string) => Result) =>
    (input: Input, { accountId }: OperationRequest) =>
      isTemporary(accountId, input.session) ? invalidRequestResult() : change(input, accountId);

  const listMessages = (input: Parameters<History['history']['listMessages']>[0], request: OperationRequest) =>
    temporarySessions.listMessages(request.accountId, input.session, () =>
      history.history.listMessages(input, ownerOf(request), request.accountId),
    );

  /** Every window shows the mode, whoever has changed it. */
  async function setDefaultPermissionMode(accountId: string, permissionMode: PermissionMode) {
    const written = await permissions.setDefaultPermissionMode(accountId, permissionMode);
    // Each message asks for the mode anyway before it leaves.
    await execution.followAccountMode().catch(() => {});
    const revision = chat.revisionClock.next();
    chat.outlet.emit([{ schemaVersion: 1, revision, type: 'permission_preferences.changed' }]);
    return written;
  }

  return {
    async getSnapshot({ accountId }) {
      const snapshot = interaction.getSnapshot();
      return snapshot.ok
        ? succeeded({ ...snapshot.data, unread: await notifications.readUnread(accountId) })
        : snapshot;
    },

    // ---- Lists and histories ----

    listSessionGroups: (input, { accountId }) => history.operations.listSessionGroups(input, accountId),
    async listSessions(input, { accountId }) {
      const { scope, projectId, ...page } = input;
      if (scope !== 'project') return history.operations.listSessions(input, accountId);
      if (projectId === undefined) return errorResult('project_not_found');
      const definitions = await catalogResult('project_catalog_unavailable', () => projects.definitions(accountId));
      if (!definitions.ok) return definitions;
      return history.index.listProjectSessions({ ...page, projectId }, definitions.data, accountId);
    },
    listMessages,
    async listProductResources({ session }, request) {
      const found = await listMessages({ session, itemsView: 'full' }, request);
      return found.ok ? succeeded(await deriveProductResources(found.data)) : found;
    },
    async listSubagentMessages(input, request) {
      const live = execution.getRuntimeSubagentTurns(input.session, input.activityId);
      return live ? succeeded(live) : history.history.listSubagentMessages(input, ownerOf(request), request.accountId);
    },

    // ---- Changes to stored sessions ----

    forkSession: (input, { accountId }) => mutations.forkSession(input, accountId),
    renameSession: ofStored(mutations.renameSession),
    archiveSession: ofStored(mutations.archiveSession),
    unarchiveSession: ofStored(mutations.unarchiveSession),
    deleteSession: ofStored(async (input: { operationId: string; session: SessionRef }, accountId) => {
      const deleted = await mutations.deleteSession(input, accountId);
      // It is gone, whether or not its mark can be taken away.
      if (deleted.ok) await notifications.forget(accountId, input.session).catch(() => {});
      return deleted;
    }),

    // ---- Permissions ----

    getPermissionPreferences: ({ accountId }) =>
      permissionResult(async () => succeeded(defaultModeOf(await permissions.read(accountId)))),
    setDefaultPermissionMode: ({ permissionMode }, { accountId, lease }) =>
      permissionResult(async () => {
        const written = await setDefaultPermissionMode(accountId, permissionMode);
        return lease.assertCurrent() ? succeeded(defaultModeOf(written)) : authenticationRequiredResult();
      }),
    /** What a session takes is the account's choice for the next ones too. */
    setPermissionMode: (input, { accountId, lease }) =>
      permissionResult(async () => {
        const { vendorType, nativeSessionId } = input.session;
        const isKnown =
          isTemporary(accountId, input.session) ||
          (await history.index.findSession(vendorType, nativeSessionId, accountId)) !== undefined;
        if (!isKnown) return errorResult('native_session_missing');
        // Stored first, or a message that is handed over meanwhile sets the session back to the former mode.
        await setDefaultPermissionMode(accountId, input.permissionMode);
        return lease.assertCurrent() ? interaction.execution.setPermissionMode(input) : authenticationRequiredResult();
      }),

    notifySubscriptionCredentialChanged(change) {
      credentialChanges.handle(change);
      return succeeded(undefined);
    },
  } satisfies GuardedOperations<LocalCliChatChannels>;
}

const defaultModeOf = ({ defaultPermissionMode }: { defaultPermissionMode: 'ask' | 'auto_safe' | 'full_access' }) => ({
  defaultPermissionMode,
});

const permissionResult = <Result>(work: () => Promise<Result>) =>
  work().catch(() => errorResult('permission_preference_unavailable', undefined, 'protocol', true));
