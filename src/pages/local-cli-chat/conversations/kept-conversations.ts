/** What is written in the composers, and what waits to be sent, outlives the page. */
import { computed, onScopeDispose, shallowReactive, shallowRef, watch, type Ref } from 'vue';
import type { SessionRef, VendorType, WorkspaceSnapshot } from '#shared-types/local-cli-chat/codecs.ts';
import { readStored, writeStored } from '#pages/kit/page-storage.ts';
import type { KeptText } from '../bridge-calls.ts';
import { sameSession, sessionKeyOf } from '../keys.ts';
import { runtimeOf } from '../mirror.ts';
import { emptyComposerEditor, type ComposerEditor } from '../records.ts';
import { afterStartOf } from '../timeline/timeline.ts';
import { applyEditorText, contentOf } from './composer-editor.ts';
import { Conversation, type LeftMessage } from './conversation.ts';
import type { Conversations } from './conversations.ts';
import { fetchedFiles, filesToKeep, holdFiles, keptBefore } from './registered-files.ts';

export interface KeptConversationsPorts {
  readonly kept: KeptText;
  readonly conversations: Conversations;
  readonly snapshot: Readonly<Ref<WorkspaceSnapshot | null>>;
  isTemporary(session: SessionRef): boolean;
  /** For what waited when the former page ended: the host may have it. */
  lookForLeft(messages: readonly LeftMessage[], places: Iterable<Conversation>): Promise<void>;
}

const WRITTEN = 'chat:';
/** A message each: its operation, its time, and the place of its conversation. */
const WAITING = 'chat-waiting:';
/** The same of one that its agent has got, until that has stored it. */
const SENT = 'chat-sent:';
/** Where a new chat is going to work. */
const FOLDER = 'chat-folder:';
/** Only a page that loads anew returns to the conversation that was open. */
const OPEN = 'varlune_open_conversation';

