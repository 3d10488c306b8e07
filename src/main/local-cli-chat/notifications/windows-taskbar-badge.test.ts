import { cp, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { taskbarBadgeDecision, taskbarBadgeImageName, WindowsTaskbarBadge } from './windows-taskbar-badge.ts';

const SHIPPED = join(import.meta.dirname, '../../tray/taskbar-badges');
const nothing = 'No unread local CLI tasks';

test.each([
  [undefined, '', 3, 'clear'],
  ['ada', 'bob', 3, 'defer'],
  ['ada', 'ada', 0, 'clear'],
  ['ada', 'ada', 9, '9'],
  ['ada', 'ada', 10, '9+'],
])('%s, with the marks of %j counting %i, sees %s', (accountId, unreadAccountId, unreadCount, expected) => {
  const decision = taskbarBadgeDecision({ accountId, unreadAccountId, unreadCount });
  expect('label' in decision ? decision.label : decision.kind).toBe(expected);
});

test('the taskbar is touched only when the number changes, and shows none rather than a wrong one', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const imageFolder = await mkdtemp(join(tmpdir(), 'badges-'));
  onTestFinished(() => rm(imageFolder, { recursive: true }));
  await cp(SHIPPED, imageFolder, { recursive: true });
  const wrongSize = Buffer.alloc(24);
  wrongSize.writeUInt32BE(32, 16);
  await writeFile(join(imageFolder, taskbarBadgeImageName('5')), wrongSize);

  const shown: string[] = [];
  const setOverlay = async (_: object, picture: Uint8Array | undefined, description: string) =>
    void shown.push(`${picture ? 'picture: ' : ''}${description}`);
  const badge = new WindowsTaskbarBadge({ setOverlay, imageFolder });
  const window = {};
  const show = (label: string) => badge.apply(window, { kind: 'show', label });
  await Promise.all([show('9+'), show('9+'), badge.apply(window, { kind: 'defer' }), show('5'), show('4')]);
  await Promise.all([badge.apply(window, { kind: 'clear' }), badge.apply(window, { kind: 'clear' })]);
  const unread = 'unread local CLI tasks';
  expect(shown).toEqual([`picture: 9+ ${unread}`, nothing, `picture: 4 ${unread}`, nothing]);

  await show('4');
  badge.forget(window);
  await show('4');
  expect(shown.slice(4)).toEqual([`picture: 4 ${unread}`, `picture: 4 ${unread}`]);
  expect(warn.mock.calls).toEqual([['[local chat] taskbar_badge_apply_failed']]);
});
