import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import { systemClock } from '#app-shared/base/clock.ts';
import type { UnifiedEvent } from '#shared-types/local-cli-chat/events.ts';
import type { SessionRef, VendorType } from '#shared-types/local-cli-chat/session.ts';
import { installFakeClaude } from '#dev/agents/install-fake-claude.ts';
import { installFakeCodex } from '#dev/agents/fake-codex.ts';
import { CodexProcessManager } from '../adapters/codex/index.ts';
import { NativeInputMapper } from '../adapters/unified/native-input-mapper.ts';
import type { CredentialResolver } from '../credential-resolution/index.ts';
import { noopLocalCliDiagnostics } from '../diagnostics/index.ts';
import { CompositeNativeLaunch } from '../runtime/composite-native-launch.ts';
import { BatchingEventOutlet } from '../runtime/event-outlet.ts';
import type { NativeLaunchOptions } from '../runtime/native-launch.ts';
import { RuntimeLifecycleManager } from '../runtime/runtime-lifecycle-manager.ts';
import { credentials } from '../runtime/testing/launch-agent.ts';
import { NativeRuntimeFactory } from '../runtime/native-runtime-factory.ts';
import { SessionExecutionController, type SessionExecutionOptions } from './session-execution-controller.ts';
import { newDraft, storedSession, surroundings } from './testing/surroundings.ts';

let folder: string;
let controller: SessionExecutionController;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'sessions-'));
  vi.stubEnv('HOME', folder);
});
afterEach(() => controller.stopAll());
afterAll(async () => {
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true });
});

/** Sessions with the programs that stand in for the agents. */
async function start(vendorType: VendorType, own: Partial<SessionExecutionOptions> = {}) {
  const executablePath = vendorType === 'codex' ? await installFakeCodex(folder) : await installFakeClaude(folder);
  const outlet = new BatchingEventOutlet();
  const events: UnifiedEvent[] = [];
  outlet.setSink((batch) => void events.push(...batch));
  const launchPort = new CompositeNativeLaunch({
    codexHome: join(folder, 'codex-home'),
    codexProcessManager: new CodexProcessManager(),
    claudeSessions: {
      getSessionHistoryMessages: async () => ({ activityMessages: [] }),
      renameSession: async () => {},
    },
    isTrustedFolder: async () => true,
    loadClaudeSkillDisplayNames: async () => undefined,
  } as unknown as NativeLaunchOptions);
  const launches: string[] = [];
  const credentialResolver: CredentialResolver = {
    async resolve({ supplierId, modelId, operation }) {
      launches.push(operation);
      const credential = { ...credentials[vendorType], model: modelId };
      return { supplierId, vendorType, modelId, compatibleModelIds: [modelId], credential, capabilities: {} };
    },
  };
  controller = new SessionExecutionController(
    surroundings({
      clock: systemClock,
      outlet,
      lifecycle: new RuntimeLifecycleManager(),
      runtimeFactory: new NativeRuntimeFactory({
        credentialResolver,
        launchPort,
        diagnostics: noopLocalCliDiagnostics,
      }),
      managedCliRegistry: {
        getLaunchTarget: () => ({ ok: true, executablePath, registrationId: 'agent:1' }),
        getCapabilities: () => ({}) as never,
      },
      existingSessions: { resolve: async () => ({ ...storedSession, workingDirectory: folder }) },
      drafts: {
        get: () => ({ ...newDraft, vendorType, supplierId: `default:${vendorType}`, workingDirectory: folder }),
        titleOf: () => '',
        accepted: () => {},
      },
      nativeInputMapper: new NativeInputMapper({
        resources: { resolveForInput: async () => ({ ok: true, data: [] }) },
      }),
      ...own,
    }),
  );
  let operations = 0;
  const submit = async (text: string, session?: SessionRef): Promise<SessionRef> => {
    const target = session ? { session } : { draftId: 'draft' };
    const operationId = `operation-${++operations}`;
    const result = await controller.submitMessage({ operationId, text, resourceIds: [], ...target }, 1);
    expect(result).toMatchObject({ ok: true });
    return (result as { data: { session: SessionRef } }).data.session;
  };
  const ends = () => events.flatMap((event) => (event.type === 'turn.completed' ? [event.status] : []));
  const ended = (count: number) => vi.waitFor(() => expect(ends().length).toBe(count));
  return { submit, ends, ended, launches, events };
}

it.each(['claude_code', 'codex'] as const)(
  'carries a conversation with %s over a crash and a restart',
  async (vendorType) => {
    const { submit, ends, ended } = await start(vendorType);
    const session = await submit('say: one');
    await ended(1);
    const said = () => JSON.stringify(controller.getRuntimeSnapshot(session)?.currentTurn?.items);
    expect(said()).toContain('one');

    await submit('hang', session);
    await submit('say: behind', session);
    const { turnId } = controller.getRuntimeSnapshot(session)!.currentTurn!;
    expect(await controller.cancelTurn({ operationId: 'cancel', session, turnId })).toMatchObject({ ok: true });
    await ended(2);

    await submit('crash: 3', session);
    await ended(3);
    expect(ends()).toEqual(['completed', 'cancelled', 'interrupted']);
    await submit('say: two', session);
    await ended(4);
    expect(said()).toContain('two');

    const target = { supplierId: `default:${vendorType}` };
    await controller.configuration.applyRuntimeConfigurationChange({
      target,
      catalogRevision: 9,
      runtimeFieldsChanged: true,
    });
    expect(controller.getRuntimeSnapshot(session)?.processState).toBe('stopped');
    await submit('say: three', session);
    await ended(5);
    expect(said()).toContain('three');
  },
);

it('shows each answer with its message, also when the agent goes on by itself between two', async () => {
  const { submit, ended, events } = await start('claude_code');
  const session = await submit('bg: 50\nslow: 5');
  await submit('say: two', session);
  await submit('say: three', session);
  await ended(4);
  const turns = events.flatMap((event) => (event.type === 'turn.completed' ? [event.turnId] : []));
  const said = events.flatMap((event) =>
    event.type === 'item.completed' && event.item.type === 'assistant_message'
      ? event.item.parts.flatMap((part) => (part.type === 'text' ? [[turns.indexOf(event.turnId), part.text]] : []))
      : [],
  );
  expect(new Map(said as [number, string][])).toEqual(
    new Map([
      [0, 'word '.repeat(5)],
      [1, 'The task has ended.'],
      [2, 'two'],
      [3, 'three'],
    ]),
  );
});

it('starts a new chat anew when the credentials change before its first message', async () => {
  const { submit, ended, launches } = await start('claude_code', {
    onNativeSessionResolved: async () => void controller.configuration.markOfficialSubscriptionCredentialsStale(),
  });
  await submit('say: one');
  await ended(1);
  expect(launches).toEqual(['start', 'start']);
});
