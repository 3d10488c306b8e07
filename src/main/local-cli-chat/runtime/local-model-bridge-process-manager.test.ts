import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { type BridgeInvalidation, LocalModelBridgeProcessManager } from './local-model-bridge-process-manager.ts';

const READY = { type: 'ready', schemaVersion: 1, host: '127.0.0.1', port: 4321, protocolVersion: 1 };

/** A bridge that says these lines and lives on. */
const bridge = (script: string, readyTimeoutMs = 60_000) =>
  new LocalModelBridgeProcessManager({
    command: [process.execPath, '-e', `const ready = ${JSON.stringify(JSON.stringify(READY))};${script}`, '--'],
    workingDirectory: '/',
    readyTimeoutMs,
  });
const STAY = 'setInterval(() => {}, 1000);';

test('sessions share one bridge, and a stop tells nobody but them', async () => {
  const manager = bridge(`const [a, b] = [ready.slice(0, 9), ready.slice(9)];
    process.stdout.write(a); setTimeout(() => console.log(b), 50); ${STAY}`);
  const news: BridgeInvalidation[] = [];
  manager.subscribeInvalidation((invalidation) => news.push(invalidation));
  const [one, two] = await Promise.all([manager.ensureRunning(), manager.ensureRunning()]);
  expect([one.generation, two.generation, one.baseUrl]).toEqual([1, 1, 'http://127.0.0.1:4321']);

  await manager.stopAfter(() => expect(manager.ensureRunning()).rejects.toThrow('bridge_unavailable'));
  expect(one.assertCurrent).toThrow('bridge_unavailable');
  expect((await manager.ensureRunning()).generation).toBe(2);
  await manager.shutdown();
  await expect(manager.ensureRunning()).rejects.toThrow('bridge_unavailable');
  expect(news).toEqual([]);
});

test.each([
  ['ends', 'process.exit()', 'process_exited'],
  ['goes on talking', `console.log('more')`, 'protocol_violation'],
])('a bridge that %s is replaced', async (_, fault, reason) => {
  const folder = mkdtempSync(join(tmpdir(), 'bridge-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const sign = join(folder, 'now');
  const manager = bridge(`console.log(ready); const { existsSync, rmSync } = require('node:fs');
    const sign = ${JSON.stringify(sign)};
    setInterval(() => { if (existsSync(sign)) { rmSync(sign); ${fault}; } }, 10);`);
  const told = new Promise((resolve) => manager.subscribeInvalidation(resolve));
  const { signal } = await manager.ensureRunning();
  writeFileSync(sign, '');
  expect(await told).toEqual({ generation: 1, reason });
  expect(signal.aborted).toBe(true);
  expect((await manager.ensureRunning()).generation).toBe(2);
  await manager.shutdown();
});

test.each([
  ['another version', `console.log(ready.replace('Version":1}', 'Version":2}')); ${STAY}`, 'bridge_version_mismatch'],
  ['more than one line', `console.log(ready + '\\n' + ready); ${STAY}`, 'bridge_unavailable'],
  ['one member too many', `console.log(ready.replace('{', '{"extra":1,')); ${STAY}`, 'bridge_unavailable'],
  ['nothing', '', 'bridge_unavailable'],
])('a bridge that says %s is refused and ended', async (_, script, code) => {
  const manager = bridge(`${script}`);
  await expect(manager.ensureRunning()).rejects.toThrow(code);
  await manager.shutdown();
});

test('a bridge that is not ready in time is ended', async () => {
  const manager = bridge(`process.stdout.write(ready); ${STAY}`, 500);
  await expect(manager.ensureRunning()).rejects.toThrow('bridge_unavailable');
  await manager.shutdown();
});
