import type { ChildProcess } from 'node:child_process';
import { type Clock, delay, systemClock } from '#app-shared/base/clock.ts';
import { SerialQueue } from '#app-shared/base/queues.ts';
import {
  booleanValue,
  defineCodec,
  finiteNumberValue,
  integerValue,
  optional,
  textValue,
} from '#shared-types/codec.ts';
import type { LocalDaemonStatus } from '#shared-types/desktop-records.ts';
import { membersOf } from '#shared-types/extension-values.ts';
import { errorMessage } from '../kit/errors.ts';
import { stopProcessTree } from '../kit/process-tree.ts';
import { DaemonFiles } from './daemon-files.ts';
import { findListeningPort, findScriptProcesses, isOwnProcess, stopForeignTree } from './daemon-processes.ts';
import { askDaemon, type DaemonAddress } from './daemon-requests.ts';
import { installRelease, readManifest } from './install-release.ts';
import { launchDaemon } from './launch-daemon.ts';

export interface DaemonManagerOptions {
  readonly productFolder: string;
  /** The release that the program is shipped with. */
  readonly releaseFolder: string;
  readonly serviceOrigin: string;
  /** The private runtime's executable, empty as long as it is not installed. */
  runtime(): string;
  certificateFile(): string;
  /** It runs now, or runs no longer. */
  onChange(): void;
  readonly environment?: NodeJS.ProcessEnv;
  readonly clock?: Clock;
  /** How long the daemon may take to end by itself, and then to be killed. */
  readonly stopLimits?: { readonly graceMs: number; readonly killMs: number };
}

interface RunningDaemon {
  readonly pid: number;
  /** Only of a daemon that this program has started. */
  readonly child?: ChildProcess;
}

const healthCodec = defineCodec(
  membersOf({
    pid: integerValue(2),
    version: optional(textValue()),
    wssConnected: optional(booleanValue()),
    uptime: optional(finiteNumberValue()),
  }),
);

const HEALTH_PERIOD_MS = 10_000;
/** While the service does not reach the daemon: somebody waits for that. */
const LINK_PERIOD_MS = 2000;
const START_LIMIT_MS = 10_000;
const START_POLL_MS = 250;
const STRAY_LIMITS = { graceMs: 2000, killMs: 1000 };

const MOST_RESTARTS = 5;
const RESTART_WINDOW_MS = 60_000;
const LONGEST_RESTART_DELAY_MS = 30_000;

/** Keeps the one daemon of this computer installed and alive for as long as it is wanted. */
export class DaemonManager {
  readonly files: DaemonFiles;
  readonly #options: DaemonManagerOptions;
  readonly #clock: Clock;
  readonly #operations = new SerialQueue();
  #status: LocalDaemonStatus = { running: false, healthy: false, autoRestartEnabled: true };
  /** The daemon that is watched. */
  #daemon: RunningDaemon | undefined;
  #isWanted = false;
  #isClosed = false;
  /** When it was restarted by itself lately. */
  #restarts: number[] = [];
  /** Calls off what is due next: a health check, a restart or a look for another daemon. */
  #cancelNext = (): void => {};

  constructor(options: DaemonManagerOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
    this.files = new DaemonFiles(options.productFolder);
    if ((options.environment ?? process.env).VARLUNE_DAEMON_NO_AUTO_RESTART !== 'true') return;
    this.setAutoRestart(false);
    console.log('[daemon] 调试模式：自动重启已关闭');
  }

  get currentStatus(): LocalDaemonStatus {
    return { ...this.#status };
  }

  /** Where to ask the daemon. Its port counts only after its health answer: the file may name anybody's. */
  get address(): DaemonAddress {
    return { port: this.#status.port ?? 0, token: this.files.machineToken };
  }

  /** Where to ask the daemon, which is started for it. */
  async reach(): Promise<DaemonAddress> {
    if (!this.#status.healthy) await this.start();
    return this.address;
  }

  setAutoRestart(isEnabled: boolean): void {
    this.#setStatus({ ...this.#status, autoRestartEnabled: isEnabled });
    if (!isEnabled && !this.#daemon) this.#cancelNext();
  }

  ensureInstalled(): Promise<{ version: string }> {
    return this.#operations.run(async () => {
      await this.#install();
      return { version: this.#installedVersion };
    });
  }

  start(): Promise<void> {
    return this.#operations.run(() => this.#start());
  }

  stop(): Promise<void> {
    this.#isWanted = false;
    return this.#operations.run(() => this.#stop());
  }

  /** A daemon that somebody else has started only reads its token again, if it can. */
  restart(): Promise<void> {
    return this.#operations.run(async () => {
      if (this.#daemon && !this.#daemon.child && (await this.#reloadToken())) return;
      await this.#stop();
      await this.#start();
    });
  }

  /** Makes the daemon take up the token in its file. */
  reloadMachineToken(): Promise<void> {
    return this.#operations.run(async () => {
      await this.#start();
      await this.#untilHealthy();
      if (await this.#reloadToken()) return;
      console.warn('[daemon] reload-token 失败，重启 daemon');
      await this.#stop();
      await this.#start();
    });
  }

  /** Stops the daemon for good: a page that still asks for it gets none. */
  close(): Promise<void> {
    this.#isClosed = true;
    return this.stop();
  }

  async #start(): Promise<void> {
    if (this.#isClosed) return;
    this.#isWanted = true;
    if (this.#daemon?.child) return;
    const running = await this.#findRunning();
    if (running && !(await this.#isOutdated(running))) {
      this.#restarts = [];
      return this.#watch(running);
    }
    if (running) await this.#end(running);
    await this.#install();
    await this.#watch(this.#launch());
  }

  async #stop(): Promise<void> {
    this.#isWanted = false;
    this.#cancelNext();
    const daemon = this.#daemon ?? (await this.#findRunning());
    if (daemon) await this.#end(daemon);
    this.#restarts = [];
    this.#setStopped();
  }

  async #install(): Promise<void> {
    await installRelease(this.#options.releaseFolder, this.files.source, async () => {
      const running = this.#daemon ?? (await this.#findRunning());
      if (running) await this.#end(running);
      this.#setStopped();
    });
  }

