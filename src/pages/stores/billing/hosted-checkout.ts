import { shallowRef } from 'vue';
import { systemClock } from '#app-shared/base/clock.ts';
import { SingleFlight } from '#app-shared/base/queues.ts';
import { allOf, Scope, type Ticket } from '#app-shared/base/scope.ts';
import { followOrder, type FollowedOrder } from '#pages/kit/followed-order.ts';
import { answeredInTime } from '#pages/client/service-answers.ts';
import type { CheckoutSession } from './subscription-api.ts';

/** What is bought, as it was shown to the user. */
interface Offer {
  readonly planType: string;
}

export interface CheckoutPorts<Plan extends Offer = Offer> {
  /** Nothing is paid by that. */
  createSession(planType: string): Promise<CheckoutSession>;
  /** "succeeded", "failed" or anything else while it is undecided. */
  readStatus(sessionId: string): Promise<string>;
  isOnPlan(planType: string): Promise<boolean>;
  /** Leads the user to the payment page. */
  open(session: CheckoutSession): void;
  /**
   * One for each plan, until the user knows how it ended. They outlive the program. Who buys again gets the same page,
   * for two could both be paid.
   */
  readonly pages: { read(): readonly PaymentPage<Plan>[]; write(pages: readonly PaymentPage<Plan>[]): void };
  /** Called once for each payment; `isAwaited` while the user waits for it in front of the screen. */
  onPaid(plan: Plan, isAwaited: boolean): void;
}

/** "confirming": the time to pay is over, and nobody knows yet whether it was used. */
type CheckoutState = 'starting' | 'waiting' | 'confirming' | 'succeeded' | 'failed';
export interface Checkout<Plan extends Offer = Offer> {
  readonly plan: Plan;
  readonly state: CheckoutState;
  /** While it is confirmed: when the plan can be bought anew, unless it was paid. */
  readonly confirmedBy?: number;
  /** When it is known. */
  readonly paymentRecordId?: string;
}

