/** All that a paired browser may ask of the local chat, with what it gives and gets. */
import {
  identifierMatching,
  type Infer,
  integerValue,
  listOf,
  objectValue,
  oneOf,
  optional,
  record,
  refined,
  refuse,
  RuntimeCodecError,
  type Validator,
  variant,
} from '../codec.ts';
import { boolean, integer, name as id, text, utcTimestamp as time } from '../values.ts';
import { interactionResponse } from './messages.ts';
import { type RemoteBusinessCodecs, RemoteRelayProtocolError } from './remote-relay.ts';
import {
  fileName,
  remoteCodec,
  remoteDraft,
  remoteError,
  remoteEventCodec,
  remoteHistory,
  remoteProjectRef,
  remoteResource,
  remoteSession,
  remoteTurn,
  remoteUnread,
  remoteVendorType as vendorType,
  remoteWorkspace,
  temporaryState,
  titleSource,
} from './remote-runtime.ts';
import { permissionMode, persistenceMode } from './session.ts';

// ---- What several have in common ----

const nothing = record({});
const operationId = id;
const session = remoteSession;
const yes = oneOf(true);

const paging = { cursor: optional(id), indexRevision: optional(id), reloadIndex: optional(boolean) };
const catalogPaging = { ...paging, catalogRevision: optional(integer) };
const page = { hasMore: boolean, nextCursor: optional(id) };
const pageSize = integerValue(1, 200);
const smallPageSize = integerValue(1, 100);

const choice = { supplierId: id, modelId: id, requestedReasoningEffort: optional(id) };
const target = { session: optional(session), draftId: optional(id) };

const ofOneTarget = <T extends { session?: unknown; draftId?: unknown }>(validate: Validator<T>): Validator<T> =>
  refined(validate, (input) => {
    if ((input.session === undefined) === (input.draftId === undefined)) refuse('expected one target');
  });

/** What the user has typed, without the blanks around it. */
const typedName =
  (isInOrder: (typed: string, trimmed: string) => boolean): Validator<string> =>
  (value) => {
    const trimmed = typeof value === 'string' ? value.trim() : '';
    const isName =
      trimmed !== '' && !/[\u0000-\u001f\u007f]/.test(value as string) && isInOrder(value as string, trimmed);
    return isName ? trimmed : refuse('expected a name');
  };
const projectName = typedName((_, { length }) => length <= 100);
const sessionName = typedName(({ length }) => length <= 512);

/** One of two records: the one that has this member, or the other. */
const byMember =
  <With, Without>(key: string, withIt: Validator<With>, without: Validator<Without>): Validator<With | Without> =>
  (value) =>
    Object.hasOwn(objectValue(value), key) ? withIt(value) : without(value);

const sourceHealth = record({
  status: oneOf('available', 'partial', 'unavailable'),
  sources: listOf(
    variant('status', {
      available: record({ vendorType, status: oneOf('available') }),
      ...Object.fromEntries(
        (['unavailable', 'incompatible', 'denied', 'failed'] as const).map((status) => [
          status,
          record({ vendorType, status: oneOf(status), reason: remoteError }),
        ]),
      ),
    }),
  ),
});

const suppliers = listOf(
  record({
    supplierId: id,
    displayName: text,
    vendorType,
    compatibleModelIds: listOf(id),
    supplierKind: optional(oneOf('official', 'custom')),
    available: optional(boolean),
    models: optional(
      listOf(
        record({
          modelId: id,
          displayName: text,
          reasoningEfforts: listOf(id),
          modelGroup: optional(text),
          defaultReasoningEffort: optional(id),
          maximumContextWindowTokens: optional(integer),
          maximumOutputTokens: optional(integer),
        }),
      ),
    ),
  }),
);
const selectionOptions = record({
  suppliers,
  productDefaults: record({ claude_code: optional(record(choice)) }),
  catalogRevision: optional(integer),
  newSessionSelection: optional(record({ ...choice, vendorType })),
});

const project = record({
  projectId: id,
  name: text,
  directoryName: fileName,
  directoryExists: boolean,
  count: integer,
});
const changedProject = record({ project, catalogRevision: integer });
const directory = record({
  directoryId: id,
  name: ((value) => (value === '/' ? value : fileName(value))) as Validator<string>,
});

