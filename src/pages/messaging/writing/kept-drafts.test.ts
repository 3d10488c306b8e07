// @vitest-environment happy-dom
import { expect, it, onTestFinished } from 'vitest';
import { effectScope, nextTick, shallowRef } from 'vue';
import { Scope } from '#app-shared/base/scope.ts';
import { startTestPage } from '#pages/auth/testing.ts';
import { useKeptTextStore } from '#pages/stores/kept-text.ts';
import { createConversations, type MessageService } from '../conversations.ts';
import { keepDrafts } from './kept-drafts.ts';

/**
 * A call to the service rejects, so these tests run on the drafts and the kept texts alone.
 */
const unused = async () => {
  throw new Error('not asked for');
};
const service: MessageService = { join: unused, leave: unused, read: unused, post: unused };

/** A page on which the texts of an earlier one are still to come. */
function openPage() {
  startTestPage();
  const kept = useKeptTextStore();
  const conversations = shallowRef(createConversations(service, new Scope().ticket()));
  // Holds the watchers that `keepDrafts` sets up outside of a component, so that they can be
  // stopped with the test.
  const page = effectScope();
  page.run(() => keepDrafts(conversations));
  onTestFinished(() => page.stop());
  const comeBack = (texts: Record<string, string>): void => {
    for (const [address, text] of Object.entries(texts)) kept.texts.set(address, text);
    // Raised after the texts are in place: the watcher on this count runs synchronously, so the
    // drafts are filled when `comeBack` returns.
    kept.readings += 1;
  };
  return { kept, conversations, comeBack };
}

/**
 * The request id ties the text to a message that may have been sent already. `confirm` does
 * nothing without it.
 */
const details = JSON.stringify({
  mentions: { agents: [{ id: 'otto', name: 'Otto' }], skills: [] },
  attempt: { clientRequestId: 'request', texts: ['Hello @Otto'] },
});

it('what was written comes back to its place, and a message that leaves at once does not come back again', async () => {
  const { kept, conversations, comeBack } = openPage();
  // An address is the channel, a slash and the thread's root. Nothing behind the slash means the
  // channel itself.
  comeBack({ 'message:a/': 'Hello @Otto', 'message-details:a/': details, 'message:a/root': 'A reply' });
  const draft = conversations.value.draftAt({ channelId: 'a' });
  expect(draft.text.value).toBe('Hello @Otto');
  expect(draft.mentions.value.agents).toEqual([{ id: 'otto', name: 'Otto' }]);
  expect(conversations.value.draftAt({ channelId: 'a', threadRootId: 'root' }).text.value).toBe('A reply');

  // The id and the content both match, so text, mentions and attempt are cleared. The kept entries
  // go too, because reading them noted what the draft held. Otherwise the empty field would look
  // as if it had never had a text.
  draft.confirm({ clientRequestId: 'request', content: 'Hello @Otto' });
  await nextTick();
  expect([...kept.texts.keys()]).toEqual(['message:a/root']);
});

it('a field that is empty since nobody has written in it removes nothing of the next sign-in', async () => {
  const { kept, conversations, comeBack } = openPage();
  conversations.value.draftAt({ channelId: 'a' }).text.value = 'of the first';
  await nextTick();
  expect(kept.texts.get('message:a/')).toBe('of the first');

  // New conversations stand for the next sign-in. Their empty field is compared with nothing held,
  // so the text of the first one stays.
  conversations.value = createConversations(service, new Scope().ticket());
  conversations.value.draftAt({ channelId: 'a' });
  await nextTick();
  expect(kept.texts.get('message:a/')).toBe('of the first');
  // Brings no new text and only announces a reading, so what returns is what was kept before.
  comeBack({});
  expect(conversations.value.draftAt({ channelId: 'a' }).text.value).toBe('of the first');
});
