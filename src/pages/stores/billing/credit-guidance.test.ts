// @vitest-environment happy-dom
import { describe, expect, it, vi } from 'vitest';
import type { CatalogSupplier, ModelCatalogSnapshot } from '#shared-types/model-catalog.ts';
import { reply, startTestPage } from '#pages/auth/testing.ts';
import { endAccount } from '#pages/kit/account-scope.ts';
import type { CreditSummary } from '#pages/stores/account/account-self-service-api.ts';
import { useAccountSelfServiceStore } from '#pages/stores/account/account-self-service.ts';
import { useCreditGuidanceStore } from './credit-guidance.ts';
import { classifyCreditState, hasConfiguredCustomProvider, type ModelCatalogState } from './credit-state.ts';
import { useSubscriptionUpgradeStore } from './subscription-upgrade.ts';

/**
 * One evaluation asks this route and the next one once each, so a single shared look shows up as
 * two requests in the counts below.
 */
const usage = 'GET /api/app/token-metering/usage-summary';
const active = 'GET /api/app/subscription-upgrade/active';

/**
 * A quota above 0 decides the matter before the two flags are looked at. The variants therefore
 * set it to 0, which brings the payment history and the subscription into play.
 */
const full = { pending: false, remainingQuota: 5, hasRealPaymentHistory: true, hasActivePaidSubscription: true };
const neverPaid = { ...full, remainingQuota: 0, hasRealPaymentHistory: false };
const exhausted = { ...full, remainingQuota: 0 };

/**
 * A supplier that meets every condition for an own provider. Each case overrides just the field
 * that it is about.
 */
const supplier = (more: Partial<CatalogSupplier>) =>
  ({ supplierKind: 'custom', credentialState: 'configured', models: [{ modelId: 'm' }], ...more }) as CatalogSupplier;
const catalogOf = (...suppliers: CatalogSupplier[]): ModelCatalogState => ({
  supported: true,
  loading: false,
  error: null,
  snapshot: { suppliers } as ModelCatalogSnapshot,
});

/**
 * The sign-in of 'mara' has to begin here, because both evaluateLogin and preflightOfficialSend
 * answer 'unavailable' for an account that is not the current one. Without an order the active
 * route answers undefined, which counts as no running upgrade.
 */
function open(summary: object, order?: object) {
  const page = startTestPage();
  vi.useFakeTimers();
  page.service[usage] = () => summary;
  page.service[active] = () => order;
  const guidance = useCreditGuidanceStore();
  guidance.beginLoginLifecycle('mara');
  return {
    ...page,
    guidance,
    credits: useAccountSelfServiceStore(),
    // The default catalog is readable and has no suppliers. That makes the provider check false
    // instead of null, and only false lets the sign-in go on to the credits.
    signIn: (catalog = catalogOf()) => guidance.evaluateLogin('mara', catalog),
    send: (isCurrent = () => true) => guidance.preflightOfficialSend('mara', isCurrent),
    answer: (next: object) => (page.service[usage] = () => next),
  };
}

// The third row fails because Number.isFinite does not convert the string '5', the fourth because
// a missing flag is no boolean. Neither may be read as an empty account.
it.each<[string, object | null]>([
  ['unavailable', null],
  ['pending', { pending: true }],
  ['unavailable', { ...full, remainingQuota: '5' }],
  ['unavailable', { ...full, hasRealPaymentHistory: undefined }],
  ['available', full],
  ['never_paid', neverPaid],
  ['credits_exhausted', exhausted],
  ['plan_expired', { ...exhausted, hasActivePaidSubscription: false }],
])('credits are %s with %o', (category, summary) => {
  expect(classifyCreditState(summary as CreditSummary | null)).toBe(category);
});

// In the second row each supplier misses one condition, so no single one qualifies. The last two
// rows hold a usable supplier and still give null, because a catalog that is loading or has failed
// is not searched.
it.each<[boolean | null, ModelCatalogState]>([
  [true, catalogOf(supplier({ supplierKind: 'official' }), supplier({}))],
  [false, catalogOf(supplier({ models: [] }), supplier({ credentialState: 'requires_reentry' }))],
  [null, { ...catalogOf(supplier({})), loading: true }],
  [null, { ...catalogOf(supplier({})), error: 'x' }],
])('a provider of the user: %s', (has, catalog) => {
  expect(hasConfiguredCustomProvider(catalog)).toBe(has);
});

