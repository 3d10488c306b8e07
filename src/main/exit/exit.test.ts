import { beforeEach, expect, test, vi } from 'vitest';
import { delay } from '#app-shared/base/clock.ts';
import { FakeDesktop } from '#desktop/services/fakes.ts';
import type { MainWindowAccess } from '../desktop.ts';
import { ApplicationExit } from './application-exit.ts';
import { remoteAccessSaved } from './remote-access-saved.ts';
import { UnfinishedWork } from './unfinished-work.ts';

beforeEach(() => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});

function createExit() {
  const steps: string[] = [];
  const exit = new ApplicationExit(50);
  const step = (name: string) => () => void steps.push(name);
  exit.onExit(step('window'));
  exit.onExit(step('daemon'));
  exit.onPrepare({ prepare: async () => void steps.push('sealed'), takeBack: step('reopened') });
  return { exit, steps, step };
}

test('two requests are one exit, which no service can hold up', async () => {
  const { exit, steps } = createExit();
  exit.onExit(() => Promise.reject(new Error('cannot stop')));
  exit.onExit(() => new Promise(() => {}));
  exit.onExit(async () => {
    await delay(5);
    steps.push('chat');
  });
  await Promise.all([exit.request(), exit.request()]);
  await exit.request();
  expect(steps).toEqual(['sealed', 'chat', 'daemon', 'window']);
});

test('what cannot be saved keeps the program running, until it is saved or nobody can wait', async () => {
  const { exit, steps, step } = createExit();
  const desktop = new FakeDesktop();
  desktop.locale = 'zh-CN';
  const prepareExit = vi.fn().mockRejectedValueOnce(new Error('disk full'));
  exit.onPrepare(remoteAccessSaved({ prepareExit, recoverAfterExitFailure: step('recovered') }, desktop));

  await expect(exit.request()).rejects.toThrow('remote_access_save_failed');
  expect(desktop.errors).toEqual(['授权设置保存失败，应用尚未退出。请在远程访问设置中重试保存后再退出。']);
  expect(steps.splice(0)).toEqual(['recovered']);
  await exit.request();
  expect(steps).toEqual(['sealed', 'daemon', 'window']);

  const other = createExit();
  other.exit.onPrepare({ prepare: () => Promise.reject(new Error('disk full')), takeBack() {} });
  await other.exit.force();
  expect(other.steps).toEqual(['daemon', 'window']);
});

test('a chat that the page has not heard of holds up a quit too, but not a second one', () => {
  const push = vi.fn(() => true);
  const work = new UnfinishedWork({ push, show: vi.fn(), onDocumentEnd: vi.fn() } as unknown as MainWindowAccess);
  let isRunning = false;
  work.watch(() => isRunning);
  expect(work.ask()).toBe(false);
  isRunning = true;
  expect([work.ask(), work.ask()]).toEqual([true, false]);
  work.note(false); // The user goes on.
  expect(work.ask()).toBe(true);
});
