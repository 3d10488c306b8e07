/*
 * Runs the helpers of this folder against real files, child processes and streams, and against
 * faked time only where waiting would be slow. A temporary folder is made before the first test
 * and removed after the last; tests that need files work under names of their own in it, so one
 * does not see what another has left. Order between concurrent steps is mostly forced by promises
 * that a test resolves itself, or by hooks such as `beforeCommit`. Where the system finishes
 * something in its own time, such as the end of an orphan, the test polls instead of checking
 * once.
 */
import { randomUUID } from 'node:crypto';
import { execFileSync, spawn } from 'node:child_process';
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { PassThrough } from 'node:stream';
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest';
import { delay, TimeoutError } from '#app-shared/base/clock.ts';
import { ManualClock } from '#app-shared/base/manual-clock.ts';
import { AccountStore } from './account-store.ts';
import { writeFileAtomically } from './atomic-write.ts';
import { readBody, readText, saveBody } from './download.ts';
import { withDirectLoopback, withSearchPath } from './environment.ts';
import { FolderLooks, sharesIn } from './folder-looks.ts';
import { membersIn, withValues } from './json-members.ts';
import { ClosedPipeError, LineWriter, readLines } from './lines.ts';
import { PendingRequests } from './pending-requests.ts';
import { asTreeRoot, isAlive, stopProcessTree } from './process-tree.ts';
import { runProgram } from './run-program.ts';
import { openWithoutLink, readBounded, realPathWithin } from './safe-files.ts';
import { StartedProgram } from './started-program.ts';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'kit-'));
});
afterAll(() => rm(folder, { recursive: true, force: true }));

describe('account store', () => {
  interface Notes {
    revision: number;
    notes: string[];
  }
  // Throws for a wrong form, which is how the store learns that a document is invalid. `{}` fails
  // here because its revision is undefined.
  const parse = (value: unknown): Notes => {
    const { revision, notes } = value as Notes;
    if (!Number.isSafeInteger(revision) || !Array.isArray(notes)) throw new Error('invalid notes');
    return { revision, notes };
  };
  // A second call with the same name gives a store that has read nothing yet, on the same files.
  // Tests use this to see what is really on disk.
  const storeIn = (name: string, whenInvalid: 'start_empty' | 'fail' = 'start_empty') =>
    new AccountStore<Notes>({
      folder: join(folder, name),
      parse,
      empty: () => ({ revision: 0, notes: [] }),
      whenInvalid,
    });
  // Builds a new document instead of changing the one passed in, and raises the revision by one,
  // so the final revision counts the additions that were kept.
  const add = (note: string) => (document: Notes) => ({
    revision: document.revision + 1,
    notes: [...document.notes, note],
  });

  test('a change that outlasts a sign-out is not lost to who has read the old content meanwhile', async () => {
    const store = storeIn('late');
    const write = Promise.withResolvers<void>();
    const written = Promise.withResolvers<void>();
    // The hook reports that it has been reached and then holds the change open until `write` is
    // resolved, so the next steps surely run before the commit.
    const change = store.update('me', add('a'), { beforeCommit: () => (written.resolve(), write.promise) });
    await written.promise;
    // Without its cache the store has to read the file, which does not hold the change yet. This
    // old content must not become the base of the next update: if it did, 'b' would be stored
    // without 'a'.
    store.clearCache();
    expect(await store.read('me')).toMatchObject({ notes: [] });
    write.resolve();
    await change;
    expect(await store.update('me', add('b'))).toMatchObject({ notes: ['a', 'b'] });
  });

  test('changes made at once are all kept, and a failed one stops none', async () => {
    const store = storeIn('changes');
    // Settled rather than awaited together, because some of these are meant to fail. The second
    // would set the revision back to 0 and drop 'a'; the third throws before its commit. Only 'a'
    // and 'c' remain, hence revision 2.
    await Promise.allSettled([
      store.update('me', add('a')),
      store.update('me', () => ({ revision: 0, notes: [] })),
      store.update('me', add('b'), {
        beforeCommit: () => {
          throw new Error('signed out');
        },
      }),
      store.update('me', add('c')),
    ]);
    const file = await readFile(store.pathFor('me'), 'utf8');
    expect(JSON.parse(file)).toEqual({ revision: 2, notes: ['a', 'c'] });
    expect(file.endsWith('}\n')).toBe(true);
    expect(await storeIn('changes').read('me')).toEqual({ revision: 2, notes: ['a', 'c'] });
    // One entry means that the failed change has left no temporary file beside the document.
    expect(await readdir(join(folder, 'changes'))).toHaveLength(1);
  });

  test('a slow first read never hides a change that was faster', async () => {
    // Written through another store, so that the one under test starts with a file on disk and
    // nothing in memory.
    await storeIn('slow').update('me', add('a'));
    const store = storeIn('slow');
    // The read may pick up the content from before 'b'. Should it then overwrite what the store
    // remembers, the update with 'c' would build on ['a'] and lose 'b'.
    const [, changed] = await Promise.all([store.read('me'), store.update('me', add('b'))]);
    await store.update('me', add('c'));
    expect([changed.notes, (await store.read('me')).notes]).toEqual([
      ['a', 'b'],
      ['a', 'b', 'c'],
    ]);
  });

  test('invalid content is set aside, an unreadable file is left alone', async () => {
    const store = storeIn('invalid');
    const path = store.pathFor('me');
    // Nothing has been written through this store, so its folder does not exist yet.
    await mkdir(join(folder, 'invalid'));
    await writeFile(path, '{');
    // Both reads meet the same broken file at once. Neither may fail because the other has already
    // moved it away.
    expect(await Promise.all([store.read('me'), store.read('me')])).toEqual(Array(2).fill({ revision: 0, notes: [] }));
    expect((await readdir(join(folder, 'invalid')))[0]).toMatch(
      /\.json\.corrupt-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z$/,
    );

    // The same folder, but invalid content is now an error for the caller instead of an empty
    // start. The file is set aside all the same.
    const strict = storeIn('invalid', 'fail');
    await writeFile(path, '{}');
    await expect(strict.read('me')).rejects.toThrow('invalid_document');
    // A directory can take this path only because the strict read has moved the invalid file away.
    // Reading it fails with an error of the system, which says nothing about the content, so it
    // must stay where it is.
    await mkdir(path);
    await expect(strict.read('me')).rejects.toThrow('EISDIR');
    // Two files set aside, one by each store, and the directory that was left alone.
    expect(await readdir(join(folder, 'invalid'))).toHaveLength(3);
    await expect(strict.read('')).rejects.toThrow('invalid_account_id');
  });
});

