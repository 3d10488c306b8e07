import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { createInterface } from 'node:readline';
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { startVirtualDisplay, type VirtualDisplay } from '#desktop/virtual-display.ts';
import { bytesReply, jsonReply } from '#dev/kit/reply.ts';
import { startStandIn } from '#dev/kit/stand-in-server.ts';
import { startOnlineService } from '#dev/online-service/index.ts';
import { type Registry, startRegistry } from '#dev/registry/index.ts';
import { managedClis } from '#main/provisioning/managed-clis.ts';
import { askPage, PATIENT, processesOf } from './workbench/program.ts';

let folder: string;
let display: VirtualDisplay;
let registry: Registry;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'program-'));
  [display, registry] = await Promise.all([startVirtualDisplay(), startRegistry()]);
  for (const { packageName: name, pinnedVersion: version, command } of Object.values(managedClis)) {
    registry.publish({ name, version, bin: { [command]: 'agent' } }, { agent: `#!/bin/sh\necho ${version}\n` });
  }
});

afterAll(async () => {
  await Promise.all([display?.stop(), registry?.stop()]);
  rmSync(folder, { recursive: true, force: true });
});

interface Run {
  process: ChildProcess;
  errors: string[];
  /** Settles with the exit code. */
  ended: Promise<number | null>;
  started: Promise<Milestone>;
}

/** "ready" or "already_running". */
interface Milestone {
  event: string;
  debugPort: number;
}

/** The program as `npm start` runs it, with a home, a display and a package registry of its own. */
function run(profile: string, ...options: string[]): Run {
  const child = spawn(
    process.execPath,
    ['scripts/program.mjs', `--profile=${profile}`, '--json', '--debug-port=0', ...options],
    {
      stdio: ['ignore', 'pipe', 'pipe'],
      env: {
        ...process.env,
        DISPLAY: display.name,
        PATH: [join(process.execPath, '..'), process.env.PATH].join(delimiter),
        VARLUNE_NPM_REGISTRY: registry.url,
        npm_config_cache: join(folder, 'npm-cache'),
        DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere',
      },
    },
  );
  onTestFinished(() => void child.kill('SIGKILL'));
  const errors: string[] = [];
  createInterface(child.stderr).on('line', (line) => errors.push(line));
  const ended = once(child, 'close').then(([code]) => code as number | null);
  const started = new Promise<Milestone>((resolve, reject) => {
    createInterface(child.stdout).on('line', (line) => resolve(JSON.parse(line) as Milestone));
    void ended.then(() => reject(new Error(`It did not start: ${errors.join('\n')}`)));
  });
  started.catch(() => {});
  return { process: child, errors, started, ended };
}

async function openPage({ started }: Run): Promise<Page> {
  const browser: Browser = await chromium.connectOverCDP(`http://127.0.0.1:${(await started).debugPort}`, PATIENT);
  return browser.contexts()[0]!.pages()[0]!;
}

/** The page does the same by itself, and of two installations the later one wins. */
const installAgents = (page: Page) =>
  expect.poll(() => askPage(page, () => window.desktopApi!.runStartupPreflight())).toMatchObject({ success: true });

/** What the user sees on the screen. */
function openWindows(): number {
  const list = execFileSync('xprop', ['-display', display.name, '-root', '_NET_CLIENT_LIST'], { encoding: 'utf8' });
  return list.match(/0x/g)?.length ?? 0;
}

/** The end of the program takes the page with it, and its answer. */
const askAtTheEnd = (page: Page, call: () => Promise<unknown>): void => void page.evaluate(call).catch(() => {});

const nothingIsLeftOf = (profile: string) => expect.poll(() => processesOf(profile)).toEqual([]);

test('it starts once, comes back from hiding, and takes everything with it when it ends', async () => {
  const profile = join(folder, 'first');
  const program = run(profile);
  const page = await openPage(program);
  await installAgents(page);
  expect(await askPage(page, () => window.desktopApi!.startupBootstrap())).toEqual({ success: true });
  await expect.poll(() => askPage(page, () => window.desktopApi!.daemonStatus())).toMatchObject({ healthy: true });
  expect(processesOf(profile).join()).toContain('daemon/source/index.js');

  await askPage(page, () => window.desktopApi!.closeWindow());
  await expect.poll(openWindows).toBe(0);
  const second = run(profile);
  expect([await second.started, await second.ended]).toEqual([{ event: 'already_running' }, 0]);
  await expect.poll(openWindows).toBe(1);

  askAtTheEnd(page, () => Promise.all([window.desktopApi!.quitApp(), window.desktopApi!.quitApp()]));
  expect(await program.ended).toBe(0);
  await nothingIsLeftOf(profile);
  expect(readdirSync(join(profile, 'home/.varlune/daemon'))).toEqual(['source']);
});

