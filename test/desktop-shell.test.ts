import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { createServer as createPlainServer } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import x11, { type Display, type TestExtension } from 'x11';
import { delay } from '#app-shared/base/clock.ts';
import { createCertificateTrust } from '#desktop/certificate-trust.ts';
import { browserFlags, findBrowser } from '#desktop/chromium/program.ts';
import { startDesktopShell, type DesktopShell, type ShellOptions, type ShellWindow } from '#desktop/index.ts';
import { startVirtualDisplay, type VirtualDisplay } from '#desktop/virtual-display.ts';
import { createTestCertificates } from '#dev/online-service/certificates.ts';
import { PATIENT } from './workbench/program.ts';

const ORIGIN = 'https://app.invalid';
const CONTROL = 0xffe3;
const F5 = 0xffc2;
const PAGE = `<!doctype html><title>Page</title><body style="margin: 0">
  <div data-window-drag style="height: 40px">Title <button>Close</button></div>
  <input id="field"><input id="picker" type="file">`;

/** Runs whatever the test pushes, and sends the result back. */
const PRELOAD = `var preload = { start(line) {
  window.line = line;
  window.early = line.requestSync('asked before any script');
  const parsed = new Promise((resolve) => addEventListener('DOMContentLoaded', resolve));
  line.onPush(async (text) => {
    const { id, code } = JSON.parse(text);
    await parsed;
    const result = await Promise.resolve().then(() => (0, eval)(code)).catch(String);
    line.request(JSON.stringify({ id, result }));
  });
} };`;

let display: VirtualDisplay;
let folder: string;

beforeAll(async () => {
  [display, folder] = await Promise.all([startVirtualDisplay(), mkdtemp(join(tmpdir(), 'desktop-shell-'))]);
});

afterAll(async () => {
  await display?.stop();
  await rm(folder, { recursive: true, force: true });
});

test('a closed window is only hidden and keeps its page; it can be moved, resized and copied from', async () => {
  const { shell, window, run, news } = await openWindow();
  const user = await openHands();
  await user.reach(window, run);
  expect(await run('[early, typeof preload, history.length]')).toEqual(['asked before any script', 'undefined', 1]);

  const { x, y } = await window.bounds();
  const moved = { x: x + 190, y: y + 150, width: 700, height: 500 };
  const dragged = async (): Promise<unknown> => {
    const bounds = await window.bounds();
    if (bounds.x !== x) return bounds;
    user.release();
    user.press(x + 300, y + 20);
    user.moveTo(x + 490, y + 170);
  };
  await expect.poll(dragged, { interval: 2000 }).toEqual(moved);
  user.release();

  await run('field.value = "kept"');
  for (let time = 0; time < 2; time++) {
    // A browser that is busy with the last time does not hear it.
    const close = async (): Promise<boolean> => {
      if (window.isVisible) await user.closeWindow();
      return window.isVisible;
    };
    await expect.poll(close, { interval: 2000 }).toBe(false);
    await eventually(() => user.windows()).toEqual([]);
    await eventually(() => run('document.visibilityState + field.value')).toBe('hiddenkept');
    await window.show();
    await eventually(() => window.isFocused).toBe(true);
    expect(await run('document.visibilityState + field.value')).toBe('visiblekept');
  }
  await Promise.all([window.hide(), window.show(), window.hide()]);
  await eventually(async () => [window.isVisible, await user.windows()]).toEqual([false, []]);
  await window.show();
  await eventually(() => window.isFocused).toBe(true);

  for (const state of ['maximized', 'normal', 'fullscreen', 'normal', 'minimized', 'normal'] as const) {
    await window.setState(state);
    await eventually(() => [window.state, news.at(-1)]).toEqual([state, state]);
  }

  await eventually(() => run('[innerWidth, innerHeight]')).toEqual([700, 500]);
  await eventually(() => window.bounds()).toEqual(moved);
  await user.reach(window, run);
  user.press(moved.x + 698, moved.y + 498);
  user.moveTo(moved.x, moved.y + 530);
  await eventually(() => window.bounds()).toEqual({ ...moved, width: 400, height: 532 });
  user.release();

  const picture = await window.screenshot();
  expect([await window.isImage(picture), await window.isImage(Buffer.from('text'))]).toEqual([true, false]);
  await window.copyImage(picture);
  expect(await run('navigator.clipboard.read().then(([item]) => item.types)')).toEqual(['image/png']);

  const { page } = window;
  await window.reload();
  await eventually(() => window.page).toBeGreaterThan(page!);
  expect(await run('field.value')).toBe('');

  await shell.quit();
  expect(window.isOpen).toBe(false);
});

