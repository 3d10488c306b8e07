/** What may happen to an unsent message. Every function answers a new editor. */
import type {
  ComposerCommand,
  MessagePart,
  ResourceDescriptor,
  UnifiedError,
  VendorCapabilities,
} from '#shared-types/local-cli-chat/codecs.ts';
import { mergeByKey } from '../merge-by-key.ts';
import { omit } from '../plain-values.ts';
import type { ComposerEditor, PendingFile } from '../records.ts';

// ---- Attachments ----

export type AttachmentKind = 'image' | 'regular_file';

const imageName = /\.(avif|bmp|gif|jpe?g|png|webp)$/i;
const errorCodes = {
  image: 'image_input_unsupported',
  regular_file: 'regular_file_input_unsupported',
} as const;

export const attachmentKindOf = ({ name }: { readonly name: string }): AttachmentKind =>
  imageName.test(name) ? 'image' : 'regular_file';

const resourceAttachmentKind = ({ kind }: ResourceDescriptor): AttachmentKind =>
  kind === 'image' ? 'image' : 'regular_file';

/** Of an agent that is not known yet nothing is known to be accepted. */
export const vendorAcceptsAttachment = (capabilities: VendorCapabilities | undefined, kind: AttachmentKind): boolean =>
  Boolean(kind === 'image' ? capabilities?.imageInput : capabilities?.regularFileInput);

export function findUnsupportedAttachmentKind(
  capabilities: VendorCapabilities | undefined,
  files: readonly { readonly name: string }[],
  resources: readonly ResourceDescriptor[] = [],
): AttachmentKind | undefined {
  const kinds = [...files.map(attachmentKindOf), ...resources.map(resourceAttachmentKind)];
  return kinds.find((kind) => !vendorAcceptsAttachment(capabilities, kind));
}

export const attachmentErrorCode = (kind: AttachmentKind): string => errorCodes[kind];

/** Takes what the agent accepts, and says so when something was refused. */
export function withFiles(
  editor: ComposerEditor,
  files: readonly File[],
  capabilities: VendorCapabilities | undefined,
): ComposerEditor {
  const refused = findUnsupportedAttachmentKind(capabilities, files);
  const accepted = files.filter((file) => vendorAcceptsAttachment(capabilities, attachmentKindOf(file)));
  const added = accepted.map((file): PendingFile => ({ localId: crypto.randomUUID(), file }));
  return {
    ...withoutError(editor),
    pendingFiles: [...editor.pendingFiles, ...added],
    ...(refused && { errorCode: attachmentErrorCode(refused) }),
  };
}

// ---- Text and commands ----

const commandErrors: ReadonlySet<string | undefined> = new Set([
  'composer_command_invalid',
  'composer_command_scope_mismatch',
  'composer_command_expired',
  'composer_command_text_mismatch',
]);
export const isComposerCommandError = (code: string | undefined): boolean => commandErrors.has(code);

const beginsWith = (text: string, invocation: string): boolean =>
  text === invocation || text.startsWith(`${invocation} `);

/** A command stays picked as long as the text begins with it. */
export function applyEditorText(editor: ComposerEditor, text: string): ComposerEditor {
  const { composerCommand, staleComposerCommandInvocation: stale, errorCode, error, ...content } = editor;
  const isStale = stale !== undefined && beginsWith(text, stale);
  return {
    ...content,
    text,
    ...(composerCommand && beginsWith(text, composerCommand.invocation) && { composerCommand }),
    ...(isStale && { staleComposerCommandInvocation: stale }),
    ...(isStale && errorCode !== undefined && { errorCode }),
    ...(isStale && error && { error }),
  };
}

/** The command takes the place of what was typed to find it; the other text stays behind it. */
export function withCommand(editor: ComposerEditor, command: ComposerCommand): ComposerEditor {
  const { composerCommand: former, ...content } = omit(withoutError(editor), 'staleComposerCommandInvocation');
  const { text } = content;
  const written = former && beginsWith(text, former.invocation) ? text.slice(former.invocation.length + 1) : text;
  const rest = written.replace(/(^|\s)\/[^\s/]*$/, '$1');
  return { ...content, text: `${command.invocation} ${rest}`, composerCommand: command };
}