test('a write that fails leaves the old content and nothing else', async () => {
  const path = join(folder, 'deep', 'file');
  await writeFileAtomically(path, 'old');
  const refused = writeFileAtomically(path, 'new', {
    beforeCommit: () => {
      throw new Error('no longer wanted');
    },
  });
  await expect(refused).rejects.toThrow('no longer wanted');
  // The listing shows that the temporary file of the refused write is gone too.
  expect([await readFile(path, 'utf8'), await readdir(join(folder, 'deep'))]).toEqual(['old', ['file']]);
});

test('the first write removes what a killed program has left, but nothing that another one still writes', async () => {
  // Both names have the form of a temporary file for the same target, so only their age can tell
  // them apart.
  const [left, fresh] = [randomUUID(), randomUUID()].map((id) => join(folder, 'left', `file.${id}.tmp`)) as [
    string,
    string,
  ];
  await mkdir(join(folder, 'left'));
  for (const path of [left, fresh]) await writeFile(path, '');
  // Dates this one to 1970, long before this program started; the other keeps the current time.
  await utimes(left, 0, 0);
  await writeFileAtomically(join(folder, 'left/file'), 'new');
  // Polled, since the old file may disappear only after the write itself has resolved.
  await vi.waitFor(async () => expect(await readdir(join(folder, 'left'))).toEqual(['file', basename(fresh)]));
});

test('what is being written stays also when the clock was set back after the start', async () => {
  // With a start time of Infinity each file looks older than the program, as it would after the
  // clock was set back. Judged by age alone, a file that is still being written would be removed.
  const startedAt = vi.spyOn(performance, 'timeOrigin', 'get').mockReturnValue(Infinity);
  // Writes to the same folder while the first write is still before its commit. The `/./` spells
  // the folder differently, so a comparison of plain texts would take it for another one. The
  // delay gives a clean-up time to do its damage before the first write goes on.
  const writeAnother = async () => {
    await writeFileAtomically(`${folder}/./earlier/other`, 'new');
    await delay(100);
  };
  await writeFileAtomically(join(folder, 'earlier/file'), 'new', { beforeCommit: writeAnother });
  startedAt.mockRestore();
  expect(await readdir(join(folder, 'earlier'))).toEqual(['file', 'other']);
});

