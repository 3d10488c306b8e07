import { execFile } from 'node:child_process';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Registry, startRegistry } from './index.ts';
import { packTarball } from './tarball.ts';

let folder: string;
let registry: Registry;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'registry-'));
  const packed = packTarball({ 'package.json': '{"name": "from-folder", "version": "3.0.0"}' });
  await writeFile(join(folder, 'any.tgz'), packed);
  registry = await startRegistry({ folder });
});
afterAll(async () => {
  await registry.stop();
  await rm(folder, { recursive: true });
});

const npm = async (...command: string[]): Promise<string> => {
  const settings = ['--registry', registry.url, '--cache', join(folder, 'cache'), '--fetch-retries', '0', '--no-audit'];
  const { stdout } = await promisify(execFile)('npm', [...command, ...settings], { cwd: folder });
  return stdout.trim();
};

test('npm looks up and installs what is published, and refuses what does not fit its digest', async () => {
  registry.publish({ name: '@maker/agent', version: '1.0.0', bin: { agent: 'agent.js' } }, { 'agent.js': 'true' });
  registry.publish({ name: '@maker/agent', version: '0.9.0' }, {}, 'stable');
  registry.publish({ name: 'false-digest', version: '1.0.0', dist: { integrity: 'sha512-AAAA' } });

  expect(await npm('view', '@maker/agent', 'dist-tags.stable')).toBe('0.9.0');
  await npm('install', '--prefix', folder, '@maker/agent', 'from-folder');
  expect(await readFile(join(folder, 'node_modules/.bin/agent'), 'utf8')).toBe('true');
  await expect(npm('install', '--prefix', folder, 'false-digest')).rejects.toThrow('EINTEGRITY');
});

test('a lost download and a version taken back fail', async () => {
  registry.publish({ name: 'lost', version: '1.0.0' }, { 'large.txt': 'a'.repeat(100_000) });
  registry.faults.set('GET *.tgz', { half: true, times: 1 });
  await expect(npm('install', '--prefix', folder, 'lost')).rejects.toThrow();
  await npm('install', '--prefix', folder, 'lost');
  registry.unpublish('lost', '1.0.0');
  await expect(npm('view', 'lost@1.0.0', '--json')).rejects.toThrow('E404');
});
