import { randomBytes } from 'node:crypto';
import { boundedWait, type Clock, systemClock } from '#app-shared/base/clock.ts';
import { Emitter } from '#app-shared/base/emitter.ts';
import { SerialQueue } from '#app-shared/base/queues.ts';
import { defineCodec, exactly, integerValue, oneOf, record } from '#shared-types/codec.ts';
import { jsonIn } from '../../kit/json.ts';
import { readLines } from '../../kit/lines.ts';
import { StartedProgram } from '../../kit/started-program.ts';
import type { LocalModelBridge, LocalModelBridgeBinding } from './claude-ports.ts';

export interface LocalModelBridgeOptions {
  /** Starts the bridge: an executable and its arguments. */
  command: readonly [string, ...string[]];
  workingDirectory: string;
  environment?: NodeJS.ProcessEnv;
  readyTimeoutMs?: number;
  clock?: Clock;
}

export interface BridgeInvalidation {
  generation: number;
  reason: 'process_exited' | 'protocol_violation';
}

type BridgeFailure = 'bridge_unavailable' | 'bridge_version_mismatch';

const READY_LINE_MAXIMUM = 4096;
const PROTOCOL_VERSION = 1;

/** One run of the bridge, from its first line to its end. */
interface Run {
  readonly program: StartedProgram;
  readonly generation: number;
  readonly baseUrl: string;
  readonly secret: string;
  readonly ending: AbortController;
}

/** Starts the bridge when a session first needs it; all sessions share it. */
export class LocalModelBridgeProcessManager implements LocalModelBridge {
  readonly #options: LocalModelBridgeOptions;
  readonly #clock: Clock;
  readonly #invalidations = new Emitter<BridgeInvalidation>();
  /** Starts and stops, so that no process is started while another still ends. */
  readonly #steps = new SerialQueue();
  #run: Run | undefined;
  #generation = 0;
  #blocked = false;
  #isShutDown = false;

  constructor(options: LocalModelBridgeOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  async ensureRunning(): Promise<LocalModelBridgeBinding> {
    this.#assertWanted();
    return this.#steps.run(async () => {
      this.#assertWanted();
      this.#run ??= await this.#start();
      return this.#bindingTo(this.#run);
    });
  }

  /** Ends the bridge without an invalidation: whoever asks for it has ended the sessions himself. */
  stop(): Promise<void> {
    return this.#steps.run(async () => {
      const run = this.#run;
      if (!run) return;
      run.ending.abort();
      await run.program.kill();
      this.#run = undefined;
    });
  }

  /** Stops the bridge after the agents that use it; none of them can start another meanwhile. */
  async stopAfter(stopAgents: () => Promise<unknown>): Promise<void> {
    this.#blocked = true;
    try {
      const [agents] = await Promise.allSettled([stopAgents()]);
      await this.stop();
      if (agents.status === 'rejected') throw agents.reason;
    } finally {
      this.#blocked = false;
    }
  }

  async shutdown(): Promise<void> {
    this.#isShutDown = true;
    await this.stop();
  }

  subscribeInvalidation(listener: (invalidation: BridgeInvalidation) => void): () => void {
    return this.#invalidations.on(listener);
  }

  async #start(): Promise<Run> {
    const { command, workingDirectory, environment = process.env } = this.#options;
    const [file, ...args] = command;
    const address = ['--host', '127.0.0.1', '--port', '0'];
    const secret = randomBytes(32).toString('base64url');
    // Everybody on this computer can read arguments.
    const env = { ...environment, VARLUNE_MODEL_BRIDGE_SECRET: secret };
    const program = new StartedProgram(file, [...args, ...address], { cwd: workingDirectory, env });
    program.child.stderr.resume();
    const firstLine = Promise.withResolvers<string>();
    let run: Run | undefined;
    let lines = 0;
    readLines(program.child.stdout, {
      maximumBytes: READY_LINE_MAXIMUM,
      onOverlong: () => firstLine.reject(failure('bridge_unavailable')),
      onLine(line) {
        lines++;
        firstLine.resolve(line);
        if (run) end(run, 'protocol_violation');
      },
      onEnd: () => firstLine.reject(failure('bridge_unavailable')),
    });
    const end = (ended: Run, reason: BridgeInvalidation['reason']): void => {
      if (ended.ending.signal.aborted) return;
      ended.ending.abort();
      // The stop comes first in line: whoever hears of the end may ask for the next bridge at once.
      if (reason === 'protocol_violation') void this.stop().catch(() => {});
      this.#invalidations.emit({ generation: ended.generation, reason });
    };
    try {
      const baseUrl = addressIn(await this.#withinLimit(firstLine.promise));
      this.#assertWanted();
      if (lines > 1 || program.child.exitCode !== null) throw failure('bridge_unavailable');
      run = { program, generation: ++this.#generation, baseUrl, secret, ending: new AbortController() };
    } catch (error) {
      await program.kill().catch(() => {});
      throw error;
    }
    const started = run;
    void program.ended.then(() => {
      if (this.#run === started) this.#run = undefined;
      end(started, 'process_exited');
    });
    return started;
  }

  #withinLimit(line: Promise<string>): Promise<string> {
    const { readyTimeoutMs = 10_000 } = this.#options;
    return boundedWait(line, readyTimeoutMs, { clock: this.#clock }).catch(() => {
      throw failure('bridge_unavailable');
    });
  }

  #bindingTo({ generation, baseUrl, secret, ending: { signal } }: Run): LocalModelBridgeBinding {
    const assertCurrent = (): void => {
      if (signal.aborted) throw failure('bridge_unavailable');
    };
    return Object.freeze({ generation, baseUrl, secret, signal, assertCurrent });
  }

  #assertWanted(): void {
    if (this.#blocked || this.#isShutDown) throw failure('bridge_unavailable');
  }
}

const failure = (code: BridgeFailure): Error => new Error(code);

const readyLine = defineCodec(
  record({
    type: oneOf('ready'),
    schemaVersion: exactly(1, 'unknown version'),
    host: oneOf('127.0.0.1'),
    port: integerValue(1, 65_535),
    protocolVersion: (value) => value,
  }),
);

/** Where the bridge listens, as its first line says. */
function addressIn(line: string): string {
  const ready = readyLine.safeParse(jsonIn(line));
  if (!ready.success) throw failure('bridge_unavailable');
  const { host, port, protocolVersion } = ready.data;
  if (protocolVersion !== PROTOCOL_VERSION) throw failure('bridge_version_mismatch');
  return `http://${host}:${port}`;
}
