import { shallowRef } from 'vue';
import { Scope } from '#app-shared/base/scope.ts';
import type {
  PermissionMode,
  PermissionPreferences,
  ResultEnvelope,
  RuntimeSnapshot,
  SessionRef,
  VoidResult,
} from '#shared-types/local-cli-chat/codecs.ts';
import type { BridgeCalls } from './bridge-calls.ts';
import { sessionKeyOf, toSessionRef, type SessionKey } from './keys.ts';
import { createPendingChoices } from './pending-choices.ts';

/** How freely agents may act: one mode for the account, shown at once when it is chosen. */
export function createPermissionModes(calls: BridgeCalls) {
  const defaultPermissionMode = shallowRef<PermissionMode>();
  const pending = createPendingChoices<SessionKey, PermissionMode>();
  const latest = new Scope();

  async function load(): Promise<void> {
    const request = latest.renew();
    const reply = await calls.plain((api) => api.getPermissionPreferences());
    if (reply.ok && request.isCurrent) ({ defaultPermissionMode: defaultPermissionMode.value } = reply.data);
  }

  async function setDefaultPermissionMode(
    permissionMode: PermissionMode,
  ): Promise<ResultEnvelope<PermissionPreferences>> {
    const request = latest.renew();
    const operationId = crypto.randomUUID();
    const reply = await calls.plain((api) => api.setDefaultPermissionMode({ operationId, permissionMode }));
    if (reply.ok && request.isCurrent) ({ defaultPermissionMode: defaultPermissionMode.value } = reply.data);
    return reply;
  }

  function setPermissionMode(session: SessionRef, permissionMode: PermissionMode): Promise<VoidResult> {
    const operationId = crypto.randomUUID();
    const request = () =>
      calls.plain((api) => api.setPermissionMode({ operationId, session: toSessionRef(session), permissionMode }));
    return pending.change(sessionKeyOf(session), permissionMode, request, () => {
      latest.renew();
      defaultPermissionMode.value = permissionMode;
    });
  }

  /** A mode that could not be read is asked for again, rather than taken to be the safest one. */
  async function current(): Promise<PermissionMode> {
    if (!defaultPermissionMode.value) await load();
    return defaultPermissionMode.value ?? 'ask';
  }

  /** The mode under which the next turn of the session runs, or without one the first turn of a new chat. */
  function modeOf(session: SessionRef | undefined, runtime: RuntimeSnapshot | undefined): PermissionMode | undefined {
    const account = defaultPermissionMode.value;
    const chosen = session && pending.values.value.get(sessionKeyOf(session));
    if (chosen || !runtime) return chosen ?? account;
    const isRunning = runtime.currentTurn?.status === 'running';
    return isRunning || !account ? runtime.permissionMode : freerOf(runtime.permissionMode, account);
  }

  return { defaultPermissionMode, load, current, setDefaultPermissionMode, setPermissionMode, modeOf };
}

const byFreedom: readonly PermissionMode[] = ['ask', 'auto_safe', 'full_access'];

/** Never shows an agent safer than its next turn may be. */
const freerOf = (a: PermissionMode, b: PermissionMode): PermissionMode =>
  byFreedom.indexOf(a) > byFreedom.indexOf(b) ? a : b;
