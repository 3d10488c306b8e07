import { type Clock, systemClock } from '#app-shared/base/clock.ts';

/** The real time, on which only these limits pass almost at once: for agents that are known to let them pass. */
export const impatientClock = (...limits: number[]): Clock => ({
  now: systemClock.now,
  after: (ms, task) => systemClock.after(limits.includes(ms) ? 50 : ms, task),
});
