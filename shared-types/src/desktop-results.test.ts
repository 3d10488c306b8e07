/*
 * Pins down which answers the checks let through and how the request codecs treat ids and image
 * bytes. A table pairs each check with replies that must come back equal and replies that must
 * become undefined, among them right forms with one member too many. The two tests after it cover
 * the lowering of ids and the two shapes of an image.
 */
import { expect, it } from 'vitest';
import * as results from './desktop-results.ts';

const lowercase = 'a1111111-1111-4111-8111-111111111111';
const failed = (errorCode: string) => ({ status: 'failed', errorCode });

it.each<[(reply: unknown) => unknown, unknown[], unknown[]]>([
  [results.checkRecordLocalResult, [{ status: 'unchanged' }, failed('source_conflict')], [failed('invalid_scope')]],
  [
    results.checkEnsureWorkspaceResult,
    [{ status: 'ready' }],
    [{ status: 'ready', localPath: '/a' }, failed('source_conflict')],
  ],
  [
    results.checkLocalFileActionResult,
    [
      { status: 'needs_download', requestId: lowercase },
      { status: 'launch_failed', errorCode: 'open_failed' },
    ],
    [
      { status: 'needs_download', requestId: lowercase.toUpperCase() },
      failed('open_failed'),
      { status: 'needs_download' },
    ],
  ],
  [results.checkOpenWorkspaceResult, [failed('open_failed')], [{ status: 'completed', errorCode: 'io_failed' }]],
  [results.checkCancelDesktopFileResult, [{ status: 'not_found' }], [failed('unsupported'), null, [], 'cancelled']],
  [results.checkCancelAllDesktopFileResult, [{ status: 'completed' }], [{ status: 'cancelled' }]],
  [results.checkImageActionResult, [failed('unsupported')], [undefined]],
])('accepts only the forms of its answer: case %#', (check, accepted, refused) => {
  // Strict equality also fails when a check adds a member that is undefined, so an accepted reply
  // has to keep its exact form.
  expect(accepted.map(check)).toStrictEqual(accepted);
  expect(refused.map(check)).toStrictEqual(refused.map(() => undefined));
});

it('lowers the ids that a page may give in capitals', () => {
  const scope = { kind: 'dm', channelId: lowercase.toUpperCase(), agentId: lowercase };
  expect(results.ensureWorkspaceRequestCodec.parse({ scope })).toStrictEqual({
    scope: { ...scope, channelId: lowercase },
  });
  // Opening a workspace refuses the capitals that `ensureWorkspace` lowers.
  expect(results.openWorkspaceRequestCodec.safeParse({ operationId: lowercase, scope }).success).toBe(false);
});

it('takes an image as bytes or as a list of byte values', () => {
  // The value 256 is one past the largest byte, and it empties the whole list instead of dropping
  // out alone. `parse` is handed over detached, so it has to work without its codec as `this`.
  expect([Uint8Array.of(7), [7], [7, 256]].map(results.imageBytesCodec.parse)).toStrictEqual([
    Uint8Array.of(7),
    Uint8Array.of(7),
    new Uint8Array(),
  ]);
});
