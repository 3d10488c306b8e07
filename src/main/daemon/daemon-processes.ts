import { delay } from '#app-shared/base/clock.ts';
import { psColumns, signalTree } from '../kit/process-tree.ts';
import { runProgram } from '../kit/run-program.ts';

const TOOL_LIMIT_MS = 5000;
const POLL_MS = 100;

/** One line for each process: its id, a blank and its command line. */
const LIST_PROCESSES =
  process.platform === 'win32'
    ? powerShell(
        `Get-CimInstance Win32_Process -Filter "Name='node.exe'" | ForEach-Object { "$($_.ProcessId) $($_.CommandLine)" }`,
      )
    : { file: 'ps', args: ['-axww', ...psColumns('pid', 'args')] };

/**
 * The processes that run this script on one of these runtimes. Only they may be signalled: a process id from a file can
 * belong to anybody by now, and an editor names the script as well.
 */
export async function findScriptProcesses(runtimes: readonly string[], script: string): Promise<number[]> {
  const { stdout, end, error } = await runProgram({ ...LIST_PROCESSES, timeoutMs: TOOL_LIMIT_MS });
  if (end !== 'exited') console.warn('[daemon] 进程扫描失败:', error ?? end);
  const commands = runtimes.map((runtime) => `${runtime} ${script}`);
  return stdout
    .toString('utf8')
    .split(/\r?\n/)
    .map((line) => /^(\d+)\s+(.+)$/.exec(line.replaceAll('"', '').trim()))
    .flatMap((found) => (found && commands.includes(found[2]!) ? [Number(found[1])] : []));
}

/** Whether it lives and is the user's own: anybody on this computer can take the port of one that has ended. */
export function isOwnProcess(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch {
    return false;
  }
}

/** The port on which a process listens on this computer alone; 0 when it cannot be told. */
export async function findListeningPort(pid: number): Promise<number> {
  const tool =
    process.platform === 'win32'
      ? powerShell(
          `Get-NetTCPConnection -OwningProcess ${pid} -State Listen -ErrorAction SilentlyContinue | Where-Object { $_.LocalAddress -eq '127.0.0.1' } | ForEach-Object { "n127.0.0.1:$($_.LocalPort)" }`,
        )
      : { file: 'lsof', args: ['-nP', '-iTCP', '-sTCP:LISTEN', '-a', '-p', String(pid), '-Fn'] };
  const { stdout } = await runProgram({ ...tool, timeoutMs: TOOL_LIMIT_MS });
  return Number(/^n(?:127\.0\.0\.1|\[::1\]|localhost):(\d+)\r?$/m.exec(stdout.toString('utf8'))?.[1] ?? 0);
}

/**
 * Ends a process that somebody else has started, and then what it leaves behind. `isRunning` tells whether it is still
 * the process that was meant; dead ones that nobody has buried keep their id. Answers whether it has ended.
 */
export async function stopForeignTree(
  pid: number,
  isRunning: () => Promise<boolean>,
  { gentle = () => signal(pid, 'SIGTERM'), graceMs, killMs }: { gentle?(): void; graceMs: number; killMs: number },
): Promise<boolean> {
  if (!(await isRunning())) return true;
  gentle();
  const hasEnded = await until(isRunning, graceMs);
  if (process.platform === 'win32') {
    // The id of a process that has ended is given to the next one soon.
    if (hasEnded) return true;
    await runProgram({ file: 'taskkill', args: ['/pid', String(pid), '/t', '/f'], timeoutMs: TOOL_LIMIT_MS });
  } else {
    signalTree(pid, 'SIGKILL');
    if (!hasEnded) signal(pid, 'SIGKILL');
  }
  return hasEnded || until(isRunning, killMs);
}

function signal(pid: number, name: NodeJS.Signals): void {
  try {
    process.kill(pid, name);
  } catch {
    // It has just ended by itself.
  }
}

async function until(isRunning: () => Promise<boolean>, ms: number): Promise<boolean> {
  const end = performance.now() + ms;
  while (await isRunning()) {
    if (performance.now() >= end) return false;
    await delay(POLL_MS);
  }
  return true;
}

/** Left alone it writes in the code page of the computer, which garbles the names of many users' folders. */
function powerShell(command: string) {
  const inUtf8 = `[Console]::OutputEncoding = [Text.Encoding]::UTF8; ${command}`;
  return { file: 'powershell.exe', args: ['-NoProfile', '-NonInteractive', '-Command', inUtf8] };
}
