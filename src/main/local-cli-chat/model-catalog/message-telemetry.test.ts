/*
 * Checks what MessageTelemetry sends for a message and when it stays silent. `start` gives each
 * case its own instance with a recording fetch, so cases do not share calls. Since
 * recordMessageSent returns no promise, each test waits for settled() before it looks at them.
 */
import { expect, test, vi } from 'vitest';
import { settled } from '#app-shared/base/manual-clock.ts';
import { MessageTelemetry } from './message-telemetry.ts';

const message = {
  vendorType: 'claude_code',
  selection: { supplierId: 'custom:1', modelId: 'm', requestedReasoningEffort: 'high' },
  occurredAt: '2026-01-31T08:15:00.000Z',
  windowId: 1,
  authorization: { authEpoch: 'e1', assertCurrent: () => true },
} as const;

/**
 * Without an epoch there is no account, and without a kind the supplier lookup finds nothing.
 */
function start(authEpoch?: string, kind?: 'custom') {
  // Each request fails, yet no test sees an error: recordMessageSent swallows the rejection.
  const fetch = vi.fn(async (_address: unknown, _options?: RequestInit) => Promise.reject(new Error('offline')));
  const account = {
    accountId: 'ada',
    windowId: 1,
    expiresAtMs: 0,
    accessToken: 'token',
    signal: new AbortController().signal,
  };
  const telemetry = new MessageTelemetry({
    apiBase: 'https://varlune.invalid/api/app',
    fetch,
    suppliers: { getSupplierKind: async () => kind },
    currentAccountContext: () => (authEpoch ? { ...account, authEpoch } : undefined),
  });
  return { telemetry, fetch };
}

test('the service learns the model of a sent message and nothing else', async () => {
  const { telemetry, fetch } = start('e1', 'custom');
  telemetry.recordMessageSent(message);
  await settled();
  const [address, options] = fetch.mock.calls[0]!;
  expect(address).toBe('https://varlune.invalid/api/app/telemetry/events');
  expect(options).toMatchObject({ headers: { authorization: 'Bearer token' }, redirect: 'error' });
  // toEqual compares the whole body, so a further property, such as the reasoning effort, would
  // fail the test.
  expect(JSON.parse(options?.body as string)).toEqual({
    eventName: 'local_cli_message_sent',
    occurredAt: message.occurredAt,
    properties: { vendorType: 'claude_code', modelSource: 'custom', modelId: 'm' },
  });
});

// Each row breaks one condition and leaves the others intact. With `e2`, for example, the account
// no longer fits the epoch `e1` of the message.
test.each<[string, ReturnType<typeof start>, object]>([
  ['from a paired browser', start('e1', 'custom'), { windowId: undefined }],
  ['of a sign-in that has ended', start('e2', 'custom'), {}],
  ['without a sign-in', start(undefined, 'custom'), {}],
  ['to a model that is gone', start('e1'), {}],
])('a message %s is not told', async (_, { telemetry, fetch }, change) => {
  telemetry.recordMessageSent({ ...message, ...change });
  await settled();
  expect(fetch).not.toHaveBeenCalled();
});
