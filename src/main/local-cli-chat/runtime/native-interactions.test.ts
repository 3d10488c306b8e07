import { describe, expect, it } from 'vitest';
import type { InteractionRequest, InteractionResponse } from '#shared-types/local-cli-chat/messages.ts';
import {
  assertInteractionResponseMatches,
  refuseClaudeRequest,
  toClaudeControlResponse,
} from './native-interactions.ts';

const permission: InteractionRequest = {
  interactionId: 'i',
  kind: 'permission',
  subject: 'tool',
  scopes: ['once', 'session'],
};
const question: InteractionRequest = {
  interactionId: 'i',
  kind: 'question',
  prompt: 'Which?',
  questions: ['Which?', 'Why?'].map((prompt, index) => ({ questionId: `q${index}`, prompt, secret: false })),
};
const elicitation: InteractionRequest = { interactionId: 'i', kind: 'mcp_elicitation', prompt: 'May I?' };
const plan: InteractionRequest = { interactionId: 'i', kind: 'confirmation', title: '', prompt: 'The plan' };
const answers = (...ids: string[]): InteractionResponse => ({
  kind: 'question',
  answers: ids.map((questionId) => ({ questionId, values: ['one', 'two'] })),
});
const decide = (decision: 'allow_once' | 'allow_session' | 'deny'): InteractionResponse => ({
  kind: 'permission',
  decision,
});

it.each<[string, InteractionRequest, InteractionResponse, boolean]>([
  ['a scope that was offered', permission, decide('allow_session'), true],
  ['a scope that was not', { ...permission, scopes: ['once'] }, decide('allow_session'), false],
  ['a denial, always', { ...permission, scopes: [] }, decide('deny'), true],
  ['all questions', question, answers('q1', 'q0'), true],
  ['a question twice', question, answers('q0', 'q0'), false],
  ['one question of two', question, answers('q0'), false],
  ['another kind', question, decide('deny'), false],
])('tells whether an answer fits: %s', (_, request, response, fits) => {
  const check = () => assertInteractionResponseMatches(request, response);
  if (fits) check();
  else expect(check).toThrow('interaction_response_mismatch');
});

describe('Claude Code', () => {
  const input = { command: 'ls' };
  const suggestions = [{ type: 'setMode' }];
  const allowed = { behavior: 'allow', updatedInput: input };
  const lasting = { ...allowed, updatedPermissions: suggestions };

  it.each<[InteractionRequest, InteractionResponse, object]>([
    [permission, decide('allow_once'), allowed],
    [permission, decide('allow_session'), lasting],
    [permission, decide('deny'), { behavior: 'deny', message: 'Permission denied by the user', interrupt: false }],
    [plan, { kind: 'confirmation', confirmed: true }, lasting],
    [
      question,
      answers('q0', 'q1'),
      { ...allowed, updatedInput: { ...input, answers: { 'Which?': 'one, two', 'Why?': 'one, two' } } },
    ],
    [elicitation, { kind: 'mcp_elicitation', action: 'accept' }, { action: 'accept', content: {} }],
    [elicitation, { kind: 'mcp_elicitation', action: 'decline' }, { action: 'decline' }],
  ])('hears the answer to %o', (request, response, body) => {
    const prompt = { requestId: 'r', native: { input }, request, permissionSuggestions: suggestions };
    expect(toClaudeControlResponse(prompt, response)).toEqual({ subtype: 'success', request_id: 'r', response: body });
  });

  it.each([
    ['can_use_tool', { subtype: 'success', response: { behavior: 'deny' } }],
    ['elicitation', { subtype: 'success', response: { action: 'decline' } }],
    ['something_new', { subtype: 'error' }],
  ])('is refused a %s that nobody can answer', (subtype, response) => {
    expect(refuseClaudeRequest('r', { subtype })).toMatchObject({ request_id: 'r', ...response });
    expect(refuseClaudeRequest('r', { subtype: 'request_user_dialog' })).toBeUndefined();
  });
});
