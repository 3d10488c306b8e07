/** The purchase that is being paid in the browser. */
import { useAuthStore } from '#pages/auth/index.ts';
import { accountState } from '#pages/kit/account-state.ts';
import { parseJson, readStored, writeStored } from '#pages/kit/page-storage.ts';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import { translate } from '#pages/messages/locale.ts';
import { getPlatformAdapter } from '#pages/platform/index.ts';
import { createHostedCheckout, type CheckoutPorts, type PaymentPage } from './hosted-checkout.ts';
import { isPaymentLink } from './hosted-payment.ts';
import { readPlanAndCredits } from './plan-and-credits.ts';
import { subscriptionApi, type SubscriptionPlan } from './subscription-api.ts';

/**
 * Worked out at each use, so that every user has a list of their own.
 */
const pagesKey = (): string => `varlune_payment_pages:${useAuthStore().userId}`;

const ports: CheckoutPorts<SubscriptionPlan> = {
  async createSession(planType) {
    // First, because the session is created with the addresses that lead back from the payment
    // page.
    const addresses = await getPlatformAdapter().prepareCheckoutReturn();
    const session = await subscriptionApi.createCheckoutSession({ ...addresses, planType });
    // Thrown before the session is returned, so a link that fails the test never reaches `open`
    // from here.
    if (!isPaymentLink(session.checkoutUrl)) throw new Error('The payment page is not one of the service');
    // The way back stays open as long as the payment can be made.
    await getPlatformAdapter()
      .updateCheckoutReturnExpiry(session.expiresAt)
      .catch(() => false);
    return session;
  },
  readStatus: async (sessionId) => (await subscriptionApi.getCheckoutSessionStatus(sessionId)).status,
  // The plan alone is not enough: the chosen plan with a status other than `active` gives false.
  async isOnPlan(planType) {
    const current = await subscriptionApi.getCurrent();
    return current.status === 'active' && current.planType === planType;
  },
  open: ({ checkoutUrl }) => getPlatformAdapter().launchCheckout(checkoutUrl),
  pages: {
    read() {
      const pages = parseJson(readStored(pagesKey()));
      // Missing or unusable storage counts as no open pages. The entries themselves are taken as
      // they are.
      return Array.isArray(pages) ? (pages as PaymentPage<SubscriptionPlan>[]) : [];
    },
    write: (pages) => writeStored(pagesKey(), pages.length > 0 ? JSON.stringify(pages) : null),
  },
  // Plan and credits are read again in either case. The message appears only when nobody awaits
  // the payment, and a plan without a name leaves its place in the text empty.
  onPaid({ displayName = '' }, isAwaited) {
    readPlanAndCredits();
    if (!isAwaited) uiToast.success(translate('subscription.paymentPlanActivated', { planName: displayName }));
  },
};

const current = accountState((account) => createHostedCheckout(ports, account));

/** It belongs to the account: to be asked for anew after each wait. */
export const useCheckout = () => current.value;
