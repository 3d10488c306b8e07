/*
 * Runs ScriptRuntime against a real temporary folder, with shell scripts posing as Node and as the
 * Windows unpacker, so that installs start real child processes. Every test gets a new folder with
 * an empty archive directory, and runtimeOn builds a runtime whose progress events are collected
 * in the shared `stages`. A test first puts archives in place, then installs, and compares the
 * stages, the results and what check finds on disk.
 */
import { execFileSync } from 'node:child_process';
import { chmod, mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { delay } from '#app-shared/base/clock.ts';
import { Programs } from './programs.ts';
import { ScriptRuntime, type ScriptRuntimeOptions } from './script-runtime.ts';

let folder: string;
let directory: string;
let archiveDirectory: string;
let stages: string[];

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'script-runtime-'));
  directory = join(folder, 'node');
  archiveDirectory = join(folder, 'archives');
  stages = [];
  await mkdir(archiveDirectory);
});
afterEach(() => rm(folder, { recursive: true, force: true }));

/**
 * The architecture is fixed to x64, whatever machine runs the tests. The options of a test are
 * spread last, so they win over these defaults.
 */
const runtimeOn = (platform: NodeJS.Platform, options: Partial<ScriptRuntimeOptions> = {}) =>
  new ScriptRuntime({
    directory,
    archiveDirectory,
    programs: new Programs(),
    // An event without a stage is kept as an empty text, so it would show up in the comparisons
    // instead of vanishing.
    publish: (_, payload) => void stages.push('stage' in payload ? payload.stage : ''),
    hasMainWindow: () => true,
    log: { info() {}, warn() {}, error() {} },
    platform,
    arch: 'x64',
    ...options,
  });

async function writeProgram(path: string, script: string): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, `#!/bin/sh\n${script}\n`);
  await chmod(path, 0o755);
}

async function packRuntime(name: string, version: string): Promise<void> {
  const content = join(folder, 'content', name);
  await writeProgram(join(content, 'bin/node'), `echo ${version}`);
  await writeProgram(join(content, 'lib/node_modules/npm/bin/npm-cli.js'), '');
  // A relative link, as the copy into the runtime's folder must carry links along and not just
  // plain files.
  execFileSync('ln', ['-sf', '../lib/node_modules/npm/bin/npm-cli.js', join(content, 'bin/npm')]);
  execFileSync('tar', ['-czf', join(archiveDirectory, `${name}.tar.gz`), '-C', join(folder, 'content'), name]);
}

/** Stands in for 7-Zip: unpacks one runtime, but only from its second call on. */
const SLOW_SEVEN_ZIP = `
staging=$(echo "$4" | cut -c3-)
if ! [ -e "$0.called" ]; then touch "$0.called"; exec sleep 60; fi
content="$staging/$(basename "$6" .zip)"
mkdir -p "$content/node_modules/npm/bin"
touch "$content/node_modules/npm/bin/npm-cli.js"
printf '#!/bin/sh\\necho v24-win' > "$content/node.exe"
chmod +x "$content/node.exe"`;

test('the archive of this system is installed, over a damaged runtime too', async () => {
  // Each archive prints another version, so the version found later proves which of the three was
  // unpacked.
  await packRuntime('node-v24-darwin-x64', 'v24-darwin');
  await packRuntime('node-v24-linux-arm64', 'v24-arm');
  await packRuntime('node-v24-linux-x64', 'v24-linux');
  const runtime = runtimeOn('linux');
  expect(await runtime.check()).toEqual({ installed: false });
  expect(await runtime.install()).toEqual({ success: true });
  expect(stages).toEqual(['extract', 'verify', 'done']);

  // An executable that is there but fails makes check answer "not installed". The file beside it
  // must outlive the repair, which copies over the folder and does not empty it.
  await writeProgram(runtime.nodePath, 'exit 1');
  await writeFile(join(directory, 'bin/claude'), 'installed into the runtime');
  expect(await runtime.check()).toEqual({ installed: false });
  const ready = await runtime.ensure((stage) => void stages.push(stage));
  expect(ready).toEqual({ success: true, nodePath: runtime.nodePath, npmPath: runtime.npmPath });
  expect(await runtime.check()).toEqual({ installed: true, version: 'v24-linux', path: join(directory, 'bin/node') });
  expect(await readFile(join(directory, 'bin/claude'), 'utf8')).toBe('installed into the runtime');

  // Node itself still runs here; the missing npm alone makes the runtime count as not installed.
  await rm(join(directory, 'lib'), { recursive: true });
  expect(await runtime.check()).toEqual({ installed: false });
});

test('on Windows a second installation ends the first and takes the right archive', async () => {
  // Empty files will do, because the script looks at the archive's name and not its content.
  await writeFile(join(archiveDirectory, 'node-v24-darwin-x64.tar.gz'), '');
  await writeFile(join(archiveDirectory, 'node-v24-win-x64.zip'), '');
  const sevenZip = join(folder, '7z');
  // The arguments arrive as x, -y, -aoa, -o<staging>, --, archive. So the script finds the staging
  // folder in $4 after cutting off "-o", and the archive in $6.
  await writeProgram(sevenZip, SLOW_SEVEN_ZIP);
  const runtime = runtimeOn('win32', { sevenZip: [sevenZip] });
  const first = runtime.install();
  // The marker shows that the first unpacker is running. Without this wait the second install
  // could be the one that gets the sleeping call.
  while (!(await readdir(folder)).includes('7z.called')) await delay(5);

  expect(await runtime.install()).toEqual({ success: true });
  // The unpacker was killed while it slept, so it has neither an exit code nor error output to
  // report.
  expect(await first).toEqual({ success: false, error: '解压失败，退出码: null' });
  expect(await runtime.check()).toEqual({ installed: true, version: 'v24-win', path: join(directory, 'node.exe') });
});

test('a missing or broken archive is told', async () => {
  const runtime = runtimeOn('linux');
  const missing = '找不到内置 Node.js 安装包（平台: linux, 架构: x64）';
  expect(await runtime.install()).toEqual({ success: false, error: missing });
  await writeFile(join(archiveDirectory, 'node-v24-linux-x64.tar.gz'), 'cut off');
  const { error } = await runtime.install();
  expect(error).toContain('gzip');
  // The set drops repeats, as error output may arrive in several chunks with a warning for each.
  // The leading "error" comes from the missing archive.
  expect([...new Set(stages)]).toEqual(['error', 'extract', 'warning']);
  await expect(runtime.repair()).rejects.toThrow('gzip');
});
