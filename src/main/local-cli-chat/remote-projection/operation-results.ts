/*
 * Turns what the chat answered to an operation into the form that a paired browser gets.
 * projectRemoteOperationResult looks the operation up in a table, lets the entry there rewrite the
 * data with the given RemoteProjection, and hands the outcome to the codec, which has the last
 * word on its shape. An operation without an entry goes to the codec as it came.
 */
import type { SessionPage, SourceHealth } from '#shared-types/local-cli-chat/listings.ts';
import {
  businessCodecs,
  type RemoteOperation,
  type RemoteResult,
} from '#shared-types/local-cli-chat/remote-operations.ts';
import type { WorkspaceSessionPage } from '../history/session-index.ts';
import type { RemoteData } from '../remote-workspace/index.ts';
import { copied, given } from './members.ts';
import type { RemoteProjection } from './projection.ts';

type Projections = {
  readonly [Name in RemoteOperation]?: (data: RemoteData<Name>, projection: RemoteProjection) => unknown;
};

/**
 * Whatever such an operation answers is dropped here, and the codec gets an empty record in its
 * place.
 */
const nothing = (): object => ({});

/** For the answers that still are as this computer's own pages get them. The others the remote workspace makes. */
const projections: Projections = {
  getSnapshot: (snapshot, projection) => projection.workspace(snapshot),
  // draft and session are arrow functions held in fields, so they can be taken off the projection.
  // workspace, history and turns are methods and need the projection before the dot.
  createDraftSession: (draft, { draft: project }) => project(draft),
  setDraftProject: ({ draft }, { draft: project }) => ({ draft: project(draft) }),
  listMessages: (history, projection) => projection.history(history),
  listSubagentMessages: (turns, projection) => projection.turns(turns),
  listSessionGroups: (page, projection) => ({
    ...copied(page, 'nextCursor', 'hasMore', 'indexRevision'),
    items: page.items.map((group) => ({
      ...copied(group, 'groupKey', 'count', 'updatedAt'),
      displayName: projection.text(group.displayName),
    })),
    sourceHealth: health(page.sourceHealth, projection),
  }),
  // session throws for another vendor, so the entries must be Claude Code's by now: one other
  // would fail the whole page.
  listSessions: (page: SessionPage | WorkspaceSessionPage, projection) => ({
    ...copied(page, 'nextCursor', 'hasMore', 'indexRevision'),
    ...('catalogRevision' in page && copied(page, 'catalogRevision')),
    items: page.items.map((entry) => ({
      ...copied(entry, 'persistenceMode', 'temporaryState', 'titleSource', 'updatedAt', 'archived', 'vendorType'),
      ...('project' in entry && copied(entry, 'project')),
      session: projection.session(entry.session),
      title: projection.text(entry.title),
    })),
    sourceHealth: health(page.sourceHealth, projection),
  }),
  // The spread comes first, so that the projected session and error replace the raw ones.
  submitMessage: (answer, projection) => ({
    ...answer,
    ...given('session', answer.session, projection.session),
    ...('error' in answer && { error: projection.error(answer.error) }),
  }),
  listProductResources: ({ items, revision }, projection) => ({
    revision,
    items: items.map(({ resource, ...product }) => ({ ...product, resource: projection.resource(resource) })),
  }),
  renameSession: nothing,
  deleteSession: nothing,
  cancelTurn: nothing,
  respondToInteractionRequest: nothing,
  changeExecutionSelection: nothing,
  setPermissionMode: nothing,
  setDraftPermissionMode: nothing,
};

/** What the browser gets for what the chat has answered. Fails when that has no form for it. */
export async function projectRemoteOperationResult<Name extends RemoteOperation>(
  operation: Name,
  data: RemoteData<Name>,
  projection: RemoteProjection,
): Promise<RemoteResult<Name>> {
  const project = projections[operation];
  const projected = project ? await project(data, projection) : data;
  return businessCodecs.parseOperationResult(operation, projected) as RemoteResult<Name>;
}

function health({ sources }: SourceHealth, projection: RemoteProjection): unknown {
  // Other vendors count neither in the list nor in the status. Two own sources with one available
  // give 'partial', with both 'available'; none available, or no own source at all, gives
  // 'unavailable'.
  const own = sources.filter(({ vendorType }) => vendorType === 'claude_code');
  const available = own.filter(({ status }) => status === 'available').length;
  return {
    status: available === 0 ? 'unavailable' : available < own.length ? 'partial' : 'available',
    sources: own.map((source) => ({
      ...copied(source, 'vendorType', 'status'),
      ...('reason' in source && { reason: projection.error(source.reason) }),
    })),
  };
}
