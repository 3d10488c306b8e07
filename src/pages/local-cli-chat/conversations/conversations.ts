/** The conversations of the page, the one on screen, and the messages under way. */
import { computed, shallowReactive, shallowRef, toValue, triggerRef, type ShallowRef } from 'vue';
import type {
  DraftSession,
  PersistenceMode,
  QueueItem,
  ResultEnvelope,
  SelectionChoice,
  SessionRef,
  SubmitMessageResult,
  UnifiedError,
  VoidResult,
} from '#shared-types/local-cli-chat/codecs.ts';
import { errorResult, succeeded } from '#shared-types/local-cli-chat/codecs.ts';
import { boundedWait } from '#app-shared/base/clock.ts';
import type { BridgeCalls } from '../bridge-calls.ts';
import { sameSession, sessionKeyOf, toSessionRef, type SessionKey } from '../keys.ts';
import { omit } from '../plain-values.ts';
import { emptyComposerEditor, type ComposerEditor, type OptimisticSubmission } from '../records.ts';
import type { SendOptions } from '../surface.ts';
import {
  applyEditorText,
  contentOf,
  isComposerCommandError,
  isEmptyEditor,
  markComposerCommandStale,
  partedAfter,
  restoreComposerContent,
  withError,
  withFirst,
  withoutContent,
  writtenAfter,
} from './composer-editor.ts';
import { Conversation, type LeftMessage, type Message } from './conversation.ts';
import { createDraft, deliver, targetOf } from './message-delivery.ts';
import { createSubmission } from './optimistic-submission.ts';
import { registerFiles, withFilesAgain } from './registered-files.ts';

/** A host that has not answered by then is taken to have lost the message. */
const ANSWER_MS = 180_000;
const PREFLIGHT_MS = 60_000;

/** What the user opened, and where the host stands as far as it has answered. */
interface Choice {
  readonly shown: Conversation;
  readonly confirmed: Conversation;
  readonly isAnswered: boolean;
  readonly revision: number;
}

export interface Beginning {
  readonly conversation: Conversation;
  readonly operationId: string;
  readonly submission: OptimisticSubmission;
}

type KnownInput = Pick<QueueItem, 'operationId' | 'parts'> & Partial<Pick<QueueItem, 'enqueuedAt'>>;

/** Nothing when the message has not left. */
type Sent = ResultEnvelope<SubmitMessageResult> | undefined;

export type Conversations = ReturnType<typeof createConversations>;

export interface ConversationPorts {
  readonly calls: BridgeCalls;
  now(): number;
  revision(): number;
  /** Asks for the host's next snapshot, which tells what came of a choice or a message. */
  answered(message?: Message): void;
  /** A chat has become a session. */
  located(session: SessionRef, draft: DraftSession | undefined): void;
  /** How freely the agent of a new chat may act. */
  permissionMode(): Promise<DraftSession['permissionMode']>;
}

