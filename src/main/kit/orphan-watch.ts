import { type ChildProcess, spawn } from 'node:child_process';
import type { Socket } from 'node:net';
import { join } from 'node:path';

/**
 * Remembers the last line of its input, which ends with this program. The trees named there are halted at once: an
 * agent that ends by itself leaves commands of which nobody knows any more whose they were.
 */
const WATCH = `while read -r line; do roots=$line; done
[ -n "$roots" ] || exit 0
for root in $roots; do kill -s STOP -- "-$root"; done
"$0" "$1" $roots || for root in $roots; do kill -s KILL -- "-$root"; done`;

const roots = new Set<number>();
let watch: Socket | undefined;

/**
 * Sees to it that a child started with `asTreeRoot` and all that it starts end with this program, also when that is
 * killed: an agent would work on with nobody watching. On Windows the runtime ties its children to itself.
 */
export function endWithThisProgram(child: ChildProcess): void {
  const { pid } = child;
  if (pid === undefined || process.platform === 'win32') return;
  roots.add(pid);
  tellWatch();
  child.once('exit', () => {
    roots.delete(pid);
    tellWatch();
  });
}

function tellWatch(): void {
  watch ??= startWatch();
  watch?.write(`${[...roots].join(' ')}\n`);
}

function startWatch(): Socket | undefined {
  const script = join(import.meta.dirname, 'end-orphans.ts');
  const shell = spawn('/bin/sh', ['-c', WATCH, process.execPath, script], {
    cwd: '/',
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  });
  for (const end of ['error', 'exit']) shell.on(end, () => (watch = undefined));
  shell.unref();
  if (shell.pid === undefined) return undefined;
  return (shell.stdin as Socket).on('error', () => {}).unref();
}
