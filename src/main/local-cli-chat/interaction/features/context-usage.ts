import { Scope, type Ticket } from '#app-shared/base/scope.ts';
import type { ContextUsageReport } from '#shared-types/local-cli-chat/activity.ts';
import {
  type ErrorCategory,
  errorResult,
  type FailedResult,
  succeeded,
  unsupportedCapabilityResult,
  type VoidResult,
} from '#shared-types/local-cli-chat/errors.ts';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import { errorMessage } from '../../../kit/errors.ts';
import type { ContextUsageChange, RuntimeInput } from '../../adapters/unified/runtime-inputs.ts';
import type { AuthorizationLease } from '../../authentication/index.ts';
import type { RuntimeFeature, RuntimeRecord, SessionExecution } from '../../contract/ports.ts';
import { toErrorResult } from '../execution-errors.ts';
import { RuntimeFeatures } from '../runtime-features.ts';

type Detail = ContextUsageReport['detail'];

/** Asks Claude Code how its context is filled: for the page, and by itself when a turn has changed that. */
export class ContextUsageRequests {
  readonly #execution: () => Pick<SessionExecution, 'callerOf' | 'getOrResumeRuntime'>;
  readonly #requests = new RuntimeFeatures((record) => new SessionContextUsage(record));
  readonly follow = this.#requests.follow;

  /** The execution is made after its features. */
  constructor(execution: () => Pick<SessionExecution, 'callerOf' | 'getOrResumeRuntime'>) {
    this.#execution = execution;
  }

  /** The figures themselves reach the page with the session's snapshot. */
  async refreshContextUsage(
    { session, detail }: { session: SessionRef; detail: Detail },
    lease: AuthorizationLease,
  ): Promise<VoidResult> {
    if (session.vendorType !== 'claude_code') return unsupportedCapabilityResult();
    try {
      const caller = this.#execution().callerOf(lease);
      caller.check();
      const record = await this.#execution().getOrResumeRuntime(session, caller);
      const requests = this.#requests.of(record);
      requests.extendLease = () => lease.extend();
      caller.check();
      return await requests.request(detail, lease);
    } catch (failure) {
      return toContextUsageError(failure);
    }
  }
}

interface Request {
  /** Outdated when the turn, the model or the process has changed since. */
  readonly ticket: Ticket;
  detail: Detail;
  readonly outcome: Promise<VoidResult>;
}

class SessionContextUsage implements RuntimeFeature {
  /** For requests that nobody has asked for; nothing once the sign-in of whoever looked last has ended. */
  extendLease: () => AuthorizationLease | undefined = () => undefined;
  readonly #record: RuntimeRecord;
  readonly #state = new Scope();
  #turnId: string | undefined;
  #running: Request | undefined;
  #next: Request | undefined;

  constructor(record: RuntimeRecord) {
    this.#record = record;
  }

  // ---- What makes the figures outdated ----

  /** What the agent tells by itself is true of the model that it runs on now. */
  before(input: RuntimeInput): RuntimeInput {
    if (input.type !== 'context.usage.changed') return input;
    const { change } = input;
    const route = this.#record.snapshot.appliedRouteEvidence;
    if (change.kind === 'count' || change.kind === 'compaction') this.#outdate();
    if (!route) return input;
    if (change.kind === 'count') return { ...input, change: { ...change, count: { ...change.count, route } } };
    const tellsMore = change.kind === 'compaction' || change.kind === 'structured';
    return tellsMore ? { ...input, change: { ...change, route } } : input;
  }

  after(input: RuntimeInput): void {
    if (input.type === 'turn.started') this.#enterTurn(input.turn.turnId);
    if (input.type === 'input.accepted') this.#enterTurn(input.turnId);
    const isCompaction = input.type === 'context.usage.changed' && input.change.kind === 'compaction';
    if (isCompaction || input.type === 'turn.completed') void this.#refresh();
  }

  #enterTurn(turnId: string): void {
    if (turnId === this.#turnId) return;
    this.#turnId = turnId;
    this.#outdate({ kind: 'stale', reason: 'turn_changed' });
  }

