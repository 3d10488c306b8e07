/*
 * Tests the lock that admits one program per data folder, and the power watch that recognises a
 * sleep by a jump in time. The lock tests work on real temporary folders, one of them with a real
 * child process, because a crash cannot be played within the test's own process. The sleep test
 * runs on a manual clock and so passes an hour without waiting.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { delay } from '#app-shared/base/clock.ts';
import { ManualClock } from '#app-shared/base/manual-clock.ts';
import { LockedSingleInstance } from './single-instance.ts';
import { WatchedPower, watchTicks } from './sleep-watch.ts';

describe('only one program runs on a data folder', () => {
  let folder: string;
  const instances: LockedSingleInstance[] = [];
  // Every instance is recorded here so that `afterEach` can close it, even when a test fails
  // halfway.
  const start = (below = '') => {
    const instance = new LockedSingleInstance(join(folder, below));
    instances.push(instance);
    return instance;
  };

  beforeEach(async () => {
    folder = await mkdtemp(join(tmpdir(), 'instance-'));
  });

  afterEach(async () => {
    // `splice(0)` empties the shared list while handing out its instances, so the next test starts
    // with none. They are closed before their folder is removed.
    for (const instance of instances.splice(0)) instance.close();
    await rm(folder, { recursive: true, force: true });
  });

  // The second case adds 150 characters to the path, so that a very long folder name has to behave
  // like a short one.
  test.each(['', 'deep/'.repeat(30)])('a second start is told to the first and ends (%#)', async (below) => {
    const first = start(below);
    expect(await first.acquire()).toBe(true);
    const answer = vi.fn(async () => {});
    first.onSecondStart(answer);
    expect(await start(below).acquire()).toBe(false);
    expect(answer).toHaveBeenCalledOnce();

    first.close();
    expect(await start(below).acquire()).toBe(true);
  });

  test('a start while the first one ends takes its place', async () => {
    const first = start();
    await first.acquire();
    // The first instance still holds the folder when the second start reaches it and lets go 50 ms
    // later. The second must then answer true instead of giving up.
    first.onSecondStart(async () => {
      await delay(50);
      first.close();
    });
    expect(await start().acquire()).toBe(true);
  });

  test('what a crashed program left is taken over by exactly one of many starts', async () => {
    // `JSON.stringify` makes quoted literals of the address and the folder, so special characters
    // in them cannot break the script. Its interval keeps the child alive, and with it the lock.
    const module = JSON.stringify(new URL('single-instance.ts', import.meta.url).href);
    const hold = `const { LockedSingleInstance } = await import(${module});
      console.log(await new LockedSingleInstance(${JSON.stringify(folder)}).acquire()); setInterval(() => {}, 1000);`;
    const crashed = spawn(process.execPath, ['-e', hold], { stdio: ['ignore', 'pipe', 'ignore'] });
    // The child's output shows that it holds the lock; killing it earlier might leave nothing
    // behind to take over.
    const [answer] = (await once(crashed.stdout, 'data')) as [Buffer];
    expect(answer.toString()).toBe('true\n');
    expect(await start().acquire()).toBe(false);
    // SIGKILL cannot be caught, so the child gets no chance to tidy up.
    crashed.kill('SIGKILL');
    await once(crashed, 'exit');

    // Eight starts compete for what was left: none winning would mean a stuck lock, and two
    // winning would mean a race in the takeover.
    const won = await Promise.all(Array.from({ length: 8 }, () => start().acquire()));
    expect(won.filter(Boolean)).toHaveLength(1);
  });
});

test('a sleep that nobody announces shows as a gap in time', async () => {
  const clock = new ManualClock();
  let asleep = 0;
  // The time read is the clock plus `asleep`. Raising `asleep` moves the time on without firing a
  // timer, just as a sleeping computer does.
  const power = new WatchedPower(watchTicks({ now: () => clock.now() + asleep, after: clock.after.bind(clock) }));
  const [suspended, resumed] = [vi.fn(), vi.fn()];
  power.onSuspend(suspended);
  power.onResume(resumed);

  // A minute of ordinary ticks comes first, to show that the normal distance between them does not
  // count as a sleep.
  await clock.advance(60_000);
  expect(resumed).not.toHaveBeenCalled();
  asleep = 3_600_000;
  // Ten more seconds let a tick run and notice the hour that went by. Both listeners are then
  // called once, the suspend being reported only afterwards.
  await clock.advance(10_000);
  expect([suspended, resumed].map((listener) => listener.mock.calls.length)).toEqual([1, 1]);
  power.close();
});
