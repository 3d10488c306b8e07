/*
 * Checks the tray menu, the opening of settings, the notices about sessions and the number on the
 * taskbar through the public classes of this folder. FakeDesktop stands in for the system and
 * records menus and notices, which the tests read back and on which they emit events. Time passes
 * for the notices only when a test advances its ManualClock, so waits are checked to the
 * millisecond. Where a class reads its surroundings through a callback, the tests change a shared
 * object between two steps and look at what the next call makes of it.
 */
import { describe, expect, test, vi } from 'vitest';
import { Emitter } from '#app-shared/base/emitter.ts';
import { ManualClock, settled } from '#app-shared/base/manual-clock.ts';
import { FakeDesktop } from '#desktop/services/fakes.ts';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import { createInitialUpdateState, type UpdateState } from '#shared-types/updates.ts';
import { ChatNotices, HostTray, noticeBodyText, SettingsOpener, WindowAttention } from './index.ts';
import type { TrayMenuInputs } from './tray-menu.ts';

const SESSION: SessionRef = { vendorType: 'claude_code', nativeSessionId: 's1' };
const NOTICE = { accountId: 'a1', session: SESSION, title: 'Done', body: 'All good' };

describe('the tray menu', () => {
  const update = (status: UpdateState['status'], progressPercent = 0): UpdateState => ({
    ...createInitialUpdateState(),
    status,
    progressPercent,
  });
  // The baseline in which no optional group appears; the tests spread it and override what they
  // are about.
  const quiet: TrayMenuInputs = { locale: 'en-US', updateState: undefined, isDaemonRunning: false, cliUpgrades: [] };

  const open = (inputs: TrayMenuInputs) => {
    const desktop = new FakeDesktop();
    const actions = {
      showWindow: vi.fn(),
      restartDaemon: vi.fn(),
      retryDownload: vi.fn(),
      openSettings: vi.fn(),
      quit: vi.fn(),
    };
    // HostTray reads this variable anew at each build, so change() has to set it before it calls
    // refresh().
    let current = inputs;
    const tray = new HostTray({ tray: desktop.tray, actions, readMenuInputs: () => current });
    tray.create();
    const labels = () =>
      desktop.menu.map((item) => (item === 'separator' ? '-' : `${item.label}${item.enabled ? '' : ' (off)'}`));
    // A label that is not in the menu clicks nothing and raises no error; the counts of calls
    // checked afterwards reveal that.
    const click = (label: string) =>
      desktop.menu.forEach((item) => item !== 'separator' && item.label === label && item.click());
    const change = (next: TrayMenuInputs) => {
      current = next;
      tray.refresh();
    };
    return { desktop, actions, labels, click, change };
  };

  test('tells of the daemon alone while nothing else happens', () => {
    const { labels, change } = open(quiet);
    const expected = ['Show Window', '-', 'Daemon: Stopped (off)', 'Restart Daemon', '-', 'Quit'];
    expect(labels()).toEqual(expected);
    // None of these statuses adds a line, so the menu has to stay the same after each refresh.
    for (const status of ['idle', 'checking', 'ready'] as const) {
      change({ ...quiet, updateState: update(status), cliUpgrades: [{ tool: 'codex', status: 'idle' }] });
      expect(labels()).toEqual(expected);
    }
  });

  test('tells of upgrades and leads to what helps when they fail', () => {
    const { desktop, actions, labels, click, change } = open({
      locale: 'zh-CN',
      updateState: update('downloading', 41),
      isDaemonRunning: true,
      cliUpgrades: [
        { tool: 'claude-code', status: 'preparing' },
        { tool: 'codex', status: 'ready' },
      ],
    });
    expect(labels()).toEqual([
      '显示主窗口',
      '-',
      'Claude Code CLI 升级中... (off)',
      'Codex CLI 已准备，将在下次启动验证后生效 (off)',
      '-',
      '更新预下载中... (41%) (off)',
      '-',
      'Daemon：运行中 (off)',
      '重启 Daemon',
      '-',
      '退出',
    ]);

    // The locale goes from Chinese to English as well, so the clicks below also prove that a
    // refresh rebuilds the texts.
    change({ ...quiet, updateState: update('failed'), cliUpgrades: [{ tool: 'codex', status: 'failed' }] });
    click('Codex CLI upgrade failed, open settings');
    click('Update predownload failed, click to retry');
    expect([actions.openSettings, actions.retryDownload].map((each) => each.mock.calls.length)).toEqual([1, 1]);
    // The double click belongs to the icon and not to the menu: it was handed over in create() and
    // has to survive the refresh.
    desktop.doubleClickTray();
    expect(actions.showWindow).toHaveBeenCalledOnce();
  });

  test('the settings open once the page has loaded', async () => {
    const loaded = new Emitter<number>();
    // The window names page 7 from the start, though its load has not been reported yet. That is
    // the gap that the opener has to notice.
    const window = { page: 7, on: (_event: 'pageLoaded', listener: (page: number) => void) => loaded.on(listener) };
    const tellPage = vi.fn();
    const opener = new SettingsOpener({ showMainWindow: async () => window, tellPage });
    opener.watch(window);
    // Page 7 is not yet known as loaded, so this call only leaves a wish behind. The event fulfils
    // it, which is the first call of tellPage; the second open() finds 7 on both sides and tells
    // the page at once, which makes two.
    await opener.open();
    expect(tellPage).not.toHaveBeenCalled();
    loaded.emit(7);
    await opener.open();
    expect(tellPage).toHaveBeenCalledTimes(2);
  });
});

