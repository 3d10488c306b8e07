import { randomUUID } from 'node:crypto';
import { type Clock, systemClock } from '#app-shared/base/clock.ts';
import type { NavigationTarget } from '#shared-types/local-cli-chat/results.ts';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { RendererAuthorization } from '../authentication/index.ts';

const MOST_TARGETS = 100;
const LEASE_MS = 30_000;

type LeaseRef = Pick<NavigationTarget, 'navigationId' | 'leaseId'>;

interface PendingTarget {
  readonly navigationId: string;
  readonly accountId: string;
  readonly target: { session: SessionRef };
}

interface ActiveLease {
  readonly leaseId: string;
  readonly pending: PendingTarget;
  readonly stopTimer: () => void;
}

/**
 * Sessions that the user wants to see because of a notice. The page takes one at a time and says when it is shown;
 * what it does not show comes back.
 */
export class NavigationTargetQueue {
  readonly #clock: Clock;
  /** The page that signed in last, the only one that can hold a lease. */
  #renderer: RendererAuthorization | undefined;
  #pending: PendingTarget[] = [];
  #lease: ActiveLease | undefined;

  constructor(clock: Clock = systemClock) {
    this.#clock = clock;
  }

  registerRenderer(authorization: RendererAuthorization): void {
    if (isSameAuthorization(this.#renderer, authorization)) return;
    this.#handBack();
    this.#renderer = authorization;
  }

  enqueue(accountId: string, { session }: { session: SessionRef }): string {
    const navigationId = randomUUID();
    this.#pending.push({ navigationId, accountId, target: { session: { ...session } } });
    this.#enforceBound();
    return navigationId;
  }

  /** Pushes the target to the page at once when it is there; otherwise the page finds it later. */
  enqueueAndPublish(
    accountId: string,
    target: { session: SessionRef },
    current: RendererAuthorization | undefined,
    publish: (owner: RendererAuthorization, lease: NavigationTarget) => boolean,
  ): 'published' | 'pending' {
    this.enqueue(accountId, target);
    const owner = this.#renderer;
    if (!owner || !isSameAuthorization(owner, current)) return 'pending';
    const lease = this.leaseNext(owner);
    if (!lease) return 'pending';
    if (publish(owner, lease)) return 'published';
    this.release(owner, lease);
    return 'pending';
  }

  leaseNext(authorization: RendererAuthorization): NavigationTarget | undefined {
    this.registerRenderer(authorization);
    const pending = this.#pending.find(({ accountId }) => accountId === authorization.accountId);
    if (this.#lease || !pending) return undefined;
    const leaseId = randomUUID();
    this.#pending = this.#pending.filter((other) => other !== pending);
    this.#lease = { leaseId, pending, stopTimer: this.#clock.after(LEASE_MS, () => this.#handBack()) };
    const { navigationId, target } = pending;
    return { navigationId, leaseId, target: { session: { ...target.session } } };
  }

  /** The session is shown. False for a lease that is not, or no longer, held by the page. */
  acknowledge(authorization: RendererAuthorization, lease: LeaseRef): boolean {
    if (!this.#isHeld(authorization, lease)) return false;
    this.#endLease();
    return true;
  }

  release(authorization: RendererAuthorization, lease: LeaseRef): boolean {
    if (!this.#isHeld(authorization, lease)) return false;
    this.#handBack();
    return true;
  }

  /** The page is gone; the next one finds what this one has not shown. */
  pageLeft(): void {
    this.#handBack();
  }

  /** A sign-in has ended. Its targets wait for the account's next one, unless another account is there by now. */
  clearAuthorization(closed: RendererAuthorization, current?: RendererAuthorization): void {
    if (isSameAuthorization(this.#renderer, closed)) {
      this.#handBack();
      this.#renderer = undefined;
    }
    if (!current || current.accountId === closed.accountId) return;
    this.#pending = this.#pending.filter(({ accountId }) => accountId !== closed.accountId);
  }

  clear(): void {
    this.#renderer = undefined;
    this.#pending = [];
    this.#endLease();
  }

  #isHeld(authorization: RendererAuthorization, { navigationId, leaseId }: LeaseRef): boolean {
    const lease = this.#lease;
    const isLease = lease?.leaseId === leaseId && lease.pending.navigationId === navigationId;
    return isLease && isSameAuthorization(this.#renderer, authorization);
  }

  #endLease(): PendingTarget | undefined {
    const lease = this.#lease;
    lease?.stopTimer();
    this.#lease = undefined;
    return lease?.pending;
  }

  #handBack(): void {
    const pending = this.#endLease();
    if (!pending) return;
    this.#pending.unshift(pending);
    this.#enforceBound();
  }

  #enforceBound(): void {
    while (this.#pending.length + (this.#lease ? 1 : 0) > MOST_TARGETS) this.#pending.shift();
  }
}

const isSameAuthorization = (a: RendererAuthorization | undefined, b: RendererAuthorization | undefined): boolean =>
  a !== undefined && a.accountId === b?.accountId && a.authEpoch === b.authEpoch && a.windowId === b.windowId;
