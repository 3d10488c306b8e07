import { EventEmitter } from 'node:events';
import { beforeEach, expect, test, vi } from 'vitest';
import type { DesktopShell, ShellWindow, WindowEvents, WindowOptions, WindowState } from '#desktop/index.ts';
import { decodeMessage } from '#shared-types/wire.ts';
import { SettingsOpener } from '../tray/index.ts';
import { MainWindow } from './main-window.ts';

/** A window of the shell that only remembers what happened to it. */
class FakeWindow {
  readonly id: number;
  readonly pushed: unknown[] = [];
  readonly #events = new EventEmitter();
  isOpen = true;
  page: number | undefined = 1;
  state: WindowState = 'normal';
  show = vi.fn(async () => {});

  constructor(id: number) {
    this.id = id;
  }

  on(name: string, listener: () => void) {
    this.#events.on(name, listener);
  }

  happen<Name extends keyof WindowEvents>(name: Name, news: WindowEvents[Name]): void {
    if (name === 'closed') this.isOpen = false;
    this.#events.emit(name, news);
  }

  push(text: string): boolean {
    const { channel, values } = decodeMessage(text);
    this.pushed.push([channel, ...values]);
    return true;
  }

  async setState(state: WindowState): Promise<void> {
    this.state = state;
    this.happen('state', state);
  }
}

let windows: FakeWindow[];
const onClosed = vi.fn();
const emit = vi.fn();

beforeEach(() => {
  windows = [];
  onClosed.mockClear();
  vi.spyOn(console, 'error').mockImplementation(() => {});
});

function createMainWindow(): MainWindow {
  const openWindow = async ({ onCreated }: WindowOptions) => {
    const window = new FakeWindow(windows.length + 1);
    windows.push(window);
    onCreated?.(window as unknown as ShellWindow);
    return window as unknown as ShellWindow;
  };
  return new MainWindow({ shell: { openWindow } as Pick<DesktopShell, 'openWindow'>, diagnostics: { emit }, onClosed });
}

test('there is one window, and a new one when it is gone', async () => {
  const mainWindow = createMainWindow();
  const ends: unknown[] = [];
  mainWindow.onDocumentEnd((end) => void ends.push(end));
  expect([mainWindow.push('x'), mainWindow.readState()]).toEqual([false, { isMaximized: false, isSnapped: false }]);
  await Promise.all([mainWindow.show(), mainWindow.show()]);
  expect(windows).toHaveLength(1);

  windows[0]!.happen('pageStarted', 2);
  windows[0]!.happen('pageLost', { reason: 'crashed', exitCode: 5 });
  expect(emit).toHaveBeenCalledWith(expect.objectContaining({ reason: 'crashed', exitCode: 5 }));
  windows[0]!.happen('closed', undefined);
  expect([mainWindow.current, onClosed.mock.calls.length]).toEqual([undefined, 1]);
  expect(ends).toEqual(['replaced', 'lost', 'closed'].map((reason) => ({ windowId: 1, reason })));
  expect((await mainWindow.show())?.id).toBe(2);
});

test('the page hears of its state, and to open the settings as soon as it can', async () => {
  const mainWindow = createMainWindow();
  const opener = new SettingsOpener({
    showMainWindow: async () => (await mainWindow.show()) && mainWindow,
    tellPage: () => void mainWindow.push('settings'),
  });
  opener.watch(mainWindow);
  await opener.open();
  const [window] = windows;
  await mainWindow.toggleMaximize();
  await mainWindow.toggleMaximize();
  const states = [false, true, false].map((isMaximized) => [
    'desktop.onWindowStateChange',
    { isMaximized, isSnapped: false },
  ]);
  expect(window!.pushed.splice(0)).toEqual([states[0], ['settings'], ...states.slice(1)]);

  window!.page = 2;
  await opener.open();
  expect(window!.pushed).toEqual([]);
  window!.happen('pageLoaded', 2);
  expect(window!.pushed).toEqual([['settings']]);
});
