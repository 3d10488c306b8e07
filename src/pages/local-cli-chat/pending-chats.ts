import { computed, watch } from 'vue';
import { isEmptyEditor } from './composer-editor.ts';
import type { Beginning, Conversations } from './conversations.ts';
import { sessionKeyOf } from './keys.ts';
import type { PendingChat } from './records.ts';
import type { SessionLists } from './session-lists.ts';

/** The sidebar's rows of chats that have begun on this page, until a list has their sessions. */
export function createPendingChats({ begun, newChats, messages, shown }: Conversations, lists: SessionLists) {
  watch(lists.entries, (entries) => {
    const isListed = ({ conversation: { session } }: Beginning): boolean =>
      session.value !== undefined && (entries.has(sessionKeyOf(session.value)) || lists.isForgotten(session.value));
    if (begun.value.some(isListed)) begun.value = begun.value.filter((beginning) => !isListed(beginning));
  });

  return computed<readonly PendingChat[]>(() =>
    begun.value
      .filter((beginning) => beginning.conversation !== newChats.persistent.value && !isGivenUp(beginning))
      .map(toPendingChat),
  );

  /** It never came to be, and the user has cleared away what he wrote. */
  function isGivenUp({ conversation, operationId }: Beginning): boolean {
    const isFailed = !conversation.session.value && messages.value.get(operationId)?.outcome === 'failed';
    return isFailed && conversation !== shown.value && isEmptyEditor(conversation.editor.value);
  }

  function toPendingChat({ conversation, operationId, submission }: Beginning): PendingChat {
    const session = conversation.session.value;
    const { workingDirectory } = submission;
    const message = messages.value.get(operationId);
    return {
      key: session ? sessionKeyOf(session) : `optimistic:${operationId}`,
      operationId,
      submission: message?.submission ?? submission,
      ...(workingDirectory !== undefined && { workingDirectory }),
      ...(session && { session }),
      failed: message?.outcome === 'failed',
    };
  }
}
