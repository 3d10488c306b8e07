import { shallowReactive, shallowRef } from 'vue';
import { SerialQueue } from '#app-shared/base/queues.ts';
import type { DraftSession, PersistenceMode, SessionRef } from '#shared-types/local-cli-chat/codecs.ts';
import { emptyComposerEditor, type ComposerEditor, type OptimisticSubmission, type WithdrawnText } from '../records.ts';

/**
 * One conversation, from its first keystroke to the stored session. It is an address: what is written here leaves from
 * here, whatever is opened meanwhile.
 */
export class Conversation {
  persistenceMode: PersistenceMode;
  readonly session = shallowRef<SessionRef>();
  readonly editor = shallowRef(emptyComposerEditor);
  /** Chosen by the user; without one the host makes a folder for the chat. */
  readonly workingDirectory = shallowRef<string>();
  readonly draft = shallowRef<DraftSession>();
  /** How often the user has asked for this new chat. */
  readonly requests = shallowRef(0);
  /** Commands are listed, and a folder is made, under this name before there is a draft. */
  readonly contextId = crypto.randomUUID();
  /** What the composer held at each Enter, while it is not decided whether that may leave. */
  entered?: ComposerEditor[];
  /** Messages whose turn was seen, until the agent's store is known to have them. */
  readonly unstored = shallowReactive(new Map<string, Message>());
  /** What was taken out of the queue. */
  readonly withdrawn: WithdrawnText[] = [];
  /** Messages leave in the order in which they were entered. */
  readonly deliveries = new SerialQueue();

  constructor(persistenceMode: PersistenceMode = 'persistent') {
    this.persistenceMode = persistenceMode;
  }
}

/** A message until its turn is seen. It waits behind earlier ones; in doubt nobody knows whether the host has it. */
export interface Message {
  conversation: Conversation;
  submission: OptimisticSubmission;
  /** To be given back when it fails. */
  content: ComposerEditor;
  outcome?: 'waiting' | 'arrived' | 'doubtful' | 'failed';
  /** The host had it and has given it up: older news of its queue no longer counts. */
  isGivenUp?: boolean;
  /** Stop was pressed while it was on its way. */
  isStopped?: boolean;
}

/** A message that was on its way when its page ended. */
export interface LeftMessage extends Pick<Message, 'conversation' | 'content'> {
  readonly operationId: string;
  readonly submittedAt: string;
}

export const mayHaveArrived = ({ outcome }: Message): boolean => outcome !== 'failed' && outcome !== 'waiting';