describe('a notice about a session', () => {
  // The window and the authorization are handed out as mutable objects, since the click handler
  // reads them when it runs and not when the notice is made.
  const start = () => {
    const desktop = new FakeDesktop();
    const clock = new ManualClock();
    const window = { id: 3, isOpen: true };
    const current = { accountId: 'a1', authEpoch: 'e5', windowId: 3 };
    const published: unknown[] = [];
    const chatNotices = new ChatNotices({
      notices: desktop.notices,
      retainer: { retain: (notice, onClick) => notice.on('click', onClick) },
      navigationTargets: {
        // Publishes at once and records the callback's answer as the third element, so a test sees
        // whether the window was accepted.
        enqueueAndPublish: (accountId, target, owner, publish) =>
          published.push([accountId, target, owner && publish(owner, { navigationId: 'n', leaseId: 'l', target })]),
      },
      showMainWindow: async () => window,
      currentAuthorization: () => current,
      publishNavigationTarget: () => true,
      clock,
    });
    return { desktop, clock, window, current, published, chatNotices };
  };

  test('is tried three times, each time only while it is wanted', async () => {
    vi.spyOn(console, 'warn').mockReturnValue();
    const { desktop, clock, chatNotices } = start();
    const ended = vi.fn();
    void chatNotices.show(NOTICE).then(ended);
    // The pause grows with the attempt: 150 × 1, then 150 × 2 = 300. One millisecond before its
    // end there is still no new notice, and at its end there is.
    for (const [attempt, wait] of [150, 300].entries()) {
      desktop.shownNotices[attempt]!.emit('failed');
      await clock.advance(wait - 1);
      expect(desktop.shownNotices).toHaveLength(attempt + 1);
      await clock.advance(1);
      expect(desktop.shownNotices).toHaveLength(attempt + 2);
    }
    // No pause follows the last attempt, so the promise settles without the clock being moved.
    desktop.shownNotices[2]!.emit('failed');
    await settled();
    expect(ended).toHaveBeenCalledOnce();

    // The wish is asked for before each attempt. It is withdrawn after the first notice is out, so
    // the check after the pause of 150 ms ends the loop, and the count stays at 3 + 1 = 4.
    let isWanted = true;
    const unwanted = chatNotices.show(NOTICE, () => isWanted);
    isWanted = false;
    desktop.shownNotices[3]!.emit('failed');
    await clock.advance(150);
    await unwanted;
    expect(desktop.shownNotices).toHaveLength(4);
  });

  // Silence counts as success once ATTEMPT_LIMIT_MS has passed, so show() ends at 1000 ms without
  // a second attempt.
  test('ends the wait after a second on a system that never answers', async () => {
    const { clock, chatNotices } = start();
    const ended = vi.fn();
    void chatNotices.show(NOTICE).then(ended);
    await clock.advance(999);
    expect(ended).not.toHaveBeenCalled();
    await clock.advance(1);
    expect(ended).toHaveBeenCalledOnce();
  });

  test('leads back to the session only in the window of its sign-in', async () => {
    const { desktop, window, current, published, chatNotices } = start();
    void chatNotices.show(NOTICE);
    // Opening the session awaits the window first, so the result is there only after pending
    // promises have settled.
    const click = async () => {
      desktop.shownNotices[0]!.emit('click');
      await settled();
      return published.at(-1);
    };
    expect(await click()).toEqual(['a1', { session: SESSION }, true]);
    // The authorization still names window 3, so window 4 must not receive the session.
    window.id = 4;
    expect(await click()).toEqual(['a1', { session: SESSION }, false]);
    // Now the ids agree again, and it is the closed window alone that prevents publishing.
    current.windowId = 4;
    window.isOpen = false;
    expect(await click()).toEqual(['a1', { session: SESSION }, false]);
  });

  // The last three cases probe the limit of 120 UTF-16 units. The emoji takes two, so 119 + 2 =
  // 121 is too long, and a cut at 120 would split it; it is dropped whole instead.
  test.each([
    ['**Done:** see `a.ts`\n\n> [link](x)', 'Done: see a.ts link x'],
    ['**`src/my_file.ts`** is _new_ (see [it](x)). `.env` **stays**.', 'src/my_file.ts is new see it x. .env stays.'],
    ['**好了**：见`a_b.ts`。', '好了：见 a_b.ts。'],
    [' *_# \n', 'fallback'],
    [undefined, 'fallback'],
    ['x'.repeat(120), 'x'.repeat(120)],
    ['x'.repeat(121), `${'x'.repeat(120)}…`],
    [`${'x'.repeat(119)}😀`, `${'x'.repeat(119)}…`],
  ])('shows %j as plain text', (text, expected) => {
    expect(noticeBodyText(text, 'fallback')).toBe(expected);
  });
});

