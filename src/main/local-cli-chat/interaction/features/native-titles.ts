import { randomUUID } from 'node:crypto';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { RuntimeInput } from '../../adapters/unified/runtime-inputs.ts';
import { computeSessionHash } from '../../diagnostics/index.ts';
import type { ActiveMutation, SessionIndex, SessionIndexEntry } from '../../history/index.ts';
import type { NativeTitleSettlement } from '../../contract/native-runtime.ts';
import type { RemoteAdmission, RuntimeFeature, RuntimeRecord, SessionExecution } from '../../contract/ports.ts';
import { RuntimeFeatures } from '../runtime-features.ts';

export interface NativeTitlesOptions {
  /** It is made after its features. */
  execution: () => Pick<SessionExecution, 'getRuntime' | 'putToSleep'>;
  index: Pick<SessionIndex, 'findSession' | 'reload'>;
  currentAccountId: () => string | undefined;
  publishIndex: (indexRevision: string) => void;
  remoteCaller: RemoteAdmission;
}

/** Has Claude Code name its sessions. What the user calls a session always wins. */
export class NativeTitles {
  readonly #options: NativeTitlesOptions;
  readonly #titles = new RuntimeFeatures((record) => new NativeTitle(record, this.#options));
  readonly follow = this.#titles.follow;

  constructor(options: NativeTitlesOptions) {
    this.#options = options;
  }

  /** Has the running agent change its own session; false when none runs. */
  async mutateIfActive(session: SessionRef, change: ActiveMutation): Promise<boolean> {
    const { execution, remoteCaller } = this.#options;
    const record = execution().getRuntime(session);
    const isActive = record?.runtime !== undefined;
    if (isActive) {
      remoteCaller.check();
      remoteCaller.commit();
      if (change.method === 'rename') await this.#titles.of(record).rename(change.name);
      else await record.ask((runtime) => runtime.mutateSession(change));
    }
    // Codex takes no more messages for a thread that was archived under it. One that does not stop has been reported.
    if (change.method === 'archive')
      await execution()
        .putToSleep(session)
        .catch(() => {});
    return isActive;
  }

  /** The user has renamed the session without its agent. */
  bumpIfActive(session: SessionRef): void {
    const record = this.#options.execution().getRuntime(session);
    if (record) this.#titles.of(record).giveUp();
  }
}

interface Candidate {
  turnId: string;
  description: string;
}

/** The requests for one title. The agent may still answer one for which nobody waits any more. */
interface Generation {
  readonly id: string;
  waiting: number;
  readonly late: Set<string>;
  /** Sent when the others have brought no title. */
  next?: Candidate | undefined;
}

const WAS_READ: ReadonlySet<NativeTitleSettlement['outcome']> = new Set([
  'generated',
  'retryable_null',
  'wait_timed_out',
]);

class NativeTitle implements RuntimeFeature {
  readonly #record: RuntimeRecord;
  readonly #options: NativeTitlesOptions;
  /** Whether the agent is asked for a title; absent when it is not, or not any more. */
  #eligible: Promise<boolean> | undefined;
  #generation: Generation | undefined;
  /** What the user has written, by the turn that it began. */
  readonly #messages = new Map<string, string>();
  /** What the agent was asked to name the session by, and has not looked at: it failed, or ended. */
  #unread: string | undefined;
  #isNamedByUser = false;
  #nameByUser: string | undefined;

  constructor(record: RuntimeRecord, options: NativeTitlesOptions) {
    this.#record = record;
    this.#options = options;
  }

