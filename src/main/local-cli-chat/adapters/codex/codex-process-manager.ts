import { mkdir } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { type Clock, systemClock } from '#app-shared/base/clock.ts';
import { KeyedSerialQueue } from '#app-shared/base/queues.ts';
import { resolveManagedCliInvocation } from '../../../provisioning/index.ts';
import { privateRuntimeExecutable } from '../../../varlune-paths.ts';
import type { CodexCredential } from '../../credential-resolution/credential-snapshot.ts';
import { buildVendorProcessEnvironment } from '../claude/claude-command-line.ts';
import { type CodexClientOptions, CodexAppServerClient } from './app-server-client.ts';
import { StartedProgram } from '../../../kit/started-program.ts';
import { buildCodexProcessConfig } from './process-config.ts';

export interface CodexSessionStartOptions {
  /** Names the process for its user; a second start gives the same one. */
  sessionKey: string;
  runtimeInstanceId: string;
  executablePath: string;
  workingDirectory: string;
  codexHome: string;
  credential?: CodexCredential;
  maximumContextWindowTokens?: number;
  inheritedEnv?: NodeJS.ProcessEnv;
  clientOptions?: Pick<CodexClientOptions, 'clientName' | 'onProtocolTrace'>;
  /** Once, after the last output. `expected` when the host ended it, or when the start fails for it. */
  onExit?: (exit: { expected: boolean; exitCode: number | null; signal: string | null }) => void;
}

interface Session {
  runtimeInstanceId: string;
  client: Promise<CodexAppServerClient>;
  process?: StartedProgram;
  threadId?: string;
  /** The host ends it. Until it is gone, its key is taken. */
  isEnding: boolean;
}

/** Starts, finds and ends app-servers. */
export class CodexProcessManager {
  readonly #clock: Clock;
  readonly #sessions = new Map<string, Session>();

  constructor(clock: Clock = systemClock) {
    this.#clock = clock;
  }

  async startSession(options: CodexSessionStartOptions): Promise<CodexAppServerClient> {
    const { sessionKey, runtimeInstanceId, codexHome } = options;
    const present = this.#sessions.get(sessionKey);
    if (present?.isEnding) throw new Error('Codex session has an unclosed process');
    if (present) return present.client;

    assertPaths(options);
    const session = { runtimeInstanceId, isEnding: false } as Session;
    session.client = initialization.run(codexHome, () => this.#start(session, options));
    this.#sessions.set(sessionKey, session);
    session.client.catch(() => {
      if (!session.process) this.#release(sessionKey, session);
    });
    return session.client;
  }

  /** From now on the process serves this thread, which no other may. */
  bindNativeSession(sessionKey: string, threadId: string): void {
    const session = this.#sessions.get(sessionKey);
    if (!session?.process) throw new Error('Codex session process is not running');
    for (const other of this.#sessions.values()) {
      if (other !== session && other.threadId === threadId) throw new Error('Codex native session is already bound');
    }
    session.threadId = threadId;
  }

  async closeSession(sessionKey: string): Promise<void> {
    await this.#end(this.#sessions.get(sessionKey), (process) => process.close());
  }

  async forceKillSessionTree(sessionKey: string, runtimeInstanceId: string): Promise<void> {
    const session = this.#sessions.get(sessionKey);
    if (session && session.runtimeInstanceId !== runtimeInstanceId) throw new Error('runtime_instance_mismatch');
    await this.#end(session, (process) => process.kill());
  }

  async closeAll(): Promise<void> {
    await Promise.allSettled([...this.#sessions.keys()].map((key) => this.closeSession(key)));
  }

  async #start(session: Session, options: CodexSessionStartOptions): Promise<CodexAppServerClient> {
    const { sessionKey, executablePath, workingDirectory, codexHome, credential, clientOptions, onExit } = options;
    const { inheritedEnv = process.env } = options;
    const clock = this.#clock;
    const { args, env } = buildCodexProcessConfig({ ...options, inheritedEnv });
    // Codex refuses to start in a home that is not there.
    await mkdir(codexHome, { recursive: true });
    const invocation = await resolveManagedCliInvocation('codex', executablePath, args, {
      nodePath: privateRuntimeExecutable(),
    });
    if (session.isEnding) throw new Error('Codex app-server connection closed');

    const server = new StartedProgram(invocation.file, invocation.args, {
      cwd: workingDirectory,
      env: buildVendorProcessEnvironment(env, executablePath, invocation.file),
      clock,
    });
    const secrets = credential && [credential.apiKey, credential.baseUrl];
    const client = new CodexAppServerClient(server, { ...clientOptions, secrets, clock });
    session.process = server;
    let isReady = false;
    void server.ended.then(({ exitCode, signal }) => {
      this.#release(sessionKey, session);
      onExit?.({ expected: session.isEnding || !isReady, exitCode, signal });
    });
    try {
      await client.initialize();
      isReady = true;
      return client;
    } catch (error) {
      await this.#end(session, (process) => process.kill()).catch(() => {});
      throw error;
    }
  }

  async #end(session: Session | undefined, end: (process: StartedProgram) => Promise<void>): Promise<void> {
    if (!session) return;
    session.isEnding = true;
    // One that waits for its turn to start notices that it is not wanted any more.
    if (session.process) await end(session.process);
    else await session.client.catch(() => {});
  }

  #release(sessionKey: string, session: Session): void {
    if (this.#sessions.get(sessionKey) === session) this.#sessions.delete(sessionKey);
  }
}

function assertPaths({ sessionKey, executablePath, workingDirectory, codexHome }: CodexSessionStartOptions): void {
  if (sessionKey.trim() === '') throw new Error('Invalid Codex session key');
  if (!isAbsolute(executablePath)) throw new Error('Codex executable path must be absolute');
  if (!isAbsolute(workingDirectory)) throw new Error('Codex working directory must be absolute');
  if (!isAbsolute(codexHome)) throw new Error('CODEX_HOME must be absolute');
}

/**
 * The first start in a home folder sets it up, which two cannot do at once. Until one has succeeded they come one after
 * another, whichever manager they belong to.
 */
class CodexHomeInitializationQueue {
  readonly #ready = new Set<string>();
  readonly #queue = new KeyedSerialQueue<string>();

  async run<T extends object>(codexHome: string, start: () => Promise<T>): Promise<T> {
    const first = this.#ready.has(codexHome)
      ? undefined
      : await this.#queue.run(codexHome, async () => {
          if (this.#ready.has(codexHome)) return undefined;
          const started = await start();
          this.#ready.add(codexHome);
          return started;
        });
    return first ?? start();
  }
}

const initialization = new CodexHomeInitializationQueue();
