/*
 * Keeps a private Node with npm in one folder, installed from an archive on disk and usable only
 * if its executable runs and npm's script is there. An install picks the archive for the platform,
 * unpacks it into a temporary folder, copies it over the runtime's folder and runs the result with
 * --version. Installs pass through one queue, and a new one aborts the unpacking of the one
 * before. check judges what is on disk, repair turns a failed install into an exception, and
 * ensure joins both for callers that need the paths.
 */
import { existsSync } from 'node:fs';
import { cp, mkdir, mkdtemp, readdir, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { SerialQueue } from '#app-shared/base/queues.ts';
import type { InstallResult, InstalledRuntime, ManagedCliTool } from '#shared-types/desktop-records.ts';
import { renameWithPatience } from '../kit/atomic-write.ts';
import { errorMessage } from '../kit/errors.ts';
import { sevenZipCommand } from '../kit/seven-zip.ts';
import { managedClis } from './managed-clis.ts';
import { NO_MAIN_WINDOW, type Log, type Publish, type ReportInstall } from './ports.ts';
import type { Programs } from './programs.ts';

export interface ScriptRuntimeOptions {
  /** Where the runtime lives; also the prefix of packages installed into it. */
  directory: string;
  /** Holds the archives that the program ships with. */
  archiveDirectory: string;
  /** Unpacks the archive on Windows; left out, the one that the program brings along. */
  sevenZip?: readonly [file: string, ...args: string[]];
  programs: Programs;
  publish: Publish;
  /**
   * Asked at the start of an install; without a window the install is refused before it could
   * abort a running one.
   */
  hasMainWindow: () => boolean;
  log: Log;
  platform?: NodeJS.Platform;
  /**
   * Only arm64 is told apart; any other value selects the x64 archive.
   */
  arch?: string;
}

export type ReadyRuntime = { success: true; nodePath: string; npmPath: string };

/**
 * The platform's word in archive names. A platform that is not listed goes by its own name.
 */
const PLATFORM_WORDS: Partial<Record<NodeJS.Platform, string>> = { win32: 'win', darwin: 'darwin', linux: 'linux' };
const VERSION_LIMIT_MS = 10_000;
const EXTRACTION_LIMIT_MS = 10 * 60_000;
/**
 * Also serves as a mark: ensure compares messages with it to tell this failure from the others.
 */
const CORRUPTED = 'Node 运行时损坏且修复失败，请重装客户端';

/** Where npm keeps the commands of what it installed into a prefix. */
export const prefixBinDirectory = (prefix: string, platform = process.platform): string =>
  platform === 'win32' ? prefix : join(prefix, 'bin');

/** The Node that belongs to the program: it installs the agents with its npm and runs their scripts. */
export class ScriptRuntime {
  readonly directory: string;
  readonly #options: ScriptRuntimeOptions;
  readonly #platform: NodeJS.Platform;
  /**
   * Installs share one target folder, so they must not copy into it at the same time.
   */
  readonly #installs = new SerialQueue();
  /**
   * Belongs to the latest install. The first one controls nothing yet, which lets cancelInstall be
   * called before any install.
   */
  #extraction = new AbortController();

  constructor(options: ScriptRuntimeOptions) {
    this.#options = options;
    this.#platform = options.platform ?? process.platform;
    this.directory = options.directory;
  }

  get binDirectory(): string {
    return prefixBinDirectory(this.directory, this.#platform);
  }

  /** The executable, or an empty text when it is not there. */
  get nodePath(): string {
    // Looked up on disk at every access, so the answer changes while an install removes and
    // replaces the executable.
    return ifPresent(join(this.directory, this.#executableName));
  }

  get npmPath(): string {
    const packages = this.#platform === 'win32' ? 'node_modules' : 'lib/node_modules';
    // Empty also when the executable is missing, so a path here means that both are present; check
    // relies on this. It leads to npm's script, not to the command in bin.
    return this.nodePath && ifPresent(join(this.directory, packages, 'npm/bin/npm-cli.js'));
  }

  /**
   * The agent's command, which leads to its active version. The first versions of the program installed the agent itself
   * there.
   */
  agentCommand(tool: ManagedCliTool): string {
    return join(this.binDirectory, managedClis[tool].command + (this.#platform === 'win32' ? '.cmd' : ''));
  }

  async check(): Promise<InstalledRuntime> {
    const { nodePath: path, npmPath } = this;
    if (!npmPath) return { installed: false };
    // An executable that is present but fails or prints nothing leaves `version` undefined, which
    // counts as not installed.
    const version = await this.#versionOf(path).catch((error: unknown) => {
      this.#options.log.warn('[NodeRuntime] 不完整，--version 执行失败:', errorMessage(error));
    });
    return version ? { installed: true, version, path } : { installed: false };
  }

  /** An installation that is still running gives way to the new one. */
  async install(): Promise<InstallResult> {
    if (!this.#options.hasMainWindow()) return { success: false, error: NO_MAIN_WINDOW };
    // Abort comes first, then the new controller. The signal is handed over as a local value
    // because the field may belong to a later install by the time this one's turn comes; that way
    // a third call also aborts a second one that is still waiting.
    this.cancelInstall();
    const { signal } = (this.#extraction = new AbortController());
    return this.#installs.run(() => this.#install(signal));
  }

  cancelInstall(): void {
    // Reaches the unpacking alone. Copying into place and the version check do not listen to the
    // signal, so an install that has come that far runs to its end.
    this.#extraction.abort();
  }

  /** Checks, and installs when something is missing. */
  async repair(): Promise<void> {
    // Installs without looking at the present state, so ensure calls check before it comes here.
    const installed = await this.install();
    if (!installed.success) throw new Error(installed.error);
    // The install has only run the executable. This check also asks for npm's script, so an
    // archive without npm ends here.
    if (!(await this.check()).installed) throw new Error(CORRUPTED);
  }

  /** Makes sure that agents can be installed; tells the pages of that installation how it goes. */
  async ensure(report: ReportInstall): Promise<ReadyRuntime | { success: false; error: string }> {
    report('check-node', '正在检查 Node.js 环境...');
    const status = await this.check();
    if (status.installed) {
      report('node-ready', `Node.js 已就绪 (${status.version})`);
    } else {
      report('node-required', 'Node.js 未安装，正在自动安装...');
      try {
        await this.repair();
      } catch (failure) {
        // Only the corrupted-runtime text passes unchanged. Any other failure, such as a missing
        // archive, is reported with the general advice.
        const error = errorMessage(failure) === CORRUPTED ? CORRUPTED : 'Node.js 安装失败，请先手动安装 Node.js';
        report('error', error);
        return { success: false, error };
      }
      report('node-ready', 'Node.js 安装成功');
    }
    // Read again after the installation, since both were possibly empty before it.
    return { success: true, nodePath: this.nodePath, npmPath: this.npmPath };
  }

  /** Within the runtime's folder. */
  get #executableName(): string {
    return this.#platform === 'win32' ? 'node.exe' : join('bin', 'node');
  }

  async #install(signal: AbortSignal): Promise<InstallResult> {
    const { publish, log } = this.#options;
    const staging = await mkdtemp(join(tmpdir(), 'varlune-node-install-'));
    try {
      const archive = await this.#findArchive();
      log.info('[NodeInstall] 使用内置包:', basename(archive));
      publish('onNodeInstallProgress', { stage: 'extract', message: '正在解压 Node.js...' });
      const content = await this.#extract(archive, staging, signal);
      // Tested before #place, which starts by removing the current executable. An archive with an
      // unexpected layout thus leaves the existing runtime untouched.
      if (!existsSync(join(content, this.#executableName))) {
        throw new Error('Node.js 安装后未找到可执行文件，请重试或联系技术支持');
      }
      await this.#place(content).catch((error: unknown) => {
        throw new Error(`解压结果应用失败: ${errorMessage(error)}`);
      });
      publish('onNodeInstallProgress', { stage: 'verify', message: '正在验证 Node.js 安装...' });
      // Runs the executable at its final path, so the copy is tested and not the unpacked
      // original.
      const version = await this.#versionOf(this.nodePath).catch((error: unknown) => {
        throw new Error(`Node.js 安装后 --version 执行失败: ${errorMessage(error)}`);
      });
      publish('onNodeInstallProgress', { stage: 'done', message: `Node.js 安装完成 ${version}` });
      return { success: true };
    } catch (failure) {
      const error = errorMessage(failure);
      log.error('[NodeInstall]', error);
      publish('onNodeInstallProgress', { stage: 'error', message: error });
      return { success: false, error };
    } finally {
      // A failed cleanup is only logged; thrown from here, it would replace the result of the
      // install.
      await rm(staging, { recursive: true, force: true }).catch((error: unknown) => {
        log.warn('[NodeInstall] 清理解压临时目录失败:', errorMessage(error));
      });
    }
  }

  async #findArchive(): Promise<string> {
    const { archiveDirectory, arch = process.arch } = this.#options;
    const platformWord = PLATFORM_WORDS[this.#platform] ?? this.#platform;
    const archWord = arch === 'arm64' ? 'arm64' : 'x64';
    // An unreadable or missing folder counts as empty and ends in the same "not found" error.
    const names = await readdir(archiveDirectory).catch(() => []);
    // With the hyphens: "darwin" contains "win".
    const name = names.find((entry) => entry.startsWith('node-') && entry.includes(`-${platformWord}-${archWord}`));
    if (!name) throw new Error(`找不到内置 Node.js 安装包（平台: ${platformWord}, 架构: ${archWord}）`);
    return join(archiveDirectory, name);
  }

  /** Answers the folder that holds what lies in the archive's top folder. */
  async #extract(archive: string, staging: string, signal: AbortSignal): Promise<string> {
    const { programs, publish, sevenZip: [sevenZip, ...sevenZipArgs] = sevenZipCommand } = this.#options;
    const isWindows = this.#platform === 'win32';
    if (isWindows && !/\.zip$/i.test(archive)) {
      throw new Error(`解压准备失败: Unsupported Windows Node archive: ${basename(archive)}`);
    }
    // Anything that does not end in .tar.xz is taken for gzip, so node-v24-linux-x64.tar.gz is
    // unpacked with xzf.
    const unpack = archive.endsWith('.tar.xz') ? 'xJf' : 'xzf';
    // tar drops the archive's top folder itself, so the files land directly in staging. The
    // Windows unpacker keeps that folder, which is why its path is worked out further down.
    const run = await programs.run({
      ...(isWindows
        ? {
            file: sevenZip,
            args: [...sevenZipArgs, 'x', '-y', '-aoa', `-o${staging}`, '--', archive],
          }
        : { file: 'tar', args: [unpack, archive, '-C', staging, '--strip-components=1'] }),
      signal,
      timeoutMs: EXTRACTION_LIMIT_MS,
      onOutput: (chunk, stream) => {
        const message = chunk.toString().trim();
        // Error output is passed on as a warning while the unpacking goes on; whether it failed is
        // decided by how the process ends.
        if (stream === 'stderr' && message) publish('onNodeInstallProgress', { stage: 'warning', message });
      },
    });
    if (run.end === 'not_started') throw new Error(`解压失败: ${errorMessage(run.error)}`);
    // Covers a timeout and an abort as well as a bad exit code. The tool's own error output is
    // preferred; a killed process that wrote none gives "退出码: null".
    if (run.end !== 'exited' || run.code !== 0) {
      throw new Error(run.stderr.toString().trim() || `解压失败，退出码: ${run.code}`);
    }
    if (!isWindows) return staging;
    // For node-v24-win-x64.zip this is node-v24-win-x64 inside staging. Cutting by length also
    // works for ".ZIP", which the test above lets through.
    const content = join(staging, basename(archive).slice(0, -'.zip'.length));
    if (!(await isDirectory(content))) {
      throw new Error(`解压结果应用失败: Extracted Node archive root is not a directory: ${content}`);
    }
    return content;
  }

  /** The executable comes last, so that a runtime that was copied in part never passes for a whole one. */
  async #place(content: string): Promise<void> {
    const source = join(content, this.#executableName);
    const executable = join(this.directory, this.#executableName);
    // Lies next to the final name, so the rename stays within one file system; staging may be on
    // another.
    const arriving = `${executable}.${process.pid}.new`;
    await mkdir(dirname(executable), { recursive: true });
    // From here until the rename nodePath is empty, so a copy that breaks off is seen as not
    // installed and can be repeated.
    await rm(executable, { force: true });
    // Copies over what is there without emptying the folder, so packages installed into the prefix
    // stay. Links keep their text: bin/npm goes on pointing to ../lib, where a resolved link would
    // lead into the staging folder that is deleted afterwards.
    await cp(content, this.directory, { recursive: true, verbatimSymlinks: true, filter: (path) => path !== source });
    await cp(source, arriving);
    await renameWithPatience(arriving, executable);
  }

  async #versionOf(program: string): Promise<string> {
    const { end, code, stdout, stderr } = await this.#options.programs.run({
      file: program,
      args: ['--version'],
      timeoutMs: VERSION_LIMIT_MS,
    });
    const version = stdout.toString().trim();
    // Success without output is a failure too. A program that silently ends with code 1 gives the
    // message "exited 1".
    if (end !== 'exited' || code !== 0 || !version) throw new Error(stderr.toString().trim() || `${end} ${code}`);
    return version;
  }
}

const ifPresent = (path: string): string => (existsSync(path) ? path : '');

const isDirectory = (path: string): Promise<boolean> =>
  stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );
