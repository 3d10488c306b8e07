/*
 * Turns a command name into something that Windows can start directly. The name is looked up
 * through PATH, and a file other than a batch file is started as it stands. A batch file gives way
 * to the JavaScript behind it when that can be found, and otherwise goes to the shell as one
 * quoted line.
 */
import { readFileSync, statSync } from 'node:fs';
import { win32 } from 'node:path';

export interface Command {
  file: string;
  args: string[];
  /** The arguments are a finished command line. */
  windowsVerbatimArguments?: boolean;
}

export interface CommandFiles {
  isFile(path: string): boolean;
  read(path: string): string;
}

const disk: CommandFiles = {
  isFile: (path) => statSync(path, { throwIfNoEntry: false })?.isFile() ?? false,
  read: (path) => readFileSync(path, 'utf8'),
};

/**
 * What to start on Windows, where most servers are behind scripts such as "npx.cmd", which only a shell can run. The
 * scripts that npm writes are skipped: the runtime gets the JavaScript behind them.
 */
export function windowsCommand(
  command: string,
  args: string[],
  environment: NodeJS.ProcessEnv,
  { isFile, read }: CommandFiles = disk,
): Command {
  const file = findProgram(command, environment, isFile);
  if (!file || !/\.(cmd|bat)$/i.test(file)) return { file: file ?? command, args };

  const folder = win32.dirname(file);
  // For "npx.cmd" the first entry is "npx-cli.js" in npm's own folder; the second is read from the
  // script's text, as "node_modules\notes\cli.mjs" from a line with %dp0%.
  const scripts = [
    win32.join('node_modules', 'npm', 'bin', `${win32.parse(file).name}-cli.js`),
    /"%(?:~dp0|dp0%)\\?([^"]+\.[cm]?js)"\s+%\*/i.exec(read(file))?.[1] ?? '',
  ];
  const script = scripts
    .filter(Boolean)
    .map((path) => win32.join(folder, path))
    .find(isFile);
  if (script) return { file: process.execPath, args: [script, ...args] };

  // Quotes make & plain text, but a quote inside would end them, and % expands even between them.
  const unsafe = args.find((arg) => /["%\r\n]/.test(arg));
  if (unsafe) throw new Error(`a batch file cannot be given the argument ${JSON.stringify(unsafe)}`);
  const line = [file, ...args].map((part) => `"${part}"`).join(' ');
  const shell = environment['ComSpec'] ?? 'cmd.exe';
  // With /s the shell strips only the outermost quotes, so those around each part survive.
  return { file: shell, args: ['/d', '/v:off', '/s', '/c', `"${line}"`], windowsVerbatimArguments: true };
}

function findProgram(
  command: string,
  environment: NodeJS.ProcessEnv,
  isFile: CommandFiles['isFile'],
): string | undefined {
  // A bare name is not tried as it is, which passes over the shell script "npx" beside "npx.cmd".
  const extensions = /\.(com|exe|bat|cmd)$/i.test(command) ? [''] : ['.com', '.exe', '.bat', '.cmd'];
  const folders = /[\\/]/.test(command) ? [''] : (environment['PATH'] ?? '').split(';').filter(Boolean);
  return folders
    .flatMap((folder) => extensions.map((extension) => win32.join(folder, command + extension)))
    .find(isFile);
}
