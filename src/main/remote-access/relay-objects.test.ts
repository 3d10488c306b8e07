/*
 * Cuts answers into relay messages and checks that the pieces, put together again, give the same
 * JSON.
 */
import { createHash, randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import type { RelayAnswer, RelayChunk } from '#shared-types/local-cli-chat/remote-relay.ts';
import { chunkRelayObject } from './relay-objects.ts';

const answer = (payload: unknown): RelayAnswer => ({
  remoteProtocolVersion: 1,
  type: 'result',
  requestId: randomUUID(),
  computerId: 'pc',
  ok: true,
  payload,
});

// The last column is the expected number of messages. JSON drops undefined properties but writes
// undefined list entries as null, and the pieces have to agree with that.
test.each([
  ['a small one', { text: 'ä"\n', none: undefined, list: [undefined, null, 1] }, 1],
  ['many short texts', Array.from({ length: 90_000 }, (_, number) => ({ number, name: 'x', isLong: false })), 8],
  ['long texts', { turns: Array.from({ length: 40 }, () => ({ text: '"ä'.repeat(20_000), none: undefined })) }, 7],
  ['one text', 'x'.repeat(3 * 1024 * 1024), 7],
])('%s arrives as it was', async (_, payload, count) => {
  const object = answer(payload);
  const messages: string[] = [];
  for await (const message of chunkRelayObject(object)) messages.push(message);
  expect(messages).toHaveLength(count);
  // An object that fits is sent as it is, without chunks around it.
  if (count === 1) return expect(messages[0]).toBe(JSON.stringify(object));
  const chunks = messages.map((message) => (JSON.parse(message) as { payload: RelayChunk }).payload);
  const whole = Buffer.concat(chunks.map(({ data }) => Buffer.from(data, 'base64')));
  // Compared as a boolean, so a failure does not print texts of several megabytes.
  expect(whole.toString() === JSON.stringify(object)).toBe(true);
  expect(chunks.at(-1)).toMatchObject({
    complete: true,
    chunkIndex: count - 1,
    chunkCount: count,
    byteLength: whole.length,
    sha256: createHash('sha256').update(whole).digest('hex'),
  });
});
