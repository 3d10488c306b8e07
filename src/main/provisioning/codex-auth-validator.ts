import { createHash } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { systemClock, type Clock } from '#app-shared/base/clock.ts';
import { SingleFlight } from '#app-shared/base/queues.ts';
import { compareTexts } from '#app-shared/base/text.ts';
import type { VendorLoginStatus } from '#shared-types/desktop-records.ts';
import { isMissingFile } from '../kit/errors.ts';
import type { AgentRunner } from './installed-agent.ts';
import type { Log } from './ports.ts';

type State = VendorLoginStatus['state'];

export interface CodexAuthValidatorOptions {
  findCodex: () => Promise<AgentRunner | undefined>;
  homeDirectory: string;
  /** Runs Codex; empty without a private runtime. */
  nodePath: () => string;
  log: Log;
  clock?: Clock;
}

const STATUS_LIMIT_MS = 10_000;
const REQUEST_LIMIT_MS = 60_000;
const MANUAL_INTERVAL_MS = 30_000;
/** A request may fail for reasons that pass. */
const FAILURE_LIFETIME_MS = 5 * 60_000;
const OUTPUT_MAXIMUM = 8 * 1024;
const FINGERPRINT_FILE_MAXIMUM = 256 * 1024;
const TEST_PROMPT = 'Reply with OK only. Do not use tools.';

/**
 * Whether the user is signed in to Codex, proved by one small request. That costs the user something, so the answer is
 * kept until one of the things changes that it depends on.
 */
export class CodexAuthValidator {
  readonly #options: CodexAuthValidatorOptions;
  readonly #clock: Clock;
  readonly #probes = new SingleFlight<string, State>();
  #cache: { fingerprint: string; startedAt: number; state: State } | undefined;
  #currentFingerprint = '';

  constructor(options: CodexAuthValidatorOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  async check(trigger: 'automatic' | 'manual'): Promise<VendorLoginStatus> {
    try {
      const codex = await this.#options.findCodex();
      if (!codex) return status('probe_inconclusive', false);
      const fingerprint = await this.#fingerprint(codex);
      this.#currentFingerprint = fingerprint;
      if (this.#probes.has(fingerprint)) return status(await this.#probe(fingerprint, codex), true);
      return this.#remembered(fingerprint, trigger) ?? status(await this.#probe(fingerprint, codex), false);
    } catch {
      return status('probe_inconclusive', false);
    }
  }

  #remembered(fingerprint: string, trigger: 'automatic' | 'manual'): VendorLoginStatus | undefined {
    if (this.#cache?.fingerprint !== fingerprint) return undefined;
    const { startedAt, state } = this.#cache;
    // The computer's clock may have been put back.
    const age = Math.abs(this.#clock.now() - startedAt);
    if (trigger === 'manual') {
      const retryAfterMs = MANUAL_INTERVAL_MS - age;
      return retryAfterMs > 0 ? { ...status(state, true), retryAfterMs } : undefined;
    }
    return state === 'request_failed' && age >= FAILURE_LIFETIME_MS ? undefined : status(state, true);
  }

  #probe(fingerprint: string, codex: AgentRunner): Promise<State> {
    return this.#probes.run(fingerprint, async () => {
      const startedAt = this.#clock.now();
      const state = await this.#verify(codex);
      const isCurrent = fingerprint === this.#currentFingerprint;
      if (isCurrent && state !== 'probe_inconclusive') this.#cache = { fingerprint, startedAt, state };
      const duration = durationBucket(this.#clock.now() - startedAt);
      this.#options.log.info('[VendorLogin:codex]', { vendor: 'codex', state, duration, cached: false });
      return state;
    });
  }

  async #verify(codex: AgentRunner): Promise<State> {
    const maximumBytes = OUTPUT_MAXIMUM;
    const signedIn = await codex.run(['login', 'status'], { maximumBytes, timeoutMs: STATUS_LIMIT_MS });
    if (signedIn.end !== 'exited') return 'probe_inconclusive';
    if (signedIn.code !== 0) return 'credentials_missing';

    const request = await codex.run(
      ['exec', '--ephemeral', '--skip-git-repo-check', '--sandbox', 'read-only', TEST_PROMPT],
      { maximumBytes, timeoutMs: REQUEST_LIMIT_MS },
    );
    if (request.end !== 'exited') return 'probe_inconclusive';
    return request.code === 0 ? 'verified' : 'request_failed';
  }

  /** Changes with everything that can change the answer: the program, the sign-in, the configuration. */
  async #fingerprint({ path, env }: AgentRunner): Promise<string> {
    const { homeDirectory, nodePath } = this.#options;
    const codexHome = env.CODEX_HOME || join(homeDirectory, '.codex');
    const hash = createHash('sha256');
    const add = (name: string, value: string): void => {
      for (const text of [name, value]) hash.update(`${Buffer.byteLength(text)}:${text}`);
    };
    add('platform', process.platform);
    add('codexHome', codexHome);
    const files = {
      cli: path,
      node: nodePath(),
      auth: join(codexHome, 'auth.json'),
      config: join(codexHome, 'config.toml'),
    };
    for (const [name, file] of Object.entries(files)) {
      add(name, file);
      add(name, await contentMark(file));
    }
    const settings = Object.entries(env).filter(([name]) => name.toUpperCase().startsWith('OPENAI_'));
    for (const [name, value] of settings.sort(([a], [b]) => compareTexts(a, b))) add(name, value ?? '');
    return hash.digest('hex');
  }
}

async function contentMark(file: string): Promise<string> {
  try {
    const { size, mtimeMs } = await stat(file);
    const content = size > FINGERPRINT_FILE_MAXIMUM ? 'oversized' : await readFile(file, 'utf8');
    return `${size}:${mtimeMs}:${content}`;
  } catch (error) {
    return isMissingFile(error) ? 'missing' : 'unreadable';
  }
}

const status = (state: State, cached: boolean): VendorLoginStatus => ({
  loggedIn: state === 'verified',
  state,
  cached,
});

const durationBucket = (ms: number): string =>
  ms < 1000 ? '<1s' : ms < 10_000 ? '1-10s' : ms < 60_000 ? '10-60s' : '>=60s';
