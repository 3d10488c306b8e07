// @vitest-environment happy-dom
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { nextTick, ref } from 'vue';
import { uiConfirm, useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import { createInitialUpdateState, type UpdateState } from '#shared-types/updates.ts';
import { startTestPage } from '#pages/auth/testing.ts';
import { desktopAdapter } from '#pages/platform/desktop/desktop-adapter.ts';
import { getPlatformAdapter } from '#pages/platform/index.ts';
import { useFileDrafts } from '#pages/stores/file-drafts.ts';
import { useStartupStore } from '#pages/stores/startup.ts';
import ConfirmDialogShell from './ConfirmDialogShell.vue';
import GlobalConfirmHost from './GlobalConfirmHost.vue';
import { hopAt } from './loading-hop.ts';
import MandatoryUpdateContent from './MandatoryUpdateContent.vue';
import SplashView from './SplashView.vue';
import UpdateReadyHost from './UpdateReadyHost.vue';

// Dialogs here are attached to the body and react to keys pressed on the document, so one left
// over would take part in the next test.
enableAutoUnmount(afterEach);

describe('a mandatory update', () => {
  // Mounts the host of the update question on a platform whose update functions are replaced, and
  // returns the means to report an update and to watch the reaction.
  function open() {
    startTestPage();
    // A placeholder until the host subscribes; ready then reaches the host's own listener through
    // this variable.
    let push = (_: UpdateState) => {};
    const host = { installUpdate: vi.fn(async () => {}), exitForMandatoryUpdate: vi.fn(async () => {}) };
    // The initial state is never answered, so the pushed states alone drive the host. This has to
    // happen before the mount, or the host would subscribe to the platform's own function.
    Object.assign(getPlatformAdapter(), host, {
      getUpdateState: () => new Promise(() => {}),
      onUpdateStateChanged: (listener: typeof push) => void (push = listener),
    });
    mount(UpdateReadyHost);
    const ready = async (latestVersion: string) => {
      const updateInfo = { latestVersion, isMandatory: true } as UpdateState['updateInfo'];
      push({ ...createInitialUpdateState(), status: 'ready', updateInfo });
      await flushPromises();
    };
    return { ...host, ready, feedback: useUiFeedbackStore() };
  }

  it('is asked for once, and stays when the installer fails', async () => {
    const { ready, feedback, installUpdate, exitForMandatoryUpdate } = open();
    await ready('2.0');
    // Kept for comparison: a second report of the same version must leave an equal question open.
    const asked = feedback.activeConfirm;
    await ready('2.0');
    expect([asked?.locked, feedback.activeConfirm]).toEqual([true, asked]);
    // Only the next call fails. Afterwards the question is still there and no longer loading, so
    // it can be answered again.
    installUpdate.mockRejectedValueOnce(new Error('not installed'));
    await feedback.confirm();
    expect([feedback.activeConfirm, feedback.confirmLoading]).toEqual([asked, false]);
    expect(exitForMandatoryUpdate).not.toHaveBeenCalled();
    // Declining a mandatory update means leaving the program, which the failed installation before
    // it did not do.
    feedback.cancelActiveConfirm();
    await flushPromises();
    expect(exitForMandatoryUpdate).toHaveBeenCalledOnce();
  });

  it('is asked for again when the program had to go on', async () => {
    const { ready, feedback } = open();
    // The answer false stands for a program that did not close.
    const exitForMandatoryUpdate = vi.fn(async () => false);
    vi.stubGlobal('desktopApi', { exitForMandatoryUpdate });
    // Takes the place of the mock from open, so that the answer false travels through the real
    // desktop adapter.
    getPlatformAdapter().exitForMandatoryUpdate = desktopAdapter.exitForMandatoryUpdate;
    await ready('2.0');
    feedback.cancelActiveConfirm();
    await flushPromises();
    expect(exitForMandatoryUpdate).toHaveBeenCalledOnce();
    // The cancelled question has gone and come back, since the update is still due.
    expect(feedback.activeConfirm?.contentKey).toBe('mandatory-update');
    vi.unstubAllGlobals();
  });

  it('names what a restart would cut off, as long as there is something', async () => {
    open();
    const drafts = useFileDrafts();
    // The text differs from its base, which makes it an unsaved draft. Writing undefined below
    // takes it away again.
    drafts.write('/project/notes.md', { text: 'New', base: 'Old' });
    const content = mount(MandatoryUpdateContent);
    expect(content.text()).toContain('notes.md');
    drafts.write('/project/notes.md', undefined);
    await flushPromises();
    expect(content.text()).not.toContain('notes.md');
  });

  it('waits behind another question that cannot be put away', async () => {
    const { ready, feedback, exitForMandatoryUpdate } = open();
    // Not awaited, because the promise stays pending until the question is answered further down.
    void uiConfirm({ title: 'Other', locked: true });
    await ready('2.0');
    // The update neither pushes the locked question aside nor takes its presence for a refusal,
    // which would close the program.
    expect([feedback.activeConfirm?.title, exitForMandatoryUpdate.mock.calls.length]).toEqual(['Other', 0]);
    feedback.resolveActiveConfirm(true);
    await flushPromises();
    expect(feedback.activeConfirm?.contentKey).toBe('mandatory-update');
  });
});

describe('the start-up checks', () => {
  it('tell each failure and repeat only what has not passed', async () => {
    startTestPage();
    // Set before the page is mounted, because the expected sentences are English.
    localStorage.setItem('varlune_locale', 'en');
    let report = (_: object) => {};
    const failure = (step: string, code: string) => ({ tool: '', step, stage: 'install', code, retryable: true });
    // One result for each run, taken from the front. The first names two tools, one of them with a
    // code that gets the general sentence; the second fails at a step that had passed before.
    const results = [
      {
        success: false,
        criticalFailure: { step: 'claude', error: 'x' },
        cliFailures: [failure('claude', 'managed_cli_install_failed'), failure('codex', 'odd')],
      },
      { success: false, criticalFailure: { step: 'node', error: 'Node 运行时损坏且修复失败，请重装客户端' } },
    ];
    // Reports its progress before it answers, as a real run would: node has passed and claude has
    // not.
    const runStartupPreflight = vi.fn(async (_passed?: object) => {
      report({ step: 'node', phase: 'done' });
      report({ step: 'claude', phase: 'failed' });
      return results.shift();
    });
    const onStartupPreflightProgress = (listener: typeof report) => {
      report = listener;
      return () => {};
    };
    vi.stubGlobal('desktopApi', { runStartupPreflight, onStartupPreflightProgress });
    const startup = useStartupStore();
    const splash = mount(SplashView);
    // Two calls at the same time must share one run, so the function is called once, and without
    // any passed steps.
    await Promise.all([startup.runPreflight(), startup.runPreflight()]);
    expect(runStartupPreflight.mock.calls).toEqual([[undefined]]);
    expect(splash.get('[role="alert"]').text()).toBe(
      'Claude Code CLI installation failed. Please check your network and try again. Codex CLI could not be verified. Please try again.',
    );

    await splash.get('button').trigger('click');
    await flushPromises();
    // The retry hands over node as already passed, so that it need not be checked again.
    expect(runStartupPreflight.mock.calls[1]).toEqual([[{ step: 'node', status: 'ok' }]]);
    expect(splash.text()).toContain('Please reinstall the client');
    // An attribute without a value reads as an empty string, so the check is that it is there at
    // all. This failure offers no further attempt.
    expect(splash.get('button').attributes('disabled')).toBeDefined();
  });
});

it('the dialog frame reports; while it works it only closes where that is allowed', async () => {
  startTestPage();
  const dialog = mount(ConfirmDialogShell, {
    props: {
      modelValue: true,
      title: 'Delete?',
      message: 'For good.',
      confirmText: 'Delete',
      cancelText: 'Cancel',
      closeOnBackdrop: true,
    },
    attachTo: document.body,
  });
  await flushPromises();
  // Looked up in the document, since the overlay need not lie inside the wrapper.
  const overlay = document.querySelector<HTMLElement>('[data-skin-id="confirmDialog-overlay"]')!;
  const button = (text: string) =>
    [...overlay.querySelectorAll('button')].find((each) => each.textContent?.trim() === text)!;
  const escape = () => document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', cancelable: true }));
  // The focus starts on the answer that changes nothing.
  expect(document.activeElement).toBe(button('Cancel'));

  await dialog.setProps({ confirmLoading: true });
  // Neither Escape nor a click on the backdrop may close the dialog while it is working, although
  // closeOnBackdrop is set.
  escape();
  overlay.click();
  expect(dialog.emitted('cancel')).toBeUndefined();
  expect([button('Cancel').disabled, button('Delete').disabled]).toEqual([true, true]);
  await dialog.setProps({ allowCancelInLoading: true });
  button('Cancel').click();
  await dialog.setProps({ confirmLoading: false });
  escape();
  overlay.click();
  // This click bubbles up to the overlay but began inside the dialog, so it must not count as one
  // on the backdrop.
  overlay.querySelector<HTMLElement>('[role="dialog"]')!.click();
  // The three are the Cancel button during loading, then Escape and the backdrop after it. Each
  // also asks the parent to set modelValue to false.
  expect([dialog.emitted('cancel')?.length, dialog.emitted('update:modelValue')]).toEqual([
    3,
    [[false], [false], [false]],
  ]);
});

it('Enter answers a dialog that has only one answer', async () => {
  const props = { modelValue: true, confirmText: 'OK', showCancel: false };
  mount(ConfirmDialogShell, { props, attachTo: document.body });
  await flushPromises();
  // The key itself is not pressed: a focused button is activated by Enter in any browser, so the
  // focus is what has to be right.
  expect(document.activeElement?.textContent?.trim()).toBe('OK');
});

it('the loading figure is highest in the middle of its flight', () => {
  // The middle between 0.105 and 0.91 is 0.5075. The actor's style is searched for its height
  // alone, while the shadow is compared in full.
  const { actor, shadow } = hopAt((0.105 + 0.91) / 2, -1);
  expect(actor).toContain('-124px');
  expect(shadow).toEqual({ transform: 'translate(-50%) scale(0.56, 0.72)', opacity: '0.11', filter: 'blur(7px)' });
});

it('a dialog that opens below another leaves it the keyboard', async () => {
  // Opens a dialog at a given height. The last scrim in the document is taken for the new one, and
  // its level is set before the promises are flushed, so that it is in place when the focus is
  // decided.
  const open = async (level: number) => {
    const dialog = mount(ConfirmDialogShell, { props: { modelValue: true }, attachTo: document.body });
    [...document.querySelectorAll<HTMLElement>('.ui-scrim')].at(-1)!.style.zIndex = String(level);
    await flushPromises();
    return dialog;
  };
  const above = await open(3400);
  const focused = document.activeElement;
  // Opened later but lying lower: the level decides who has the keyboard, not the order of
  // opening.
  const below = await open(3350);
  expect(document.activeElement).toBe(focused);
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', cancelable: true }));
  // Escape reaches the upper dialog alone.
  expect([above.emitted('cancel')?.length, below.emitted('cancel')]).toEqual([1, undefined]);
});

it('a question tells what is true by now, and what was agreed to stands as it was read', async () => {
  startTestPage();
  // The stub prints nothing but the message, so the host's text can be compared with it directly.
  const host = mount(GlobalConfirmHost, {
    global: { stubs: { ConfirmDialogShell: { props: ['message'], template: '<p>{{ message }}</p>' } } },
  });
  const running = ref('a, b');
  // Holds the confirmed action open until the test resolves it, which gives time to change the
  // names in between.
  const signedOut = Promise.withResolvers<void>();
  void uiConfirm({
    title: '',
    message: running.value,
    // Called again when the names change; message above is a plain string fixed at the time of
    // asking.
    currentMessage: () => running.value,
    onConfirm: () => signedOut.promise,
  });
  const tellsAfter = async (names: string): Promise<string> => {
    running.value = names;
    await nextTick();
    return host.text();
  };
  expect(await tellsAfter('b')).toBe('b');
  // Not awaited yet, since it settles only after signedOut does.
  const agreed = useUiFeedbackStore().confirm();
  // The names are gone by now, but the question keeps the words that the user agreed to while the
  // action runs.
  expect(await tellsAfter('')).toBe('b');
  signedOut.resolve();
  await agreed;
});