export function markComposerCommandStale(editor: ComposerEditor): ComposerEditor {
  const { composerCommand, ...content } = editor;
  return composerCommand ? { ...content, staleComposerCommandInvocation: composerCommand.invocation } : editor;
}

/** The agent still has it, under another id. */
export function renewCommand(editor: ComposerEditor, composerCommand: ComposerCommand): ComposerEditor {
  const { invocation = editor.staleComposerCommandInvocation } = editor.composerCommand ?? {};
  if (invocation !== composerCommand.invocation) return editor;
  return { ...omit(withoutError(editor), 'staleComposerCommandInvocation'), composerCommand };
}

// ---- Content that comes back ----

export const isEmptyEditor = ({ text, pendingFiles, resources }: ComposerEditor): boolean =>
  text.trim() === '' && pendingFiles.length === 0 && resources.length === 0;

/** What was not sent stands before what was written since. Why it was not sent counts more than earlier notices. */
export function restoreComposerContent(unsent: ComposerEditor, current: ComposerEditor): ComposerEditor {
  const { errorCode, error } = unsent.errorCode === undefined ? current : unsent;
  if (isEmptyEditor(current)) return withError(unsent, errorCode, error);
  const content = {
    ...current,
    text: [unsent.text, current.text].filter((text) => text !== '').join('\n\n'),
    pendingFiles: mergeByKey(unsent.pendingFiles, current.pendingFiles, ({ localId }) => localId),
    resources: mergeResources(unsent.resources, current.resources),
  };
  return withError(content, errorCode, error);
}

/** What the host has of a message. */
export const contentOf = (parts: readonly MessagePart[]): ComposerEditor => ({
  text: parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n'),
  pendingFiles: [],
  resources: parts.flatMap((part) => (part.type === 'resource' ? [part.resource] : [])),
});

/** Parts a text that still begins with these, each a paragraph of its own. */
export function partedAfter(
  editor: ComposerEditor,
  texts: readonly string[],
): { readonly before: string; readonly rest: ComposerEditor } {
  const before = texts.filter((text) => text !== '').join('\n\n');
  if (before === '' || !`${editor.text}\n\n`.startsWith(`${before}\n\n`)) return { before: '', rest: editor };
  return { before, rest: { ...editor, text: editor.text.slice(before.length + 2) } };
}

/** Takes content out again that turned out to have arrived. */
export const withoutContent = (editor: ComposerEditor, sent: ComposerEditor): ComposerEditor =>
  applyEditorText(withoutAttachments(editor, sent), editor.text.replace(sent.text, () => '').trim());

/** What was written on in a composer that still held `earlier`. */
export function writtenAfter(earlier: ComposerEditor, editor: ComposerEditor): ComposerEditor {
  const text = editor.text.startsWith(earlier.text) ? editor.text.slice(earlier.text.length) : editor.text;
  return applyEditorText(withoutAttachments(editor, earlier), text);
}

function withoutAttachments(editor: ComposerEditor, sent: ComposerEditor): ComposerEditor {
  const files = new Set(sent.pendingFiles.map(({ localId }) => localId));
  const resources = new Set(sent.resources.map(({ resourceId }) => resourceId));
  return {
    ...editor,
    pendingFiles: editor.pendingFiles.filter(({ localId }) => !files.has(localId)),
    resources: editor.resources.filter(({ resourceId }) => !resources.has(resourceId)),
  };
}

/** Moves these before the other ones. */
export function withFirst(editor: ComposerEditor, first: readonly ResourceDescriptor[]): ComposerEditor {
  const ids = new Set(first.map(({ resourceId }) => resourceId));
  const isLater = ({ resourceId }: ResourceDescriptor): number => (ids.has(resourceId) ? 0 : 1);
  return { ...editor, resources: editor.resources.toSorted((a, b) => isLater(a) - isLater(b)) };
}

export const mergeResources = (
  first: readonly ResourceDescriptor[],
  second: readonly ResourceDescriptor[],
): ResourceDescriptor[] => mergeByKey(first, second, ({ resourceId }) => resourceId);

export function withError(editor: ComposerEditor, errorCode?: string, error?: UnifiedError): ComposerEditor {
  return { ...withoutError(editor), ...(errorCode !== undefined && { errorCode }), ...(error && { error }) };
}

const withoutError = (editor: ComposerEditor): ComposerEditor => omit(editor, 'errorCode', 'error');