  get #installedVersion(): string {
    const version = readManifest(this.files.source)?.version;
    return typeof version === 'string' ? version : '';
  }

  /** Old files must not pass for those of the new daemon. */
  #launch(): RunningDaemon {
    const { runtime, certificateFile, productFolder, serviceOrigin, environment = process.env } = this.#options;
    const { entry, machineToken } = this.files;
    this.files.remove('pid', 'port');
    const launch = { runtime: runtime(), entry, productFolder, serviceOrigin, machineToken };
    const child = launchDaemon({ ...launch, certificateFile: certificateFile() }, environment);
    const daemon = { pid: child.pid ?? 0, child };
    child.on('error', (error) => console.error('[daemon] 启动失败:', error.message));
    // Unlike "exit" it also comes for a process that could not be started.
    child.on('close', (code, signal) => {
      console.log(`[daemon] daemon 已退出: code=${code} signal=${signal}`);
      this.#noticeEnd(daemon);
    });
    return daemon;
  }

  // ---- Finding a daemon that runs already ----

  async #findRunning(): Promise<RunningDaemon | undefined> {
    const known = await this.#findByFiles();
    if (known) return known;
    const pids = await this.#findProcesses();
    if (pids.length === 0) return undefined;
    const { pid: filedPid } = this.files;
    if (pids.includes(filedPid)) return { pid: filedPid };

    console.warn(`[daemon] 发现 ${pids.length} 个 daemon 进程，但与 pid/port 文件不符`);
    const survivor = await this.#findAnswering(pids);
    for (const pid of pids) {
      if (pid !== survivor?.pid) void stopForeignTree(pid, () => this.#isOwn(pid), STRAY_LIMITS);
    }
    if (survivor) this.files.write(survivor.pid, survivor.port);
    return survivor;
  }

  async #findByFiles(): Promise<RunningDaemon | undefined> {
    const { pid, port } = this.files;
    return pid && !this.files.isPidOutdated && (await this.#askHealth(pid, port)) ? { pid } : undefined;
  }

  async #findAnswering(pids: readonly number[]): Promise<{ pid: number; port: number } | undefined> {
    for (const pid of pids) {
      const port = await findListeningPort(pid);
      if (await this.#askHealth(pid, port)) return { pid, port };
    }
    return undefined;
  }

  #findProcesses(): Promise<number[]> {
    return findScriptProcesses([this.#options.runtime(), 'node'], this.files.entry);
  }

  async #isOwn(pid: number): Promise<boolean> {
    return (await this.#findProcesses()).includes(pid);
  }

  async #isOutdated({ pid }: RunningDaemon): Promise<boolean> {
    const version = (await this.#askHealth(pid, this.files.port))?.version;
    const installed = this.#installedVersion;
    if (!version || !installed || version === installed) return false;
    console.warn(`[daemon] 运行中的版本 ${version} 与已安装版本 ${installed} 不同，重新启动`);
    return true;
  }

  // ---- Watching it ----

  async #watch(daemon: RunningDaemon): Promise<void> {
    if (this.#daemon?.pid !== daemon.pid) {
      this.#daemon = daemon;
      this.#setStatus({ running: true, healthy: false, pid: daemon.pid, autoRestartEnabled: this.#autoRestart });
    }
    await this.#untilHealthy();
    const { healthy, port } = this.#status;
    if (healthy) console.log(`[daemon] daemon log url: http://localhost:${port}`);
    else if (this.#daemon) console.warn('[daemon] daemon 已启动，但暂未获取到 health 页面端口');
    if (this.#daemon) this.#checkLater();
  }

  async #untilHealthy(): Promise<void> {
    const end = this.#clock.now() + START_LIMIT_MS;
    while (this.#daemon && this.#isWanted && this.#clock.now() < end) {
      await this.#check();
      if (this.#status.healthy) return;
      await delay(START_POLL_MS, this.#clock);
    }
  }

  #checkLater(): void {
    this.#next(this.#status.wssConnected === false ? LINK_PERIOD_MS : HEALTH_PERIOD_MS, async () => {
      await this.#check();
      if (this.#daemon) this.#checkLater();
    });
  }

  async #check(): Promise<void> {
    const daemon = this.#daemon;
    if (!daemon) return;
    const { port } = this.files;
    const health = await this.#askHealth(daemon.pid, port);
    const isGone = !health && !daemon.child && !(await this.#isOwn(daemon.pid));
    if (daemon !== this.#daemon) return;
    if (isGone) return this.#noticeEnd(daemon);
    const confirmed = health ? { ...health, port } : { port: this.#status.port };
    const { pid } = daemon;
    this.#setStatus({
      running: true,
      healthy: health !== undefined,
      pid,
      autoRestartEnabled: this.#autoRestart,
      ...confirmed,
    });
  }

  /** Nothing unless it is this very process that answers. */
  async #askHealth(pid: number, port: number) {
    const answer = await askDaemon({ port }, '/health');
    if (answer.kind !== 'response' || answer.status < 200 || answer.status > 299) return undefined;
    const health = healthCodec.safeParse(answer.body);
    return health.success && health.data.pid === pid && isOwnProcess(pid) ? health.data : undefined;
  }

  async #reloadToken(): Promise<boolean> {
    const answer = await askDaemon({ port: this.#status.port ?? 0 }, '/reload-token', { body: {} });
    return answer.kind !== 'unavailable' && answer.status >= 200 && answer.status <= 299;
  }

  // ---- Its end ----

  #noticeEnd(daemon: RunningDaemon): void {
    if (this.#daemon !== daemon) return;
    this.#daemon = undefined;
    this.#setStopped();
    this.#cancelNext();
    if (this.#isWanted) void this.#operations.run(() => this.#recover());
  }

  /** Somebody else may have started another one; else it is started anew, but not for ever. */
  async #recover(): Promise<void> {
    if (!this.#isWanted || this.#daemon) return;
    const successor = await this.#findByFiles();
    if (successor) return this.#watch(successor);
    if (!this.#autoRestart) return console.log('[daemon] 自动重启已禁用（调试模式），不重启');

    const now = this.#clock.now();
    this.#restarts = this.#restarts.filter((time) => now - time < RESTART_WINDOW_MS);
    if (this.#restarts.length >= MOST_RESTARTS) {
      console.error(`[daemon] ${RESTART_WINDOW_MS / 1000}s 内崩溃 ${MOST_RESTARTS} 次，停止自动重启`);
      return this.#lookForAnother();
    }
    const wait = Math.min(1000 * 2 ** this.#restarts.length, LONGEST_RESTART_DELAY_MS);
    this.#restarts.push(now);
    console.warn(`[daemon] ${wait} ms 后自动重启（第 ${this.#restarts.length} 次）`);
    // A stop may be waiting for its turn by then.
    this.#next(wait, async () => this.#isWanted && this.start());
  }

  #lookForAnother(): void {
    this.#next(HEALTH_PERIOD_MS, () =>
      this.#operations.run(async () => {
        if (!this.#isWanted || this.#daemon) return;
        const another = await this.#findByFiles();
        if (another) await this.#watch(another);
        else this.#lookForAnother();
      }),
    );
  }

  async #end({ pid, child }: RunningDaemon): Promise<void> {
    const { stopLimits = { graceMs: 5000, killMs: 1000 } } = this.#options;
    const port = this.#status.port ?? this.files.port;
    const isAnswering = async (): Promise<boolean> => (await this.#askHealth(pid, port)) !== undefined;
    // The list of processes is not to be had everywhere.
    const isRunning = async (): Promise<boolean> => (await this.#isOwn(pid)) || isAnswering();
    const isConfirmed = this.#status.port !== undefined || (await isAnswering());
    const address = { port, token: this.files.machineToken };
    const shutDown = isConfirmed ? (): void => void askDaemon(address, '/shutdown', { body: {} }) : undefined;
    const hasEnded = child
      ? // On Windows a signal is no request but the end.
        await stopProcessTree(child, { ...stopLimits, gentle: process.platform === 'win32' ? shutDown : undefined })
      : await stopForeignTree(pid, isRunning, { ...stopLimits, gentle: shutDown });
    if (!hasEnded) throw new Error(`无法确认 daemon ${child ? '子进程' : '进程'}已退出: pid=${pid}`);
    if (this.#daemon?.pid === pid) this.#daemon = undefined;
    if (this.files.pid === pid) this.files.remove('pid', 'port');
  }

  // ---- Status and time ----

  get #autoRestart(): boolean {
    return this.#status.autoRestartEnabled;
  }

  #setStopped(): void {
    this.#setStatus({ running: false, healthy: false, autoRestartEnabled: this.#autoRestart });
  }

  #setStatus(status: LocalDaemonStatus): void {
    const hasChanged = status.running !== this.#status.running;
    this.#status = status;
    if (hasChanged) this.#options.onChange();
  }

  #next(ms: number, task: () => Promise<unknown>): void {
    this.#cancelNext();
    this.#cancelNext = this.#clock.after(ms, () => {
      task().catch((error: unknown) => console.warn('[daemon] 自动重启失败:', errorMessage(error)));
    });
  }
}