describe('after the sign-in', () => {
  it('the dialog opens once; who has closed it is not asked again before the next sign-in', async () => {
    const { guidance, credits, signIn } = open(neverPaid);
    expect(await signIn()).toBe('never_paid');
    expect(guidance.dialogVisible).toBe(true);
    guidance.dismissDialog();
    // A reload concludes with no sign-in question open, and the second signIn opens the question
    // again but finds dialogDismissed set. The state follows the credits both times while the
    // dialog stays shut.
    await credits.loadCreditSummary();
    await signIn();
    expect([guidance.state, guidance.dialogVisible]).toEqual(['never_paid', false]);
    // The call is not awaited, so the reset has to be done by the time it returns: the next line
    // already reads the cleared store.
    void endAccount();
    expect([guidance.accountId, guidance.state]).toEqual([null, 'unavailable']);
    guidance.beginLoginLifecycle('mara');
    await signIn();
    expect(guidance.dialogVisible).toBe(true);
  });

  it('a running upgrade holds the dialog back until the credits are known', async () => {
    // The order comes only from the active route and is not held by the upgrade store. The later
    // reload therefore judges by the credits alone, and the question that 'pending' left open is
    // answered by the watcher.
    const { guidance, credits, signIn, answer } = open(exhausted, { id: 'x', status: 'payment_confirmed' });
    expect(await signIn()).toBe('pending');
    expect([guidance.dialogCategory, guidance.loginEvaluationPending]).toEqual([null, true]);
    // The watcher compares by identity, so a copy with equal values counts as a new summary.
    answer({ ...exhausted });
    await credits.loadCreditSummary();
    expect([guidance.dialogCategory, guidance.loginEvaluationPending]).toEqual(['credits_exhausted', false]);
  });

  it.each([
    ['own providers', catalogOf(supplier({}))],
    ['a catalog that has not been read', { ...catalogOf(), snapshot: null }],
  ])('nobody is asked with %s', async (_, catalog) => {
    const { guidance, signIn, requests } = open(neverPaid);
    expect(await signIn(catalog)).toBe('unavailable');
    // Neither catalog leads to an evaluation: no request goes out, and the state is still the one
    // that the sign-in began with.
    expect([guidance.dialogCategory, requests.length]).toEqual([null, 0]);
  });
});

describe('before a message', () => {
  it('ten at once cost one look; the banner comes and goes with the answer', async () => {
    const { guidance, send, requests, answer } = open(exhausted);
    // All ten calls start under the same generation and so join one evaluation. No sign-in
    // question is open, which is why the answer reaches the banner but not the dialog.
    const answers = await Promise.all(Array.from({ length: 10 }, () => send()));
    expect(answers).toEqual(Array(10).fill({ state: 'credits_exhausted', stale: false }));
    expect([requests.length, guidance.bannerCategory, guidance.dialogCategory]).toEqual([2, 'credits_exhausted', null]);

    // A failed read gives 'unavailable', which neither confirms nor refutes the earlier answer, so
    // the banner has to stay. Only 'available' takes it down here.
    answer(reply(503));
    expect(await send()).toEqual({ state: 'unavailable', stale: false });
    expect(guidance.bannerCategory).toBe('credits_exhausted');
    answer(full);
    expect(await send()).toEqual({ state: 'available', stale: false });
    expect(guidance.bannerCategory).toBeNull();
  });

  it('a service that does not answer lets the user try again', async () => {
    const { send, service, answer } = open(full);
    service[usage] = service[active] = () => new Promise<never>(() => {});
    const result = send();
    await vi.advanceTimersByTimeAsync(15_000);
    expect(await result).toEqual({ state: 'unavailable', stale: false });
    // Only the credits answer again; the active route still hangs. The second advance lets that
    // read run out, after which it counts as no upgrade and the full quota decides.
    answer(full);
    const next = send();
    await vi.advanceTimersByTimeAsync(15_000);
    expect((await next).state).toBe('available');
  });

  it('the answer does not count after a sign-out or another choice', async () => {
    const { guidance, send } = open(exhausted);
    // The evaluation itself finds the credits exhausted, but the caller has moved on, so the
    // category is withheld and no banner is set.
    expect(await send(() => false)).toEqual({ state: 'unavailable', stale: true });
    const result = send();
    void endAccount();
    // The same account comes back, so its name matches again. Only the raised generation shows
    // that the running answer belongs to the earlier sign-in.
    guidance.beginLoginLifecycle('mara');
    expect(await result).toEqual({ state: 'unavailable', stale: true });
    expect([guidance.state, guidance.bannerCategory]).toEqual(['unavailable', null]);
  });

  it('an upgrade that ended unseen does not stand in the way', async () => {
    const order = { id: 'x', status: 'stripe_processing', stateVersion: 1, targetPlan: { id: 'max' } };
    const { service, send } = open(full, order);
    service['GET /api/app/subscription-upgrade/x'] = () => order;
    const upgrade = useSubscriptionUpgradeStore();
    await upgrade.restoreActive();
    await vi.advanceTimersByTimeAsync(180_000);
    expect(await send()).toEqual({ state: 'pending', stale: false });

    // The active route no longer names the order, yet the upgrade store still holds it as
    // processing. Reading it again by its id is what lets the answer change from 'pending' to
    // 'available'.
    service[active] = () => undefined;
    service['GET /api/app/subscription-upgrade/x'] = () => ({ ...order, status: 'completed', stateVersion: 2 });
    expect(await send()).toEqual({ state: 'available', stale: false });
  });
});
