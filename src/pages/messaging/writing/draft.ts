import { computed, shallowRef } from 'vue';
import { SerialQueue } from '#app-shared/base/queues.ts';
import { isRefusal } from '#pages/client/service-answers.ts';
import type { ChannelMessage } from '../records.ts';
import type { CompletedUpload } from './upload-store.ts';

export interface Enclosures {
  readonly attachmentIds?: readonly string[];
  readonly mentionedUserIds?: readonly string[];
  readonly metadata?: string;
}

export interface OutgoingMessage extends Enclosures {
  readonly content: string;
  readonly clientRequestId: string;
}

/** Whom and what the text names with "@". */
export interface Mentions {
  readonly agents: readonly { readonly id: string; readonly name: string }[];
  readonly skills: readonly string[];
}
export const noMentions: Mentions = { agents: [], skills: [] };

/** A message as it is about to be sent. */
export interface MessageSendSnapshot {
  readonly content: string;
  readonly attachments: readonly CompletedUpload[];
  readonly mentionedAgents: Mentions['agents'];
  readonly mentionedSkills: Mentions['skills'];
  readonly clientRequestId: string;
}

/** A message that the service may have already. */
export interface Attempt {
  /** Stays the same until it is known that the service has the message. */
  readonly clientRequestId: string;
  /** What was sent with it. */
  readonly texts: readonly string[];
}

/** Answers the text that has arrived. */
export type Post = (message: OutgoingMessage) => Promise<Pick<ChannelMessage, 'content'>>;

export interface DraftPorts {
  /** Sends to the conversation in which the draft is written, whatever is on screen by then. */
  readonly post: Post;
  /** Tells of a message whose answer was lost, through `confirm`. */
  catchUp(): Promise<unknown>;
}

/** What is being written in one channel or thread. It outlives its view, and its message leaves from here. */
export function createDraft({ post, catchUp }: DraftPorts) {
  const text = shallowRef('');
  const mentions = shallowRef(noMentions);
  /** From the press on "send" until it is known what came of it; the text rests meanwhile. */
  const isSending = shallowRef(false);
  /** What is written meanwhile. It follows. */
  const next = shallowRef('');
  const written = computed(() => [text.value, next.value].filter((part) => part !== '').join('\n'));
  const attempt = shallowRef<Attempt | null>(null);
  /** Messages leave in the order in which they were sent, whatever is on screen by then. */
  const departures = new SerialQueue();

  /**
   * `isAllowed` may take its time and ask the user. Answers whether nothing is left to send. `postElsewhere` is for a
   * message whose conversation only begins with it.
   */
  async function send(
    isAllowed: (message: OutgoingMessage) => Promise<boolean>,
    enclosures: Enclosures = {},
    postElsewhere?: Post,
  ): Promise<boolean> {
    const content = text.value.trim();
    const isEmpty = content === '' && !enclosures.attachmentIds?.length;
    if (isSending.value || isEmpty) return false;
    isSending.value = true;
    attempt.value ??= { clientRequestId: crypto.randomUUID(), texts: [] };
    const message = { ...enclosures, content, clientRequestId: attempt.value.clientRequestId };
    try {
      if (!(await isAllowed(message))) return false;
      await deliver(message, postElsewhere ?? post);
      return text.value === '';
    } finally {
      text.value = written.value;
      next.value = '';
      isSending.value = false;
    }
  }

  async function deliver(message: OutgoingMessage, postIt: Post): Promise<void> {
    const { clientRequestId } = message;
    if (attempt.value?.clientRequestId === clientRequestId)
      attempt.value = { clientRequestId, texts: [...attempt.value.texts, message.content] };
    try {
      const { content } = await postIt(message);
      confirm({ content, clientRequestId });
    } catch (failure) {
      // An earlier text has arrived under this id. The conversation tells which one.
      const hasArrived = (failure as { code?: string | null }).code === 'App:Thread:IdempotencyConflict';
      const isCaughtUp =
        (hasArrived || !isRefusal(failure)) &&
        (await catchUp().then(
          () => true,
          () => false,
        ));
      if (attempt.value?.clientRequestId === clientRequestId) {
        if (hasArrived && isCaughtUp) attempt.value = null;
        throw failure;
      }
    }
  }

  /**
   * The service has a message, as an answer, a push or a page tells. What was written behind it since is another one, and
   * so may be a text that was changed.
   */
  function confirm({ clientRequestId, content }: Pick<ChannelMessage, 'clientRequestId' | 'content'>): void {
    if (!clientRequestId || clientRequestId !== attempt.value?.clientRequestId) return;
    const current = text.value.trim();
    const { texts } = attempt.value;
    const isThisText = content === current || (texts.length > 0 && texts.every((tried) => tried === current));
    if (isThisText) {
      text.value = '';
      mentions.value = noMentions;
    } else if (content && /^\s/.test(current.slice(content.length)) && current.startsWith(content)) {
      text.value = current.slice(content.length).trimStart();
    }
    attempt.value = null;
  }

  /** A message that waits for its sending since before the page was loaded. */
  function restore({ content, clientRequestId }: OutgoingMessage): void {
    text.value = content;
    attempt.value = { clientRequestId, texts: [content] };
  }

  return { text, next, written, mentions, attempt, departures, isSending, send, confirm, restore };
}
export type Draft = ReturnType<typeof createDraft>;
