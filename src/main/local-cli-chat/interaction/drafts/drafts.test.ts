import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { PathStyle } from '#app-shared/base/paths.ts';
import type { ResourceDescriptor } from '#shared-types/local-cli-chat/messages.ts';
import { DefaultDraftWorkingDirectory } from './default-draft-working-directory.ts';
import { DraftSessionController } from './draft-session-controller.ts';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'drafts-'));
});
afterAll(() => rm(folder, { recursive: true }));

const file = (resourceId: string, name = resourceId): ResourceDescriptor => ({
  resourceId,
  kind: 'file',
  name,
  preview: 'none',
  availability: 'available',
});

test('a draft changes only while nothing happens to it, and not at all once it is a session', () => {
  const drafts = new DraftSessionController();
  const session = { vendorType: 'claude_code', nativeSessionId: 'session-1' } as const;
  const request = { operationId: 'o', supplierId: ' s ', modelId: 'm', permissionMode: 'ask' } as const;
  const place = { vendorType: 'claude_code', catalogRevision: 1, workingDirectory: '/work' } as const;
  expect(() => drafts.create({ ...request, modelId: ' ' }, place, { accountId: 'ada' })).toThrow('model_unavailable');
  const { draftId, ...draft } = drafts.create(request, place, { accountId: 'ada' });
  expect(draft).toMatchObject({ supplierId: 's', persistenceMode: 'persistent', resources: [] });

  drafts.beginOperation(draftId, 'submit');
  expect(() => drafts.changePermissionMode(draftId, 'full_access')).toThrow('busy');
  drafts.addRegisteredFiles(draftId, [{ resource: file('a') }, { resource: file('b') }]);
  drafts.addRegisteredFiles(draftId, [{ resource: file('a', 'new') }]);
  expect(drafts.get(draftId)?.resources.map(({ name }) => name)).toEqual(['new', 'b']);
  drafts.endOperation(draftId, true);
  expect(() => drafts.beginOperation(draftId, 'submit')).toThrow('busy');

  expect(drafts.lockAccepted(draftId, session, 'File')).toMatchObject({ workingDirectory: '/work', title: 'File' });
  expect(drafts.lockAccepted(draftId, session, 'File').session).toEqual(session);
  expect(() => drafts.lockAccepted(draftId, { ...session, nativeSessionId: 'another' }, 'File')).toThrow(
    'draft_locked',
  );
  expect(() => drafts.updateEditor(draftId, '', [])).toThrow('draft_locked');
});

test('each new chat gets a folder of its own, the same for everything about that chat', async () => {
  const now = () => new Date(2026, 0, 2);
  const directories = new DefaultDraftWorkingDirectory({ documentsDirectory: folder, homeDirectory: '/home/ada', now });
  const [first, again, second] = await Promise.all(['chat', 'chat', ' '].map((id) => directories.resolve(id)));
  const day = join(folder, 'Varlune', '2026-01-02');
  expect(new Set([first, second])).toEqual(new Set([join(day, 'new-chat'), join(day, 'new-chat-2')]));
  expect(again).toBe(first);
  expect(await directories.resolve()).toBe(join(day, 'new-chat-3'));

  const failures: unknown[] = [];
  const documentsDirectory = join(folder, 'a-file');
  await writeFile(documentsDirectory, '');
  const homeDirectory = '/home/ada';
  const onFallback = (error: unknown) => void failures.push(error);
  const unusable = new DefaultDraftWorkingDirectory({ documentsDirectory, homeDirectory, onFallback });
  expect(await unusable.resolve('chat')).toBe(homeDirectory);
  expect(await unusable.resolve('chat')).toBe(homeDirectory);
  expect(failures).toHaveLength(1);
});

test.skipIf(process.platform === 'win32')('documents behind a link have the folders that agents tell', async () => {
  const documentsDirectory = join(folder, 'linked');
  await mkdir(join(folder, 'disk'));
  await symlink('disk', documentsDirectory);
  const directories = new DefaultDraftWorkingDirectory({ documentsDirectory, homeDirectory: folder });
  const made = await directories.resolve();
  expect(made).toContain(join(await realpath(folder), 'disk/Varlune'));
  expect(directories.isImplicitWorkingDirectory(made, 'posix')).toBe(true);
});

test('the folder of a chat that is left before it begins goes with its agent, unless something lies in it', async () => {
  const documentsDirectory = join(folder, 'left');
  const directories = new DefaultDraftWorkingDirectory({ documentsDirectory, homeDirectory: folder });
  const leave = (chat: string) => directories.takeBack(chat, Promise.resolve());
  const [sent, used, left] = await Promise.all(['sent', 'used', 'left'].map((chat) => directories.lend(chat)));
  expect(await directories.resolve('sent')).toBe(sent);
  await writeFile(join(used!, 'notes'), '');

  const agent = Promise.withResolvers<void>();
  const isLeft = directories.takeBack('left', agent.promise);
  const returned = await directories.lend('left');
  expect(existsSync(left!)).toBe(true);
  agent.resolve();
  await Promise.all([isLeft, leave('sent'), leave('used'), leave('unknown')]);
  expect([sent, used, left, returned].map((path) => existsSync(path!))).toEqual([true, true, false, true]);
  // Those that were sent are deleted later.
  await Promise.all([sent!, used!, folder].map((path) => directories.clear(path)));
  expect([sent, used].map((path) => existsSync(path!))).toEqual([false, true]);

  const alone = new DefaultDraftWorkingDirectory({ documentsDirectory: join(folder, 'alone'), homeDirectory: folder });
  await alone.lend('chat');
  await alone.takeBack('chat', Promise.resolve());
  expect(await readdir(join(folder, 'alone/Varlune'))).toEqual([]);
});

test.each<[string, string, PathStyle, boolean]>([
  ['/home/ada/Documents', '/home/ada/Documents/Varlune/2025-01-01/new-chat-7', 'posix', true],
  ['/home/ada/Documents', '/home/ada/Documents/Varlune/2025-01-01/new-chat/src', 'posix', true],
  ['/home/ada/Documents', '/home/ada/Documents/Varlune/2025-01-01', 'posix', false],
  ['/home/ada/Documents', '/home/ada/Documents/Varlune/2025-01-01/new-chatter', 'posix', false],
  ['/home/ada/Documents', '/home/ada/Documents/Varlune/notes/new-chat', 'posix', false],
  ['/home/ada/Documents', '/home/ada/Documents/Varlune2025-01-01/new-chat', 'posix', false],
  ['C:\\Users\\Ada\\Documents', 'C:\\Users\\Ada\\Documents\\Varlune\\2025-01-01\\new-chat', 'windows', true],
])('below %s, %s was made for a chat: %s %s', (documentsDirectory, directory, style, expected) => {
  const directories = new DefaultDraftWorkingDirectory({ documentsDirectory, homeDirectory: '/' });
  expect(directories.isOwn(directory, style)).toBe(expected);
});