describe('processes', () => {
  const node = (script: string) => ({ file: process.execPath, args: ['-e', script] });

  // Each row holds a name, a script, options, then the expected end, exit code and standard
  // output. The code is null where the program was stopped. In the flood, "x" and its line feed
  // take 2 bytes, so a limit of 4 keeps exactly two lines.
  test.each([
    ['exit code and both streams', 'console.log(1);console.error(2);process.exitCode=3', {}, 'exited', 3, '1\n'],
    ['time limit', 'setInterval(()=>{},9)', { timeoutMs: 100 }, 'timed_out', null, ''],
    ['flood', 'for(;;)console.log("x")', { maximumBytes: 4, stopWhenFull: true }, 'output_full', null, 'x\nx\n'],
    ['input', 'process.stdin.pipe(process.stdout)', { input: 'é' }, 'exited', 0, 'é'],
  ])('%s', async (_name, script, options, end, code, stdout) => {
    const result = await runProgram({ ...node(script), ...options });
    expect([result.end, result.code, result.stdout.toString()]).toEqual([end, code, stdout]);
  });

  test.skipIf(process.platform === 'win32')(
    'the last words of a program are read, however long this one stood still',
    async () => {
      // Waits synchronously, so that the event loop of this process stands still and can notice
      // neither output nor exits meanwhile.
      const standStill = (seconds: number): void => void execFileSync('sleep', [String(seconds)]);
      const run = (script: string, onOutput?: () => void) =>
        runProgram({ file: '/bin/sh', args: ['-c', script], onOutput });
      // Their ends are noticed together, the words of the other one are not there yet.
      const first = run('sleep .1; echo', () => {
        // The first output is handled after about 0.4 s, and this blocks until about 1.4 s. The
        // other program prints and ends at 0.9 s, in the middle of it. The second block, a turn of
        // the loop later, delays the reading of its words by another 1.1 s; they must arrive
        // nonetheless.
        standStill(1);
        setImmediate(() => standStill(1.1));
      });
      const other = run('sleep .9; echo all');
      standStill(0.4);
      await first;
      expect((await other).stdout.toString()).toBe('all\n');
    },
  );

  test('a program or folder that is missing is an answer, not a crash', async () => {
    expect((await runProgram({ file: join(folder, 'none') })).end).toBe('not_started');
    expect((await runProgram({ ...node(''), cwd: join(folder, 'none') })).end).toBe('not_started');
    // Here the working folder exists but is a file.
    expect((await runProgram({ ...node(''), cwd: process.execPath })).end).toBe('not_started');
  });

  test('descendants that ignore the polite signal go too', async () => {
    const stubborn = 'process.on("SIGTERM",()=>{});setInterval(()=>{},9);console.log(process.pid)';
    // The parent obeys SIGTERM and exits, while its child ignores it. The child inherits the
    // standard output, so the number that arrives through the parent's pipe is the grandchild's.
    const parent = `require("child_process").spawn(process.execPath,["-e",${JSON.stringify(stubborn)}],{stdio:"inherit"});process.on("SIGTERM",()=>process.exit());setInterval(()=>{},9)`;
    const child = spawn(process.execPath, ['-e', parent], { stdio: ['ignore', 'pipe', 'ignore'], ...asTreeRoot });
    const grandchild = await new Promise<number>((resolve) =>
      child.stdout.once('data', (data: Buffer) => resolve(Number(data))),
    );
    expect(isAlive(grandchild)).toBe(true);
    // The grandchild outlasts the 200 ms of grace, so it must be ended by force although the
    // parent, the root of the tree, has gone by then.
    expect(await stopProcessTree(child, { graceMs: 200 })).toBe(true);
    expect(isAlive(grandchild)).toBe(false);
  });

  test.skipIf(process.platform === 'win32')(
    'a command in a group of its own goes with the agent that runs it',
    async () => {
      // `detached` gives the command a group of its own, which a signal to the agent's group does
      // not reach. The agent itself leaves when its input ends.
      const agent = `const {pid}=require("child_process").spawn("sleep",["60"],{detached:true});console.log(pid);process.stdin.on("end",()=>process.exit()).resume()`;
      for (const end of ['close', 'kill'] as const) {
        const program = new StartedProgram(process.execPath, ['-e', agent], { cwd: folder, env: process.env });
        const command = await new Promise<number>((resolve) =>
          program.child.stdout.once('data', (data: Buffer) => resolve(Number(data))),
        );
        expect(isAlive(command)).toBe(true);
        await program[end]();
        // An ended orphan counts as alive until the system's first process has noticed.
        await expect.poll(() => isAlive(command)).toBe(false);
      }
    },
  );

  test.skipIf(process.platform === 'win32')('an agent that crashes takes its command along', async () => {
    // The agent exits by itself with code 3 after 4 seconds, without being asked to. The command
    // would run for 60 seconds, so its early end cannot be its own doing.
    const agent = `const {pid}=require("child_process").spawn("sleep",["60"],{detached:true,stdio:"ignore"});console.log(pid);setTimeout(()=>process.exit(3),4000)`;
    const { child, ended } = new StartedProgram(process.execPath, ['-e', agent], { cwd: '/', env: process.env });
    const pid = await new Promise<number>((resolve) => child.stdout.once('data', (data) => resolve(Number(data))));
    await ended;
    await expect.poll(() => isAlive(pid)).toBe(false);
  });

  test.skipIf(process.platform === 'win32').each([
    ['works on', 'process.on("SIGTERM",()=>{});setInterval(()=>{},9)'],
    ['ends with its input', 'process.stdin.on("end",()=>setTimeout(process.exit,100)).resume()'],
  ])('a host that is killed leaves neither an agent that %s nor its command', async (_, habit) => {
    // The agent prints its own number and that of its command, so that the test can follow both
    // after the host has gone.
    const agent = `const {pid}=require("child_process").spawn("sleep",["60"],{detached:true});${habit};console.log(process.pid,pid)`;
    const module = JSON.stringify(new URL('started-program.ts', import.meta.url).href);
    // The host is a process of its own, since it has to be killed. It passes on the agent's
    // output, which is the only way the numbers reach this test. `JSON.stringify` turns the
    // address and the script into literals that are valid inside this code.
    const script = `const { StartedProgram } = await import(${module});
      new StartedProgram(process.execPath, ['-e', ${JSON.stringify(agent)}], { cwd: '/', env: {} }).child.stdout.pipe(process.stdout);`;
    const host = spawn(process.execPath, ['-e', script], { stdio: ['ignore', 'pipe', 'inherit'] });
    const pids = await new Promise<number[]>((resolve) =>
      host.stdout.once('data', (data: Buffer) => resolve(String(data).split(' ').map(Number))),
    );
    expect(pids.map(isAlive)).toEqual([true, true]);
    // SIGKILL cannot be caught, so no handler of the host gets to clean up. Something outside the
    // host has to end the other two.
    host.kill('SIGKILL');
    await expect.poll(() => pids.filter(isAlive)).toEqual([]);
  });
});

