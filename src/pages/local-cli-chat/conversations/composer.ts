/** Writing in the conversation on screen, and the commands that there are for it. */
import { computed, shallowRef, type ShallowRef } from 'vue';
import { Scope } from '#app-shared/base/scope.ts';
import { TEXT_MAXIMUM } from '#shared-types/codec.ts';
import {
  errorResult,
  succeeded,
  type ComposerCommand,
  type SelectionChoice,
  type SessionRef,
  type VendorCapabilities,
  type VendorType,
  type VoidResult,
} from '#shared-types/local-cli-chat/codecs.ts';
import type { BridgeCalls } from '../bridge-calls.ts';
import type { ComposerEditor } from '../records.ts';
import type { LocalCliChat } from '../surface.ts';
import {
  applyEditorText,
  attachmentErrorCode,
  findUnsupportedAttachmentKind,
  isEmptyEditor,
  markComposerCommandStale,
  renewCommand,
  withCommand,
  withError,
  withFiles,
} from './composer-editor.ts';
import type { Conversation } from './conversation.ts';

export interface ComposerPorts {
  readonly calls: BridgeCalls;
  /**
   * Read anew at each call, so actions follow the conversation on screen and not the one shown at
   * creation.
   */
  readonly shown: Readonly<ShallowRef<Conversation>>;
  /**
   * On undefined, attachments of both kinds are refused.
   */
  capabilitiesOf(vendorType: VendorType): VendorCapabilities | undefined;
  /** No message can be answered while no model is known for the session. */
  hasModel(session: SessionRef): boolean;
}