test('text has its own menu, the keys of the browser lead nowhere, and those of the system do', async () => {
  const editMenu = { undo: 'U', redo: 'R', cut: 'X', copy: 'C', paste: 'V', delete: 'D', selectAll: 'A' };
  const onQuitRequest = vi.fn();
  const { window, run } = await openWindow({ editMenu, onQuitRequest });
  const user = await openHands();
  await user.reach(window, run);
  const { x, y } = await window.bounds();
  const click = (left: number, top: number, button: number): void => {
    user.press(x + left, y + top, button);
    user.release(button);
  };

  // A field for addresses does not tell its selection.
  await run('field.type = "email"; field.value = "some words"; onpointerup = () => (window.isReleased = true); 0');
  click(120, 50, 3);
  await eventually(() => run('window.isReleased')).toBe(true);
  const menu = `document.querySelector('[role=menu]:popover-open')`;
  await eventually(() => run(`${menu} !== null`)).toBe(true);
  const { left, bottom } = (await run(`${menu}.getBoundingClientRect()`)) as DOMRect;
  await run('window.isPressed = false; onpointerdown = () => (window.isPressed = true); 0');
  click(Math.round(left) + 30, Math.round(bottom) - 15, 1);
  await eventually(() => run(`[String(getSelection()), ${menu}]`)).toEqual(['some words', null]);
  expect(await run('window.isPressed')).toBe(false);

  const { page } = window;
  const pressKeys = async (): Promise<void> => {
    onQuitRequest.mockClear();
    for (const key of [F5, ...Buffer.from('ntwrq')]) await user.pressWithControl(key);
    await eventually(() => onQuitRequest.mock.calls.length).toBe(1);
    expect([(await user.windows()).length, window.page]).toEqual([1, page]);
  };
  await pressKeys();
  // A previewed web page has a process of its own, and so has another site in it.
  const frameOf = (host: string): string =>
    `<iframe src="http://${host}:${(site.address() as AddressInfo).port}/${host}" style="position: fixed; inset: 0">`;
  const site = createPlainServer(({ url }, response) => {
    response.setHeader('content-type', 'text/html').end(url === '/127.0.0.1' ? frameOf('localhost') : 'words');
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void site.close());
  await once(site, 'listening');
  await run(
    `document.body.innerHTML = '${frameOf('127.0.0.1')}'; new Promise((go) => (document.body.firstChild.onload = () => go()))`,
  );
  await eventually(async () => {
    click(100, 60, 1);
    return run('document.activeElement.tagName');
  }).toBe('IFRAME');
  await pressKeys();

  await window.openDeveloperTools();
  await eventually(() => user.windows()).toHaveLength(2);
});

test('only the top page of the program has the line to the host, and it cannot be led away', async () => {
  const outside: string[] = [];
  const { window, run, senders } = await openWindow({ onOutsideAddress: (url) => void outside.push(url) });

  const text = 'ä "quoted" \u2028 \ud83d\ude00 '.repeat(200_000);
  expect(await run(`line.request(${JSON.stringify(text)}).then((answer) => answer === ${JSON.stringify(text)})`)).toBe(
    true,
  );
  expect(await run('line.request("fail").catch((error) => error.message)')).toBe('refused by the host');
  expect(senders.at(-1)).toEqual({ window, page: window.page, url: `${ORIGIN}/`, mainFrame: true });

  // A frame of the same origin is as close as a frame can be; it also steals the address of synchronous requests.
  const inFrame = `new Promise((resolve) => {
    const frame = document.createElement('iframe');
    frame.src = '/frame';
    frame.onload = async () => {
      const scope = frame.contentWindow;
      const own = ['line', 'early', 'preload', 'tellHost', 'deliver'].filter((name) => name in scope);
      const reply = await scope.fetch('/-/line', { method: 'POST', headers: { 'x-page-key': '' }, body: 'stolen' });
      resolve([own, reply.status, await reply.text()]);
    };
    document.body.append(frame);
  })`;
  expect(await run(inFrame)).toEqual([[], 500, 'only the page of a window may ask']);

  const { page } = window;
  const foreign = 'URL.createObjectURL(new Blob(["<script>line.request(1)</script>"], { type: "text/html" }))';
  await run(`location.href = 'https://example.com/'`);
  await run(`location.href = ${foreign}`);
  await run(`window.open('https://example.com/window')`);
  await run(`document.body.insertAdjacentHTML('beforeend', '<a id="link" target="_blank" href="/x">'); link.click()`);
  await expect
    .poll(() => outside)
    .toEqual(['https://example.com/', expect.stringMatching(/^blob:/), 'https://example.com/window', `${ORIGIN}/x`]);
  expect([await run('location.href'), window.page]).toEqual([`${ORIGIN}/`, page]);
});

test('a link that reaches this browser goes on to that of the user, a click in the Dock shows the program', async () => {
  const profileDirectory = await mkdtemp(join(folder, 'profile-'));
  const program = join(folder, 'browser');
  const links = join(folder, 'links');
  const { VARLUNE_CHROMIUM = 'chromium' } = process.env;
  const script = `#!/bin/sh\n[ $# = 1 ] && echo "$1" >>'${links}' || exec '${VARLUNE_CHROMIUM}' "$@"\n`;
  await writeFile(program, script, { mode: 0o755 });
  const environment = { ...process.env, DISPLAY: display.name, VARLUNE_CHROMIUM: program };
  const onReopen = vi.fn();
  await openWindow({ profileDirectory, environment, onReopen });
  const user = await openHands();

  const visits: unknown[] = [];
  const server = createPlainServer((request, response) => {
    visits.push(request.url);
    response.end();
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => server.close().closeAllConnections());
  const link = `http://127.0.0.1:${(server.address() as AddressInfo).port}/valid-once`;
  // What macOS tells a running browser, a second start tells it here.
  const flags = browserFlags({ appId: 'desktop-shell-test', profileDirectory, headless: false });
  for (const news of [[link], []]) await once(spawn(program, [...flags, ...news], { env: environment }), 'exit');

  await eventually(() => readFile(links, 'utf8').catch(() => '')).toBe(`${link}\n`);
  await eventually(() => onReopen.mock.calls.length).toBe(1);
  await eventually(() => user.windows()).toHaveLength(1);
  expect(visits).toEqual([]);
});

test('a picked and a dropped file tell their path, one that a script made has none; words can be dropped where one writes', async () => {
  const { shell, run } = await openWindow({ debugPort: await unusedPort() });
  const session = await drive(shell);
  const path = join(folder, 'a file.txt');
  await writeFile(path, 'text');

  const { root } = await session.send('DOM.getDocument');
  const { nodeId } = await session.send('DOM.querySelector', { nodeId: root.nodeId, selector: '#picker' });
  await session.send('DOM.setFileInputFiles', { nodeId, files: [path] });
  expect(await run('line.pathOf(picker.files[0])')).toBe(path);

  const drop = async (data: object): Promise<void> => {
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
      await session.send('Input.dispatchDragEvent', {
        type,
        x: 300,
        y: 300,
        data: { items: [], dragOperationsMask: 1, ...data },
      });
  };
  await run(`window.field = document.body.appendChild(document.createElement('textarea'));
    field.style = 'position: fixed; inset: 0; width: 100%; height: 100%'; 0`);
  await drop({ items: [{ mimeType: 'text/plain', data: 'words' }] });
  expect(await run('field.value')).toBe('words');

  await run(`document.ondragover = (event) => event.preventDefault();
    document.ondrop = (event) => { event.preventDefault(); window.dropped = event.dataTransfer.files[0]; }`);
  await drop({ files: [path] });
  expect(await run('line.pathOf(dropped)')).toBe(path);
  expect(await run(`line.pathOf(new File(['x'], '/etc/passwd'))`)).toBe('');
});

test('the browser believes the internal authority for the one private host only', async () => {
  const ours = createTestCertificates('localhost');
  const foreign = createTestCertificates('localhost');
  await mkdir(join(folder, 'certs'));
  await writeFile(join(folder, 'certs', 'ca.crt'), ours.authority);
  const log: unknown[][] = [];
  const { allowsUnknownCertificate } = createCertificateTrust({
    resourcesDirectory: folder,
    scriptDirectory: folder,
    packageName: 'varlune',
    logToConsole: (_, values) => void log.push(values),
  });

  const startServer = async () => {
    const server = createServer({ key: ours.key, cert: ours.certificate }, (_, response) => {
      response.writeHead(200, { 'access-control-allow-origin': ORIGIN }).end('hello');
    });
    await once(server.listen(0, '127.0.0.1'), 'listening');
    onTestFinished(() => server.close().closeAllConnections());
    return { server, port: (server.address() as AddressInfo).port };
  };
  const [host, other] = [await startServer(), await startServer()];
  const { run } = await openWindow({
    privateHost: { name: 'localhost', port: host.port, trusts: allowsUnknownCertificate },
  });
  const get = (port: number) =>
    run(`fetch('https://localhost:${port}/').then((reply) => reply.text(), () => 'refused')`);

  expect(await get(host.port)).toBe('hello');
  expect(await get(other.port)).toBe('refused');
  host.server.setSecureContext({ key: foreign.key, cert: foreign.certificate });
  host.server.closeAllConnections();
  expect(await get(host.port)).toBe('refused');
  expect(log.at(-1)).toEqual([expect.stringContaining('证书未被信任'), 'localhost']);
});

test('a lost page and a lost browser come back in the same window', async () => {
  const { window, run } = await openWindow();
  const losses: string[] = [];
  window.on('pageLost', ({ reason }) => void losses.push(reason));
  const kill = async (isVictim: (commandLine: string) => boolean) => {
    const { page } = window;
    for (const { id, commandLine } of await programsWith(folder))
      if (isVictim(commandLine)) process.kill(id, 'SIGKILL');
    await eventually(() => window.page).toBeGreaterThan(page!);
  };

  await run(`history.pushState(null, '', '/deep')`);
  await kill((line) => line.includes('--type=renderer'));
  expect(await run('location.pathname')).toBe('/deep');

  // The browser would let the second one wait for a minute.
  for (const word of ['noted-first', 'noted-next']) {
    await run(`localStorage.setItem('word', '${word}')`);
    // The copy that stands beside the storage has it earlier.
    const isWritten = () => spawnSync('grep', ['-rqaF', '--exclude=page-storage.json*', word, folder]).status === 0;
    await expect.poll(isWritten).toBe(true);
  }
  await window.setBounds({ x: 300, y: 200, width: 650, height: 450 });
  await eventually(() => run('innerWidth')).toBe(650);
  await window.hide();
  await kill((line) => !line.includes('--type='));
  expect(await run('[location.pathname, localStorage.word]')).toEqual(['/deep', 'noted-next']);
  expect([window.isOpen, window.isVisible, losses]).toEqual([true, false, ['killed', 'browser lost']]);
  await window.show();
  await eventually(() => window.bounds()).toEqual({ x: 300, y: 200, width: 650, height: 450 });
});

test('where a hidden window is only minimised, the user brings it back and can close it again', async () => {
  const environment = { ...process.env, DISPLAY: display.name, VARLUNE_CHROMIUM: findBrowser(process.env) };
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
  onTestFinished(() => void vi.restoreAllMocks());
  const { window, run } = await openWindow({ environment });
  const user = await openHands();
  for (let time = 0; time < 2; time++) {
    await user.closeWindow();
    await eventually(() => window.isVisible).toBe(false);
    await eventually(() => run('document.visibilityState')).toBe('hidden');
    await user.activateWindow();
    await eventually(() => window.isVisible).toBe(true);
    await eventually(() => run('document.visibilityState')).toBe('visible');
  }
});

test('nothing outlives a host that is killed', async () => {
  const script = `
    import { startDesktopShell } from '#desktop/index.ts';
    const shell = await startDesktopShell({
      appId: 'x', profileDirectory: ${JSON.stringify(join(folder, 'killed'))}, origin: '${ORIGIN}',
      preload: 'var preload = { start() {} };', onRequest: async () => '',
      serve: async () => ({ status: 200, headers: { 'content-type': 'text/html' }, body: 'x' }),
    });
    await shell.openWindow({ path: '/', size: { width: 400, height: 300 }, onCloseRequest: () => 'hide' });
    console.log('open');`;
  const host = spawn(process.execPath, ['--input-type=module', '--eval', script], {
    env: { ...process.env, DISPLAY: display.name },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  await once(host.stdout, 'data');
  expect((await programsWith(folder)).length).toBeGreaterThan(2);
  host.kill('SIGKILL');
  await eventually(() => programsWith(folder)).toEqual([]);
});

/** Only a fault reaches the limit, however busy the machine is. */
const eventually = <Value>(probe: () => Value) => expect.poll(probe);

async function openWindow(options: Partial<ShellOptions> = {}) {
  const results = new Map<number, (result: unknown) => void>();
  const senders: object[] = [];
  const shell = await startDesktopShell({
    appId: 'desktop-shell-test',
    profileDirectory: await mkdtemp(join(folder, 'profile-')),
    origin: ORIGIN,
    preload: PRELOAD,
    environment: { ...process.env, DISPLAY: display.name },
    serve: async () => ({ status: 200, headers: { 'content-type': 'text/html' }, body: PAGE }),
    async onRequest(text, sender) {
      senders.push(sender);
      if (text === 'fail') throw new Error('refused by the host');
      if (!text.startsWith('{"id"')) return text;
      const { id, result } = JSON.parse(text) as { id: number; result: unknown };
      results.get(id)?.(result);
      return '';
    },
    ...options,
  });
  onTestFinished(async () => {
    await shell.quit();
    await eventually(() => programsWith(folder)).toEqual([]);
  });
  const window = await shell.openWindow({
    path: '/',
    size: { width: 700, height: 500 },
    minimumSize: { width: 400, height: 300 },
    titleBar: false,
    onCloseRequest: () => 'hide',
  });
  const news: string[] = [];
  window.on('state', (state) => void news.push(state));
  let lastId = 0;
  const run = (code: string): Promise<unknown> =>
    new Promise((resolve) => {
      results.set(++lastId, resolve);
      expect(window.push(JSON.stringify({ id: lastId, code }))).toBe(true);
    });
  // The window manager has put it in its place by then.
  await eventually(() => window.isFocused).toBe(true);
  return { shell, window, run, news, senders };
}

/** Drives the page from outside, as only a test may. */
async function unusedPort(): Promise<number> {
  const server = createPlainServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  server.close();
  return port;
}

async function drive({ debugPort }: DesktopShell) {
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${debugPort}`, PATIENT);
  onTestFinished(() => browser.close());
  const [context] = browser.contexts();
  return context!.newCDPSession(context!.pages()[0]!);
}

/** What a user does with mouse and window manager. */
async function openHands() {
  const {
    client,
    screen,
    min_keycode: first,
    max_keycode: last,
  } = await new Promise<Display>((resolve, reject) =>
    x11.createClient({ display: display.name }, (error, ready) => (error ? reject(error) : resolve(ready))),
  );
  const root = screen[0]!.root;
  const ask = <Result>(question: (reply: (error: Error | null, result: Result) => void) => void): Promise<Result> =>
    new Promise((resolve, reject) => question((error, result) => (error ? reject(error) : resolve(result))));
  const atom = (name: string) => ask<number>((reply) => client.InternAtom(false, name, reply));
  const xtest = await ask<TestExtension>((reply) => client.require('xtest', reply));
  const release = (button = 1): void => xtest.FakeInput(xtest.ButtonRelease, button, 0, root, 0, 0);
  onTestFinished(() => {
    // Held by a test that has failed, it would fail the others too.
    release();
    client.terminate();
  });

  const windows = async (): Promise<number[]> => {
    const list = await atom('_NET_CLIENT_LIST');
    const { data } = await ask<{ data: Buffer }>((reply) => client.GetProperty(0, root, list, 0, 0, 100, reply));
    return Array.from({ length: data.length / 4 }, (_, index) => data.readUInt32LE(index * 4));
  };
  const askForWindow = async (what: string): Promise<void> => {
    const [window] = await windows();
    const event = Buffer.alloc(32);
    event.set([33, 32]); // a message of 32-bit values
    event.writeUInt32LE(window!, 4);
    event.writeUInt32LE(await atom(what), 8);
    client.SendEvent(root, 0, 0x180000, event);
  };
  const moveTo = (x: number, y: number): void => xtest.FakeInput(xtest.MotionNotify, 0, 0, root, x, y);
  return {
    windows,
    closeWindow: () => askForWindow('_NET_CLOSE_WINDOW'),
    /** As a click in the taskbar does. */
    activateWindow: () => askForWindow('_NET_ACTIVE_WINDOW'),
    moveTo,
    /** For a while after it has opened, a page is not told of every click. */
    async reach(window: ShellWindow, run: (code: string) => Promise<unknown>): Promise<void> {
      await run('window.isReached = false; onpointerdown = () => (window.isReached = true); 0');
      while (!(await run('window.isReached'))) {
        const { x, y } = await window.bounds();
        this.press(x + 100, y + 100);
        release();
        await delay(50);
      }
    },
    press(x: number, y: number, button = 1): void {
      moveTo(x, y);
      xtest.FakeInput(xtest.ButtonPress, button, 0, root, 0, 0);
    },
    release,
    async pressWithControl(symbol: number): Promise<void> {
      const symbols = await ask<number[][]>((reply) => client.GetKeyboardMapping(first, last - first + 1, reply));
      const keys = [CONTROL, symbol].map((one) => first + symbols.findIndex((key) => key.includes(one)));
      for (const key of keys) xtest.FakeInput(xtest.KeyPress, key, 0, root, 0, 0);
      for (const key of keys.reverse()) xtest.FakeInput(xtest.KeyRelease, key, 0, root, 0, 0);
    },
  };
}

/** The living programs whose command line names this folder. */
async function programsWith(path: string): Promise<{ id: number; commandLine: string }[]> {
  const ids = (await readdir('/proc')).map(Number).filter((id) => id > 1 && id !== process.pid);
  const programs = await Promise.all(
    ids.map(async (id) => ({ id, commandLine: await readFile(`/proc/${id}/cmdline`, 'utf8').catch(() => '') })),
  );
  return programs.filter(({ commandLine }) => commandLine.includes(path));
}