  processChanged(): void {
    if (!this.#record.runtime) this.#outdate({ kind: 'stale', reason: 'runtime_replaced' });
  }

  routeChanged(): void {
    this.#outdate({ kind: 'stale', reason: 'route_changed' });
  }

  #outdate(change?: ContextUsageChange): void {
    this.#state.renew();
    const { contextUsage } = this.#record.snapshot;
    if (change) this.#publish(change);
    else if (contextUsage?.refresh.state === 'loading') this.#publish({ kind: 'refresh', state: 'idle' });
  }

  // ---- Requests ----

  async #refresh(): Promise<void> {
    const { contextUsage } = this.#record.snapshot;
    if (!contextUsage || contextUsage.report.freshness === 'ready') return;
    const lease = this.extendLease();
    if (!lease) return;
    await this.request('summary', lease);
    lease.release();
  }

  /** Never fails. Whoever asks for the same, or for less, shares the answer. */
  async request(detail: Detail, lease: AuthorizationLease): Promise<VoidResult> {
    if (!lease.assertCurrent()) return authenticationRequired();
    const { runtime, routeApplied, released } = this.#record;
    if (!runtime?.getContextUsage || !routeApplied || released) return unavailable();
    const running = this.#running;
    if (!running) return this.#start(detail, lease);
    if (running.ticket.isCurrent && (running.detail === 'full' || detail === 'summary')) return running.outcome;
    if (this.#next?.ticket.isCurrent) {
      if (detail === 'full') this.#next.detail = detail;
      return this.#next.outcome;
    }
    const next: Request = {
      ticket: this.#state.ticket(),
      detail,
      outcome: running.outcome.then(() => {
        if (this.#next === next) this.#next = undefined;
        return next.ticket.isCurrent ? this.request(next.detail, lease) : unavailable();
      }),
    };
    this.#next = next;
    return next.outcome;
  }

  #start(detail: Detail, lease: AuthorizationLease): Promise<VoidResult> {
    const ticket = this.#state.ticket();
    const outcome = this.#ask(detail, ticket, lease).finally(() => (this.#running = undefined));
    this.#running = { ticket, detail, outcome };
    return outcome;
  }

  async #ask(detail: Detail, ticket: Ticket, lease: AuthorizationLease): Promise<VoidResult> {
    this.#publish({ kind: 'refresh', state: 'loading', detail });
    const asked = this.#record.ask((runtime) => runtime.getContextUsage!(detail));
    const answer = await asked.then(succeeded, toContextUsageError);
    // What the agent said before its answer may have outdated it.
    await this.#record.inputsApplied();
    if (!ticket.isCurrent) return lease.assertCurrent() ? unavailable() : authenticationRequired();
    if (!lease.assertCurrent()) {
      this.#publish({ kind: 'refresh', state: 'idle' });
      return authenticationRequired();
    }
    if (!answer.ok) {
      this.#publish({ kind: 'failed' });
      return answer;
    }
    const { contextUsage, appliedRouteEvidence: route } = this.#record.snapshot;
    const shown = contextUsage?.report;
    const knowsMore = detail === 'summary' && shown?.freshness === 'ready' && shown.data?.detail === 'full';
    this.#publish(
      knowsMore ? { kind: 'refresh', state: 'idle' } : { kind: 'report', report: answer.data, ...(route && { route }) },
    );
    return succeeded(undefined);
  }

  #publish(change: ContextUsageChange): void {
    if (this.#record.session.vendorType === 'claude_code')
      this.#record.publish({ type: 'context.usage.changed', change });
  }
}

const failures: Readonly<Record<string, [ErrorCategory, retryable: boolean]>> = {
  context_usage_timeout: ['process', true],
  context_usage_invalid_response: ['protocol', false],
  context_usage_unavailable: ['process', true],
};

function toContextUsageError(failure: unknown): FailedResult {
  const known = toErrorResult(failure);
  if (known.error.code !== 'local_cli_internal_error') return known;
  const message = errorMessage(failure);
  const code = Object.hasOwn(failures, message) ? message : 'context_usage_unavailable';
  const [category, retryable] = failures[code]!;
  return errorResult(code, undefined, category, retryable, { stage: 'session_operation' });
}

const unavailable = (): FailedResult => toContextUsageError(new Error('context_usage_unavailable'));
const authenticationRequired = (): FailedResult => toContextUsageError(new Error('authentication_required'));