/** The lists of sessions, each with what it takes. */
export interface RemoteSessionsRequest {
  scope: 'all_recent' | 'project' | 'recent' | 'archived' | 'working_directory';
  pageSize: number;
  cursor?: string;
  indexRevision?: string;
  catalogRevision?: number;
  reloadIndex?: boolean;
  projectId?: string;
  groupKey?: string;
}
const sessionsRequest: Validator<RemoteSessionsRequest> = variant('scope', {
  recent: record({ scope: oneOf('recent'), pageSize, ...catalogPaging }),
  all_recent: record({ scope: oneOf('all_recent'), pageSize: smallPageSize, ...catalogPaging }),
  project: record({ scope: oneOf('project'), pageSize, ...catalogPaging, projectId: optional(id) }),
  archived: record({ scope: oneOf('archived'), pageSize, ...paging }),
  working_directory: record({
    scope: oneOf('working_directory'),
    pageSize,
    groupKey: identifierMatching(46, /^wd_[\w-]{43}$/, 'expected a group'),
    ...paging,
  }),
});

// ---- The operations ----

const operations = {
  getSnapshot: { input: nothing, result: remoteWorkspace },
  listSessionGroups: {
    input: record({ scope: oneOf('active', 'archived'), pageSize, ...paging }),
    result: record({
      items: listOf(record({ groupKey: id, displayName: text, count: integer, updatedAt: optional(time) })),
      indexRevision: id,
      sourceHealth,
      ...page,
    }),
  },
  listSessions: {
    input: sessionsRequest,
    result: record({
      items: listOf(
        record({
          session,
          persistenceMode,
          title: text,
          titleSource,
          archived: boolean,
          vendorType,
          temporaryState: optional(temporaryState),
          updatedAt: optional(time),
          project: optional(remoteProjectRef),
        }),
      ),
      indexRevision: id,
      sourceHealth,
      catalogRevision: optional(integer),
      ...page,
    }),
  },
  listMessages: { input: record({ session, itemsView: oneOf('summary', 'full') }), result: remoteHistory },
  listSubagentMessages: {
    input: record({ session, activityId: id, itemsView: oneOf('summary', 'full') }),
    result: listOf(remoteTurn),
  },
  listExecutionSelectionOptions: { input: nothing, result: selectionOptions },
  createDraftSession: {
    input: record({
      operationId,
      ...choice,
      permissionMode,
      persistenceMode: optional(persistenceMode),
      projectId: optional(id),
    }),
    result: remoteDraft,
  },
  submitMessage: {
    input: ofOneTarget(record({ operationId, text, resourceIds: listOf(id), ...target })),
    result: variant('status', {
      accepted: record({ status: oneOf('accepted'), session, turnId: id }),
      queued: record({ status: oneOf('queued'), session, queueItemId: id }),
      acceptance_unknown: record({
        status: oneOf('acceptance_unknown'),
        error: remoteError,
        session: optional(session),
      }),
    }),
  },
  cancelTurn: { input: record({ operationId, session, runtimeInstanceId: id, turnId: id }), result: nothing },
  stopSessionActivity: {
    input: record({ session, runtimeInstanceId: id, activityId: id }),
    result: record({ status: oneOf('accepted') }),
  },
  respondToInteractionRequest: {
    input: record({ operationId, session, interactionId: id, response: interactionResponse }),
    result: nothing,
  },
  getPermissionPreferences: { input: nothing, result: record({ defaultPermissionMode: permissionMode }) },
  listProductResources: {
    input: record({ session }),
    result: record({
      items: listOf(
        record({
          productId: id,
          source: oneOf('structured_file_event', 'explicit_registration'),
          readOnly: yes,
          sourceTurnId: id,
          sourceItemId: id,
          changeType: oneOf('created', 'modified', 'overwritten', 'moved', 'deleted', 'registered'),
          resource: remoteResource,
        }),
      ),
      revision: id,
    }),
  },
  getWorkspaceCapabilities: {
    input: nothing,
    result: record({
      workspaceRevision: oneOf(5, 6),
      projects: yes,
      directorySelection: yes,
      executionConfiguration: yes,
      fork: yes,
      finalFileSummary: yes,
      inlineImages: yes,
      newSessionSelection: optional(yes),
      sessionManagement: optional(yes),
      sessionReadState: optional(yes),
    }),
  },
  listProjects: {
    input: record({ pageSize: smallPageSize, ...catalogPaging, query: optional(text) }),
    result: record({ items: listOf(project), catalogRevision: integer, indexRevision: id, ...page }),
  },
  listProjectDirectories: {
    input: record({ pageSize: smallPageSize, directoryId: optional(id), cursor: optional(id) }),
    result: record({
      breadcrumbs: listOf(directory),
      items: listOf(directory),
      listingRevision: id,
      directory: optional(directory),
      parentId: optional(id),
      ...page,
    }),
  },
  createProject: {
    input: record({ operationId, name: projectName, directoryId: id }),
    result: byMember(
      'status',
      record({ status: oneOf('project_root_conflict'), existingProjectName: projectName }),
      changedProject,
    ),
  },
  updateProject: {
    input: byMember(
      'hidden',
      record({ operationId, projectId: id, hidden: yes }),
      record({ operationId, projectId: id, name: projectName }),
    ) as Validator<{ operationId: string; projectId: string; name?: string; hidden?: true }>,
    result: changedProject,
  },
  setDraftProject: {
    input: record({
      operationId,
      draftId: id,
      projectId: ((value) => (value === null ? value : id(value))) as Validator<string | null>,
    }),
    result: record({ draft: remoteDraft }),
  },
  changeExecutionSelection: { input: ofOneTarget(record({ operationId, ...choice, ...target })), result: nothing },
  resolveExecutionSelection: {
    input: record({ session }),
    result: variant('status', {
      resolved: record({ status: oneOf('resolved'), selection: record(choice), suppliers }),
      unavailable: record({ status: oneOf('unavailable'), suppliers }),
    }),
  },
  setNewSessionExecutionSelection: {
    input: record({ operationId, vendorType, ...choice }),
    result: selectionOptions,
  },
  setPermissionMode: { input: record({ operationId, session, permissionMode }), result: nothing },
  setDraftPermissionMode: { input: record({ operationId, draftId: id, permissionMode }), result: nothing },
  forkSession: { input: record({ operationId, session, turnId: id }), result: record({ operationId, session }) },
  renameSession: { input: record({ operationId, session, name: sessionName }), result: nothing },
  deleteSession: { input: record({ operationId, session }), result: nothing },
  getSessionUnreadState: { input: nothing, result: remoteUnread },
  markSessionRead: {
    input: record({ operationId, session, throughRevision: integer }),
    result: remoteUnread,
  },
} satisfies Record<string, { input: Validator<unknown>; result: Validator<unknown> }>;

