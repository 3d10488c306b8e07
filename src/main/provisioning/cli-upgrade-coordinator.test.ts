import { expect, test } from 'vitest';
import { ManualClock, settled } from '#app-shared/base/manual-clock.ts';
import { CliUpgradeCoordinator, isNewerCliVersion } from './cli-upgrade-coordinator.ts';
import type { CliPrepareRequest, CliPrepareResult } from './managed-cli-prepare.ts';

function coordinator(latest = '2.0.0') {
  const clock = new ManualClock();
  const states: string[] = [];
  const prepared: { request: CliPrepareRequest; finish: (result: CliPrepareResult) => void }[] = [];
  let pending: { state: 'ready' | 'rejected'; version: string } | undefined;
  const upgrades = new CliUpgradeCoordinator({
    latestVersion: async () => latest,
    readVersion: async (_, activePath) => `said by ${activePath}`,
    prepare: (request) => new Promise((finish) => void prepared.push({ request, finish })),
    readPending: async () => pending,
    onStateChanged: ({ tool, status, targetVersion }) =>
      void states.push(`${tool} ${status} ${targetVersion ?? ''}`.trim()),
    clock,
  });
  const cli = { activePath: '/agent', currentVersion: 'agent 1.0.0' };
  return { upgrades, clock, states, prepared, cli, setPending: (value: typeof pending) => (pending = value) };
}

const refusal = (reason: string) => ({ accepted: false, error: { code: 'request_failed', params: { reason } } });

test('a newer version is prepared, one tool at a time', async () => {
  const { upgrades, states, prepared, cli } = coordinator();
  expect(upgrades.requestPrepare('codex')).toEqual(refusal('not_registered'));
  expect(upgrades.requestPrepare('other')).toEqual(refusal('invalid_tool'));
  upgrades.register({ tool: 'codex', ...cli });
  upgrades.register({ tool: 'claude-code', ...cli });
  states.length = 0;

  expect(upgrades.requestPrepare('codex')).toEqual({ accepted: true });
  expect(upgrades.requestPrepare('claude-code')).toEqual({ accepted: true });
  expect(upgrades.requestPrepare('codex')).toEqual(refusal('already_running'));
  await settled();
  expect(states).toEqual(['codex checking', 'codex preparing 2.0.0']);
  prepared[0]!.finish({ success: true });
  await settled();
  prepared[1]!.finish({ success: false, error: { code: 'npm_error' }, rejectedVersion: '2.0.0' });
  await settled();
  expect(upgrades.getAllStates()).toEqual([
    { tool: 'codex', status: 'ready', currentVersion: '1.0.0', targetVersion: '2.0.0' },
    {
      tool: 'claude-code',
      status: 'failed',
      currentVersion: '1.0.0',
      targetVersion: '2.0.0',
      error: { code: 'npm_error' },
    },
  ]);

  upgrades.requestPrepare('claude-code', 'automatic');
  await settled();
  expect(prepared).toHaveLength(2);
  expect(states.at(-1)).toBe('claude-code failed 2.0.0');
  upgrades.requestPrepare('claude-code');
  await settled();
  expect(prepared).toHaveLength(3);
});

test('an agent that names no version is asked again before anything is compared', async () => {
  const { upgrades, states, prepared } = coordinator();
  upgrades.register({ tool: 'codex', activePath: '/agent-1.2.3', currentVersion: 'nightly' });
  upgrades.register({ tool: 'claude-code', activePath: '/agent', currentVersion: 'nightly' });
  upgrades.requestPrepare('codex');
  await settled();
  expect([states.at(-1), upgrades.getAllStates()[0]!.currentVersion]).toEqual(['codex preparing 2.0.0', '1.2.3']);
  prepared[0]!.finish({ success: true });
  upgrades.requestPrepare('claude-code');
  await settled();
  expect(upgrades.getAllStates()[1]).toMatchObject({
    status: 'failed',
    errorMessage: 'managed_cli_active_version_invalid',
  });
});

test('a reset cancels what runs and goes by the store again', async () => {
  const { upgrades, clock, states, prepared, cli, setPending } = coordinator();
  upgrades.register({ tool: 'codex', ...cli });
  upgrades.requestPrepare('codex');
  await settled();
  const { request, finish } = prepared[0]!;
  const reset = upgrades.cancelAndReset();
  expect(request.signal.aborted).toBe(true);
  await clock.advance(2500);
  await reset;
  expect(upgrades.requestPrepare('codex')).toEqual(refusal('already_running'));

  setPending({ state: 'ready', version: '1.5.0' });
  finish({ success: true });
  await settled();
  expect(states.slice(-2)).toEqual(['codex preparing 2.0.0', 'codex ready 1.5.0']);
  expect(upgrades.requestPrepare('codex')).toEqual({ accepted: true });
  upgrades.dispose();
  await settled();
  expect(upgrades.requestPrepare('codex')).toEqual(refusal('disposed'));
  expect(prepared).toHaveLength(1);
});

test.each([
  ['2.0.0', '1.9.9', true],
  ['1.10.0', '1.9.0', true],
  ['1.0.0', '1.0.0-beta.1', false],
  ['1.0.0', '2.0.0', false],
])('%s is newer than %s: %s', (candidate, current, isNewer) => {
  expect(isNewerCliVersion(candidate, current)).toBe(isNewer);
});