/** A payment page that the user has been led to. */
export interface PaymentPage<Plan extends Offer = Offer> {
  readonly plan: Plan;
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
export function createHostedCheckout<Plan extends Offer>(ports: CheckoutPorts<Plan>, account: Ticket) {
  const checkout = shallowRef<Checkout<Plan> | null>(null);
  const attempts = new Scope();
  let order: FollowedOrder | undefined;
  let cancelDeadline = (): void => {};

  const isOpen = (): boolean => !['succeeded', 'failed', undefined].includes(checkout.value?.state);
  const isShown = ({ planType }: Offer): boolean => checkout.value?.plan.planType === planType;

  const pageFor = ({ planType }: Offer): PaymentPage<Plan> | undefined =>
    ports.pages.read().find(({ plan }) => plan.planType === planType);
  const othersThan = ({ planType }: Offer): readonly PaymentPage<Plan>[] =>
    ports.pages.read().filter(({ plan }) => plan.planType !== planType);

  /** What the user sees of a plan: while its payment page is open, at the price that this one asks for. */
  const offerFor = (plan: Plan): Plan => payablePageFor(plan)?.plan ?? plan;
  const hasPageFor = (plan: Plan): boolean => payablePageFor(plan) !== undefined;
  function payablePageFor(plan: Plan): PaymentPage<Plan> | undefined {
    const page = pageFor(plan);
    return page && page.end > Date.now() ? page : undefined;
  }

  /** Fails when there is no payment page to be had; then the user may try again. */
  async function start(plan: Plan): Promise<void> {
    if (checkout.value?.state === 'starting') return;
    leave();
    const attempt = allOf(account, attempts.ticket());
    checkout.value = { plan, state: 'starting' };
    try {
      const earlierPage = await unsettledPageFor(plan);
      attempt.check();
      const page = earlierPage ?? (await createPage(plan));
      attempt.check();
      follow(page.session);
      // It may have been paid while nobody looked.
      await order?.look().catch(() => {});
      if (!attempt.isCurrent || !isOpen()) return;
      ports.pages.write([...othersThan(plan), page]);
      wait(page);
      if (!earlierPage || page.end > Date.now()) ports.open(page.session);
    } catch (failure) {
      if (!attempt.isCurrent) return;
      leave();
      throw failure;
    }
  }

  /** Who leaves and buys again before the service has answered gets the same page. */
  const creations = new SingleFlight<string, CheckoutSession>();
  async function createPage(plan: Plan): Promise<PaymentPage<Plan>> {
    const session = await creations.run(plan.planType, () => answeredInTime(ports.createSession(plan.planType)));
    return { plan, session, end: Date.parse(session.expiresAt) || Date.now() + usualLifetime };
  }

  /** One that can still be paid, or may have been. */
  async function unsettledPageFor(plan: Plan): Promise<PaymentPage<Plan> | undefined> {
    const page = pageFor(plan);
    if (!page) return undefined;
    const isLongOver = Date.now() >= page.end + settlingTime;
    const status = await answeredInTime(ports.readStatus(page.session.sessionId)).catch((failure: unknown) => {
      if (isLongOver) throw failure;
    });
    return status === 'failed' || (isLongOver && status !== 'succeeded') ? undefined : page;
  }

  function follow({ sessionId }: CheckoutSession): void {
    order = followOrder({
      read: () => answeredInTime(ports.readStatus(sessionId)),
      isOver: isFinal,
      onNews: (status) => isFinal(status) && settle(status),
    });
  }

  /** For the payment, and after the time for it is over for the news of it. */
  function wait({ plan, end }: PaymentPage<Plan>): void {
    const timeLeft = end - Date.now();
    const confirm = (): void => {
      checkout.value = { plan, state: 'confirming', confirmedBy: end + settlingTime };
    };
    if (timeLeft > 0) {
      checkout.value = { plan, state: 'waiting' };
      cancelDeadline = systemClock.after(timeLeft, confirm);
    } else confirm();
    const delay = timeLeft > 0 ? firstPoll : pollInterval;
    order?.poll({ delay, interval: pollInterval, timeLimit: timeLeft + settlingTime - delay });
  }

  function settle(state: 'succeeded' | 'failed', paymentRecordId?: string): void {
    const { plan } = checkout.value!;
    ports.pages.write(othersThan(plan));
    cancelDeadline();
    checkout.value = { plan, state, paymentRecordId };
    if (state === 'succeeded') ports.onPaid(plan, true);
  }

  /** For every push about payments or the plan, and after each lost connection. Never fails: the next one will do. */
  async function look(paymentRecordId?: string): Promise<void> {
    const looking = Promise.allSettled([order?.look()]).then(() => lookForPurchase(paymentRecordId));
    await Promise.allSettled([looking, ...ports.pages.read().map(lookAfter)]);
  }

  /** A page that nobody waits for any more can still be paid. */
  async function lookAfter({ plan, session, end }: PaymentPage<Plan>): Promise<void> {
    if (isShown(plan) || !account.isCurrent) return;
    const status = await answeredInTime(ports.readStatus(session.sessionId));
    const isHeld = account.isCurrent && pageFor(plan)?.session.sessionId === session.sessionId;
    if (!isHeld || isShown(plan) || !(isFinal(status) || Date.now() >= end + settlingTime)) return;
    ports.pages.write(othersThan(plan));
    if (status === 'succeeded') ports.onPaid(plan, false);
  }

  /** The plan may have been paid in another place: then nobody must be asked to pay it here. */
  async function lookForPurchase(paymentRecordId?: string): Promise<void> {
    const attempt = allOf(account, attempts.ticket());
    if (!isOpen() || !attempt.isCurrent) return;
    if (!(await ports.isOnPlan(checkout.value!.plan.planType)) || !isOpen() || !attempt.isCurrent) return;
    attempts.renew();
    order?.end();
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

  return { checkout, start, look, leave, offerFor, hasPageFor };
}

const isFinal = (status: string): status is 'succeeded' | 'failed' => status === 'succeeded' || status === 'failed';