test('it can be quit or killed while it installs, and the next start finds nothing in its way', async () => {
  registry.faults.set('GET /*', { ending: 'hang' });
  const endWhileInstalling = async (signal: 'SIGTERM' | 'SIGKILL', exitCode: number | null): Promise<void> => {
    const profile = join(folder, signal);
    const installing = run(profile, '--headless');
    await installing.started;
    await expect.poll(() => processesOf(profile).join()).toMatch(/npm\S* install/);
    for (let time = 0; time < 2; time++) installing.process.kill(signal);
    expect(await installing.ended).toBe(exitCode);
    await nothingIsLeftOf(profile);

    // As by a double click.
    const both = [run(profile, '--headless'), run(profile, '--headless')];
    const events = await Promise.all(both.map(async ({ started }) => (await started).event));
    expect(events.toSorted()).toEqual(['already_running', 'ready']);
    both[events.indexOf('ready')]!.process.kill('SIGINT');
    expect(await Promise.all(both.map(({ ended }) => ended))).toEqual([0, 0]);
    await nothingIsLeftOf(profile);
  };
  await Promise.all([endWhileInstalling('SIGTERM', 0), endWhileInstalling('SIGKILL', null)]);
});

test('a new version is loaded, checked and installed; a broken installer keeps nobody in', async () => {
  const profile = join(folder, 'first');
  const service = await startOnlineService({ secure: false });
  service.release.latestVersion = '2.0.0';
  let installer = Buffer.from('#!/bin/sh\nexit 1\n');
  const feed = await startStandIn({
    answer({ path }) {
      if (!path.endsWith('.json')) return bytesReply(installer);
      const sha512 = createHash('sha512').update(installer).digest('hex');
      return jsonReply(200, { version: '2.0.0', file: 'installer.sh', size: installer.length, sha512 });
    },
  });
  onTestFinished(() => service.stop());
  onTestFinished(() => feed.stop());

  const loadUpdate = async (): Promise<[Run, Page]> => {
    const program = run(profile, '--headless', `--service=${service.origin}`, `--update-feed=${feed.origin}`);
    const page = await openPage(program);
    await installAgents(page);
    expect(await askPage(page, () => window.desktopApi!.checkForUpdate())).toMatchObject({ status: 'ready' });
    return [program, page];
  };
  const [broken, brokenPage] = await loadUpdate();
  askAtTheEnd(brokenPage, () => window.desktopApi!.quitApp());
  expect(await broken.ended).toBe(0);

  const installed = join(folder, 'installed');
  installer = Buffer.from(`#!/bin/sh\necho "$@" > ${installed}\n`);
  const [program, page] = await loadUpdate();
  askAtTheEnd(page, () => window.desktopApi!.installUpdate());
  expect(await program.ended).toBe(0);
  expect(readFileSync(installed, 'utf8')).toContain(`scripts/program.mjs --profile=${profile}`);
  await nothingIsLeftOf(profile);
});

test('what keeps it from starting is told in one line', async () => {
  const taken = createServer();
  await new Promise<void>((resolve) => void taken.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void taken.close());
  const { port } = taken.address() as AddressInfo;
  writeFileSync(join(folder, 'file'), '');
  const blocked = join(folder, 'blocked');
  mkdirSync(join(blocked, 'home/.config/Varlune'), { recursive: true });
  writeFileSync(join(blocked, 'home/.config/Varlune/local-cli'), 'no folder can be made here');
  process.env.VARLUNE_CHROMIUM = '/missing/browser';
  const withoutBrowser = run(join(folder, 'browser'));
  delete process.env.VARLUNE_CHROMIUM;
  const { name } = display;
  display = { ...display, name: ':4321' };
  const withoutDisplay = run(join(folder, 'display'));
  display = { ...display, name };
  const cases: [Run, string][] = [
    [run(blocked), 'local-cli'],
    [withoutDisplay, 'Missing X server'],
    [withoutBrowser, 'VARLUNE_CHROMIUM names no program: /missing/browser'],
    [run(join(folder, 'port'), `--debug-port=${port}`), `Port ${port} is taken`],
    [run(join(folder, 'file/profile')), 'The profile folder cannot be written: '],
    [run(join(folder, 'service'), '--service=nowhere'), 'The address of the online service is no plain web address'],
  ];
  for (const [program, line] of cases) {
    expect(await program.ended).toBe(1);
    expect(program.errors).toEqual([expect.stringContaining(line)]);
  }
  await nothingIsLeftOf(blocked);
});
