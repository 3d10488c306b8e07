// @vitest-environment happy-dom
import { expect, test } from 'vitest';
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
  await expect.poll(() => JSON.stringify(chat.activeTimelineTurns)).toContain('Hi there');
  expect(chat.activeSubmissions).toEqual([]);
});
