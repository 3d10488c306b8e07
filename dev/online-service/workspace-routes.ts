import { newStamp } from './records/ids.ts';
import { workspaceRecordOf } from './records/workspace.ts';
import { type AccountCall, type Routes, ServiceError } from './routes.ts';

interface Change {
  concurrencyStamp: string;
  name?: string;
  confirmedName?: string;
}

export const workspaceRoutes: Routes<AccountCall> = {
  'GET /workspace/default': ({ account }) => workspaceRecordOf(account),
  'PUT /workspace/{id}': (call, { name, concurrencyStamp }: Change) => change(call, concurrencyStamp, { name }),
  'POST /workspace/{id}/archive'(call, { confirmedName, concurrencyStamp }: Change) {
    const { people, name } = call.account.workspace;
    if (people[0] !== call.account) throw new ServiceError(403, 'App:Workspace:OwnerRequired');
    if (confirmedName !== name) throw new ServiceError(400, 'App:Workspace:NameNotConfirmed');
    return change(call, concurrencyStamp, { status: 'archived' });
  },

  'GET /audit-log'({ account, query }) {
    const size = Number(query.get('pageSize') ?? 50);
    const start = (Number(query.get('page') ?? 1) - 1) * size;
    const { auditLog } = account.workspace;
    return { items: auditLog.slice(start, start + size), totalCount: auditLog.length };
  },
  'GET /app/memory'({ account, query }) {
    const search = query.get('search')?.toLowerCase() ?? '';
    return account.workspace.memories.filter(
      ({ scope, key, value }) =>
        scope === (query.get('scope') ?? scope) && `${key}\n${value}`.toLowerCase().includes(search),
    );
  },
  'GET /memory'({ account, query }) {
    const wanted = account.workspace.memories.filter(
      ({ scope, scopeId, key }) =>
        scope === (query.get('scope') ?? scope) &&
        scopeId === (query.get('scopeId') ?? scopeId) &&
        key.includes(query.get('keyFilter') ?? ''),
    );
    const items = wanted.map(({ key, value: content }) => ({ key, content }));
    return { items: items.slice(0, Number(query.get('maxResultCount') ?? 50)) };
  },
};

function change({ account }: AccountCall, concurrencyStamp: string, changes: object) {
  const { workspace } = account;
  if (concurrencyStamp !== workspace.concurrencyStamp) throw new ServiceError(409, 'App:Workspace:ConcurrencyConflict');
  Object.assign(workspace, changes, { concurrencyStamp: newStamp() });
  return workspaceRecordOf(account);
}
