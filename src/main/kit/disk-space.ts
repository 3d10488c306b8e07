import { statfs } from 'node:fs/promises';
import { type Clock, systemClock } from '#app-shared/base/clock.ts';
import { Emitter } from '#app-shared/base/emitter.ts';
import { errorCode } from './errors.ts';

/** What is told earlier finds no page that could say it. */
const START_MS = 10_000;
const PERIOD_MS = 60_000;
/** A user who goes on without space is told again after so long. */
const SILENCE_MS = 10 * 60_000;
const LEAST_FREE_BYTES = 100 * 1024 * 1024;

const failures = new Emitter<void>();

/** Whoever could not write something says so here; only a full disk counts. Answers whether it is that. */
export function noteFailedWrite(error: unknown): boolean {
  const isFull = ['ENOSPC', 'EDQUOT'].includes(errorCode(error));
  if (isFull) failures.emit();
  return isFull;
}

/** Tells when the disk of this folder is full or nearly so: the agents write there too, and do not say what they lose. */
export function watchDiskSpace(folder: string, onFull: () => void, clock: Clock = systemClock): () => void {
  let toldAt = -Infinity;
  const tell = (): void => {
    if (clock.now() - toldAt < SILENCE_MS) return;
    toldAt = clock.now();
    onFull();
  };
  const look = async (): Promise<void> => {
    cancel = clock.after(PERIOD_MS, look);
    const space = await statfs(folder).catch(() => undefined);
    if (space && space.bavail * space.bsize < LEAST_FREE_BYTES) tell();
  };
  let unsubscribe = (): void => {};
  let cancel = clock.after(START_MS, () => {
    unsubscribe = failures.on(tell);
    return look();
  });
  return () => {
    cancel();
    unsubscribe();
  };
}
