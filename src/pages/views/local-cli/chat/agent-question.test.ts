// @vitest-environment happy-dom
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils';
import { afterEach, expect, it, vi } from 'vitest';
import { useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import { errorResult, succeeded, type RuntimeSnapshot } from '#shared-types/local-cli-chat/codecs.ts';
import { startChatPage } from '#pages/local-cli-chat/testing/chat-page.ts';
import { FakeHost } from '#pages/local-cli-chat/testing/fake-host.ts';
// Loaded beforehand, however long it takes: the question itself loads it only when it is shown.
import '#pages/components/agent/timeline/index.ts';
import AgentQuestion from './AgentQuestion.vue';

enableAutoUnmount(afterEach);

it('a request that ends before its answer says so, and gives the keyboard back', async () => {
  const host = new FakeHost();
  const session = host.addSession('session');
  await startChatPage(host);
  const request = { interactionId: 'r', kind: 'permission' as const, subject: 'tool' as const, scopes: [] };
  const runtime = { session: session.ref, interactions: [request] } as unknown as RuntimeSnapshot;
  // It is attached to the document because a detached button cannot take the focus.
  const panel = mount(AgentQuestion, { props: { runtime }, attachTo: document.body });
  await expect.poll(() => panel.find('button').exists()).toBe(true);

  // The host answers as if the request had ended just before the press.
  host.answers.respondToInteractionRequest = () => errorResult('interaction_expired');
  panel.get('button').element.focus();
  await panel.get('button').trigger('click');
  await flushPromises();
  expect(useUiFeedbackStore().toasts.map(({ message }) => message)).toEqual([expect.stringContaining('ended')]);
  // The refusal alone does not count as answered. The event comes once the runtime no longer lists
  // the request, which the next step brings about.
  expect(panel.emitted('answered')).toBeUndefined();
  await panel.setProps({ runtime: { ...runtime, interactions: [] } });
  expect(panel.emitted('answered')).toHaveLength(1);
});

it('a press on a question that is answered elsewhere right then does not answer the next one', async () => {
  const host = new FakeHost();
  const session = host.addSession('session');
  await startChatPage(host);
  // The ids in the order in which answers reach the host, which shows which question each press
  // went to.
  const asked: string[] = [];
  host.answers.respondToInteractionRequest = ({ interactionId }) => {
    asked.push(interactionId);
    return succeeded(undefined);
  };
  const request = (interactionId: string) => ({ interactionId, kind: 'permission', subject: 'tool', scopes: ['once'] });
  const runtime = (...ids: string[]) =>
    ({ session: session.ref, interactions: ids.map(request) }) as unknown as RuntimeSnapshot;
  const panel = mount(AgentQuestion, { props: { runtime: runtime('a') } });
  await expect.poll(() => panel.find('button').exists()).toBe(true);

  // Only the date and timeouts stand still. Promises go on, so Vue can still update the panel
  // between the steps.
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] });
  await panel.setProps({ runtime: runtime() });
  // Question "a" vanishes without a press here, and "b" takes its place where the user may already
  // be pressing.
  await panel.setProps({ runtime: runtime('b', 'c') });
  await panel.get('button').trigger('click');
  // No time has passed since "b" appeared, so the press is dropped and not taken as an answer to
  // it.
  expect(asked).toEqual([]);
  // After 550 ms the user has had time to see the new question, and the same press answers "b".
  vi.advanceTimersByTime(550);
  await panel.vm.$nextTick();
  await panel.get('button').trigger('click');
  await panel.setProps({ runtime: runtime('c') });
  // Here "b" went away through the user's own answer, so "c" takes a press at once, although the
  // clock has not moved.
  await panel.get('button').trigger('click');
  expect(asked).toEqual(['b', 'c']);
});