test('the number on the taskbar is that of the signed-in account, on Windows only', () => {
  const apply = vi.fn();
  // Visible, focused and minimized are all true here, so that each false at the end can only come
  // from the window being closed.
  const window = { isOpen: true, isVisible: true, isFocused: true, state: 'minimized' as const };
  const options = {
    mainWindow: () => window,
    presentationState: () => 'shown',
    isForegroundPresentation: vi.fn(() => true),
    signedInAccount: () => 'a1',
    unreadSessions: () => undefined,
    // Hands its input through, so apply() receives exactly what the class gathered.
    taskbarBadgeDecision: (unread: object) => unread,
    taskbarBadge: { apply },
  };
  // The platform is given outright, which keeps the result independent of the machine that runs
  // the test.
  new WindowAttention({ ...options, platform: 'linux' }).applyTaskbarBadge();
  expect(apply).not.toHaveBeenCalled();
  const attention = new WindowAttention({ ...options, platform: 'win32' });
  attention.applyTaskbarBadge();
  expect(apply).toHaveBeenCalledWith(window, { accountId: 'a1', unreadAccountId: '', unreadCount: 0 });

  window.isOpen = false;
  attention.isSessionInForeground('a1', SESSION);
  expect(options.isForegroundPresentation).toHaveBeenCalledWith(
    expect.objectContaining({ windowVisible: false, windowFocused: false, windowMinimized: false }),
  );
});
