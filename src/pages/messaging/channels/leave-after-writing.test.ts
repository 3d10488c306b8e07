// @vitest-environment happy-dom
import { createPinia, setActivePinia } from 'pinia';
import { expect, it, onTestFinished, vi } from 'vitest';
import { createApp } from 'vue';
import { createMemoryHistory, createRouter } from 'vue-router';
import { installWritingWatch } from '#pages/kit/controls/index.ts';
import { noteReturn, useLeaveAfterWriting } from './leave-after-writing.ts';

// The router stands at `launch`, so only that channel has to wait; `other` is not on the screen
// and is left within the call itself. The key at 1 s begins the pause afresh: at 2 s `launch` is
// still there, and at 3 s, two quiet seconds later, it has been left.
it('a channel that goes away stays for whoever writes there, until he pauses', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  setActivePinia(createPinia());
  installWritingWatch(document);
  const routes = [{ path: '/channels/:channelId', component: { render: () => null } }];
  const router = createRouter({ history: createMemoryHistory(), routes });
  await router.push('/channels/launch');
  const app = createApp({ render: () => null }).use(router);
  const leaveAfterWriting = app.runWithContext(useLeaveAfterWriting);
  const field = document.body.appendChild(document.createElement('textarea'));
  field.focus();
  const left: string[] = [];
  const end = (channelId: string) => void leaveAfterWriting(channelId, () => left.push(channelId));

  const press = () => field.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }));
  press();
  end('launch');
  end('other');
  await vi.advanceTimersByTimeAsync(1_000);
  press();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(left).toEqual(['other']);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(left).toEqual(['other', 'launch']);

  // The return takes the entry out of `going`, so after the pause `going.delete(own)` is false and
  // `leave` is not called, though two seconds were enough for it above.
  press();
  end('launch');
  noteReturn('launch');
  await vi.advanceTimersByTimeAsync(2_000);
  expect(left).toEqual(['other', 'launch']);
});
