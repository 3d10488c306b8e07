import { execFile, spawn } from 'node:child_process';

export type Environment = Readonly<Record<string, string | undefined>>;

export interface ProgramEnd {
  readonly exitCode: number;
  readonly output: string;
  readonly errorOutput: string;
}

export interface ProgramOptions {
  readonly environment: Environment;
  readonly input?: string;
}

/**
 * Runs a program without a shell to its end, which may wait for the user: a dialog goes with this program, though. Fails
 * only when it does not start.
 */
export function runProgram(
  program: string,
  args: readonly string[],
  { environment, input = '' }: ProgramOptions,
): Promise<ProgramEnd> {
  return new Promise((resolve, reject) => {
    const options = { env: environment, windowsHide: true };
    const end = (): void => void child.kill();
    process.once('exit', end);
    const child = execFile(program, args, options, (error, output, errorOutput) => {
      process.off('exit', end);
      if (!error) resolve({ exitCode: 0, output, errorOutput });
      else if (typeof error.code === 'number') resolve({ exitCode: error.code, output, errorOutput });
      else reject(error);
    });
    child.stdin?.on('error', () => {});
    child.stdin?.end(input);
  });
}

/** Like `runProgram`, for programs whose failure has no meaning of its own: answers the output. */
export async function outputOf(program: string, args: readonly string[], options: ProgramOptions): Promise<string> {
  const { exitCode, output, errorOutput } = await runProgram(program, args, options);
  if (exitCode !== 0) throw new Error(errorOutput.trim() || `${program} ended with code ${exitCode}`);
  return output;
}

export interface LaunchOptions {
  readonly environment: Environment;
  readonly graceMs?: number;
  /** For a program that takes quotation marks for a part of its argument. */
  readonly windowsVerbatimArguments?: boolean;
}

/**
 * Starts a program that outlives this one. It may have windows: on Windows `windowsHide` would hide them too. Answers its
 * exit code, or nothing when it still runs after `graceMs`: openers end at once when they fail, and some stay as long as
 * the program that they opened.
 */
export function launchProgram(
  program: string,
  args: readonly string[],
  { environment, graceMs = 5000, ...quoting }: LaunchOptions,
): Promise<number | undefined> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { env: environment, detached: true, stdio: 'ignore', ...quoting });
    const grace = setTimeout(() => resolve(undefined), graceMs);
    child.unref();
    child.once('error', (error) => {
      clearTimeout(grace);
      reject(error);
    });
    child.once('exit', (exitCode) => {
      clearTimeout(grace);
      resolve(exitCode ?? 1);
    });
  });
}
