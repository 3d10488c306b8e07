import type { ResourceDescriptor } from '#shared-types/local-cli-chat/codecs.ts';
import type { ComposerEditor, OptimisticSubmission, PendingFile } from '../records.ts';

/** The message as it is shown while it leaves the page. */
export function createSubmission(
  { text, composerCommand, pendingFiles, resources }: ComposerEditor,
  now: number,
): OptimisticSubmission {
  const operationId = crypto.randomUUID();
  return {
    operationId,
    // The skills of Codex are picked without the sign that the conversation shows.
    text: composerCommand?.source === 'codex_skill' ? `/${text}` : text,
    attachmentNames: [...pendingFiles.map(({ file }) => file.name), ...resources.map(({ name }) => name)],
    attachmentResources: [...resources, ...pendingFiles.map((entry) => placeholderOf(entry, operationId))],
    submittedAt: new Date(now).toISOString(),
  };
}

/** Stands for a file of which the host has no handle yet. */
function placeholderOf({ localId, file }: PendingFile, operationId: string): ResourceDescriptor {
  const isImage = file.type.startsWith('image/');
  return {
    resourceId: `optimistic:${operationId}:${localId}`,
    kind: isImage ? 'image' : 'file',
    name: file.name,
    ...(file.type !== '' && { mimeType: file.type }),
    preview: isImage ? 'image' : 'none',
    availability: 'missing',
  };
}