describe('lines', () => {
  test('characters and lines split over chunks come whole, overlong ones are dropped', async () => {
    const stream = new PassThrough();
    const lines: string[] = [];
    const ended = new Promise<void>((resolve) =>
      readLines(stream, {
        onLine: (line) => lines.push(line),
        maximumBytes: 9,
        onOverlong: (bytes) => lines.push(`<${bytes}>`),
        onEnd: resolve,
      }),
    );
    // One byte per chunk splits each longer character. The first line weighs 1 + 4 + 3 + 1 = 9
    // bytes, exactly the limit, and is kept; U+2028 must not end it. The ten digits are one byte
    // too many and are reported as `<10>`. The empty line counts, and so does the rest without a
    // line feed.
    for (const byte of Buffer.from('a🙂\u2028b\n\n1234567890\nlast')) stream.write(Buffer.from([byte]));
    stream.end();
    await ended;
    expect(lines).toEqual(['a🙂\u2028b', '', '<10>', 'last']);
  });

  test('a writer waits for its reader and fails when the pipe closes', async () => {
    // This child never reads its input and exits after 300 ms.
    const child = spawn(process.execPath, ['-e', 'setTimeout(()=>process.exit(),300)'], {
      stdio: ['pipe', 'ignore', 'ignore'],
    });
    const writer = new LineWriter(child.stdin);
    await writer.write('short');
    // Five million characters are more than the pipe takes in without a reader, so the first write
    // is still waiting when the child exits. The second is queued behind it and finds the pipe
    // closed.
    const outcomes = await Promise.allSettled([writer.write('x'.repeat(5_000_000)), writer.write('next')]);
    expect(outcomes.map((outcome) => outcome.status === 'rejected' && outcome.reason)).toEqual([
      expect.any(ClosedPipeError),
      expect.any(ClosedPipeError),
    ]);
  });
});