export function createConversations({ calls, now, revision, answered, located, permissionMode }: ConversationPorts) {
  const bySession = shallowReactive(new Map<SessionKey, Conversation>());
  const messages = shallowRef(new Map<string, Message>());
  const newChats: Record<PersistenceMode, ShallowRef<Conversation>> = {
    persistent: shallowRef(new Conversation('persistent')),
    ephemeral: shallowRef(new Conversation('ephemeral')),
  };
  const first = newChats.persistent.value;
  // Whoever starts the program is about to write.
  first.requests.value = 1;
  const choice = shallowRef<Choice>({ shown: first, confirmed: first, isAnswered: true, revision: -1 });
  const shown = computed(() => choice.value.shown);
  const runningSends = shallowRef(0);
  /** Chats that were sent from this page, newest first, each with its first message, until a list has them. */
  const begun = shallowRef<readonly Beginning[]>([]);

  // ---- What is on screen ----

  async function show(conversation: Conversation): Promise<VoidResult> {
    const mine: Choice = { ...choice.value, shown: conversation, isAnswered: false, revision: revision() };
    choice.value = mine;
    const session = conversation.session.value;
    const writing = !isEmptyEditor(conversation.editor.value);
    const operationId = crypto.randomUUID();
    const reply = await calls.plain((api) =>
      api.setActiveSession({ operationId, ...(session && { session }), writing }),
    );
    if (choice.value !== mine) return errorResult('session_selection_superseded');
    const standing = reply.ok ? mine.shown : mine.confirmed;
    choice.value = { ...mine, shown: standing, confirmed: standing, isAnswered: true };
    answered();
    return reply;
  }

  /** Taken before the host is asked: its word counts if the user's last choice was answered by then, and still stands. */
  function listen(): (activeSession: SessionRef | undefined, revision: number) => void {
    const asked = choice.value;
    return (activeSession, revisionThen) => {
      if (!asked.isAnswered || asked !== choice.value || revisionThen <= asked.revision) return;
      if (sameSession(activeSession, shown.value.session.value)) return;
      const followed = activeSession ? ofSession(activeSession) : newChats.persistent.value;
      choice.value = { ...asked, shown: followed, confirmed: followed };
    };
  }

  function ofSession(session: SessionRef, persistenceMode?: PersistenceMode): Conversation {
    const key = sessionKeyOf(session);
    const conversation = bySession.get(key) ?? new Conversation();
    if (persistenceMode) conversation.persistenceMode = persistenceMode;
    conversation.session.value ??= toSessionRef(session);
    bySession.set(key, conversation);
    return conversation;
  }

  /** The session is about to go: what is typed from now on belongs to a new chat. */
  function leave(session: SessionRef): void {
    if (sameSession(session, shown.value.session.value)) void show(newChats.persistent.value);
  }

  /** The session is no more; nothing returns to it. */
  function forget(session: SessionRef): void {
    const conversation = bySession.get(sessionKeyOf(session));
    if (!conversation) return;
    bySession.delete(sessionKeyOf(session));
    for (const message of messagesOf(conversation)) messages.value.delete(message.submission.operationId);
    triggerRef(messages);
    const newChat = newChats.persistent.value;
    if (choice.value.confirmed === conversation) choice.value = { ...choice.value, confirmed: newChat };
    leave(session);
  }

  // ---- Sending ----

  const messagesOf = (conversation: Conversation): Message[] =>
    [...messages.value.values()].filter((message) => message.conversation === conversation);

  /** Its first message is on its way, and nobody knows yet where the next one would have to go. */
  const isDeparting = (conversation: Conversation): boolean =>
    !conversation.session.value && messagesOf(conversation).some(({ outcome }) => outcome !== 'failed');

  /** Never busy: what is entered while earlier messages are on their way follows them. */
  async function send(
    check: (conversation: Conversation) => VoidResult,
    { selection, mayLeave }: SendOptions = {},
  ): Promise<Sent> {
    const conversation = shown.value;
    const checked = check(conversation);
    if (!checked.ok) return checked;
    if (conversation.entered) return void conversation.entered.push(conversation.editor.value);
    const entered = (conversation.entered = [conversation.editor.value]);
    runningSends.value++;
    try {
      const isAllowed = !mayLeave || (await boundedWait(mayLeave(), PREFLIGHT_MS).catch(() => false));
      if (conversation.entered !== entered) return undefined;
      conversation.entered = undefined;
      if (!isAllowed || conversation !== shown.value || calls.hasEnded()) return undefined;
      conversation.editor.value = writtenAfter(entered.at(-1)!, conversation.editor.value);
      const contents = entered.map((held, place) => (place === 0 ? held : writtenAfter(entered[place - 1]!, held)));
      const replies = await Promise.all(
        contents
          .filter((content) => !isEmptyEditor(content))
          .map((content) => post(conversation, content, toValue(selection))),
      );
      return replies.find((reply) => reply?.ok === false) ?? replies[0];
    } finally {
      runningSends.value--;
    }
  }

  /** The message is on screen at once, and leaves when those before it are answered. */
  function post(conversation: Conversation, written: ComposerEditor, selection?: SelectionChoice): Promise<Sent> {
    // The host refuses half a character, as it comes with text that was cut elsewhere.
    const content = { ...written, text: written.text.toWellFormed() };
    const submission = submissionOf(conversation, content);
    const message: Message = { conversation, content, submission, outcome: 'waiting' };
    if (!isDeparting(conversation)) noteBeginning(message);
    for (const earlier of messagesOf(conversation)) if (earlier.outcome === 'failed') drop(earlier);
    messages.value.set(submission.operationId, message);
    triggerRef(messages);
    depart(conversation);
    return conversation.deliveries.run(() => submit(message, selection));
  }

  async function submit(message: Message, selection: SelectionChoice | undefined): Promise<Sent> {
    const { conversation, submission } = message;
    if (!messages.value.has(submission.operationId)) return undefined;
    if (!conversation.session.value && messagesOf(conversation).some(isInDoubt)) {
      recallWaiting(conversation);
      return undefined;
    }
    message.outcome = undefined;
    const prepared = await inTime(prepare(message, selection));
    if (!prepared.ok) {
      fail(message, prepared.error);
      return prepared;
    }
    if (message.isStopped) {
      takeBack(message);
      return undefined;
    }
    const isFirst = !conversation.session.value;
    const reply = await inTime(deliver(calls, message));
    if (reply.ok || isAnswerLost(reply.error)) settle(message, reply);
    else refuse(message, reply.error, isFirst);
    if (message.isStopped && reply.ok && reply.data.status === 'accepted') {
      const { session, turnId } = reply.data;
      void calls.plain((api) => api.cancelTurn({ operationId: crypto.randomUUID(), session, turnId }));
    }
    return reply;
  }

  /** The host has a draft for the message, and a handle for each of its files. */
  async function prepare(message: Message, selection: SelectionChoice | undefined): Promise<VoidResult> {
    const { conversation } = message;
    if (!conversation.session.value && !conversation.draft.value) {
      const created = await createDraft(calls, conversation, selection, await permissionMode());
      if (!created.ok) return created;
      conversation.draft.value = created.data;
      note(message, { draftId: created.data.draftId });
    }
    const registered = await registerFiles(calls, message.content, targetOf(conversation));
    const { content } = message;
    message.content = registered.ok
      ? registered.data
      : withError(content, registered.error.code ?? registered.error.message, registered.error);
    return registered.ok ? succeeded(undefined) : registered;
  }

  /** An incognito chat leaves no row anywhere. */
  function noteBeginning({ conversation, submission }: Pick<Message, 'conversation' | 'submission'>): void {
    if (conversation.session.value || conversation.persistenceMode === 'ephemeral') return;
    const others = begun.value.filter((other) => other.conversation !== conversation);
    begun.value = [{ conversation, operationId: submission.operationId, submission }, ...others];
  }

  function submissionOf(
    { session, draft, workingDirectory }: Conversation,
    content: ComposerEditor,
  ): OptimisticSubmission {
    const directory = draft.value?.workingDirectory ?? workingDirectory.value;
    return {
      ...createSubmission(content, now()),
      ...(session.value && { session: session.value }),
      ...(!session.value && draft.value && { draftId: draft.value.draftId }),
      ...(!session.value && directory !== undefined && { workingDirectory: directory }),
    };
  }

  /** What begins as the new chat next is another one. */
  function depart(conversation: Conversation): void {
    const newChat = newChats[conversation.persistenceMode];
    if (conversation === newChat.value) newChat.value = new Conversation(conversation.persistenceMode);
  }

  // ---- What comes of a message ----

  /** The host's answer to a message. Once its turn was seen it tells nothing new. */
  function settle(message: Message, reply: ResultEnvelope<SubmitMessageResult>): void {
    if (!messages.value.has(message.submission.operationId)) return;
    const isUnclear = !reply.ok || reply.data.status === 'acceptance_unknown';
    if (isUnclear && message.outcome === 'failed') return;
    if (!reply.ok && message.outcome === 'arrived') return;
    if (!reply.ok) {
      doubt(message, reply.error);
    } else if (reply.data.status === 'acceptance_unknown') {
      const { session, error } = reply.data;
      doubt(message, error);
      if (session) locate(message.conversation, session);
    } else {
      const { data } = reply;
      note(message, data.status === 'queued' ? { queueItemId: data.queueItemId } : { acceptedTurnId: data.turnId });
      see(message.submission.operationId, data.session, false);
    }
    answered(message);
  }

  /** The host may have told it before it answers. A session that was begun for the message is gone. */
  function refuse(message: Message, error: UnifiedError, isFirst: boolean): void {
    const { conversation } = message;
    if (!messages.value.has(message.submission.operationId)) return;
    if (isFirst) leaveSession(conversation);
    if (message.outcome !== 'failed') fail(message, error);
    message.isGivenUp = true;
  }

  /** Its agent may have it or not. */
  function doubt(message: Message, error?: UnifiedError): void {
    note(message, { error });
    message.outcome = 'doubtful';
  }

  /** The message returns to where it was written, and a chat that never came to be is the new chat again. */
  function fail(message: Message, error = message.submission.error): void {
    const { conversation, outcome } = message;
    recallWaiting(conversation);
    // After a lost answer the host takes nothing more for this draft.
    if (outcome === 'doubtful' && !conversation.session.value) giveUpDraft(conversation, message);
    const content = isComposerCommandError(error?.code) ? markComposerCommandStale(message.content) : message.content;
    conversation.editor.value = restoreComposerContent(content, conversation.editor.value);
    message.outcome = 'failed';
    note(message, { error });
    beginAnew(conversation);
  }

  /** Behind what was taken back before, so that all of it keeps its order. Without an error the user has wanted it. */
  function takeBack(message: Message, error?: UnifiedError): void {
    const { editor } = message.conversation;
    const earlier = messagesOf(message.conversation).filter(({ isGivenUp }) => isGivenUp);
    message.isGivenUp = true;
    // From here on they stand as they come back: one that a paired browser has sent is known only now.
    const { operationId } = message.submission;
    if (messages.value.delete(operationId)) messages.value.set(operationId, message);
    const { before, rest } = partedAfter(
      editor.value,
      earlier.map(({ content }) => content.text),
    );
    editor.value = rest;
    fail(message, error);
    if (before !== '') editor.value = applyEditorText(editor.value, `${before}\n\n${editor.value.text}`);
    editor.value = withFirst(
      editor.value,
      earlier.flatMap(({ content }) => content.resources),
    );
  }

  /** A message that the page did not send itself, or no longer knows, is dealt with like any other. */
  function learn(session: SessionRef, { operationId, parts, enqueuedAt }: KnownInput): Message | undefined {
    const content = contentOf(parts);
    if (isEmptyEditor(content)) return undefined;
    const conversation = ofSession(session);
    const { submittedAt, ...submission } = submissionOf(conversation, content);
    const times = { submittedAt: enqueuedAt ?? submittedAt };
    const message: Message = { conversation, content, submission: { ...submission, ...times, operationId } };
    message.outcome = 'arrived';
    conversation.unstored.delete(operationId);
    messages.value.set(operationId, message);
    triggerRef(messages);
    return message;
  }

  /** Nobody knows what came of it. */
  function resume({ operationId, submittedAt, conversation, content }: LeftMessage): Message {
    const submission = { ...submissionOf(conversation, content), operationId, submittedAt };
    const message: Message = { conversation, content, submission, outcome: 'doubtful' };
    messages.value.set(operationId, message);
    triggerRef(messages);
    return message;
  }

  /** Nothing that was entered before leaves any more. */
  function stop(session: SessionRef): void {
    const conversation = ofSession(session);
    recallWaiting(conversation);
    for (const message of messagesOf(conversation)) message.isStopped = message.outcome === undefined;
  }

  /** What was written to follow a message does not leave without it. */
  function recallWaiting(conversation: Conversation): void {
    conversation.entered = undefined;
    for (const message of messagesOf(conversation).toReversed()) {
      if (message.outcome !== 'waiting') continue;
      conversation.editor.value = restoreComposerContent(message.content, conversation.editor.value);
      drop(message);
    }
  }

  function giveUpDraft(conversation: Conversation, message?: Message): void {
    conversation.draft.value = undefined;
    conversation.editor.value = withFilesAgain(conversation.editor.value);
    if (message) message.content = withFilesAgain(message.content);
  }

  /** A chat without a session and without a draft is the new chat; beside one that is being written it has its own row. */
  function beginAnew(conversation: Conversation): void {
    const { session, draft, persistenceMode, editor } = conversation;
    const newChat = newChats[persistenceMode];
    if (session.value || draft.value || newChat.value === conversation) return;
    const isApart = [editor, newChat.value.editor].every(({ value }) => !isEmptyEditor(value));
    if (isApart && persistenceMode === 'persistent')
      return noteBeginning({ conversation, submission: submissionOf(conversation, editor.value) });
    merge(newChat.value, conversation);
    newChat.value = conversation;
  }

  /** The host has the message, in its queue or as a turn; if it was given up before, it leaves the composer again. */
  function see(operationId: string, session: SessionRef, isTurn: boolean, waiting?: QueueItem): void {
    const message = messages.value.get(operationId);
    // The answer that would have told it is lost.
    if (message?.outcome === 'doubtful' && waiting?.admission === 'queued_behind_turn')
      message.submission = { ...message.submission, queueItemId: waiting.queueItemId };
    if (!message || ((message.outcome === 'arrived' || message.isGivenUp) && !isTurn)) return;
    const { editor } = message.conversation;
    if (message.outcome === 'failed') editor.value = withoutContent(editor.value, message.content);
    message.outcome = 'arrived';
    if (isTurn) messages.value.delete(operationId);
    message.submission = { ...omit(message.submission, 'error'), session: toSessionRef(session) };
    triggerRef(messages);
    locate(message.conversation, session);
    if (isTurn) message.conversation.unstored.set(operationId, message);
  }

  /** A chat under way turns out to be this session, whose row the user may have opened already. */
  function locate(conversation: Conversation, session: SessionRef): void {
    if (conversation.session.value) return;
    depart(conversation);
    const opened = bySession.get(sessionKeyOf(session));
    conversation.session.value = toSessionRef(session);
    bySession.set(sessionKeyOf(session), conversation);
    if (opened) merge(opened, conversation);
    located(conversation.session.value, conversation.draft.value);
    conversation.draft.value = undefined;
    if (conversation === shown.value) void show(conversation);
  }

  /** The session is nowhere, and what was written for it belongs to a new chat. */
  function leaveSession(conversation: Conversation): void {
    if (!conversation.session.value) return;
    bySession.delete(sessionKeyOf(conversation.session.value));
    conversation.session.value = undefined;
    giveUpDraft(conversation);
    for (const message of messagesOf(conversation)) message.content = withFilesAgain(message.content);
    if (conversation === shown.value) void show(conversation);
    if (!isDeparting(conversation)) beginAnew(conversation);
  }

  function merge(old: Conversation, into: Conversation): void {
    if (old === into) return;
    into.editor.value = restoreComposerContent(into.editor.value, old.editor.value);
    old.editor.value = emptyComposerEditor;
    into.workingDirectory.value = old.workingDirectory.value ?? into.workingDirectory.value;
    for (const message of messagesOf(old)) message.conversation = into;
    for (const [operationId, message] of old.unstored) into.unstored.set(operationId, message);
    const { shown: onScreen, confirmed } = choice.value;
    if (onScreen !== old && confirmed !== old) return;
    Object.assign(choice.value, {
      shown: onScreen === old ? into : onScreen,
      confirmed: confirmed === old ? into : confirmed,
    });
    triggerRef(choice);
  }

  function note(message: Message, news: Partial<OptimisticSubmission>): void {
    message.submission = { ...message.submission, ...news };
    triggerRef(messages);
  }

  /** The message is told by the session's history, or the session is over with it. */
  function drop({ submission }: Message): void {
    messages.value.delete(submission.operationId);
    triggerRef(messages);
  }

  function withdraw(message: Message): void {
    message.conversation.withdrawn.push({ text: message.content.text, time: now() });
    drop(message);
  }

  // ---- A new chat ----

  /** What failed there has returned to its composer, and is not shown twice. Words that wait there keep their project. */
  function beginNewChat(persistenceMode: PersistenceMode, workingDirectory: string | undefined): Promise<VoidResult> {
    const conversation = newChats[persistenceMode].value;
    if (workingDirectory !== undefined || isEmptyEditor(conversation.editor.value))
      conversation.workingDirectory.value = workingDirectory;
    conversation.requests.value++;
    for (const message of messagesOf(conversation)) if (message.outcome === 'failed') drop(message);
    return show(conversation);
  }

  function chooseWorkingDirectory(workingDirectory: string | undefined): void {
    const conversation = shown.value;
    if (conversation.session.value || isDeparting(conversation)) return;
    conversation.workingDirectory.value = workingDirectory;
    giveUpDraft(conversation);
    beginAnew(conversation);
  }

  /** The draft is gone, and what was written for it with it. */
  function giveUp(draftId: string): void {
    const conversation = shown.value;
    if (conversation.draft.value?.draftId !== draftId) return;
    conversation.draft.value = undefined;
    conversation.editor.value = emptyComposerEditor;
    messagesOf(conversation).forEach(drop);
    beginAnew(conversation);
  }

  /** Nothing on the page leads back to an incognito chat: what was written is gone, and its session is to be ended. */
  function leaveTemporary(): SessionRef[] {
    const { ephemeral } = newChats;
    if (ephemeral.value !== shown.value) ephemeral.value = new Conversation('ephemeral');
    return [...bySession.values()]
      .filter((conversation) => conversation.persistenceMode === 'ephemeral' && conversation !== shown.value)
      .flatMap(({ session }) => session.value ?? []);
  }

  const all = (): Set<Conversation> =>
    new Set([
      ...bySession.values(),
      ...Object.values(newChats).map(({ value }) => value),
      ...begun.value.map(({ conversation }) => conversation),
      ...[...messages.value.values()].map(({ conversation }) => conversation),
      shown.value,
    ]);

  const find = ({ session, draftId }: { session?: SessionRef; draftId?: string }): Conversation[] =>
    [...all()].filter((conversation) => {
      const isSession = session && sameSession(conversation.session.value, session);
      return isSession || (draftId !== undefined && conversation.draft.value?.draftId === draftId);
    });

  /** The host has forgotten the drafts, and its handles are no longer valid. */
  function renewResources(): void {
    for (const conversation of all()) giveUpDraft(conversation);
  }

  return {
    shown,
    sending: computed(() => runningSends.value > 0),
    newChats,
    messages,
    messagesOf,
    isDeparting,
    show,
    listen,
    ofSession,
    leave,
    forget,
    send,
    see,
    doubt,
    fail,
    takeBack,
    learn,
    resume,
    stop,
    drop,
    withdraw,
    beginNewChat,
    beginAnew,
    noteBeginning,
    leaveSession,
    chooseWorkingDirectory,
    renewResources,
    begun,
    all,
    find,
    giveUp,
    leaveTemporary,
  };
}

/** One that never comes would keep every later message from leaving. */
const inTime = <T>(answer: Promise<ResultEnvelope<T>>): Promise<ResultEnvelope<T>> =>
  boundedWait(answer, ANSWER_MS).catch(() => errorResult('request_failed'));

const isInDoubt = ({ outcome }: Message): boolean => outcome === 'doubtful';

/** The host may have done what it was asked to do. */
const isAnswerLost = ({ code }: UnifiedError): boolean =>
  code === 'invalid_bridge_response' || code === 'request_failed';
