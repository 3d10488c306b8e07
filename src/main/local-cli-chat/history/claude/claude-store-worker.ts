/** Runs as a thread of its own: answers for Claude Code's session store, so that the host never waits for it. */
import { parentPort } from 'node:worker_threads';
import { SerialQueue } from '#app-shared/base/queues.ts';
import { errorCode, errorMessage } from '../../../kit/errors.ts';
import type { StoreAnswer, StoreRequest } from './claude-store-line.ts';
import { claudeSessionStore } from './claude-session-store.ts';

const PIECE_UNITS = 256 * 1024;

/** Side by side, the conversation that the user waits for would come no sooner than the last of them. */
const readings = new SerialQueue();
const taken = new Map<number, () => void>();

parentPort?.on('message', (message: StoreRequest | { taken: number }) => {
  if ('taken' in message) taken.get(message.taken)?.();
  else if (message.operation === 'readSession') void readings.run(() => answer(message));
  else void answer(message);
});

const send = (message: StoreAnswer): void => parentPort?.postMessage(message);

async function answer({ id, operation, values }: StoreRequest): Promise<void> {
  try {
    const run = claudeSessionStore[operation] as (...values: unknown[]) => Promise<unknown[]>;
    let hostIsReady = Promise.resolve();
    for (const piece of piecesOf(await run(...values))) {
      // One piece after another, so that the host has time for other things in between.
      await hostIsReady;
      hostIsReady = new Promise((resolve) => taken.set(id, resolve));
      send({ id, piece });
    }
    send({ id });
  } catch (error) {
    const { name } = error instanceof Error ? error : { name: '' };
    send({ id, failure: { name, message: errorMessage(error), code: errorCode(error) || undefined } });
  } finally {
    taken.delete(id);
  }
}

function* piecesOf(list: unknown[]): Generator<string> {
  let piece = '';
  for (const value of list) {
    piece += `${piece && ','}${JSON.stringify(value ?? null)}`;
    if (piece.length < PIECE_UNITS) continue;
    yield piece;
    piece = '';
  }
  if (piece) yield piece;
}
