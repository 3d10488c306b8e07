/*
 * Checks how raw control requests become the prompts that a user sees, by calling
 * toClaudeInteractionRequest and comparing its result. A table pairs each kind of request with the
 * fields expected of it, and two helpers build the lines, so that a row holds just what matters to
 * it. Separate tests cover the ids of questions and the requests that yield nothing.
 */
import { expect, test } from 'vitest';
import type { InteractionRequest } from '#shared-types/local-cli-chat/messages.ts';
import type { JsonObject } from '../../../../kit/json.ts';
import { toClaudeInteractionRequest } from './claude-interactions.ts';

const ask = (request: JsonObject) => toClaudeInteractionRequest('prompt-1', { type: 'control_request', request });
const tool = (tool_name: string, input: JsonObject, more: JsonObject = {}) => ({
  subtype: 'can_use_tool',
  tool_name,
  input,
  ...more,
});

/**
 * Of these two, the 'session' entry is what adds the 'session' scope in the first row. Rows
 * without suggestions expect 'once' alone.
 */
const suggestions = [{ destination: 'localSettings' }, { destination: 'session' }];
test.each<[JsonObject, Partial<InteractionRequest>]>([
  [
    tool('Bash', { command: 'ls', cwd: '/tmp' }, { permission_suggestions: suggestions }),
    {
      kind: 'permission',
      subject: 'command_execution',
      command: 'ls',
      workingDirectory: '/tmp',
      scopes: ['once', 'session'],
    },
  ],
  [
    tool('PowerShell', { command: 'ls' }),
    { kind: 'permission', subject: 'command_execution', command: 'ls', scopes: ['once'] },
  ],
  [
    tool('Edit', { file_path: '/a' }),
    { kind: 'permission', subject: 'file_change', targetPath: '/a', scopes: ['once'] },
  ],
  [
    tool('mcp__a__b', {}, { message: 'May I?' }),
    { kind: 'permission', subject: 'tool', toolName: 'mcp__a__b', reason: 'May I?', scopes: ['once'] },
  ],
  [
    tool('ExitPlanMode', { plan: '# Plan' }),
    { kind: 'confirmation', subject: 'plan_exit', title: '', prompt: '# Plan' },
  ],
  [
    { subtype: 'elicitation', mcp_server_name: 'files', message: 'Go on?' },
    { kind: 'mcp_elicitation', serverName: 'files', prompt: 'Go on?' },
  ],
  [{ subtype: 'confirmation' }, { kind: 'confirmation', title: 'confirmation', prompt: 'confirmation' }],
])('%j', (request, expected) => {
  // toEqual passes over properties that are undefined, so a row need not list them, but an extra
  // field with a value fails.
  expect(ask(request)).toEqual({ interactionId: 'prompt-1', ...expected });
});

test('questions have short ids of their own, however long they are or how often they are asked', () => {
  // 612 characters long, and expected back whole as the prompt while the id stays 'q1'.
  const question = `Which colour${'?'.repeat(600)}`;
  const options = ['Red', { label: 'Blue', description: 'A cold one' }, {}];
  // The empty entry in the middle is dropped but still takes a number, hence 'q1' and 'q3' below.
  const request = ask(tool('AskUserQuestion', { questions: [{ question, options }, {}, { question, secret: true }] }));
  // toMatchObject compares the named fields alone, though arrays must agree in length, so this
  // also proves that the empty option and the empty question are gone.
  expect(request).toMatchObject({
    kind: 'question',
    prompt: question,
    questions: [
      {
        questionId: 'q1',
        prompt: question,
        secret: false,
        options: [
          { value: 'Red', label: 'Red' },
          { value: 'Blue', label: 'Blue', description: 'A cold one' },
        ],
      },
      { questionId: 'q3', prompt: question, secret: true },
    ],
  });
});

test('what cannot be shown is left to be refused', () => {
  // The list is not empty, but its one entry has no text, which comes to the same as no questions.
  expect(ask(tool('AskUserQuestion', { questions: [{}] }))).toBeUndefined();
  expect(ask({ subtype: 'hook_callback' })).toBeUndefined();
});
