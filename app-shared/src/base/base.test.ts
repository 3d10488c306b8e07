import { describe, expect, test } from 'vitest';
import { unlessAborted, whileWanted } from './abort.ts';
import { BoundedMap } from './bounded-map.ts';
import { boundedWait, systemClock, TimeoutError } from './clock.ts';
import { countUnifiedDiffLines } from './diff-lines.ts';
import { ManualClock, settled } from './manual-clock.ts';
import { pathRules } from './paths.ts';
import { CoalescingRunner, KeyedSerialQueue, SerialQueue, SingleFlight } from './queues.ts';
import { redactCredentialText } from './redaction.ts';
import { allOf, OutdatedError, Scope } from './scope.ts';
import { cutBytes, cutGraphemes, cutUnits, temporaryTitle } from './text.ts';

const gate = () => Promise.withResolvers<string>();

describe('queues', () => {
  test('jobs run in order, and a failure does not stop the next', async () => {
    const queue = new SerialQueue();
    const log: string[] = [];
    const first = gate();
    const results = [
      queue.run(async () => log.push(await first.promise)),
      queue.run(() => {
        log.push('second');
        throw new Error('broken');
      }),
      queue.run(() => log.push('third')),
    ];
    await settled();
    expect(log).toEqual([]);
    first.resolve('first');
    const outcomes = await Promise.allSettled(results);
    expect(log).toEqual(['first', 'second', 'third']);
    expect(outcomes.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled']);
    expect(queue.size).toBe(0);
  });

  test('keys do not wait for each other and leave nothing behind', async () => {
    const queue = new KeyedSerialQueue<string>();
    const held = gate();
    const a = queue.run('a', () => held.promise);
    await expect(queue.run('b', () => 1)).resolves.toBe(1);
    expect([queue.busy('a'), queue.busy('b')]).toEqual([true, false]);
    held.resolve('x');
    await a;
    expect(queue.busy('a')).toBe(false);
  });

  test('a flight is shared, can be forgotten, and can be asked for anew', async () => {
    const flights = new SingleFlight<string, number>();
    const held = gate();
    let runs = 0;
    const job = async () => {
      await held.promise;
      return ++runs;
    };
    const shared = [flights.run('k', job), flights.run('k', job)];
    const fresh = [flights.fresh('k', job), flights.fresh('k', job), flights.run('k', job)];
    held.resolve('');
    expect(await Promise.all([...shared, ...fresh])).toEqual([1, 1, 2, 2, 2]);
    const failing = flights.run('k', () => Promise.reject(new Error('broken')));
    flights.forget('k');
    await expect(flights.run('k', job)).resolves.toBe(3);
    await expect(failing).rejects.toThrow('broken');
    expect(flights.has('k')).toBe(false);
  });

  test('requests during a run give exactly one more run that began after them', async () => {
    let runs = 0;
    const gates = [gate(), gate(), gate()];
    const runner = new CoalescingRunner(async () => {
      const run = runs++;
      await gates[run]!.promise;
      return run;
    });
    const first = runner.request();
    const later = [runner.request(), runner.request()];
    for (const { resolve } of gates) resolve('');
    expect(await Promise.all([first, ...later])).toEqual([0, 1, 1]);
    expect(await runner.request()).toBe(2);
  });
});

test('tickets outlive nothing', () => {
  const account = new Scope();
  const selection = new Scope();
  const both = allOf(account.ticket(), selection.ticket());
  expect(both.isCurrent).toBe(true);
  const latest = selection.renew();
  expect([both.isCurrent, latest.isCurrent]).toEqual([false, true]);
  expect(() => both.check()).toThrow(OutdatedError);
});

test('a bounded wait reports once and drops what comes late', async () => {
  const clock = new ManualClock();
  const late = gate();
  let reports = 0;
  const waiting = boundedWait(late.promise, 100, { clock, onLate: () => reports++ });
  const outcome = expect(waiting).rejects.toThrow(TimeoutError);
  await clock.advance(100);
  late.reject(new Error('too late'));
  await outcome;
  expect(reports).toBe(1);
});

test('what nobody wants any more is given up once, and what it brings later is dropped', async () => {
  const page = new AbortController();
  const late = gate();
  let givenUp = 0;
  const giveUp = (): number => ++givenUp;
  await whileWanted(page.signal, giveUp, async () => {});
  const work = whileWanted(page.signal, giveUp, () => late.promise);
  const waiting = expect(unlessAborted(page.signal, late.promise)).rejects.toBe('closed');
  page.abort('closed');
  await waiting;
  await expect(unlessAborted(page.signal, late.promise)).rejects.toBe('closed');
  expect(givenUp).toBe(1);
  late.resolve('done');
  expect(await work).toBe('done');
});

test('a limit that passed while everything stood still leaves time for the answer', async () => {
  const { promise: answer, resolve } = gate();
  const waiting = boundedWait(answer, 10);
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 2100);
  setTimeout(resolve, 100, 'here');
  expect(await waiting).toBe('here');
});