export function createComposer({ calls, shown, capabilitiesOf, hasModel }: ComposerPorts) {
  const composerCommands = shallowRef<LocalCliChat['composerCommands']>({ status: 'idle', items: [] });
  // Renewed by each load and each reset, so that only the latest query may write its reply to the
  // list.
  const queries = new Scope();

  /** New chats run on Claude Code. */
  const capabilitiesFor = ({ session }: Conversation): VendorCapabilities | undefined =>
    capabilitiesOf(session.value?.vendorType ?? 'claude_code');

  // The conversation is looked up once, so the value that is read and the one that is written
  // belong to the same editor.
  function edit(change: (editor: ComposerEditor) => ComposerEditor): void {
    const { editor } = shown.value;
    editor.value = change(editor.value);
  }

  // ---- Commands ----

  async function loadComposerCommands(query = '', selection?: SelectionChoice): Promise<void> {
    const { session, draft, contextId, workingDirectory } = shown.value;
    // Renewed before the place is known, so that a call that finds no place also outdates a query
    // still on its way.
    const latest = queries.renew();
    // A session goes before a draft, and a draft before the chosen model. With none of them there
    // is nothing to ask about: the list turns idle and no call is made.
    const place = session.value
      ? { session: session.value }
      : draft.value
        ? { draftId: draft.value.draftId }
        : selection && { context: contextOf(selection, contextId, workingDirectory.value) };
    composerCommands.value = { status: place ? 'loading' : 'idle', items: [] };
    if (!place) return;
    const reply = await calls.plain((api) => api.listComposerCommands({ ...place, ...(query !== '' && { query }) }));
    // A slow reply for '/re' must not overwrite the list for '/rev', nor fill one that was reset
    // meanwhile.
    if (!latest.isCurrent) return;
    composerCommands.value = reply.ok
      ? { status: 'ready', items: reply.data }
      : { status: 'error', items: [], error: reply.error };
  }

  function resetComposerCommandDiscovery(): void {
    // The renewed scope is not kept, as the point is only to make a pending reply out of date.
    queries.renew();
    composerCommands.value = { status: 'idle', items: [] };
  }

  function selectComposerCommand(command: ComposerCommand): void {
    // The text is changed first and the list emptied after it, as the pick has answered the
    // search.
    edit((editor) => withCommand(editor, command));
    resetComposerCommandDiscovery();
  }

  /** The agent has other commands now. The one that is picked may well be among them. */
  function outdateCommands(conversations: readonly Conversation[]): void {
    // Covers the conversations passed in, not just the one shown. An editor that was stale already
    // is left as it is by the marking but is searched for again. Without a session the command
    // stays stale. The searches are not awaited, so they run side by side.
    for (const { session, editor } of conversations) {
      editor.value = markComposerCommandStale(editor.value);
      const { staleComposerCommandInvocation: stale } = editor.value;
      if (session.value && stale !== undefined) void findAgain(session.value, editor, stale);
    }
    resetComposerCommandDiscovery();
  }

  async function findAgain(session: SessionRef, editor: Conversation['editor'], invocation: string): Promise<void> {
    const reply = await calls.plain((api) => api.listComposerCommands({ session, query: invocation }));
    // The query may bring other commands too, so only an identical invocation counts. If the call
    // fails or nothing matches, the editor stays stale.
    const found = reply.ok && reply.data.find((command) => command.invocation === invocation);
    // The editor is read again after the wait, which keeps text typed in the meantime. If the
    // command was deleted or another one picked by then, renewCommand finds a different invocation
    // and changes nothing.
    if (found) editor.value = renewCommand(editor.value, found);
  }

  /** It takes a moment and much memory, so that only who writes gets it. */
  const startAgent = (session: SessionRef) =>
    calls.plain((api) => api.setActiveSession({ operationId: crypto.randomUUID(), session, writing: true }));

  // ---- Is there anything to send? ----

  function checkSendable(conversation: Conversation): VoidResult {
    // The checks run in order and the first that fails decides: attachments, emptiness, length,
    // model. A refused attachment and a text that is too long are also written into the editor,
    // while the other two failures are only returned.
    const { editor, session } = conversation;
    const { pendingFiles, resources } = editor.value;
    const files = pendingFiles.map(({ file }) => file);
    const refused = findUnsupportedAttachmentKind(capabilitiesFor(conversation), files, resources);
    if (refused) {
      editor.value = withError(editor.value, attachmentErrorCode(refused));
      return errorResult(attachmentErrorCode(refused));
    }
    // Text of nothing but spaces counts as empty, yet a single file or resource is enough to send.
    if (isEmptyEditor(editor.value)) return errorResult('empty_message');
    // A text of exactly TEXT_MAXIMUM passes. The length is counted in UTF-16 units, so most emoji
    // count as two or more.
    if (editor.value.text.length > TEXT_MAXIMUM) {
      const tooLong = errorResult('context_limit_exceeded');
      editor.value = withError(editor.value, tooLong.error.code, tooLong.error);
      return tooLong;
    }
    // A conversation without a session passes here, as hasModel can only be asked about a session.
    return session.value && !hasModel(session.value) ? errorResult('provider_unavailable') : succeeded(undefined);
  }

  return {
    activeEditor: computed(() => shown.value.editor.value),
    activeComposerCapabilities: computed(() => capabilitiesFor(shown.value)),
    composerCommands,
    loadComposerCommands,
    resetComposerCommandDiscovery,
    selectComposerCommand,
    outdateCommands,
    checkSendable,
    updateText(text: string): void {
      const { editor, session } = shown.value;
      // Must be read before the edit, because afterwards the new text would hide that the editor
      // was empty.
      const isFirstKey = isEmptyEditor(editor.value);
      edit((before) => applyEditorText(before, text));
      if (isFirstKey && session.value) void startAgent(session.value);
    },
    prepareNewChat(selection: SelectionChoice): void {
      const { contextId, persistenceMode, workingDirectory } = shown.value;
      // The key is left out altogether when no directory is set, rather than sent as undefined.
      const place = workingDirectory.value === undefined ? {} : { workingDirectory: workingDirectory.value };
      const operationId = crypto.randomUUID();
      // Not awaited and the reply is not looked at, so the caller learns nothing of a failure.
      void calls.plain((api) =>
        api.prepareNewChat({ operationId, contextId, ...selection, persistenceMode, ...place }),
      );
    },
    addFiles: (files: readonly File[]) => edit((editor) => withFiles(editor, files, capabilitiesFor(shown.value))),
    // Matched by the id given when the file was added, so of two files with the same name only one
    // goes.
    removeFile: (localId: string) =>
      edit((editor) => ({
        ...editor,
        pendingFiles: editor.pendingFiles.filter((entry) => entry.localId !== localId),
      })),
    removeResource: (resourceId: string) =>
      edit((editor) => ({
        ...editor,
        resources: editor.resources.filter((resource) => resource.resourceId !== resourceId),
      })),
  };
}

/**
 * Builds the place for a chat that has neither session nor draft. The vendor is the same one that
 * capabilitiesFor falls back to, so the commands and the accepted attachments belong to one agent.
 */
const contextOf = (
  { supplierId, modelId }: SelectionChoice,
  contextId: string,
  workingDirectory: string | undefined,
) => ({
  contextId,
  vendorType: 'claude_code' as const,
  supplierId,
  modelId,
  ...(workingDirectory !== undefined && { workingDirectory }),
});
