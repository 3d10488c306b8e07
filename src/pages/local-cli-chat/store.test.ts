// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { isReactive } from 'vue';
import { useAuthStore } from '#pages/auth/index.ts';
import { startChatPage } from './testing/chat-page.ts';

test('a new chat becomes a session whose answer streams in', async () => {
  const { chat, host } = await startChatPage();
  expect(chat.status).toBe('ready');
  chat.updateText('hello');
  const sent = await chat.send({ selection: { supplierId: 's', modelId: 'm' } });
  expect(sent).toMatchObject({ ok: true });
  expect(chat.activeSession).toBeDefined();
  host.speak(host.sessions[0]!, 'Hi ');
  host.speak(host.sessions[0]!, 'there');
  // The first words arrive as a whole snapshot, the second as an increment, so "Hi there" in one
  // piece shows that both were joined in one text part. Polled, because streamed text waits for a
  // frame.
  await expect.poll(() => JSON.stringify(chat.activeTimelineTurns)).toContain('Hi there');
  expect(chat.activeSubmissions).toEqual([]);
  expect(isReactive(chat.activeTimelineTurns) || isReactive(chat.snapshot)).toBe(false);
});

test('the next account finds nothing of the one before, not even what was still under way', async () => {
  const { chat, host } = await startChatPage();
  const draft = Promise.withResolvers<{ ok: false; error: never }>();
  // Keeps the draft unanswered, so that the logout falls in the middle of sending.
  host.answers.createDraftSession = () => draft.promise;
  chat.updateText('secret');
  const sent = chat.send({ selection: { supplierId: 's', modelId: 'm' } });
  expect(chat.activeSubmissions).toHaveLength(1);

  await useAuthStore().logout();
  // This failure arrives after the logout. Waiting for `sent` lets it run its course first, so the
  // checks below would catch text that it put back into the composer.
  draft.resolve({ ok: false, error: { category: 'protocol', message: 'late', retryable: false } as never });
  await sent;
  expect(chat).toMatchObject({ status: 'idle', activeSubmissions: [], pendingChats: [], snapshot: null });
  expect(chat.activeEditor.text).toBe('');
  expect(host.listener).toBeUndefined();
});