test('a very long timer does not fire at once', async () => {
  let fired = false;
  const cancel = systemClock.after(2 ** 33, () => (fired = true));
  await new Promise((resolve) => setTimeout(resolve, 20));
  cancel();
  expect(fired).toBe(false);
});

test('a bounded map drops the least recently used by count and by size', () => {
  const dropped: string[] = [];
  const map = new BoundedMap<string, string>({
    entries: 3,
    bytes: 6,
    sizeOf: (text) => text.length,
    onDrop: (text) => dropped.push(text),
  });
  for (const text of ['a', 'b', 'c']) map.set(text, text);
  map.get('a');
  map.set('d', 'dddd');
  expect([[...map.keys()], dropped, map.bytes]).toEqual([['c', 'a', 'd'], ['b'], 6]);
  map.set('e', 'eeeeeee');
  expect([[...map.keys()], dropped.at(-1), map.bytes]).toEqual([['c', 'a', 'd'], 'eeeeeee', 6]);
});

test('what an edit took out may look like the head of a file', () => {
  const diff = '--- a\n+++ b\n@@ -1 +1 @@\n--- was a comment\n+now';
  expect(countUnifiedDiffLines(diff)).toEqual({ added: 1, removed: 1 });
});

describe('text', () => {
  test.each([
    [cutUnits('a🙂b', 2), 'a'],
    [cutUnits('a🙂b', 3), 'a🙂'],
    [cutBytes('a🙂b', 4), 'a'],
    [cutBytes('é中', 4), 'é'],
    [cutGraphemes('👩‍👩‍👧x', 1), '👩‍👩‍👧'],
    [cutGraphemes('abc', 2), 'ab'],
  ])('%#', (cut, expected) => expect(cut).toBe(expected));

  test.each([
    ['one\u2028two\tthree   four\n', [], 'one two three four'],
    [' \n\u0007 ', [], ''],
    [' \n\u0007 ', ['x.png'], 'File'],
    ['🇨🇳'.repeat(60), [], '🇨🇳'.repeat(50)],
    ['half \ud83d character', [], 'half character'],
  ])('a chat that begins with %j and %j is called %j', (text, attachments, title) => {
    expect(temporaryTitle(text, attachments, 'File')).toBe(title);
  });

  test.each([
    ['Authorization: Bearer abc def', 'Authorization: [REDACTED]'],
    ['{"apiKey":"abc","model":"m"}', '{"apiKey":[REDACTED],"model":"m"}'],
    ['auth_token = xyz next', 'auth_token = [REDACTED] next'],
    ['got sk-123.4-x and token-9', 'got [REDACTED] and [REDACTED]'],
    ['x-api-key: a b', 'x-api-key: [REDACTED]'],
    ['see secretive', 'see [REDACTED]ive'],
    ['monkey: 1, keyboard-2', 'monkey: 1, keyboard-2'],
    [`git clone with ghp_${'a1B2'.repeat(9)}.`, 'git clone with [REDACTED].'],
    ['AKIAIOSFODNN7EXAMPLE', '[REDACTED]'],
    ['AWS_SECRET_ACCESS_KEY = wJalr/K7MDENG+bPx', 'AWS_SECRET_ACCESS_KEY = [REDACTED]'],
    [`${'eyJhbGciOiJIUzI1NiJ9'}.${'eyJzdWIiOiIxMjM0NTY3'}.dozj-gN_x next`, '[REDACTED] next'],
    [`xox${'b'}-1234567890-abcdef`, '[REDACTED]'],
    ['DB_PASSWORD=hunter2&x=1', 'DB_PASSWORD=[REDACTED]&x=1'],
    ['{"password":"two words","x":1}', '{"password":[REDACTED],"x":1}'],
    ['postgres://u:p@ss@host/db', 'postgres://u:[REDACTED]@host/db'],
    ['-----BEGIN RSA PRIVATE KEY-----\nMII=\n-----END RSA PRIVATE KEY-----\n.', '[REDACTED]\n.'],
    ['token: string; token = await next(); token === it', 'token: string; token = await next(); token === it'],
    ['http://localhost:8080/@vite/client', 'http://localhost:8080/@vite/client'],
    [`DB_PASS=x1 SMTP_PASS: 'a b'`, 'DB_PASS=[REDACTED] SMTP_PASS: [REDACTED]'],
    ['2nd_pass: 3, bypass=no, 7 pass: 1 fail', '2nd_pass: 3, bypass=no, 7 pass: 1 fail'],
    ['mysql --password x1 --db-password "a b" -h db', 'mysql --password [REDACTED] --db-password [REDACTED] -h db'],
    ['Your password is safe: --password takes it, --password-stdin reads it', undefined],
    ['curl -su ann:x1 https://host', 'curl -su [REDACTED] https://host'],
    [`curl -H "a; b" \\\n  --user 'ann:x 1' host`, `curl -H "a; b" \\\n  --user [REDACTED] host`],
    ['curl https://host | docker run -u 10:10 image', undefined],
  ])('%s', (text, expected = text) => expect(redactCredentialText(text, ['secret', ''])).toBe(expected));

  test.each(['ey-', 'curl ', 'curl -u', `curl "'`, '--a-', '--password ', '_PASS '])(
    'a text full of "%s" takes no long time',
    (beginning) => {
      const before = process.cpuUsage();
      redactCredentialText(beginning.repeat(100_000));
      expect(process.cpuUsage(before).user).toBeLessThan(5_000_000);
    },
  );
});

