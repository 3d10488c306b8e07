// Runs after the host has died, with the process trees that it left halted: see orphan-watch.ts.
import { setTimeout } from 'node:timers/promises';
import { groupsBelow, signalTree } from './process-tree.ts';

/** An agent writes down what it has. */
const GRACE_MS = 2000;

const roots = process.argv.slice(2).map(Number);
const groups = [...roots, ...(await Promise.all(roots.map(groupsBelow))).flat()];
const signalAll = (signal: NodeJS.Signals | 0): boolean =>
  groups.filter((group) => signalTree(group, signal)).length > 0;

signalAll('SIGTERM');
signalAll('SIGCONT');
const end = performance.now() + GRACE_MS;
while (signalAll(0) && performance.now() < end) await setTimeout(50);
signalAll('SIGKILL');