  processChanged(): void {
    this.#close();
    if (this.#record.runtime && !this.#isNamedByUser) this.#eligible = this.#isEligible();
  }

  after(input: RuntimeInput): void {
    if (!this.#eligible) return;
    if (input.type === 'input.accepted') {
      const text = input.parts?.find((part) => part.type === 'text')?.text.trim();
      // Claude Code finds no title for a command, and would name the session after the next message.
      if (text) this.#messages.set(input.turnId, text.replace(/^\/(?=\S)/, ''));
    }
    if (input.type !== 'turn.completed') return;
    const { turnId, status } = input;
    const description = this.#messages.get(turnId);
    this.#messages.delete(turnId);
    if (description !== undefined && status === 'completed') void this.#offer({ turnId, description });
  }

  titleSettled({ generationId, turnId, requestId, outcome, durationMs }: NativeTitleSettlement): void {
    const generation = this.#generation;
    if (generation?.id !== generationId) return;
    generation.late.delete(requestId);
    this.#report('settled', { turnId, outcome, durationMs });
    if (outcome !== 'generated') return this.#goOn(generation);
    this.#close();
    this.#record.runtime?.discardNativeTitleGeneration?.(generationId);
    void (this.#isNamedByUser ? this.#restoreName() : this.#showStoredTitle());
  }

  async rename(name: string): Promise<void> {
    this.giveUp();
    this.#nameByUser = name;
    await this.#record.ask((runtime) => runtime.mutateSession({ method: 'rename', name }));
  }

  /** Asks for no more titles. One that is still on its way is awaited, as the agent stores it by itself. */
  giveUp(): void {
    this.#isNamedByUser = true;
    this.#eligible = undefined;
    this.#messages.clear();
    if (this.#generation) this.#generation.next = undefined;
  }

  #close(): void {
    this.#eligible = undefined;
    this.#generation = undefined;
    this.#messages.clear();
  }

  async #isEligible(): Promise<boolean> {
    const { session, persistenceMode, runtime } = this.#record;
    const isAble = runtime?.nativeTitleGenerationEnabled && runtime.generateSessionTitle;
    if (persistenceMode !== 'persistent' || !isAble || !this.#options.currentAccountId()) return false;
    return this.#findStored(session).then(
      (stored) => !stored?.hasRawCustomTitle,
      () => false,
    );
  }

  async #offer(candidate: Candidate): Promise<void> {
    const eligible = this.#eligible;
    if (!(await eligible) || eligible !== this.#eligible) return;
    if (this.#generation?.waiting) this.#generation.next = candidate;
    else await this.#ask(candidate);
  }

  async #ask({ turnId, description }: Candidate): Promise<void> {
    const generation = (this.#generation ??= { id: randomUUID(), waiting: 0, late: new Set() });
    generation.waiting++;
    this.#report('requested', { turnId });
    this.#unread ??= description;
    const request = { generationId: generation.id, turnId, description: this.#unread };
    const answer = await this.#record.ask((runtime) => runtime.generateSessionTitle!(request)).catch(() => undefined);
    generation.waiting--;
    if (answer && WAS_READ.has(answer.outcome)) this.#unread = undefined;
    if (generation !== this.#generation) return;
    if (answer?.outcome === 'wait_timed_out') {
      const { requestId, outcome, durationMs } = answer;
      generation.late.add(requestId);
      this.#report('wait_timed_out', { turnId, outcome, durationMs });
    }
    this.#goOn(generation);
  }

  #goOn({ waiting, late, next }: Generation): void {
    if (waiting > 0 || late.size > 0) return;
    this.#generation = undefined;
    if (next) void this.#ask(next);
  }

  async #showStoredTitle(): Promise<void> {
    try {
      const indexRevision = await this.#options.index.reload();
      const stored = await this.#findStored(this.#record.session);
      if (this.#isNamedByUser || this.#record.released) return;
      if (stored?.hasRawCustomTitle) {
        this.#record.publishSessionEvent({ type: 'title.changed', title: stored.title, titleSource: 'native' });
      }
      this.#options.publishIndex(indexRevision);
    } catch {
      this.#report('index_convergence_failed', { reason: 'index_reload_failed' });
    }
  }

  /** The agent has stored its title over the user's. */
  async #restoreName(): Promise<void> {
    const name = this.#nameByUser;
    if (name === undefined) return;
    await this.#record.ask((runtime) => runtime.mutateSession({ method: 'rename', name })).catch(() => {});
    await this.#options.index.reload().then(this.#options.publishIndex, () => {});
  }

  #findStored({ vendorType, nativeSessionId }: SessionRef): Promise<SessionIndexEntry | undefined> {
    const { index, currentAccountId } = this.#options;
    return index.findSession(vendorType, nativeSessionId, currentAccountId());
  }

  #report(step: string, fields: Record<string, unknown>): void {
    const { diagnostics, session, snapshot } = this.#record;
    diagnostics.emit({
      level: step.endsWith('failed') ? 'warn' : 'info',
      event: `native_title.${step}`,
      vendorType: session.vendorType,
      runtimeInstanceId: snapshot.runtimeInstanceId,
      sessionHash: computeSessionHash(session.nativeSessionId),
      ...fields,
    });
  }
}
