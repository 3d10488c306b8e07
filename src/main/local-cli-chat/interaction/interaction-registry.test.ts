import { expect, test } from 'vitest';
import type { InteractionRequest, InteractionResponse } from '#shared-types/local-cli-chat/messages.ts';
import { PermissionModeState } from '../adapters/permission-modes.ts';
import { newReducer } from '../runtime/testing/folded-session.ts';
import { InteractionRegistry } from './interaction-registry.ts';
import type { NativeInteraction } from '../contract/native-runtime.ts';

const allowOnce: InteractionResponse = { kind: 'permission', decision: 'allow_once' };

function setUp() {
  const registry = new InteractionRegistry();
  const log: string[] = [];
  const register = (runtimeInstanceId: string) => {
    const reducer = newReducer('claude_code', { runtimeInstanceId });
    const { session } = reducer.snapshot;
    return registry.registerRuntime({
      revisionClock: { current: () => 0, next: () => 0 },
      session,
      runtimeInstanceId,
      permission: new PermissionModeState(),
      getSnapshot: () => reducer.getSnapshot(),
      publishInteractions: (interactions) => {
        reducer.apply({ type: 'interaction.changed', interactions });
        log.push(`${runtimeInstanceId} waits for ${interactions.length}`);
      },
    });
  };
  const open = (nativeRequestId: string, more: Partial<NativeInteraction> = {}): InteractionRequest =>
    registry.open({
      runtimeInstanceId: 'runtime-1',
      nativeRequestId,
      request: { interactionId: '', kind: 'permission', subject: 'tool', scopes: ['once'] },
      respond: async () => void log.push(`${nativeRequestId} answered`),
      expire: () => void log.push(`${nativeRequestId} expired`),
      ...more,
    });
  const answer = (interactionId: string, response = allowOnce) =>
    registry.respond({ vendorType: 'claude_code', nativeSessionId: 'session-1' }, interactionId, response);
  return { registry, log, register, open, answer };
}

test('an answer reaches the agent once, and after the prompt is gone', async () => {
  const { registry, log, register, open, answer } = setUp();
  register('runtime-1');
  const { interactionId } = open('first');
  open('second');
  expect(registry.getRuntimeSnapshots()).toMatchObject([{ presentationState: 'waiting_interaction' }]);
  const tooMuch = await answer(interactionId, { kind: 'permission', decision: 'allow_session' });
  expect(tooMuch).toMatchObject({ error: { code: 'invalid_interaction_response' } });
  const answers = await Promise.all([answer(interactionId), answer(interactionId)]);
  expect(answers).toMatchObject([{ ok: true }, { error: { code: 'interaction_expired' } }]);
  expect(log.slice(3)).toEqual(['runtime-1 waits for 1', 'first answered']);

  const failing = open('third', { respond: () => Promise.reject(new Error('gone')) });
  expect(await answer(failing.interactionId)).toMatchObject({ error: { code: 'interaction_expired' } });
});

test('prompts end with their agent, or when it withdraws them', () => {
  const { registry, log, register, open } = setUp();
  expect(() => open('early')).toThrow('runtime_expired');
  const unregister = register('runtime-1');
  for (const id of ['first', 'second', 'third']) open(id);
  log.length = 0;
  registry.cancelNative('runtime-1', 'second');
  registry.cancelNative('runtime-1', 'unknown');
  register('runtime-2');
  expect(log).toEqual([
    'runtime-1 waits for 2',
    'second expired',
    'runtime-1 waits for 1',
    'first expired',
    'runtime-1 waits for 0',
    'third expired',
    'runtime-2 waits for 0',
  ]);
  unregister();
  expect(registry.getRuntimeSnapshots()).toMatchObject([{ runtimeInstanceId: 'runtime-2' }]);
  registry.clearAll();
  expect(registry.getRuntimeSnapshots()).toEqual([]);
});
