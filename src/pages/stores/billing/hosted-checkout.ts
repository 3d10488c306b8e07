import { shallowRef } from 'vue';
import { systemClock } from '#app-shared/base/clock.ts';
import { allOf, Scope, type Ticket } from '#app-shared/base/scope.ts';
import { followOrder, type FollowedOrder } from '#pages/kit/followed-order.ts';
import { answeredInTime } from '#pages/client/service-answers.ts';
import type { CheckoutSession } from './subscription-api.ts';

export interface CheckoutPorts {
  /** Nothing is paid by that. */
  createSession(planType: string): Promise<CheckoutSession>;
  /** "succeeded", "failed" or anything else while it is undecided. */
  readStatus(sessionId: string): Promise<string>;
  isOnPlan(planType: string): Promise<boolean>;
  /** Leads the user to the payment page. */
  open(session: CheckoutSession): void;
}

/** "confirming": the time to pay is over, and nobody knows yet whether it was used. */
export type CheckoutState = 'starting' | 'waiting' | 'confirming' | 'succeeded' | 'failed';
export interface Checkout {
  readonly planType: string;
  readonly state: CheckoutState;
  /** When it is known. */
  readonly paymentRecordId?: string;
}

/** A payment page that the user has been led to. */
interface PaymentPage {
  readonly session: CheckoutSession;
  readonly end: number;
}

const firstPoll = 30_000;
const pollInterval = 3_000;
/** Of a session that does not name its end. */
const usualLifetime = 2_100_000;
/** A payment of the last second may take so long to be known. */
const settlingTime = 300_000;

/** A purchase that is paid in the browser. It goes on without the dialog that shows it. */
export function createHostedCheckout(ports: CheckoutPorts, account: Ticket) {
  const checkout = shallowRef<Checkout | null>(null);
  /** By plan, until they are settled. Who buys again gets the same page, for two could both be paid. */
  const openPages = new Map<string, PaymentPage>();
  const attempts = new Scope();
  let order: FollowedOrder | undefined;
  let cancelDeadline = (): void => {};

  const isOpen = (): boolean => !['succeeded', 'failed', undefined].includes(checkout.value?.state);

  /** Fails when there is no payment page to be had; then the user may try again. */
  async function start(planType: string): Promise<void> {
    if (checkout.value?.state === 'starting') return;
    leave();
    const attempt = allOf(account, attempts.ticket());
    checkout.value = { planType, state: 'starting' };
    try {
      const earlierPage = await openPageFor(planType);
      attempt.check();
      const page = earlierPage ?? (await createPage(planType));
      attempt.check();
      follow(page.session);
      // It may have been paid while nobody looked.
      await order?.look().catch(() => {});
      if (!attempt.isCurrent || !isOpen()) return;
      if (earlierPage && earlierPage.end <= Date.now()) checkout.value = { planType, state: 'confirming' };
      else show(page);
    } catch (failure) {
      if (!attempt.isCurrent) return;
      leave();
      throw failure;
    }
  }

  async function createPage(planType: string): Promise<PaymentPage> {
    const session = await answeredInTime(ports.createSession(planType));
    return { session, end: Date.parse(session.expiresAt) || Date.now() + usualLifetime };
  }

  /** One that can still be paid, or may have been. */
  async function openPageFor(planType: string): Promise<PaymentPage | undefined> {
    const page = openPages.get(planType);
    if (!page || Date.now() < page.end + settlingTime) return page;
    return (await ports.readStatus(page.session.sessionId)) === 'succeeded' ? page : undefined;
  }

  function follow({ sessionId }: CheckoutSession): void {
    order = followOrder({
      read: () => ports.readStatus(sessionId),
      isOver: isFinal,
      onNews: (status) => isFinal(status) && settle(status),
    });
  }

  function show(page: PaymentPage): void {
    const { planType } = checkout.value!;
    const timeLeft = page.end - Date.now();
    openPages.set(planType, page);
    checkout.value = { planType, state: 'waiting' };
    cancelDeadline = systemClock.after(timeLeft, () => (checkout.value = { planType, state: 'confirming' }));
    order?.poll({ delay: firstPoll, interval: pollInterval, timeLimit: timeLeft - firstPoll });
    ports.open(page.session);
  }

  function settle(state: 'succeeded' | 'failed', paymentRecordId?: string): void {
    const { planType } = checkout.value!;
    openPages.delete(planType);
    cancelDeadline();
    checkout.value = { planType, state, paymentRecordId };
  }

  /** For every push about payments or the plan, and after each lost connection. Never fails: the next one will do. */
  async function look(paymentRecordId?: string): Promise<void> {
    const looking = order ? order.look() : lookForPurchase(paymentRecordId);
    await looking.catch(() => {});
  }

  /** Something was paid while the payment page is being prepared: the plan, it may be, in another place. */
  async function lookForPurchase(paymentRecordId?: string): Promise<void> {
    const { planType, state } = checkout.value ?? {};
    const attempt = allOf(account, attempts.ticket());
    if (!planType || state !== 'starting' || !paymentRecordId || !attempt.isCurrent) return;
    if (!(await ports.isOnPlan(planType)) || !attempt.isCurrent || order) return;
    attempts.renew();
    settle('succeeded', paymentRecordId);
  }

  /** Nobody waits for it any more. The page in the browser can still be paid. */
  function leave(): void {
    attempts.renew();
    order?.end();
    order = undefined;
    cancelDeadline();
    checkout.value = null;
  }

  return { checkout, start, look, leave };
}
export type HostedCheckout = ReturnType<typeof createHostedCheckout>;

const isFinal = (status: string): status is 'succeeded' | 'failed' => status === 'succeeded' || status === 'failed';
