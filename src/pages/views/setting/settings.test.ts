// @vitest-environment happy-dom
import { storeToRefs } from 'pinia';
import { expect, it, onTestFinished, vi } from 'vitest';
import { createApp, nextTick } from 'vue';
import { useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import type { SupportBundleAcceptance, SupportBundleProgressEvent } from '#shared-types/desktop-records.ts';
import { createInitialUpdateState, type UpdateState } from '#shared-types/updates.ts';
import { startTestPage } from '#pages/auth/testing.ts';
import { getPlatformAdapter, setPlatformAdapter, type PlatformAdapter } from '#pages/platform/index.ts';
import { useFileDrafts } from '#pages/stores/file-drafts.ts';
import { useUpdateStore } from '#pages/stores/update.ts';
import AboutView from './AboutView.vue';
import { createDeveloperToolsGesture } from './developer-tools-gesture.ts';
import { createCachedCheck, withPlainVersion } from './runtime-programs.ts';
import { useSupportBundle } from './support-bundle.ts';
import { downloadTexts } from './UpdateProgressBar.vue';

/**
 * The real timers come back when the running test ends, passed or failed, so the next test does
 * not inherit a clock that stands still.
 */
function useFakeTime(): void {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
}

it('asks for a program once in 30 seconds, and again after a failure', async () => {
  useFakeTime();
  const ask = vi.fn(async () => 'installed');
  const check = createCachedCheck(ask);
  // Fails the first call only. The two checks started together share that one failure, and it is
  // not kept: the next pair asks again and shares the answer 'installed'.
  ask.mockRejectedValueOnce(new Error('busy'));
  await expect(Promise.all([check(), check()])).rejects.toThrow('busy');
  expect(await Promise.all([check(), check()])).toEqual(['installed', 'installed']);
  // Two calls so far, one failed and one answered. After 29,999 ms the answer still comes from the
  // cache, so the count stays at 2.
  vi.advanceTimersByTime(29_999);
  await check();
  expect(ask).toHaveBeenCalledTimes(2);
  // At 30,000 ms the answer has grown too old, which makes call 3. The two forced checks pass over
  // that fresh answer but share call 4 between them.
  vi.advanceTimersByTime(1);
  await check();
  await Promise.all([check(true), check(true)]);
  expect(ask).toHaveBeenCalledTimes(4);
});

it.each([
  ['1.2.3-beta.4 (Agent)', '1.2.3-beta.4'],
  ['agent-cli 0.154.0', '0.154.0'],
  ['nightly', 'nightly'],
])('the version in "%s" is %s', (version, plain) => {
  expect(withPlainVersion({ installed: true, version }).version).toBe(plain);
});

// The finished amount follows the rounded percentage: 43 % of 1536 is 660.48, shown as 660 B,
// where 42.6 % would give 654 B. The total of 1.5 KB is rounded to 2 KB. A progress of 120 is held
// at 100, and a total of 0 gives no size text.
it.each([
  [42.6, 10_485_760, 43, '4.3 MB / 10.0 MB'],
  [42.6, 1536, 43, '660 B / 2 KB'],
  [120, 0, 100, ''],
])('%d percent of %d bytes', (progress, total, percent, size) => {
  expect(downloadTexts(progress, total)).toEqual({ percent, size });
});

it('opens the developer tools only for those who know how', () => {
  useFakeTime();
  const open = vi.fn();
  const { pressCard, pressFooter } = createDeveloperToolsGesture(open);
  const press = (cardClicks: number, pause: number): void => {
    for (let click = 0; click < cardClicks; click++) pressCard();
    vi.advanceTimersByTime(pause);
    pressFooter();
    pressFooter();
  };
  // Four clicks on the card are too few, even with no pause before the footer. The 5001 ms after
  // them set the next attempt apart. Five clicks are enough, but the footer has to follow within
  // 2000 ms: 2001 is too late.
  press(4, 0);
  vi.advanceTimersByTime(5001);
  press(5, 2001);
  expect(open).not.toHaveBeenCalled();
  press(5, 2000);
  expect(open).toHaveBeenCalledOnce();
});

it('a report that was refused can be sent again, and only its own news counts', async () => {
  startTestPage();
  // Does nothing until the store subscribes; from then on it is the store's own listener, through
  // which the test plays the host.
  let tell = (_event: SupportBundleProgressEvent): void => {};
  const createSupportBundle = vi.fn(async ({ requestId }: { requestId: string }): Promise<SupportBundleAcceptance> => {
    return { accepted: true, requestId };
  });
  const messageKey = 'observability.supportBundle.errors.Busy';
  // Refuses the first request only. The second falls back to the function above, which accepts and
  // returns the id that it was sent.
  createSupportBundle.mockResolvedValueOnce({ accepted: false, requestId: '', errorCode: 'Busy', messageKey });
  setPlatformAdapter({
    createSupportBundle,
    onSupportBundleProgress: (listener: typeof tell) => ((tell = listener), () => {}),
  } as unknown as PlatformAdapter);
  const { askToReport } = useSupportBundle();
  const { isBusy, progress } = storeToRefs(useSupportBundle());
  const feedback = useUiFeedbackStore();

  // Not awaited here, because the promise stays open until the question is settled, which takes
  // two confirmations.
  const asked = askToReport();
  await feedback.confirm();
  // The refusal makes the confirmed action throw: the store is idle again and its progress is
  // 'failed', but the question still stands.
  expect([isBusy.value, progress.value?.status, feedback.activeConfirm !== null]).toEqual([false, 'failed', true]);
  await feedback.confirm();
  expect([await asked, isBusy.value]).toEqual([true, true]);
  const { requestId } = createSupportBundle.mock.lastCall![0];
  // This failure belongs to another request. If it got through, the report under way would be
  // marked as ended.
  tell({ requestId: 'other', status: 'failed' });
  tell({ requestId, status: 'packing', progressPercent: 40 });
  expect(progress.value?.progressPercent).toBe(40);
  tell({ requestId, status: 'completed', bundleId: 'b' });
  expect([isBusy.value, progress.value]).toEqual([false, null]);
});

/**
 * Runs the update store against a host whose three actions merely note their names in deeds. The
 * adapter has to be filled before useUpdateStore is called, because the store subscribes as it is
 * created; that call hands over the listener that push uses.
 */
function startUpdates() {
  startTestPage();
  let tell = (_state: UpdateState): void => {};
  const deeds: string[] = [];
  const doing = (deed: string) => async () => (deeds.push(deed), createInitialUpdateState());
  Object.assign(getPlatformAdapter(), {
    getAppVersion: async () => '1.0.0',
    getUpdateState: async () => createInitialUpdateState(),
    onUpdateStateChanged: (listener: typeof tell) => (tell = listener),
    checkForUpdate: doing('check'),
    retryUpdateDownload: doing('download'),
    installUpdate: doing('install'),
  });
  const update = useUpdateStore();
  return { update, deeds, push: (state: Partial<UpdateState>) => tell({ ...createInitialUpdateState(), ...state }) };
}

// Each row holds the pushed state, the words on the button, the status text and what a click asks
// of the host. A click while checking does nothing. An errorMessage replaces the usual text, even
// when the update is ready. The retry time is matched by its form, since the hour depends on the
// time zone.
it.each<[Partial<UpdateState>, string, RegExp, string[]]>([
  [{ checkOutcome: 'check_failed' }, 'Check for Updates', /^Update check failed$/, ['check']],
  [{ status: 'checking' }, 'Checking for updates…', /^$/, []],
  [{ status: 'downloading', progressPercent: 42 }, 'Downloading update…', /42%$/, ['check']],
  [{ status: 'retry_wait', nextRetryAt: '2026-01-31T08:15:00Z' }, 'Retry Download', /at \d+:\d\d/, ['download']],
  [{ status: 'failed', errorMessage: 'No space' }, 'Retry Download', /^No space$/, ['download']],
  [{ status: 'ready' }, 'Restart Now', /^Update downloaded/, ['install']],
  [{ status: 'ready', errorMessage: 'No installer' }, 'Restart Now', /^No installer$/, ['install']],
])('in the state %j the update button says "%s"', async (state, words, result, expected) => {
  const { deeds, push } = startUpdates();
  const page = document.createElement('div');
  const app = createApp(AboutView);
  app.mount(page);
  onTestFinished(() => app.unmount());
  // The state changes after mounting, so the page has to follow the store; nextTick lets Vue
  // render before the elements are read.
  push(state);
  await nextTick();
  const button = page.querySelector('button')!;
  expect(page.querySelector('p[role=status]')?.textContent.trim() ?? '').toMatch(result);
  expect(button.textContent.trim()).toBe(words);
  button.click();
  await expect.poll(() => deeds).toEqual(expected);
});

it('a restart for an update names what it would cut off, and waits for a yes', async () => {
  const { update, deeds } = startUpdates();
  const feedback = useUiFeedbackStore();
  // A draft whose text differs from its base is unsaved work. The refused restart leaves it in
  // place, so the second round has to ask about it again.
  useFileDrafts().write('/project/notes.md', { text: 'New', base: 'Old' });
  for (const [answer, expected] of [
    [() => feedback.cancelActiveConfirm(), []],
    [() => feedback.confirm(), ['install']],
  ] as const) {
    // Awaiting this at once would hang, because it settles only after the question is answered.
    // The test waits for the question, answers it and then lets the restart finish.
    const restarted = update.installAndRestartIfAgreed();
    await expect.poll(() => feedback.activeConfirm?.message).toContain('notes.md');
    await answer();
    await restarted;
    expect(deeds).toEqual(expected);
  }
});

it('an update that was put off asks again only for another version, and one that must be never asks so', () => {
  const { update, push } = startUpdates();
  const prompts = (latestVersion: string, isMandatory = false) => {
    push({ status: 'ready', updateInfo: { latestVersion, isMandatory } as UpdateState['updateInfo'] });
    return [update.shouldShowOptionalPrompt, update.shouldShowMandatoryPrompt];
  };
  // Putting off version 2 holds even when the same state is pushed again, while version 3 asks
  // anew. The mandatory version 4 turns on the other prompt and leaves the optional one off.
  expect(prompts('2')).toEqual([true, false]);
  update.dismissOptionalPrompt();
  expect(prompts('2')).toEqual([false, false]);
  expect(prompts('3')).toEqual([true, false]);
  expect(prompts('4', true)).toEqual([false, true]);
});