describe('paths', () => {
  const windows = pathRules('windows');
  const posix = pathRules('posix');
  test.each([
    [posix.normalise('/a//b/./c/../d/'), '/a/b/d'],
    [posix.normalise('/../a'), '/a'],
    [posix.normalise('../a/..'), '..'],
    [posix.lastName('/'), ''],
    [posix.parent('/a/b'), '/a'],
    [posix.contains('/a', '/ab'), false],
    [posix.contains('/a', '/a/../b'), false],
    [posix.relative('/a', '/a/b/c'), 'b/c'],
    [posix.relative('/', '/a'), 'a'],
    [posix.key('/A') === posix.key('/a'), false],
    [pathRules('posix', false).key('/A'), '/a'],
    [posix.relative('/Cafe\u0301', '/Caf\u00e9/menu'), 'menu'],
    [pathRules('posix', true).contains('/Cafe\u0301', '/Caf\u00e9/menu'), false],
    [windows.normalise('C:/Users//me\\..\\you\\'), 'C:\\Users\\you'],
    [windows.normalise('C:\\'), 'C:\\'],
    [windows.normalise('\\\\?\\C:\\a'), 'C:\\a'],
    [windows.normalise('\\\\?\\UNC\\server\\share\\a'), '\\\\server\\share\\a'],
    [windows.isAbsolute('C:a'), false],
    [windows.isAbsolute('c:/a'), true],
    [windows.contains('c:\\Users', 'C:/users/Me'), true],
    [windows.relative('\\\\s\\h', '\\\\S\\H\\x\\y'), 'x/y'],
    [windows.join('C:\\a', 'b', '..', 'c'), 'C:\\a\\c'],
  ])('%# %s', (actual, expected) => expect(actual).toBe(expected));
});
