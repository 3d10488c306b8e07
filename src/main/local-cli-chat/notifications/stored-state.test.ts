import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { readWithPatience } from '../../kit/atomic-write.ts';
import { sha256Hex } from '../../kit/hash.ts';
import { ReminderPreferencesCoordinator } from './reminder-preferences-coordinator.ts';
import { createUnreadSessionStore, UnreadSessionCoordinator } from './unread-session-coordinator.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'reminders-'));
  onTestFinished(() => rm(folder, { recursive: true }));
});

async function store(kind: string, content: string): Promise<string> {
  const path = join(folder, 'local-cli', kind, `${sha256Hex('ada')}.json`);
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, content);
  return path;
}

test.each([
  [{ version: 1, completionNotificationsEnabled: false, unreadBadgeEnabled: true }, false, 1],
  [{ version: 2, completionNotificationsEnabled: false }, false, 1],
  [{ version: 2, completionNotificationsEnabled: false, unreadBadgeEnabled: true }, true, 0],
  [{ version: 3, completionNotificationsEnabled: false }, true, 0],
])('stored reminder preferences %j mean %j', async (document, isEnabled, filesKept) => {
  const path = await store('reminder-preferences', JSON.stringify(document));
  const reminders = new ReminderPreferencesCoordinator(folder);
  expect(reminders.current('ada')).toEqual({ completionNotificationsEnabled: false });
  await reminders.activate('ada');
  expect(reminders.current('ada')).toEqual({ completionNotificationsEnabled: isEnabled });
  expect(reminders.current('bob')).toEqual({ completionNotificationsEnabled: false });
  const files = await readdir(dirname(path));
  expect(files.filter((name) => name.endsWith('.json'))).toHaveLength(filesKept);
  expect(files).toHaveLength(1);

  await reminders.write('ada', { completionNotificationsEnabled: true });
  expect(await readFile(path, 'utf8')).toBe('{\n  "version": 2,\n  "completionNotificationsEnabled": true\n}\n');
});

const session = { vendorType: 'claude_code', nativeSessionId: 's1' };
test.each([
  ['as written', [{ session, unreadRevision: 4 }], 4],
  ['with a session twice', [4, 3].map((unreadRevision) => ({ session, unreadRevision })), 0],
  ['with a Codex session', [{ session: { ...session, vendorType: 'codex' }, unreadRevision: 4 }], 0],
])('unread marks stored %s start at the right revision', async (_, entries, revision) => {
  await store('unread-sessions', JSON.stringify({ version: 1, revision: 4, entries }));
  const unread = new UnreadSessionCoordinator(createUnreadSessionStore(folder), vi.fn());
  expect(await unread.activate('ada')).toMatchObject({ accountId: 'ada', revision });
});

test('a stored file is read again while it is held, but not for ever, and not when it is missing', async () => {
  const failing = (code: string) =>
    vi.fn<() => Promise<string>>().mockRejectedValue(Object.assign(new Error(code), { code }));
  const held = failing('EBUSY')
    .mockRejectedValueOnce(Object.assign(new Error(), { code: 'EMFILE' }))
    .mockResolvedValueOnce('{}');
  expect(await readWithPatience('file', held)).toBe('{}');
  await expect(readWithPatience('file', held)).rejects.toThrow('EBUSY');
  const missing = failing('ENOENT');
  await expect(readWithPatience('file', missing)).rejects.toThrow('ENOENT');
  expect(missing).toHaveBeenCalledOnce();
});
