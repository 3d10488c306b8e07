/** What the host is asked when a message leaves. */
import {
  errorResult,
  type DraftSession,
  type PermissionMode,
  type ResultEnvelope,
  type SelectionChoice,
  type SessionRef,
  type SubmitMessageResult,
} from '#shared-types/local-cli-chat/codecs.ts';
import type { BridgeCalls } from '../bridge-calls.ts';
import type { Conversation, Message } from './conversation.ts';

/** A new chat becomes a draft before its first message can be sent. */
export async function createDraft(
  calls: BridgeCalls,
  { persistenceMode, contextId, workingDirectory }: Conversation,
  selection: SelectionChoice | undefined,
  permissionMode: PermissionMode,
): Promise<ResultEnvelope<DraftSession>> {
  // Without a selection the host is not asked at all; the caller gets the failure in the same
  // envelope as a reply.
  if (!selection) return errorResult('provider_unavailable');
  const request = {
    operationId: crypto.randomUUID(),
    ...selection,
    persistenceMode,
    permissionMode,
    composerContextId: contextId,
    ...(workingDirectory.value !== undefined && { workingDirectory: workingDirectory.value }),
  };
  return calls.plain((api) => api.createDraftSession(request));
}

/**
 * The operation id is taken from the submission, not made here, so the request bears the id of the
 * message already on show. Only `resources` are sent: files still in `pendingFiles` are not read
 * here, so they must have been given handles before this call.
 */
export function deliver(
  calls: BridgeCalls,
  { conversation, content, submission }: Message,
): Promise<ResultEnvelope<SubmitMessageResult>> {
  const { composerCommand, text, resources } = content;
  const request = {
    operationId: submission.operationId,
    ...targetOf(conversation),
    text,
    resourceIds: resources.map(({ resourceId }) => resourceId),
    ...(composerCommand && { composerCommandId: composerCommand.commandId }),
  };
  return calls.plain((api) => api.submitMessage(request));
}

export function targetOf({ session, draft }: Conversation): { session?: SessionRef; draftId?: string } {
  // The session wins when both are set. With neither, the result is an empty object and the
  // request that spreads it names no target.
  if (session.value) return { session: session.value };
  return draft.value ? { draftId: draft.value.draftId } : {};
}
