/** What is written in the composers, and what waits to be sent, outlives the page. */
import { computed, onScopeDispose, shallowReactive, watch, type Ref } from 'vue';
import type { SessionRef, VendorType, WorkspaceSnapshot } from '#shared-types/local-cli-chat/codecs.ts';
import { readStored, writeStored } from '#pages/kit/page-storage.ts';
import type { KeptText } from './bridge-calls.ts';
import { applyEditorText, contentOf } from './composer-editor.ts';
import type { Conversation, Conversations, LeftMessage } from './conversations.ts';
import { sessionKeyOf } from './keys.ts';
import { runtimeOf } from './mirror.ts';
import { emptyComposerEditor, type ComposerEditor } from './records.ts';
import { filesToKeep, keptBefore } from './registered-files.ts';

export interface KeptConversationsPorts {
  readonly kept: KeptText;
  readonly conversations: Conversations;
  readonly snapshot: Readonly<Ref<WorkspaceSnapshot | null>>;
  isTemporary(session: SessionRef): boolean;
  /** For what waited when the former page ended: the host may have it. */
  lookForLeft(messages: readonly LeftMessage[]): void;
}

const WRITTEN = 'chat:';
/** A message each: its operation, its time, and the place of its conversation. */
const WAITING = 'chat-waiting:';
/** Where an unsent new chat is going to work. */
const FOLDER = 'chat-folder:new';
/** Only a page that loads anew returns to the conversation that was open. */
const OPEN = 'varlune_open_conversation';

export function keepConversations({
  kept,
  conversations,
  snapshot,
  isTemporary,
  lookForLeft,
}: KeptConversationsPorts): void {
  /** Until the host can be asked. */
  const left = shallowReactive(new Map<string, LeftMessage>());

  /** Where each conversation of which something may be written down has its place. */
  const places = computed(() =>
    [...conversations.all()].flatMap((conversation) => {
      const session = conversation.session.value;
      if (conversation.persistenceMode === 'ephemeral' || (session && isTemporary(session))) return [];
      return [{ conversation, place: session ? sessionKeyOf(session) : 'new' }];
    }),
  );

  const contents = computed(() => {
    const found = new Map<string, ComposerEditor[]>();
    for (const { conversation, place } of places.value) {
      found.set(WRITTEN + place, [...(found.get(WRITTEN + place) ?? []), conversation.editor.value]);
      for (const { operationId, submittedAt, content } of waitingIn(conversation))
        found.set(`${WAITING}${operationId}/${submittedAt}/${place}`, [content]);
    }
    return found;
  });
  watch(contents, (now, before) => {
    for (const address of new Set([...before.keys(), ...now.keys()])) {
      const written = now.get(address) ?? [];
      kept.keep(address, joined(written.map(({ text }) => text)));
      kept.keepFiles(address, written.flatMap(filesToKeep));
    }
  });
  watch(
    () => {
      const { editor, workingDirectory } = conversations.newChats.persistent.value;
      return (editor.value.text && workingDirectory.value) || '';
    },
    (folder) => kept.keep(FOLDER, folder),
  );

  /** The page knows a message first, and the host's queue knows it after a reload too. */
  function waitingIn(conversation: Conversation): LeftMessage[] {
    const queue = runtimeOf(snapshot.value, conversation.session.value)?.queue ?? [];
    const waiting = [
      ...[...left.values()].filter((message) => message.conversation === conversation),
      ...queue.map(({ operationId, enqueuedAt, parts }) => ({
        operationId,
        submittedAt: enqueuedAt,
        conversation,
        content: contentOf(parts),
      })),
      ...conversations
        .messagesOf(conversation)
        .filter(({ outcome }) => outcome !== 'failed')
        .map(({ submission: { operationId, submittedAt }, content }) => ({
          operationId,
          submittedAt,
          conversation,
          content,
        })),
    ];
    return [...new Map(waiting.map((message) => [message.operationId, message])).values()];
  }

  function conversationAt(place: string): Conversation {
    const [vendorType, nativeSessionId] = place.split(/:(.*)/) as [VendorType, string | undefined];
    return nativeSessionId
      ? conversations.ofSession({ vendorType, nativeSessionId })
      : conversations.newChats.persistent.value;
  }

  function readAgain(): void {
    for (const address of new Set([...kept.texts.keys(), ...kept.files.keys()])) {
      const text = kept.texts.get(address) ?? '';
      const content = { ...emptyComposerEditor, text, pendingFiles: (kept.files.get(address) ?? []).map(keptBefore) };
      if (address === FOLDER) conversations.newChats.persistent.value.workingDirectory.value = text;
      if (address.startsWith(WAITING)) noteLeft(address.slice(WAITING.length), content);
      if (!address.startsWith(WRITTEN)) continue;
      const { editor } = conversationAt(address.slice(WRITTEN.length));
      editor.value = { ...applyEditorText(editor.value, text), pendingFiles: content.pendingFiles };
    }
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
      const incognito = snapshot.value?.runtimes.find(({ persistenceMode }) => persistenceMode === 'ephemeral');
      const before = incognito
        ? conversations.ofSession(incognito.session, 'ephemeral')
        : openBefore && conversationAt(openBefore);
      if (before && isUntouched) void conversations.show(before);
      watch(
        () => shown.value.session.value,
        (session) => writeStored(OPEN, session && !isTemporary(session) ? sessionKeyOf(session) : null, 'page'),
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
    () => snapshot.value !== null && left.size > 0,
    (isDue) => {
      if (!isDue) return;
      const messages = [...left.values()];
      left.clear();
      lookForLeft(messages.toSorted((one, other) => one.submittedAt.localeCompare(other.submittedAt)));
    },
    { immediate: true },
  );
}

const joined = (texts: readonly string[]): string => texts.filter(Boolean).join('\n\n');
