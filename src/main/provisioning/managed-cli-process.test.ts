import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { ManagedCliVersionVerifier } from './managed-cli-process.ts';
import { Programs } from './programs.ts';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'version-$(touch x)-'));
});
afterAll(() => rm(folder, { recursive: true, force: true }));

const agentThatRuns = async (script: string): Promise<string> => {
  const path = join(folder, 'codex');
  await writeFile(path, `#!/bin/sh\n${script}\n`);
  await chmod(path, 0o755);
  return path;
};
const createVerifier = () =>
  new ManagedCliVersionVerifier({
    programs: new Programs(),
    runtime: { nodePath: '', binDirectory: folder },
    env: process.env,
  });

test.each([
  ['echo "agent 1.2.3"', { ok: true, version: 'agent 1.2.3' }],
  ['exec sleep 30', { ok: false, kind: 'timeout' }],
  ['exec yes >&2', { ok: false, kind: 'process_failure', reason: 'stderr_limit_exceeded' }],
  ['echo broken >&2; exit 2', { ok: false, kind: 'process_failure', reason: 'non_zero_exit_with_stderr', exitCode: 2 }],
  ['echo " "', { ok: false, kind: 'empty_output' }],
])('an agent that runs %j', async (script, outcome) => {
  const path = await agentThatRuns(script);
  const verifier = createVerifier();
  const timeoutMs = script.includes('sleep') ? 100 : 10_000;
  expect(await verifier.verify('codex', path, timeoutMs)).toMatchObject(outcome);
  expect(await verifier.verify('codex', join(folder, 'missing'), timeoutMs)).toMatchObject({ kind: 'missing' });
});

test('a check ahead spares the next one, unless the agent did not answer', async () => {
  const count = join(folder, 'count');
  const path = await agentThatRuns(`echo >> '${count}'; [ $(wc -l < '${count}') -gt 1 ] && echo 1.2.3`);
  const verifier = createVerifier();
  const runs = async () => (await readFile(count, 'utf8')).length;
  verifier.verifyAhead('codex', path, 10_000);
  expect([await verifier.verify('codex', path, 10_000), await runs()]).toMatchObject([{ ok: true }, 2]);
  verifier.verifyAhead('codex', path, 10_000);
  expect([await verifier.verify('codex', path, 10_000), await runs()]).toMatchObject([{ ok: true }, 3]);
  expect([await verifier.verify('codex', path, 10_000), await runs()]).toMatchObject([{ ok: true }, 4]);
});
