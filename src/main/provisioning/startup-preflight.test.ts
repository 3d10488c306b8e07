import { expect, test } from 'vitest';
import { ManagedCliPreflightOperationError } from './managed-cli-preflight.ts';
import { ManagedCliRegistry } from './managed-cli-registry.ts';
import { managedClis } from './managed-clis.ts';
import { runStartupPreflight } from './startup-preflight.ts';

const installedNode = { installed: true as const, version: 'v24', path: '/node' };

/** Runs the steps over services that fail where `failures` says so. */
async function run(failures: Partial<Record<string, Error>>, passed: string[] = []) {
  const work: string[] = [];
  const news: string[] = [];
  const registry = new ManagedCliRegistry();
  // Only Claude has a launch target; Codex has none, which the test on skipped steps depends on.
  registry.register('claude_code', '/claude', '1.0.0');
  const fail = async (name: string): Promise<void> => {
    work.push(name);
    if (failures[name]) throw failures[name];
  };
  const services = {
    runtime: {
      // One entry does both: it makes the check report a missing runtime and the repair throw.
      // Without it the runtime is found, and "node" never appears in `work`.
      check: async () => (failures.node ? { installed: false as const } : installedNode),
      repair: () => fail('node'),
    },
    preflight: { run: (tool: keyof typeof managedClis) => fail(managedClis[tool].step) },
    registry: registry.asReader(),
    installDaemon: () => fail('daemon'),
    // The values keep the order in which the payload was written, giving for example "node
    // checking" or "node failed" and the message.
    publish: (_: string, payload: object) => void news.push(Object.values(payload).join(' ')),
    log: { info() {}, warn() {}, error() {} },
  };
  const previous = passed.map((step) => ({ step, status: 'ok' }));
  return { result: await runStartupPreflight(services, previous), work, news };
}

const noNetwork = new ManagedCliPreflightOperationError('codex', 'install', 'managed_cli_install_failed');

test('a runtime that cannot be repaired ends the run', async () => {
  const { result, work, news } = await run({ node: new Error('Node 运行时损坏且修复失败') });
  const error = 'Node 运行时损坏且修复失败';
  expect(result).toEqual({
    success: false,
    steps: [{ step: 'node', status: 'failed', error }],
    criticalFailure: { step: 'node', error },
  });
  // No agent was tried after the runtime failed.
  expect(work).toEqual(['node']);
  expect(news).toEqual(['node checking', 'node installing', `node failed ${error}`]);
});

test('one agent that fails does not keep the other from passing, but the daemon waits', async () => {
  const { result, work } = await run({ codex: noNetwork });
  expect(result).toMatchObject({
    success: false,
    steps: [{ step: 'node' }, { step: 'claude', status: 'ok' }, { step: 'codex', status: 'failed' }],
    criticalFailure: { step: 'codex', error: 'managed_cli_install_failed' },
    cliFailures: [noNetwork.failure],
  });
  // The daemon is absent, although Claude passed.
  expect(work).toEqual(['claude', 'codex']);
});

test('what passed before is skipped, an agent only while it can be launched', async () => {
  const { result, work, news } = await run({ daemon: new Error('no release') }, ['node', 'claude', 'codex']);
  // Codex passed before too, but it has no launch target now and is run again.
  expect(work).toEqual(['codex', 'daemon']);
  // Skipped steps still announce that they are done, without a "checking" before it.
  expect(news.slice(0, 2)).toEqual(['node done', 'claude done']);
  expect(result.criticalFailure).toEqual({ step: 'daemon', error: 'no release' });
  expect(result).not.toHaveProperty('cliFailures');
});

test('an unknown failure of an agent goes by the general code', async () => {
  const { result } = await run({ claude: new Error('disk on fire'), codex: noNetwork });
  // Both agents fail; Claude is named because it comes first in the list of tools, and its own
  // message gives way to the code.
  expect(result.criticalFailure).toEqual({ step: 'claude', error: 'managed_cli_verification_failed' });
  expect(result.cliFailures).toHaveLength(2);
});
