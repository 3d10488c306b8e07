import type { InteractionRequest, InteractionResponse } from '#shared-types/local-cli-chat/messages.ts';
import { isObject, type JsonObject, listIn, objectIn } from '../../kit/json.ts';

/** Fails unless the answer fits what was asked. */
export function assertInteractionResponseMatches(request: InteractionRequest, response: InteractionResponse): void {
  if (!matches(request, response)) throw new Error('interaction_response_mismatch');
}

function matches(request: InteractionRequest, response: InteractionResponse): boolean {
  if (request.kind === 'permission' && response.kind === 'permission') {
    const { decision } = response;
    return decision === 'deny' || request.scopes.includes(decision === 'allow_once' ? 'once' : 'session');
  }
  if (request.kind === 'question' && response.kind === 'question') {
    const asked = new Set(request.questions.map(({ questionId }) => questionId));
    const answered = new Set(response.answers.map(({ questionId }) => questionId));
    const areUnique = asked.size === request.questions.length && answered.size === response.answers.length;
    return areUnique && asked.size === answered.size && [...asked].every((id) => answered.has(id));
  }
  return request.kind === response.kind;
}

/** A question that Claude Code has written: its id, what was asked for and how it is shown. */
export interface ClaudePrompt {
  requestId: string;
  /** As Claude Code wrote it. */
  native: JsonObject;
  request: InteractionRequest;
  /** What Claude Code proposes to remember for the session. */
  permissionSuggestions: readonly unknown[];
}

/** The user's answer as the content of a line for Claude Code. */
export function toClaudeControlResponse(prompt: ClaudePrompt, response: InteractionResponse): JsonObject {
  const { requestId, request, native, permissionSuggestions } = prompt;
  assertInteractionResponseMatches(request, response);
  const updatedInput = objectIn(native.input);
  const allow = (extra?: JsonObject) => success(requestId, { behavior: 'allow', updatedInput, ...extra });
  const allowFromNowOn = () =>
    allow(permissionSuggestions.length > 0 ? { updatedPermissions: permissionSuggestions } : undefined);

  switch (response.kind) {
    case 'permission':
      if (response.decision === 'deny') return deny(requestId, 'Permission denied by the user');
      return response.decision === 'allow_once' ? allow() : allowFromNowOn();
    case 'confirmation':
      return response.confirmed ? allowFromNowOn() : deny(requestId, 'Confirmation declined by the user');
    case 'question':
      return allow({ updatedInput: { ...updatedInput, answers: answersByPrompt(request, response.answers) } });
    case 'mcp_elicitation':
      return elicitationResponse(requestId, response.action);
  }
}

/** Claude Code knows its questions by their text alone. */
function answersByPrompt(
  request: InteractionRequest,
  answers: readonly { questionId: string; values: string[] }[],
): Record<string, string> {
  const questions = request.kind === 'question' ? request.questions : [];
  const prompts = new Map(questions.map(({ questionId, prompt }) => [questionId, prompt]));
  return Object.fromEntries(
    answers.map(({ questionId, values }) => [prompts.get(questionId) ?? questionId, values.join(', ')]),
  );
}

/**
 * For a request that nobody can answer, so that Claude Code does not wait for ever. Dialogs are the exception: they may
 * only be left alone, and end by themselves.
 */
export function refuseClaudeRequest(requestId: string, native: JsonObject): JsonObject | undefined {
  switch (native.subtype) {
    case 'request_user_dialog':
      return undefined;
    case 'can_use_tool':
      return deny(requestId, 'Nobody can answer this request now');
    case 'elicitation':
      return elicitationResponse(requestId, 'decline');
    default:
      return { subtype: 'error', request_id: requestId, error: `Unsupported request: ${String(native.subtype)}` };
  }
}

/** An MCP server may want a form filled in, which nobody can do here. */
export const wantsForm = (schema: unknown): boolean => isObject(schema) && listIn(schema.required).length > 0;

const success = (requestId: string, response: JsonObject): JsonObject => ({
  subtype: 'success',
  request_id: requestId,
  response,
});

const deny = (requestId: string, message: string): JsonObject =>
  success(requestId, { behavior: 'deny', message, interrupt: false });

const elicitationResponse = (requestId: string, action: 'accept' | 'decline'): JsonObject =>
  success(requestId, { action, ...(action === 'accept' && { content: {} }) });
