// @vitest-environment happy-dom
import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, it, vi } from 'vitest';
import { nextTick, shallowRef } from 'vue';
import { endAccount } from './account-scope.ts';
import { uiAlert, uiConfirm, uiToast, useUiFeedbackStore } from './ui-feedback.ts';

beforeEach(() => setActivePinia(createPinia()));

it('a deed that ends late answers only its own question', async () => {
  const feedback = useUiFeedbackStore();
  const deletion = Promise.withResolvers<void>();
  const first = uiConfirm({ title: 'Delete A?', onConfirm: () => deletion.promise });
  void feedback.confirm();
  void feedback.confirm();
  expect(feedback.confirmLoading).toBe(true);

  const answered = vi.fn();
  void uiConfirm({ title: 'Delete B?' }).then(answered);
  expect(await first).toBe(false);
  deletion.resolve();
  await new Promise((resolve) => setTimeout(resolve));
  expect([feedback.activeConfirm?.title, feedback.confirmLoading]).toEqual(['Delete B?', false]);
  expect(answered).not.toHaveBeenCalled();
});

it('a deed that fails keeps its question open', async () => {
  const feedback = useUiFeedbackStore();
  const onConfirm = vi.fn(async () => {
    if (onConfirm.mock.calls.length === 1) throw new Error('offline');
  });
  const confirmed = uiConfirm({ title: 'Save?', onConfirm });
  await feedback.confirm();
  expect([feedback.activeConfirm?.title, feedback.confirmLoading]).toEqual(['Save?', false]);
  await feedback.confirm();
  expect(await confirmed).toBe(true);
});

it('a question that has become pointless goes, and no other', async () => {
  const feedback = useUiFeedbackStore();
  const [first, second] = [new AbortController(), new AbortController()];
  void uiConfirm({ title: 'Discard?', signal: first.signal });
  const asked = uiConfirm({ title: 'Discard this?', signal: second.signal });
  first.abort();
  expect(feedback.activeConfirm?.title).toBe('Discard this?');
  second.abort();
  expect([await asked, feedback.activeConfirm]).toEqual([false, null]);
});

it('a question goes with what it asks about, unless that is its own deed', async () => {
  const feedback = useUiFeedbackStore();
  const ids = shallowRef(['a', 'b']);
  const remove = (id: string): void => void (ids.value = ids.value.filter((other) => other !== id));
  const ask = (id: string, onConfirm?: () => unknown) =>
    uiConfirm({ title: `Delete ${id}?`, isThere: () => ids.value.includes(id), onConfirm });
  const first = ask('a');
  await nextTick();
  remove('a');
  expect(await first).toBe(false);

  const deletion = Promise.withResolvers<void>();
  const second = ask('b', () => deletion.promise);
  await nextTick();
  void feedback.confirm();
  remove('b');
  await nextTick();
  deletion.resolve();
  expect(await second).toBe(true);
});

it('nothing takes the place of a locked question', async () => {
  const feedback = useUiFeedbackStore();
  const locked = uiConfirm({ title: 'Update', locked: true });
  expect(await uiConfirm({ title: 'Other' })).toBe(false);
  await uiAlert({ title: 'Alert' });
  feedback.cancelActiveConfirm();
  expect(await locked).toBe(false);
  expect(feedback.activeConfirm).toBeNull();
});

it('a toast goes by itself unless it has no duration', () => {
  vi.useFakeTimers();
  const feedback = useUiFeedbackStore();
  uiToast.success('Saved');
  const kept = uiToast.error('Failed', { duration: 0 });
  vi.advanceTimersByTime(3000);
  expect(feedback.toasts.map(({ id }) => id)).toEqual([kept]);
  feedback.removeToast(kept);
  expect(feedback.toasts).toEqual([]);
  vi.useRealTimers();
});

it('a question ends with the account, unless it cannot be put away', async () => {
  const answer = uiConfirm({ title: 'Delete A?' });
  await endAccount();
  expect(await answer).toBe(false);
  void uiConfirm({ title: 'Update Required', locked: true });
  await endAccount();
  expect(useUiFeedbackStore().activeConfirm?.title).toBe('Update Required');
});