export type RemoteOperation = keyof typeof operations;
export type RemoteInput<Name extends RemoteOperation> = Infer<(typeof operations)[Name]['input']>;
export type RemoteResult<Name extends RemoteOperation> = Infer<(typeof operations)[Name]['result']>;

export const isRemoteOperation = (operation: string): operation is RemoteOperation =>
  Object.hasOwn(operations, operation);

/** A browser hears that something is wrong, not where. */
export const businessCodecs: RemoteBusinessCodecs = {
  parseOperationInput: (operation, input) => inProtocol(() => checksOf(operation).input.parse(input)),
  parseOperationResult: (operation, result) => inProtocol(() => checksOf(operation).result.parse(result)),
  parseEvent: (event) => inProtocol(() => remoteEventCodec.parse(event)),
};

const codecs = Object.fromEntries(
  Object.entries(operations).map(([operation, { input, result }]) => [
    operation,
    { input: remoteCodec<unknown>(input), result: remoteCodec<unknown>(result) },
  ]),
);

function checksOf(operation: string) {
  const checks = Object.hasOwn(codecs, operation) ? codecs[operation] : undefined;
  if (!checks) throw new RemoteRelayProtocolError('type_denied');
  return checks;
}

function inProtocol<T>(check: () => T): T {
  try {
    return check();
  } catch (failure) {
    throw failure instanceof RuntimeCodecError ? new RemoteRelayProtocolError() : failure;
  }
}
