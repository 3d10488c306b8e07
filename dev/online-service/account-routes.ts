import { randomUUID } from 'node:crypto';
import { guideRoutes } from './guide-routes.ts';
import type { Device } from './records/account.ts';
import { newStamp } from './records/ids.ts';
import { type AccountCall, type Routes, ServiceError } from './routes.ts';
import type { Tokens } from './tokens.ts';

const MAXIMUM_DEVICES = 3;

export const accountRoutes = (tokens: Tokens): Routes<AccountCall> => ({
  'GET /account-self-service/profile': ({ account }) => account.profile,
  'PUT /account-self-service/profile': ({ account }, changes: { displayName?: string; avatarUrl?: string }) =>
    Object.assign(account.profile, changes),
  'POST /account-self-service/avatar': () => ({ avatarUrl: `/files/avatar-${newStamp()}.png` }),
  'POST /account-self-service/logout': ({ account }) => tokens.revoke(account.profile.email),
  'GET /permission/my': ({ account }) => account.permissions,

  'GET /workspace/default': ({ account }) => account.workspace,
  'PUT /workspace/{id}'(
    { account: { workspace } },
    { name, concurrencyStamp }: { name: string; concurrencyStamp: string },
  ) {
    if (concurrencyStamp !== workspace.concurrencyStamp)
      throw new ServiceError(409, 'App:Workspace:ConcurrencyConflict');
    return Object.assign(workspace, { name, concurrencyStamp: newStamp() });
  },

  ...guideRoutes,

  'GET /user-device': ({ account }) => account.devices,
  'POST /user-device/enroll'({ account }, enrolment: Pick<Device, 'machineId' | 'deviceName' | 'os'>) {
    const known = account.devices.find(({ machineId }) => machineId === enrolment.machineId);
    if (!known && account.devices.length >= MAXIMUM_DEVICES)
      throw new ServiceError(403, 'App:UserDevice:LimitReached', 'There are three devices already.');
    const device = { id: randomUUID(), ...enrolment, status: 'offline', lastSeenAt: new Date().toISOString() };
    if (known) Object.assign(known, enrolment);
    else account.devices.push(device);
    return { machineToken: `machine-${newStamp()}` };
  },
  'GET /user-device/{id}/agent-summary': () => ({ agentCount: 0, agents: [] }),
  'POST /user-device/{id}/revoke'({ account, parameters }) {
    account.devices = account.devices.filter(({ id }) => id !== parameters.id);
  },
});
