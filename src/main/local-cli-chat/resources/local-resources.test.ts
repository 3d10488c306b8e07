/*
 * Exercises a registry of local files, the actions a user takes on them and the serving of their
 * bytes, with real files in a temporary folder that is made anew for each test. Files enter by
 * path, as bytes, or staged by a paired browser, and come back as resource ids that later calls
 * look up again for an owner, a draft or a session. Most answers are envelopes, which one helper
 * unwraps and another reduces to a code. Clean-up is checked by counting the files left in the
 * storage directory. A second registry on that directory stands for a later start of the program.
 */
import { execFileSync } from 'node:child_process';
import { constants } from 'node:fs';
import {
  mkdir,
  mkdtemp,
  open,
  readdir,
  readFile,
  realpath,
  rename,
  rm,
  stat,
  symlink,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import type { ResultEnvelope } from '#shared-types/local-cli-chat/errors.ts';
import { localMediaPath } from '#shared-types/local-cli-chat/local-resources.ts';
import { folderLooks } from '../../kit/folder-looks.ts';
import { sha256Base64Url, sha256Hex } from '../../kit/hash.ts';
import { serveLocalMedia } from './local-media.ts';
import { LocalResourceRegistry } from './local-resource-registry.ts';
import { ResourceActions } from './resource-actions.ts';
import { inlineMediaFileName, mimeTypeOfPath, resourceDisplayName, storedFileName } from './resource-names.ts';
import { replaceContent, writeTextFileIfUnchanged } from './text-files.ts';
import type { StagedInputFile } from './verified-copy.ts';

/**
 * Local owners are plain window numbers. Where a test passes 2, it asks as another window, which
 * must get nothing.
 */
const WINDOW = 1;
const session = { vendorType: 'claude_code', nativeSessionId: 's' } as const;
const otherSession = { vendorType: 'claude_code', nativeSessionId: 't' } as const;
/**
 * The hyphen in computerId matters: another owner below is built so that both ids, joined by a
 * hyphen, would read the same.
 */
const browser = { kind: 'remote', computerId: 'a-b', authorizationId: 'c' } as const;
const signedIn = { assertCurrent: () => true };

let folder: string;
let copies: string;
let resources: LocalResourceRegistry;

beforeEach(async () => {
  // The temporary directory may itself lie behind a symbolic link, as on macOS. Without realpath,
  // comparisons with canonicalPath would fail there.
  folder = await realpath(await mkdtemp(join(tmpdir(), 'resources-')));
  // Registered as soon as the folder exists, so it is removed even when a later step of the set-up
  // or the test fails. The copies lie inside it and go with it.
  onTestFinished(() => rm(folder, { recursive: true }));
  copies = join(folder, 'copies');
  resources = new LocalResourceRegistry({ storageDirectory: copies });
  await resources.initialize();
});

/**
 * The content defaults to the name, so file('a.txt') holds the five bytes "a.txt". A name with a
 * slash needs its directory to exist already.
 */
async function file(name: string, content: string | Uint8Array = name): Promise<string> {
  const path = join(folder, name);
  await writeFile(path, content);
  return path;
}

/**
 * Throws the error code as the message, so a refused preparatory step ends the test with its cause
 * instead of passing on undefined data.
 */
function dataOf<T>(answer: ResultEnvelope<T>): T {
  if (!answer.ok) throw new Error(answer.error.code);
  return answer.data;
}
const codeOf = (answer: ResultEnvelope<unknown>) => (answer.ok ? 'ok' : answer.error.code);

const picked = (path: string) => ({ bridgeFileId: 'f', source: 'path', path }) as const;
/**
 * The announced size is separate from the bytes, so a test can make the two disagree. By default
 * the bytes are the name itself, and the size is its byte length.
 */
const sent = (name: string, bytes = Buffer.from(name), sizeBytes = bytes.length) =>
  ({ bridgeFileId: 'f', source: 'bytes', name, bytes, sizeBytes, mimeType: '' }) as const;

/**
 * Counts files at any depth and ignores directories. readdir rejects if the directory does not
 * exist, so the storage directory must be there even when nothing is stored.
 */
const storedCopies = async () =>
  (await readdir(copies, { recursive: true, withFileTypes: true })).filter((entry) => entry.isFile()).length;

describe('files for messages', () => {
  test('enter the messages of their owner, and those of their draft only', async () => {
    // The second name is 11 bytes long, hence the size expected below. Its stored name loses the
    // directory and has the colon replaced: "dir/b:c.txt" becomes "b_c.txt".
    const files = [picked(await file('a.PNG')), sent('dir/b:c.txt')];
    const registered = dataOf(await resources.registerInputFiles({ draftId: 'd', files }, WINDOW, session, signedIn));
    expect(registered.map(({ resource }) => resource)).toMatchObject([
      { kind: 'image', name: 'a.PNG', displayPath: join(folder, 'a.PNG'), localPath: join(folder, 'a.PNG') },
      { kind: 'file', name: 'b_c.txt', mimeType: 'text/plain', sizeBytes: 11 },
    ]);
    const resourceIds = registered.map(({ resource }) => resource.resourceId);
    // The request is spread last, so a case can replace the owner as well as add a draft or
    // session.
    const resolve = (request: object) => resources.resolveForInput({ owner: WINDOW, resourceIds, ...request });
    expect(dataOf(await resolve({ draftId: 'd' }))).toMatchObject([{ kind: 'image' }, { kind: 'file', sizeBytes: 11 }]);
    // The session alone is refused although it was given at registration: until the files are
    // bound, only their draft opens them. The other cases are no target at all, another draft, and
    // the right draft from another window.
    for (const request of [{}, { session }, { draftId: 'e' }, { draftId: 'd', owner: 2 }]) {
      expect(codeOf(await resolve(request))).toBe('invalid_local_resource');
    }

    expect(codeOf(await resources.bindToSession(2, 'd', session, resourceIds))).toBe('invalid_local_resource');
    // One unknown id fails the whole binding. The next check shows that the valid ids were not
    // moved along with it, since the draft still resolves them.
    expect(codeOf(await resources.bindToSession(WINDOW, 'd', session, [...resourceIds, 'x']))).not.toBe('ok');
    expect(codeOf(await resolve({ draftId: 'd' }))).toBe('ok');
    // Binding the same files to the same session again must succeed, so a repeated call does no
    // harm.
    for (let time = 0; time < 2; time++) {
      expect(codeOf(await resources.bindToSession(WINDOW, 'd', session, resourceIds))).toBe('ok');
    }
    expect(codeOf(await resolve({ session }))).toBe('ok');
    expect(codeOf(await resolve({ session: otherSession }))).toBe('invalid_local_resource');

    // This file was registered by path, so its localPath is the user's own file. Once that is gone
    // the error must carry its name.
    await rm(join(folder, 'a.PNG'));
    // Several may be attached.
    const missing = { code: 'local_resource_missing', details: 'a.PNG' };
    expect(await resolve({ session })).toMatchObject({ error: missing });
    // A link in the file's old place counts as a change and is not followed, whatever it points
    // to.
    await symlink('/etc/hostname', join(folder, 'a.PNG'));
    expect(codeOf(await resolve({ session }))).toBe('local_resource_changed');
  });

  test('are registered all or none', async () => {
    // The good file comes first in each batch, so its copy may already be written when the bad one
    // is refused. The count of zero at the end shows that nothing of a failed batch stays.
    const good = sent('good');
    // In turn: a directory, a relative path, a path with nothing there, and one byte announced as
    // two. The details must name the bad file, not the good one.
    for (const [name, bad] of [
      [basename(folder), picked(folder)],
      ['relative', picked('relative')],
      ['no', picked(join(folder, 'no'))],
      ['short', sent('short', Buffer.alloc(1), 2)],
    ] as const) {
      const answer = await resources.registerInputFiles({ draftId: 'd', files: [good, bad] }, WINDOW);
      expect(answer).toMatchObject({ error: { code: 'invalid_local_resource', details: name } });
    }
    const signedOut = { assertCurrent: () => false };
    const all = [good, sent('a.png')];
    const late = await resources.registerInputFiles({ draftId: 'd', files: all }, WINDOW, undefined, signedOut);
    expect(codeOf(late)).toBe('authentication_required');
    // The lease check is only a convenient place to throw from. An error with the code ENOSPC must
    // come out as a full disk, and the copies must go as well.
    const fullDisk = () => {
      throw Object.assign(new Error(), { code: 'ENOSPC' });
    };
    const lost = await resources.registerInputFiles({ files: all }, WINDOW, session, { assertCurrent: fullDisk });
    expect(codeOf(lost)).toBe('local_resource_disk_full');
    expect(await storedCopies()).toBe(0);
  });

  test('from a paired browser are taken as announced only', async () => {
    // Gives a description that is valid by default ("content" is 7 bytes), with single fields
    // replaced by the caller, so a refusal can be traced to the field that was changed.
    const staged = async (change: Partial<StagedInputFile> = {}): Promise<StagedInputFile> => {
      const path = await file('staged', 'content');
      return { path, name: 'a:b.png', sizeBytes: 7, sha256: sha256Hex('content'), mimeType: '', ...change };
    };
    const register = (files: StagedInputFile[], target: object = { session }) =>
      resources.registerStagedInputFiles({ ...target, files }, browser, signedIn);
    await symlink('staged', join(folder, 'link'));
    // Refused are an empty list, nine files, and a target with neither or both of session and
    // draft. Then come a size or digest that does not match, a digest in upper case, a name that
    // climbs out of its directory, and a path that is a link.
    const refused = [
      register([]),
      register(Array(9).fill(await staged())),
      register([await staged()], {}),
      register([await staged()], { session, draftId: 'd' }),
      register([await staged({ sizeBytes: 8 })]),
      register([await staged({ sizeBytes: 20 * 1024 * 1024 + 1 })]),
      register([await staged({ sha256: sha256Hex('other') })]),
      register([await staged({ sha256: sha256Hex('content').toUpperCase() })]),
      register([await staged({ name: '../a' })]),
      register([await staged({ path: join(folder, 'link') })]),
    ];
    for (const answer of refused) expect(codeOf(await answer)).toBe('invalid_local_resource');
    expect(await storedCopies()).toBe(0);

    const [taken] = dataOf(await register([await staged()]));
    const { resourceId } = taken!.resource;
    expect(taken!.resource).toMatchObject({ name: 'a:b.png', kind: 'image', sizeBytes: 7 });
    // Joined with a hyphen, both owners give "a-b-c". The registry must therefore tell them apart
    // by their separate fields and not by such a joined key.
    const stranger = { ...browser, computerId: 'a', authorizationId: 'b-c' };
    const resolve = (owner: typeof stranger | typeof browser) =>
      resources.resolveForInput({ owner, resourceIds: [resourceId], session });
    expect(codeOf(await resolve(stranger))).toBe('invalid_local_resource');
    // The shown name keeps its colon, while the name resolved for input has it replaced.
    const [resolved] = dataOf(await resolve(browser));
    expect(resolved).toMatchObject({ name: 'a_b.png', mimeType: 'image/png' });
    // The mask drops the file type bits from the mode. What remains must let only the user who
    // owns the copy read and write it.
    expect((await stat(resolved!.canonicalPath)).mode & 0o777).toBe(0o600);

    expect(dataOf(await resources.resolveForRemoteRead(resourceId))).toMatchObject({
      fingerprint: resources.getRemoteResourceFingerprint(resourceId),
    });
    // "changed" has 7 bytes, just like "content", so a comparison of sizes alone would miss this.
    await writeFile(resolved!.canonicalPath, 'changed');
    expect(codeOf(await resources.resolveForRemoteRead(resourceId))).toBe('local_resource_changed');
  });

  test('leave no copy behind unless a lasting session names them', async () => {
    const register = async (draftId: string) => {
      const files = [sent('a')];
      return dataOf(await resources.registerInputFiles({ draftId, files }, WINDOW))[0]!.resource.resourceId;
    };
    await resources.bindToSession(WINDOW, 'kept', session, [await register('kept')]);
    await resources.bindToSession(WINDOW, 'temporary', otherSession, [await register('temporary')]);
    await register('discarded');
    await register('unsent');
    // The elements are awaited in order, so each count shows the effect of the call before it.
    // Four copies of the same text become 3 without the discarded draft, 2 without the other
    // session, and 1 when the window's unsent draft goes. The copy bound to the lasting session
    // outlives even clear.
    const counts = [
      await resources.revokeDraft('discarded'),
      await storedCopies(),
      await resources.revokeSession(otherSession),
      await storedCopies(),
      await resources.revokeWindow(WINDOW),
      await storedCopies(),
      await resources.clear(),
      await storedCopies(),
    ];
    expect(counts).toEqual([true, 3, true, 2, true, 1, true, 1]);
  });
});

describe('files that the host names', () => {
  test('have one handle for one place, and never that of another place', async () => {
    await mkdir(join(folder, 'one'));
    await mkdir(join(folder, 'two'));
    await file('one/a');
    await file('two/a');
    await symlink('one', join(folder, 'current'));
    const idOf = async (path: string, ownerSession?: typeof session | typeof otherSession) =>
      dataOf(await resources.registerTrustedPath({ path: join(folder, path), owner: WINDOW, ownerSession })).resourceId;
    // The first request goes through the link, so the handle remembers that path. Asking for the
    // real path then gives the same handle, as both lead to one place; a session still gets one of
    // its own.
    const linked = await idOf('current/a');
    expect(await idOf('one/a')).toBe(linked);
    expect(await idOf('one/a', session)).not.toBe(linked);

    // The link now leads to the other directory. The old handle follows its path to two/a, so a
    // request for one/a must get a new handle, or it would open the wrong file.
    await rm(join(folder, 'current'));
    await symlink('two', join(folder, 'current'));
    const direct = await idOf('one/a');
    expect(direct).not.toBe(linked);
    expect(await resources.use(WINDOW, direct)).toMatchObject({ canonicalPath: join(folder, 'one/a') });
    expect(await resources.use(WINDOW, linked)).toMatchObject({ canonicalPath: join(folder, 'two/a') });
  });

  test('are not looked for in output while their share does not answer', async () => {
    const resolve = resources.createOutputResolver(WINDOW, session);
    // The file exists before the first look, so undefined can only come from the folder being
    // reported as silent.
    await writeFile(join(folder, 'a'), '');
    // Holds for one call only. The later look must find the file, so the earlier failure may not
    // be remembered.
    const isSilent = vi.spyOn(folderLooks, 'isSilent').mockReturnValueOnce(true);
    expect(resolve(join(folder, 'a'), 'file')).toBeUndefined();
    isSilent.mockRestore();
    expect(resolve(join(folder, 'a'), 'file')).toMatchObject({ availability: 'available' });
  });

  test('are found in output when they are what the agent says', async () => {
    const resolve = resources.createOutputResolver(WINDOW, session);
    const picture = await file('a.png');
    expect(resolve(picture, 'file')).toMatchObject({ kind: 'image' });
    expect(resolve(folder, 'directory')).toMatchObject({ kind: 'directory', preview: 'none' });
    // A claim of "file" is accepted for a picture and refined to an image, but a claim of "image"
    // for a text gives nothing.
    const text = resolve(await file('a.txt'), 'file')!;
    expect(resolve(join(folder, 'a.txt'), 'image')).toBeUndefined();
    // The handle belongs to a session, so using it without naming that session finds nothing.
    expect(await resources.use(WINDOW, text.resourceId)).toBe('missing');
    expect(resolve(join(folder, 'none'), 'file')).toBeUndefined();
  });

  test('pictures sent as bytes are kept once', async () => {
    const media = { data: Buffer.from('png'), mimeType: 'image/png', name: '', identity: 'x' };
    // Made without a session, as while an answer is still arriving. The first session to read the
    // picture back gets this same handle; another session gets its own, yet both share one copy on
    // disk.
    const live = resources.createInlineMediaMaterializer(WINDOW)(media)!;
    expect(live.descriptor).toMatchObject({ kind: 'image', name: 'generated-image.png', localPath: live.absolutePath });
    const readBack = resources.createInlineMediaResolver(WINDOW, session);
    expect(readBack(media)?.resourceId).toBe(live.descriptor.resourceId);
    expect(resources.createInlineMediaResolver(WINDOW, otherSession)(media)?.resourceId).not.toBe(
      live.descriptor.resourceId,
    );
    expect(readBack({ ...media, data: Buffer.alloc(0) })).toBeUndefined();
    expect(await storedCopies()).toBe(1);
  });

  test('a picture is kept once for all messages and starts, and goes with the last session that shows it', async () => {
    const data = Buffer.from('png');
    const media = { data, mimeType: 'image/png', name: 'input-image-1', identity: 'x' };
    const files = [sent('cat.png', data)];
    const [cat] = dataOf(await resources.registerInputFiles({ files }, WINDOW, session));
    // Knows nothing of what the first registry holds in memory. It can find the name "cat.png"
    // only through the storage directory, as the media itself is called "input-image-1".
    const laterStart = new LocalResourceRegistry({ storageDirectory: copies });
    const names = [session, otherSession].map(
      (each) => laterStart.createInlineMediaResolver(WINDOW, each)(media)?.name,
    );
    expect([cat!.resource.name, ...names]).toEqual(['cat.png', 'cat.png', 'cat.png']);
    expect(await storedCopies()).toBe(1);

    // Pictures are named to forgetSession by the digest of their bytes. The copy stays after the
    // first call because the other session still shows it, and goes after the second.
    const digests = [sha256Base64Url(data)];
    await laterStart.forgetSession(session, digests);
    expect(await storedCopies()).toBe(1);
    await laterStart.forgetSession(otherSession, digests);
    expect(await storedCopies()).toBe(0);
    // The first registry handed out this picture before another one deleted the copy. It must
    // notice that and write the 3 bytes again rather than return a handle to nothing.
    const again = resources.createInlineMediaResolver(WINDOW, session)(media);
    expect(await resources.use(WINDOW, again!.resourceId)).toMatchObject({ sizeBytes: 3 });
  });

  test('the copy of another file goes with its session, and nothing else that its messages name', async () => {
    const files = [sent('a.txt', Buffer.from('a'))];
    const registered = dataOf(await resources.registerInputFiles({ files }, WINDOW, session));
    const resourceIds = registered.map(({ resource }) => resource.resourceId);
    const [sentFile] = dataOf(await resources.resolveForInput({ owner: WINDOW, resourceIds, session }));
    const outside = await file('b.txt');
    const laterStart = new LocalResourceRegistry({ storageDirectory: copies });
    // Neither path is a copy made for this session: one lies outside the storage directory, the
    // other is inside it but is not where the copy lies. Only the exact canonical path below
    // removes something.
    await laterStart.forgetSession(session, [outside, join(copies, 'a.txt')]);
    expect(await storedCopies()).toBe(1);
    await laterStart.forgetSession(session, [sentFile!.canonicalPath]);
    expect(await storedCopies()).toBe(0);
    expect(await readFile(outside, 'utf8')).toBe('b.txt');
  });

  test('the files of a chat that leaves nothing behind go with the next start, when it could not end', async () => {
    const isTemporary = ({ draftId }: { draftId?: string | undefined }) => draftId === 'incognito';
    const killed = new LocalResourceRegistry({ storageDirectory: copies, isTemporary });
    const files = [sent('a.txt', Buffer.from('a')), sent('cat.png', Buffer.from('png'))];
    for (const draftId of ['incognito', 'ordinary'])
      dataOf(await killed.registerInputFiles({ draftId, files }, WINDOW));
    // Two files for each of two drafts. The same picture is not shared between them here, so the
    // temporary draft's files can go without touching the other's.
    expect(await storedCopies()).toBe(4);
    // Plays the next start on the same directory. This registry was given no isTemporary, so which
    // copies to remove must be evident from the disk.
    await resources.initialize();
    expect(await storedCopies()).toBe(2);
  });

  test('a picture that Codex knows by its path alone is no other session’s, and goes with its own', async () => {
    const files = [sent('cat.png', Buffer.from('png'))];
    const thread = { vendorType: 'codex', nativeSessionId: 'thread' } as const;
    const [ofThread] = dataOf(await resources.registerInputFiles({ files }, WINDOW, thread));
    // The same bytes again, for another session. Forgetting that session by digest must leave the
    // thread's copy, which is removed only by its own path.
    await resources.registerInputFiles({ files }, WINDOW, session);
    await resources.forgetSession(session, [sha256Base64Url(Buffer.from('png'))]);
    const found = await resources.use(WINDOW, ofThread!.resource.resourceId);
    expect(found).toMatchObject({ sizeBytes: 3 });
    await resources.forgetSession(thread, [(found as { canonicalPath: string }).canonicalPath]);
    expect(await storedCopies()).toBe(0);
  });

  test('a window gets handles of its own for what a paired browser has sent', async () => {
    const path = await file('a.txt');
    const resource = dataOf(await resources.registerTrustedPath({ path, owner: browser, ownerSession: session }));
    const event = { session, item: { parts: [{ type: 'resource', resource }], at: new Date(0) } };
    // Replaces ids deep inside the event with ones for the window. The event is not altered: the
    // checks below find the original resource object still in it.
    const shown = resources.projectRendererResources(event, WINDOW);
    const own = shown.item.parts[0]!.resource;
    expect(own).toEqual({ ...resource, resourceId: expect.not.stringMatching(resource.resourceId) });
    expect(event.item.parts[0]!.resource).toBe(resource);
    expect(await resources.use(WINDOW, own.resourceId, session)).toMatchObject({ canonicalPath: path });
    expect(await resources.use(WINDOW, resource.resourceId)).toBe('missing');
    // Without a session, or with one the resource does not belong to, the very same object comes
    // back, with no new handle made.
    for (const unrelated of [{ resource }, { session: otherSession, resource }]) {
      expect(resources.projectRendererResources(unrelated, WINDOW)).toBe(unrelated);
    }
  });
});

describe('what the user does with a file', () => {
  const applications = { list: vi.fn(), open: vi.fn(), openSystemPicker: vi.fn() };
  const openPath = vi.fn<(path: string) => Promise<string>>();
  let actions: ResourceActions;
  // Runs after the outer beforeEach, so the actions get the current test's registry. The mocks are
  // shared, and their results must be reset or they would carry over into the next test.
  beforeEach(() => {
    vi.resetAllMocks();
    actions = new ResourceActions({ resources, openPath, applications });
  });

  const handleOf = async (path: string) =>
    dataOf(await resources.registerTrustedPath({ path, owner: WINDOW, ownerSession: session })).resourceId;
  const preview = async (resourceId: string) => dataOf(await actions.getLocalTextPreview(WINDOW, session, resourceId));
  const save = async (resourceId: string, expectedContent: string, content: string, lease = signedIn) =>
    actions.saveLocalTextFile(WINDOW, { session, resourceId, expectedContent, content }, lease);

  test('reading', async () => {
    // The first case is 16 bytes on disk: 3 for the byte order mark, 9 for the characters, 4 for
    // the line ends. The content drops the mark and turns all three kinds of line end into \n; the
    // empty line after the last one makes 4. Exactly 1 MiB is still shown, one byte more is not,
    // and a zero byte or invalid UTF-8 is not text.
    const cases: [string | Uint8Array, object][] = [
      ['\ufeff一\r\n二\r三\n', { status: 'available', content: '一\n二\n三\n', lineCount: 4, sizeBytes: 16 }],
      ['', { status: 'available', content: '', lineCount: 1 }],
      ['a'.repeat(1024 * 1024), { status: 'available' }],
      ['a'.repeat(1024 * 1024 + 1), { reason: 'too_large' }],
      ['a\0b', { reason: 'not_text' }],
      [Buffer.from([0xff, 0xfe]), { reason: 'not_text' }],
    ];
    const path = await file('a.txt');
    const resourceId = await handleOf(path);
    for (const [content, expected] of cases) {
      await writeFile(path, content);
      expect(await preview(resourceId)).toMatchObject(expected);
    }
    // A wrong session or window gets the same answer as a file that is gone, so it does not learn
    // that the file exists.
    expect(dataOf(await actions.getLocalTextPreview(WINDOW, otherSession, resourceId))).toMatchObject({
      reason: 'missing',
    });
    expect(dataOf(await actions.getLocalTextPreview(2, session, resourceId))).toMatchObject({ reason: 'missing' });
    await rename(path, `${path}2`);
    expect(await preview(resourceId)).toMatchObject({ reason: 'missing' });
    await symlink(`${path}2`, path);
    expect(await preview(resourceId)).toMatchObject({ reason: 'changed' });
  });

  test('a text that somebody else has changed meanwhile is not written over', async () => {
    const path = await file('a.txt', 'one\r\n');
    const resourceId = await handleOf(path);
    const { ino } = await stat(path);
    // The expected text has the line ends of the preview, and must match "one\r\n" on disk. The
    // new text is written as given: "two\n" is 4 bytes, where \r\n would make 5.
    expect(await save(resourceId, 'one\n', 'two\n')).toMatchObject({
      data: { status: 'saved', resource: { sizeBytes: 4 } },
    });
    await writeFile(path, 'from outside');
    expect(await save(resourceId, 'two\n', 'three')).toMatchObject({ data: { reason: 'stale' } });
    expect(await readFile(path, 'utf8')).toBe('from outside');

    // Of two at once either may win, but only one.
    const both = await Promise.all(['mine', 'yours'].map((text) => save(resourceId, 'from outside', text)));
    const outcomes = both.map((answer) => dataOf(answer).status);
    expect(outcomes.toSorted()).toEqual(['saved', 'unavailable']);
    // Promise.all keeps the order of its input, so the first outcome belongs to "mine".
    const kept = outcomes[0] === 'saved' ? 'mine' : 'yours';
    expect(await readFile(path, 'utf8')).toBe(kept);
    // The same inode shows that the file was rewritten in place, not replaced by a new one.
    expect((await stat(path)).ino).toBe(ino);

    expect(codeOf(await save(resourceId, kept, '', { assertCurrent: () => false }))).toBe('authentication_required');
    // 400,000 characters of 3 bytes each are 1,200,000 bytes. That is over 1 MiB, though the
    // number of characters is not, so the limit must count bytes.
    expect(await save(resourceId, kept, '语'.repeat(400_000))).toMatchObject({ data: { reason: 'too_large' } });
    expect(await readFile(path, 'utf8')).toBe(kept);
  });

  test('a disk that refuses the new text keeps the old one', async () => {
    const path = await file('a.txt', 'the old text');
    const disk = await open(path, constants.O_RDWR);
    onTestFinished(() => disk.close());
    let calls = 0;
    // Takes at most 5 bytes at a time and fails on the second write, so the error strikes when the
    // new text is only partly written. Later writes work but are just as short, so putting the old
    // text back must also go on until all is written. The error must still reach the caller.
    const full = {
      write: async (bytes: Uint8Array, offset: number, length: number, position: number) => {
        if (++calls === 2) throw new Error('ENOSPC');
        return disk.write(bytes, offset, Math.min(length, 5), position);
      },
      truncate: (length?: number) => disk.truncate(length),
      sync: () => disk.sync(),
    } as unknown as typeof disk;
    const replaced = replaceContent(full, Buffer.from('the old text'), Buffer.from('something new and long'));
    await expect(replaced).rejects.toThrow('ENOSPC');
    expect(await readFile(path, 'utf8')).toBe('the old text');
  });

  test.skipIf(process.platform === 'win32')('nothing but a file is ever read or written', async () => {
    const pipe = join(folder, 'pipe');
    execFileSync('mkfifo', [pipe]);
    const link = join(folder, 'link');
    await symlink(await file('target', 'x'), link);
    // Opening a pipe for reading normally waits for a writer, so this must return without hanging.
    // The link's target holds exactly the expected "x", so following the link would have written
    // "y" to it.
    for (const path of [pipe, link, folder]) expect(await writeTextFileIfUnchanged(path, 'x', 'y')).toBe('changed');
    expect(await readFile(join(folder, 'target'), 'utf8')).toBe('x');
  });

  test('opening and showing', async () => {
    const path = await file('a.txt');
    const resourceId = await handleOf(path);
    const opened = async (choice: object) => dataOf(await actions.openLocalResource(WINDOW, resourceId, choice));
    // An empty string from openPath means success, and a message means failure.
    openPath.mockResolvedValue('');
    expect(await opened({})).toEqual({ status: 'opened' });
    openPath.mockResolvedValue('no program');
    expect(await opened({})).toMatchObject({ reason: 'denied' });
    applications.open.mockResolvedValue(false);
    expect(await opened({ applicationId: 'x' })).toMatchObject({ reason: 'denied' });
    applications.openSystemPicker.mockResolvedValue('cancelled');
    expect(await opened({ useSystemPicker: true })).toMatchObject({ reason: 'cancelled' });
    // Showing a file opens its folder through the same openPath, so the earlier failure must be
    // replaced first.
    openPath.mockResolvedValue('');
    expect(dataOf(await actions.revealLocalResource(WINDOW, resourceId))).toEqual({ status: 'revealed' });
    expect(openPath).toHaveBeenLastCalledWith(folder);
    expect(dataOf(await actions.listLocalResourceApplications(WINDOW, await handleOf(folder)))).toMatchObject({
      reason: 'unsupported',
    });
  });
});

test('files are served in parts, to their own window only; a page among them is nothing but bytes there', async () => {
  // 1,048,586 bytes, just over 1 MiB, so that one answer cannot hold the whole file.
  const sound = Buffer.alloc(1024 * 1024 + 10, 'sound');
  const handleOf = async (name: string) =>
    dataOf(await resources.registerTrustedPath({ path: await file(name, sound), owner: WINDOW })).resourceId;
  const ask = (resourceId: string, range?: string, windowId = WINDOW) => {
    const url = new URL(localMediaPath(resourceId), 'https://pages.invalid');
    const request = { url, method: 'GET', headers: { ...(range && { range }) }, body: new Uint8Array() };
    return serveLocalMedia(request, resources, windowId);
  };
  const song = await handleOf('a#1.mp3');
  // An open range is cut to 1 MiB: bytes 0 to 1048575, with the full size after the slash so the
  // player can ask for the rest.
  expect((await ask(song, 'bytes=0-'))?.headers).toMatchObject({
    'content-type': 'audio/mpeg',
    'content-range': 'bytes 0-1048575/1048586',
  });
  // Both ends of a range count, so this is 5 bytes. 1048580 is a multiple of 5, so the part starts
  // at the beginning of a "sound".
  expect(await ask(song, 'bytes=1048580-1048584')).toMatchObject({ status: 206, body: Buffer.from('sound') });
  expect(await ask(song, 'bytes=2000000-')).toMatchObject({ status: 416 });
  // With this type and nosniff, a browser does not render the page or run its scripts, even when
  // asked to show it.
  expect((await ask(await handleOf('page.html')))?.headers).toMatchObject({
    'content-type': 'application/octet-stream',
    'x-content-type-options': 'nosniff',
  });
  const directory = dataOf(await resources.registerTrustedPath({ path: folder, owner: WINDOW }));
  // Another window and a directory get no response at all, rather than an error status.
  expect([await ask(song, undefined, 2), await ask(directory.resourceId)]).toEqual([undefined, undefined]);
});

test('names', () => {
  // 250 characters of 3 bytes are 750 bytes, far over the 255 that common file systems allow for a
  // name. Shortening must therefore count bytes, and must keep the extension, from which the type
  // is read.
  const long = '图'.repeat(250);
  // Both kinds of slash separate directories, and a name with nothing left becomes "attachment".
  // Dots and spaces at the end are dropped. Device names reserved by Windows get an underscore
  // before any extension and in either case, but "console" only begins like one.
  const stored: Record<string, string> = {
    'C:\\dir\\a.txt': 'a.txt',
    'a/b/': 'attachment',
    ' . .': 'attachment',
    'a<b>|?.md. ': 'a_b___.md',
    'nul.txt': 'nul_.txt',
    CON: 'CON_',
    'console.log': 'console.log',
  };
  for (const [name, expected] of Object.entries(stored)) expect(storedFileName(name)).toBe(expected);
  expect(mimeTypeOfPath(storedFileName(`${long}.png`))).toBe('image/png');
  expect(Buffer.byteLength(storedFileName(`${long}.png`))).toBeLessThanOrEqual(255);
  expect(storedFileName('a'.repeat(300))).toHaveLength(200);
  // An extension already there is kept even if the type disagrees. Otherwise one is added from the
  // type, whatever its case and surrounding spaces, and none for an unknown type.
  expect(inlineMediaFileName('a.gif', 'image/png')).toBe('a.gif');
  expect(inlineMediaFileName('a', ' IMAGE/SVG+XML')).toBe('a.svg');
  expect(inlineMediaFileName('a', 'image/odd')).toBe('a');
  // The root has no last part, so the path itself must serve as its name.
  expect(resourceDisplayName('/')).toBe('/');
});