test('members are found in a JSON text where they are, unless it is cut off', () => {
  // Names and texts hold quotes, backslashes and brackets, which would mislead a search that does
  // not know where a text ends. An empty name, empty containers and nesting are covered as well.
  const value = { 'a"\\': ['x\\"]}', '\\', 1.5, null, [], {}], '': { b: [[1], true] }, 字: '\n' };
  for (const text of [JSON.stringify(value), JSON.stringify(value, null, 2)]) {
    const read = (start?: number) =>
      [...membersIn(text, start)].map((member) => [member.name, JSON.parse(text.slice(member.start, member.end))]);
    expect(read()).toEqual(Object.entries(value));
    // The first bracket opens the list, as the name before it contains none. Entries of a list
    // have an empty name.
    expect(read(text.indexOf('['))).toEqual(value['a"\\'].map((entry) => ['', entry]));
    // Each shortened text has to fail rather than yield fewer members in silence. It starts at 1
    // because an empty text is neither an object nor a list and gives no members without an error.
    for (let length = 1; length < text.length; length++) {
      expect(() => [...membersIn(text.slice(0, length))]).toThrow(SyntaxError);
    }
    const [first, , last] = [...membersIn(text)];
    // The places come in the order of the text, as `withValues` copies what lies between them. The
    // member in the middle is skipped and must survive unchanged.
    const changed = withValues(text, [
      [first!, '1'],
      [last!, '[2]'],
    ]);
    expect(JSON.parse(changed)).toEqual({ ...value, 'a"\\': 1, 字: [2] });
  }
});

test('pending requests settle once', async () => {
  const clock = new ManualClock();
  const requests = new PendingRequests<number, string>(clock);
  const answered = requests.add(1, 100);
  // The expectation is attached before the clock moves, so the rejection has a handler when it
  // comes.
  const late = expect(requests.add(2, 100)).rejects.toThrow(TimeoutError);
  const lost = expect(requests.add(3, 1000)).rejects.toThrow('gone');
  expect([requests.resolve(1, 'yes'), requests.resolve(1, 'again')]).toEqual([true, false]);
  // Reaches the limit of the second request but not that of the third, which is left for `close`
  // to reject. The first had the same 100 ms but was answered before.
  await clock.advance(100);
  requests.close(new Error('gone'));
  expect(await answered).toBe('yes');
  await Promise.all([late, lost]);
  await expect(requests.add(4, 100)).rejects.toThrow('gone');
});

test('files are reached without links that lead out, and never beyond the limit', async () => {
  const root = join(folder, 'root');
  await mkdir(root);
  await writeFile(join(folder, 'outside'), 'secret');
  await writeFile(join(root, 'inside'), 'text');
  await symlink(join(folder, 'outside'), join(root, 'link'));
  expect(await realPathWithin(root, join(root, 'link'))).toBeUndefined();
  // Only the end is compared, because the temporary folder may itself lie behind a link, and the
  // real path then begins differently.
  expect(await realPathWithin(root, join(root, 'inside'))).toMatch(/inside$/);
  await expect(openWithoutLink(join(root, 'link'))).rejects.toThrow('ELOOP');
  const file = await openWithoutLink(join(root, 'inside'));
  // The content has 4 bytes: a limit of 3 refuses it, a limit of 4 lets it pass. Both reads use
  // the same open file, so the refused one must not spoil the next.
  await expect(readBounded(file, 3)).rejects.toThrow('larger than 3 bytes');
  expect((await readBounded(file, 4)).toString()).toBe('text');
  await file.close();
});

