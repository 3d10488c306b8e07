/*
 * Keeps one sidebar row for a begun chat and takes it away again. A watcher on the lists removes a
 * beginning from `begun` for good once a list has its session or the session is forgotten. The
 * computed rows only pass over the persistent new chat and chats that were given up, so those can
 * appear again when the editor or the shown conversation changes.
 */
import { computed, watch } from 'vue';
import { isEmptyEditor } from './conversations/composer-editor.ts';
import type { Beginning, Conversations } from './conversations/conversations.ts';
import { sessionKeyOf } from './keys.ts';
import type { PendingChat } from './records.ts';
import type { SessionLists } from './session-lists.ts';

/** The sidebar's rows of chats that have begun on this page, until a list has their sessions. */
export function createPendingChats(
  { begun, newChats, messages, isDeparting, shown }: Conversations,
  lists: SessionLists,
) {
  watch(lists.entries, (entries) => {
    const isListed = ({ conversation: { session } }: Beginning): boolean =>
      session.value !== undefined && (entries.has(sessionKeyOf(session.value)) || lists.isForgotten(session.value));
    // `begun` is assigned only when something leaves it, so that other list changes do not rebuild
    // the rows.
    if (begun.value.some(isListed)) begun.value = begun.value.filter((beginning) => !isListed(beginning));
  });

  return computed<readonly PendingChat[]>(() =>
    begun.value
      .filter((beginning) => beginning.conversation !== newChats.persistent.value && !isGivenUp(beginning))
      .map(toPendingChat),
  );

  /** It has not come to be, and waits for the user. */
  function isFailed({ conversation }: Beginning): boolean {
    // A missing session is no failure yet while the conversation is departing.
    return !conversation.session.value && !isDeparting(conversation);
  }

  /** He has cleared away what he wrote. */
  function isGivenUp(beginning: Beginning): boolean {
    const { conversation } = beginning;
    return isFailed(beginning) && conversation !== shown.value && isEmptyEditor(conversation.editor.value);
  }

  function toPendingChat(beginning: Beginning): PendingChat {
    const { conversation, operationId, submission } = beginning;
    const session = conversation.session.value;
    const { workingDirectory } = submission;
    // The text comes from the current message when there is one, but the working directory stays
    // that of the beginning.
    return {
      key: session ? sessionKeyOf(session) : `optimistic:${operationId}`,
      operationId,
      submission: messages.value.get(operationId)?.submission ?? submission,
      ...(workingDirectory !== undefined && { workingDirectory }),
      ...(session && { session }),
      isShown: conversation === shown.value,
      failed: isFailed(beginning),
    };
  }
}
