/*
 * Drives the host channel over a line of plain functions that speak the encoded text of the wire.
 * Requests end in `answer`, which echoes the values of one channel and fails for others. Pushes go
 * through the listener that the channel hands to `onPush` while it is created.
 */
import { expect, test, vi } from 'vitest';
import { decodeMessage, encodeAnswer, encodeFailure, encodeMessage } from '#shared-types/wire.ts';
import { createHostChannel } from './channel.ts';

function connect() {
  // Replaced during `createHostChannel`; the returned `push` reads the variable when called and so
  // finds the real listener.
  let push = (_text: string): void => undefined;
  const answer = (text: string): string => {
    const { channel, values } = decodeMessage(text);
    return channel === 'echo' ? encodeAnswer(values) : encodeFailure(new Error(`no handler for ${channel}`));
  };
  const channel = createHostChannel({
    request: async (text) => answer(text),
    requestSync: answer,
    onPush: (listener) => void (push = listener),
    pathOf: async () => '',
  });
  return { channel, push: (name: string, ...values: unknown[]) => push(encodeMessage({ channel: name, values })) };
}

test('requests carry exactly what is given and fail with the message of the host', async () => {
  const { channel } = connect();
  expect(await channel.invoke('echo')).toStrictEqual([]);
  expect(await channel.invoke('echo', undefined)).toStrictEqual([undefined]);
  expect(channel.sendSync('echo', { a: 1 })).toStrictEqual([{ a: 1 }]);
  await expect(channel.invoke('other')).rejects.toThrow('no handler for other');
  await expect(channel.invoke('echo', () => 1)).rejects.toThrow(TypeError);
  // The host fails here too, and a rejection left unhandled would break the test run.
  channel.send('other');
});

test('each listener is taken off by its own remover, also during a push, and a broken one harms no other', () => {
  vi.useFakeTimers();
  const { channel, push } = connect();
  const heard: unknown[][] = [];
  const listener = (...values: unknown[]): void => void heard.push(values);
  channel.on('changed', () => {
    throw new Error('broken listener');
  });
  const removeItself = channel.on('changed', () => removeItself());
  const first = channel.on('changed', listener);
  channel.on('changed', listener);

  push('changed');
  first();
  // A second removal must spare the later registration of the same function, which has its own
  // object in the set.
  first();
  push('changed', undefined);
  push('unheard', 1);
  // The first push is heard twice, the second once, as `first` is gone by then.
  expect(heard).toStrictEqual([[], [], [undefined]]);
  expect(() => vi.runAllTimers()).toThrow('broken listener');
  vi.useRealTimers();
});