describe('downloads', () => {
  // A new response for each use, since a body can be read only once. It holds 7 bytes.
  const body = () => new Response('content');
  test.each([
    ['limit', { maximumBytes: 3 }, 'too_large'],
    ['digest', { maximumBytes: 99, expected: { sha256: '0' } }, 'digest_mismatch'],
    ['size', { maximumBytes: 99, expected: { size: 3 } }, 'size_mismatch'],
  ])('%s', async (name, options, code) => {
    await expect(saveBody(body(), join(folder, `download-${name}`), options)).rejects.toThrow(code);
  });

  test('silence ends it', async () => {
    // No chunk comes for 10 seconds, so the idle limit of 20 ms has to end the wait.
    const silent = new Response(new ReadableStream({ pull: () => delay(10_000) }));
    await expect(saveBody(silent, join(folder, 'silent'), { maximumBytes: 9, idleMs: 20 })).rejects.toThrow('idle');
    expect((await readBody(body(), 7)).toString()).toBe('content');
    await expect(readBody(body(), 6)).rejects.toThrow('too_large');
  });

  test('an answer without an end is given up', async () => {
    // Delivers 1 MiB whenever asked. No limit is passed, so the one that `readText` has by itself
    // must stop it.
    const endless = new ReadableStream({ pull: (stream) => stream.enqueue(new Uint8Array(1024 * 1024)) });
    await expect(readText(new Response(endless))).rejects.toThrow('too_large');
  });
});

test('the search path names each folder once, under the name that the system uses', () => {
  // The folders given come first, then '/b' and '/a' from before; the second '/a' is dropped,
  // which leaves '/a:/c:/b'. The name stays "Path", without a "PATH" beside it.
  expect(withSearchPath({ Path: '/b:/a' }, ['/a', '/c'])).toEqual({ Path: '/a:/c:/b' });
});

// Without an earlier value the list has no leading comma. A lone '*' already excepts all hosts and
// stays as it is.
test.each([
  [{}, 'localhost,127.0.0.1,::1'],
  [{ NO_PROXY: '.company' }, '.company,localhost,127.0.0.1,::1'],
  [{ NO_PROXY: '*' }, '*'],
])('no proxy is asked for this computer, nor for what the user excepts: %o', (env, hosts) =>
  expect(withDirectLoopback(env).NO_PROXY).toBe(hosts),
);

test('a share that does not answer holds up nobody, gets one look, and counts again as soon as it does', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const share = Promise.withResolvers<boolean>();
  // Whatever lies in the share waits for one promise, which the test resolves later; other folders
  // answer at once.
  const look = vi.fn(async (path: string) => (path.startsWith('/net/share') ? share.promise : true));
  const looks = new FolderLooks(look);
  const findAll = () => Promise.all(['/net/share/a', '/net/share/b/c', '/net/own'].map((path) => looks.find(path)));
  // The faked second is the time after which a look counts as late. Both paths in the share wait
  // for the look at '/net/share', and once that is silent they give undefined without a look of
  // their own.
  const [first] = await Promise.all([findAll(), vi.advanceTimersByTimeAsync(1000)]);
  expect([first, await findAll()]).toEqual(Array(2).fill([undefined, undefined, true]));
  // Still a single look after two rounds of three paths each.
  expect(look.mock.calls.filter(([path]) => path.startsWith('/net/share'))).toEqual([['/net/share']]);

  const onReturn = vi.fn<() => void>();
  looks.onReturn(onReturn);
  share.resolve(true);
  await vi.waitFor(() => expect(onReturn).toHaveBeenCalledOnce());
  // The share is no longer counted as silent, so its folders are looked at again.
  expect(await findAll()).toEqual([true, true, true]);
});

test('the folders of other computers are told from those of this one', () => {
  // Raw, so that `\040` reaches the function as the table writes it: octal 40 is 32, a space.
  // Sources without a colon or a leading `//` belong to this computer and are left out.
  const mounts = String.raw`
/dev/vda / ext4 rw 0 0
tmpfs /run/user/1000 tmpfs rw 0 0
systemd-1 /proc/sys/fs/binfmt_misc autofs rw 0 0
nas:/export/all /mnt/nas nfs4 rw 0 0
//nas/our\040films /mnt/our\040films cifs rw 0 0
ann@nas:/home /home/ann/far fuse.sshfs rw 0 0`;
  expect(sharesIn(mounts)).toEqual(['/mnt/nas', '/mnt/our films', '/home/ann/far']);
});
