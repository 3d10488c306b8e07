/*
 * Checks the English title and description made from an error, and the text for a paused queue.
 * Each row of the table holds a case name, an error and the two texts expected of it. The texts
 * come from the real English messages through `message`, so a new wording breaks the rows that
 * spell it out, while rows that look up the same key follow it.
 */
import { expect, test } from 'vitest';
import { message } from '#app-shared/messages/messages.ts';
import type { UnifiedErrorContext } from '#shared-types/local-cli-chat/codecs.ts';
import { presentLocalCliError, presentPause } from './error-presentation.ts';

/**
 * The context is spread last, so a case could still name another source than Claude.
 */
const claude = (context: UnifiedErrorContext): UnifiedErrorContext => ({ nativeSource: 'claude', ...context });
/**
 * Shared by two rows: there the text of the code must stay the title, once beside a reason of the
 * agent and once for an error of the bridge.
 */
const rejected = 'The service rejected this request. Check the model, parameters, or enabled features, then try again.';

test.for<[string, Parameters<typeof presentLocalCliError>[0], title: string, description: string]>([
  ['nothing known', { diagnosticId: '7' }, 'A session error occurred. Try again.', 'Diagnostic ID: 7'],
  ['a code without a text', { code: 'subscription_expired' }, 'The operation failed. Try again.', ''],
  [
    'the reason of the agent beside a telling code',
    { code: 'upstream_invalid_request', context: claude({ nativeReason: 'prompt_too_long' }) },
    rejected,
    'Termination reason: Prompt is too long (prompt_too_long)',
  ],
  [
    'the name that the agent gives it',
    {
      code: 'context_limit_exceeded',
      details: 'too long',
      context: { nativeSource: 'codex', nativeCode: 'contextWindowExceeded' },
    },
    'Context window exceeded (contextWindowExceeded)',
    'too long',
  ],
  ['a name that nobody knows', { code: 'odd', context: { nativeCode: 'x1' } }, 'Unknown error (x1)', ''],
  [
    'what is no reason',
    { code: 'session_busy', context: claude({ nativeSubtype: 'success', nativeReason: 'completed' }) },
    message('en', 'localCliChat.errors.session_busy'),
    '',
  ],
  [
    'details that repeat the code',
    { code: 'session_busy', details: 'SESSION_BUSY ' },
    message('en', 'localCliChat.errors.session_busy'),
    '',
  ],
  [
    'too many tools under any code',
    { code: 'odd', message: 'at most 128 function declarations can be specified' },
    'Too many tools for the current model',
    'The current model supports at most 128 tools. Disable some MCP connectors, or switch to a model that supports more tools and try again.',
  ],
  [
    'a folder that has gone',
    {
      code: 'turn_execution_failed',
      details: 'Path "/home/ann/letters" does not exist\n[session_crash] error_name=Error cause_name=none',
      context: claude({ nativeSubtype: 'error_during_execution' }),
    },
    message('en', 'localCliChat.errors.working_directory_missing'),
    '/home/ann/letters',
  ],
  [
    'a picture of the wrong kind',
    { code: 'upstream_invalid_request', details: 'Not supported: image/HEIC.' },
    'Attachment format is not supported by this model',
    'This model does not support image/heic attachments. Convert the image to PNG, JPEG, or another common image format and try again, or switch to a model that supports this format.',
  ],
  [
    'the same words of the model bridge',
    {
      code: 'upstream_invalid_request',
      details: 'image/heic is not supported',
      context: { normalizationSource: 'bridge' },
    },
    rejected,
    'Details:\nimage/heic is not supported',
  ],
])('%s', ([, error, title, description]) => {
  // The whole object is compared, so an empty description must be the empty string and not a
  // missing field.
  expect(presentLocalCliError(error, (key, parameters) => message('en', key, parameters))).toEqual({
    title,
    description,
  });
});

test('a chat whose model is chosen again does not ask for one while its agent starts', () => {
  // Only `canSend` differs between the two calls. With the same pause reason, false asks for a
  // model and true tells that the settings are being applied.
  const pause = (canSend: boolean): string =>
    presentPause({ queuePausedReason: 'selection_required', sendability: { canSend } }, (key) => message('en', key));
  expect([pause(false), pause(true)]).toEqual(['Paused until a model is selected', 'Applying settings']);
});