export function keepConversations({
  kept,
  conversations,
  snapshot,
  isTemporary,
  lookForLeft,
}: KeptConversationsPorts): { resumeLeft(operationId: string): void } {
  /** Until the host can be asked. */
  const left = shallowReactive(new Map<string, LeftMessage>());
  /** Where the former page had something, until it is known what has become of it. */
  const returned = shallowReactive(new Map<string, Conversation>());

  /** Where each conversation of which something may be written down has its place. */
  const places = computed(() =>
    [...new Set([...conversations.all(), ...returned.values()])].flatMap((conversation) => {
      const session = conversation.session.value;
      if (conversation.persistenceMode === 'ephemeral' || (session && isTemporary(session))) return [];
      const isNewChat = conversation === conversations.newChats.persistent.value;
      const place = session ? sessionKeyOf(session) : isNewChat ? 'new' : `new:${conversation.contextId}`;
      return [{ conversation, place }];
    }),
  );

  /** Where the former page had something: it stays only as far as this one has it too. */
  const known = shallowRef<readonly string[]>([]);

  const contents = computed(() => {
    const read = known.value.filter((address) => !address.startsWith(FOLDER));
    const found = new Map<string, ComposerEditor>(read.map((address) => [address, emptyComposerEditor]));
    for (const { conversation, place } of places.value) {
      found.set(WRITTEN + place, conversation.editor.value);
      for (const { operationId, submittedAt, content } of waitingIn(conversation)) {
        const kind = conversation.unstored.has(operationId) ? SENT : WAITING;
        found.set(`${kind}${operationId}/${submittedAt}/${place}`, content);
      }
    }
    return found;
  });
  watch([contents, fetchedFiles], ([now], [before]) => {
    for (const address of new Set([...before.keys(), ...now.keys()])) {
      const content = now.get(address) ?? emptyComposerEditor;
      kept.keep(address, content.text);
      kept.keepFiles(address, filesToKeep(content));
    }
    holdFiles([...now.values()].flatMap(({ resources }) => resources));
  });

  const folders = computed(() => {
    const found = new Map(known.value.filter((address) => address.startsWith(FOLDER)).map((address) => [address, '']));
    for (const { conversation, place } of places.value) {
      const { session, editor, workingDirectory } = conversation;
      const isWritten = !session.value && editor.value.text !== '';
      if (!isWritten && waitingIn(conversation).length === 0) continue;
      found.set(FOLDER + place, workingDirectory.value ?? '');
    }
    return found;
  });
  watch(folders, (now, before) => {
    for (const address of new Set([...before.keys(), ...now.keys()])) kept.keep(address, now.get(address) ?? '');
  });

  /** The page knows a message first, also when it has returned, and the host's queue knows it after a reload too. */
  function waitingIn(conversation: Conversation): LeftMessage[] {
    const runtime = runtimeOf(snapshot.value, conversation.session.value);
    const queue = (runtime?.queue ?? []).filter(
      ({ operationId }) => conversations.messages.value.get(operationId)?.outcome !== 'failed',
    );
    // The turn before them may have the same text, and must not be taken for theirs.
    const times = new Map(
      queue.map(({ operationId, enqueuedAt, parts }) => {
        const earliest = afterStartOf(runtime?.currentTurn, contentOf(parts).text);
        return [operationId, enqueuedAt > earliest ? enqueuedAt : earliest];
      }),
    );
    const waiting = [
      ...[...left.values()].filter((message) => message.conversation === conversation),
      ...queue.map(({ operationId, enqueuedAt, parts }) => ({
        operationId,
        submittedAt: enqueuedAt,
        conversation,
        content: contentOf(parts),
      })),
      ...[...conversation.unstored.values(), ...conversations.messagesOf(conversation)]
        .filter(({ outcome }) => outcome !== 'failed')
        .map(({ submission: { operationId, submittedAt, text }, content }) => ({
          operationId,
          submittedAt,
          conversation,
          content: { ...content, text },
        })),
    ];
    return [...new Map(waiting.map((message) => [message.operationId, message])).values()].map((message) => ({
      ...message,
      submittedAt: times.get(message.operationId) ?? message.submittedAt,
    }));
  }

  function conversationAt(place: string): Conversation {
    const [kind, id] = place.split(/:(.*)/) as [VendorType | 'new', string | undefined];
    if (!id) return conversations.newChats.persistent.value;
    const isNew = kind === 'new';
    const conversation =
      returned.get(place) ??
      (isNew ? new Conversation() : conversations.ofSession({ vendorType: kind, nativeSessionId: id }));
    returned.set(place, conversation);
    return conversation;
  }

  function readAgain(): void {
    const addresses = new Set([...kept.texts.keys(), ...kept.files.keys()]);
    for (const address of addresses) {
      const text = kept.texts.get(address) ?? '';
      const content = { ...emptyComposerEditor, text, pendingFiles: (kept.files.get(address) ?? []).map(keptBefore) };
      if (address.startsWith(FOLDER)) conversationAt(address.slice(FOLDER.length)).workingDirectory.value = text;
      for (const kind of [WAITING, SENT]) if (address.startsWith(kind)) noteLeft(address.slice(kind.length), content);
      if (!address.startsWith(WRITTEN)) continue;
      const { editor } = conversationAt(address.slice(WRITTEN.length));
      editor.value = { ...applyEditorText(editor.value, text), pendingFiles: content.pendingFiles };
    }
    known.value = [...addresses].filter((address) =>
      [WRITTEN, WAITING, SENT, FOLDER].some((kind) => address.startsWith(kind)),
    );
  }

  function noteLeft(address: string, content: ComposerEditor): void {
    const [operationId = '', submittedAt = '', place = ''] = address.split('/');
    if (conversations.messages.value.has(operationId)) return;
    left.set(operationId, { operationId, submittedAt, conversation: conversationAt(place), content });
  }

  watch(
    () => kept.readings,
    (count) => count > 0 && readAgain(),
    { immediate: true, flush: 'sync' },
  );

  // ---- The one on screen ----

  const { shown } = conversations;
  const openBefore = readStored(OPEN, 'page');
  onScopeDispose(() => writeStored(OPEN, null, 'page'));
  watch(
    () => snapshot.value !== null && kept.readings > 0,
    (isReady) => {
      if (!isReady) return;
      const isUntouched = shown.value === conversations.newChats.persistent.value;
      // An incognito chat is written down nowhere, but it ends when it is left: one that runs was open.
      const { activeSession, runtimes = [] } = snapshot.value ?? {};
      const incognito = runtimes.find(
        ({ session, persistenceMode }) =>
          persistenceMode === 'ephemeral' && (!activeSession || sameSession(session, activeSession)),
      );
      const before = openBefore
        ? conversationAt(openBefore)
        : incognito && conversations.ofSession(incognito.session, 'ephemeral');
      if (before && isUntouched) void conversations.show(before);
      watch(
        () =>
          shown.value.persistenceMode === 'ephemeral'
            ? null
            : (places.value.find(({ conversation }) => conversation === shown.value)?.place ?? 'new'),
        (place) => writeStored(OPEN, place, 'page'),
        { immediate: true },
      );
    },
  );

  // ---- Answers to agents ----

  /** The agent no longer waits for them. */
  function forgetOldAnswers({ runtimes }: WorkspaceSnapshot): void {
    const open = new Set(
      runtimes.flatMap(({ session, interactions }) =>
        interactions.map(({ interactionId }) => `answer:${sessionKeyOf(session)}:${interactionId}`),
      ),
    );
    for (const address of kept.texts.keys()) {
      if (address.startsWith('answer:') && !open.has(address)) kept.keep(address, '');
    }
  }
  watch(
    () => snapshot.value !== null && kept.readings > 0,
    (isDue) => isDue && forgetOldAnswers(snapshot.value!),
    { immediate: true },
  );

  watch(
    () => snapshot.value !== null && left.size + returned.size > 0,
    async (isDue) => {
      if (!isDue) return;
      const messages = [...left.values()];
      left.clear();
      const places = [...returned.values()];
      await lookForLeft(
        messages.toSorted((one, other) => one.submittedAt.localeCompare(other.submittedAt)),
        places,
      );
      places.filter((place) => !conversations.isDeparting(place)).forEach(conversations.beginAnew);
      returned.clear();
    },
    { immediate: true },
  );

  /** The host tells of a message by itself, before it could be asked. */
  function resumeLeft(operationId: string): void {
    const message = left.get(operationId);
    if (message && left.delete(operationId)) conversations.resume(message);
  }

  return { resumeLeft };
}
