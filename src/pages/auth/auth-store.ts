/*
 * Keeps the tokens of the signed-in account in one ref, from which the page, the storage and the
 * host get their view of the sign-in. A grant passes through `signIn` and a renewal through
 * `refreshAccessToken`; both end in `applyTokenResponse`, which replaces the tokens, resets the
 * page's stores if the account changed, saves and informs the host. Callers ask
 * `getValidAccessToken` before a request, and it renews only when needed. Signing out empties the
 * ref before anything asynchronous happens, so an answer still under way is recognised as outdated
 * and dropped.
 */
import { defineStore } from 'pinia';
import { computed, onScopeDispose, ref, shallowRef } from 'vue';
import { boundedWait } from '#app-shared/base/clock.ts';
import { SingleFlight } from '#app-shared/base/queues.ts';
import { Scope } from '#app-shared/base/scope.ts';
import { uiAlert } from '#pages/kit/ui-feedback.ts';
import type { AuthenticationState } from '#shared-types/local-cli-chat/session.ts';
import { endAccount } from '#pages/kit/account-scope.ts';
import { translate } from '#pages/messages/locale.ts';
import { getOptionalPlatformAdapter } from '#pages/platform/platform-adapter.ts';
import { useHostSignIn } from './host-sign-in.ts';
import { useOneTimeCode } from './one-time-code.ts';
import { forgetTokens, loadStoredTokens, saveTokens } from './stored-tokens.ts';
import { logTokensCleared, tokenDebugLog } from './token-debug.ts';
import { exchangeWechatCode, requestTokens, type GrantAnswer, type Refusal } from './token-endpoint.ts';
import { jwtSubject, noTokens, tokensOf, type AuthTokens, type TokenResponse } from './tokens.ts';
import { dropTraceReportQueue } from './trace-report-queue.ts';

/**
 * "temporary" is also the answer when a sign-out overtakes a renewal, so it does not promise that
 * the user is still signed in.
 */
export type TokenRefreshResult =
  | { readonly success: true; readonly token: string }
  /** "permanent": only a new sign-in helps. */
  | { readonly success: false; readonly error: 'permanent' | 'temporary' };

const permanentFailure = { success: false, error: 'permanent' } as const;
const renewalWait = 3000;
/**
 * Compared by identity, so a refusal from the service with the same error text would still be
 * shown to the user.
 */
const givenUp: Refusal = { status: 0, error: 'user_cancelled' };

/** The user's sign-in to the online service. */
export const useAuthStore = defineStore('auth', () => {
  // Replaced as a whole and not changed in place: a shallow ref notices only a new object, and
  // `restore` recognises the untouched start by the identity of `noTokens`.
  const tokens = shallowRef<AuthTokens>(noTokens);
  const loading = ref(false);
  /** A sign-in of which this computer is no device yet is kept out of the storage. */
  const registration = ref<'none' | 'begun' | 'signed_in'>('none');
  const oneTimeCode = useOneTimeCode();
  const host = useHostSignIn(currentAuthenticationState);

  /** A token that runs out is renewed by its next use and signs nobody out, however long the service is away. */
  const isAuthenticated = computed(() => isSignedIn(tokens.value));
  const userId = computed(() => jwtSubject(tokens.value.accessToken));
  const deviceRegistrationPending = computed(() => registration.value !== 'none');
  const canBootstrapAuthenticatedData = computed(() => isAuthenticated.value && !deviceRegistrationPending.value);

  // ---- The sign-in of the last run ----

  const isRestored = ref(false);
  /** Known to be signed out, unlike a user whose sign-in is still to be read or renewed. */
  const isSignedOut = computed(
    () => isRestored.value && tokens.value.accessToken === null && tokens.value.refreshToken === null,
  );

  let restoring: Promise<void> | undefined;
  /** To be awaited before the first look at the sign-in. */
  const restore = (): Promise<void> =>
    (restoring ??= loadStoredTokens().then((stored) => {
      // A sign-in that finished while the storage was being read is newer than what was stored, so
      // it wins.
      if (tokens.value === noTokens) tokens.value = stored;
      isRestored.value = true;
    }));

  // ---- Signing in ----

  /** A sign-out also ends a sign-in whose tokens are still on their way. */
  const grants = new Scope();

  // Resolves to false for a refusal and for a sign-in overtaken by a sign-out, but only the
  // refusal leaves a text in `otpError`.
  async function loginWithOtp(email: string, code: string): Promise<boolean> {
    oneTimeCode.otpError.value = null;
    const refused = await signIn(requestTokens('urn:varlune:email_otp', { email, code }));
    if (refused && refused !== givenUp) {
      oneTimeCode.otpError.value = refused.description || refused.error || translate('auth.verifyFailed');
    }
    if (!refused) oneTimeCode.noteOtpUsed();
    return !refused;
  }

  // Unlike the other two ways to sign in, this one throws on a refusal. A sign-out in the meantime
  // surfaces as an error with the message `user_cancelled`.
  async function oauthLogin(
    provider: string,
    code: string,
    codeVerifier: string,
    redirectUri = `${location.origin}/auth/callback/${provider}`,
  ): Promise<true> {
    const fields = { code, code_verifier: codeVerifier, redirect_uri: redirectUri };
    const refused = await signIn(requestTokens(`urn:varlune:${provider}`, fields));
    if (refused) throw new Error(refused.error || 'invalid_grant');
    return true;
  }

  const wechatLogin = async (authCode: string): Promise<boolean> => !(await signIn(exchangeWechatCode(authCode)));

  async function signIn(grant: Promise<GrantAnswer>): Promise<Refusal | undefined> {
    // Taken before the first await, so that any later `logout` makes it outdated, even one that
    // finds no tokens to clear.
    const wanted = grants.ticket();
    loading.value = true;
    try {
      const answer = await grant;
      if (!wanted.isCurrent) return givenUp;
      if ('refused' in answer) return answer.refused;
      // Must come before the tokens are applied, since `applyTokenResponse` reads this state to
      // decide whether they may be stored.
      if (registration.value === 'begun') registration.value = 'signed_in';
      await applyTokenResponse(answer.reply);
      return undefined;
    } finally {
      loading.value = false;
    }
  }

  async function applyTokenResponse(reply: TokenResponse, sentRefreshToken?: string): Promise<void> {
    // A first sign-in counts as a change too, because nobody was signed in before. A renewal for
    // the same account leaves the page's stores alone.
    if (userId.value !== jwtSubject(reply.access_token)) {
      // What begins anew at the end of an account must not find it still here.
      tokens.value = noTokens;
      void endAccount();
    }
    // Only a renewal passes the refresh token it sent, which is kept if the reply brings no new
    // one. A sign-in passes none, so it cannot inherit one from another account.
    tokens.value = tokensOf(reply, Date.now(), sentRefreshToken);
    if (registration.value !== 'signed_in') void saveTokens(tokens.value);
    // Sign-ins and renewals settle only after the host has had its turn, although the new tokens
    // are already visible on the page.
    await host.sync();
  }

  const beginDeviceRegistration = (): void => void (registration.value = 'begun');

  function completeDeviceRegistration(): void {
    // Makes up for the save that was skipped while the device was missing.
    if (isAuthenticated.value) void saveTokens(tokens.value);
    registration.value = 'none';
  }

  /** Gives up the sign-in too when only the device was missing. */
  function cancelDeviceRegistration(): void {
    // Read before the reset below. In the state "begun" no new sign-in has arrived, so an earlier
    // one stays untouched.
    if (registration.value === 'signed_in') void logout();
    registration.value = 'none';
  }

  // ---- A token for the next call ----

  const getToken = (): string | null => (isUsable(tokens.value) ? tokens.value.accessToken : null);

  // Keyed by the refresh token: calls holding the same one share a request, while a new sign-in
  // starts its own.
  const refreshes = new SingleFlight<string, TokenRefreshResult>();

  async function getValidAccessToken(force = false): Promise<TokenRefreshResult> {
    const { refreshToken, refreshAt, expiresAt } = tokens.value;
    const held = getToken();
    // Without a refresh token `force` has no effect: the held token serves until it expires, and
    // then the sign-in ends. If nobody is signed in, the call just waits for the last sign-out to
    // finish.
    if (refreshToken === null) {
      if (held !== null) return { success: true, token: held };
      await (tokens.value.accessToken === null ? signedOut : logoutTellingWhy());
      return permanentFailure;
    }
    // With a lifetime of 3600 s, renewal is due from 3420 s on. A token of unknown expiry is
    // renewed at every call if a refresh token exists.
    const isDue = held === null || expiresAt === null || (refreshAt !== null && refreshAt <= Date.now());
    if (!force && !isDue) return { success: true, token: held };
    return refreshes.run(refreshToken, () => refreshAccessToken(refreshToken));
  }

  async function refreshAccessToken(sent: string): Promise<TokenRefreshResult> {
    // A sign-out or another sign-in during the request changes the held refresh token, which marks
    // the answer as outdated.
    const isStillSent = (): boolean => tokens.value.refreshToken === sent;
    // A failed renewal costs nothing while the old token lasts: one that fails at 3420 s of 3600 s
    // leaves 180 s in which later calls can try again.
    const fallback = (): TokenRefreshResult => {
      const token = getToken();
      return token === null ? { success: false, error: 'temporary' } : { success: true, token };
    };
    tokenDebugLog('getValidAccessToken refresh', { expired: getToken() === null });

    let answer: GrantAnswer;
    try {
      answer = await requestTokens('refresh_token', { refresh_token: sent });
    } catch (error) {
      tokenDebugLog('getValidAccessToken fetch exception', { error: String(error) });
      return fallback();
    }

    if ('reply' in answer) {
      if (!isStillSent()) {
        tokenDebugLog('getValidAccessToken stale success ignored');
        return fallback();
      }
      await applyTokenResponse(answer.reply, sent);
      tokenDebugLog('getValidAccessToken refresh OK', { newRefreshIssued: Boolean(answer.reply.refresh_token) });
      return { success: true, token: answer.reply.access_token };
    }

    const { status, error: errorCode } = answer.refused;
    // The refusal concerns a token no longer held; acting on it would sign out whoever has signed
    // in since.
    if (!isStillSent()) {
      tokenDebugLog('getValidAccessToken stale failure ignored', { status, errorCode });
      return fallback();
    }
    // Only these two codes end the sign-in. Anything else, such as a 503, keeps the refresh token
    // for a later attempt.
    if (errorCode !== 'invalid_grant' && errorCode !== 'invalid_token') {
      tokenDebugLog('getValidAccessToken temporary failure', { status, errorCode });
      return fallback();
    }
    tokenDebugLog('getValidAccessToken permanent failure', { status, errorCode });
    await logoutTellingWhy();
    return permanentFailure;
  }

  function logoutTellingWhy(): Promise<void> {
    // The sign-out comes first, so the page is already signed out when the alert opens. The alert
    // is not awaited, so callers do not hang until the user closes it.
    const ended = logout();
    void uiAlert({ title: translate('auth.sessionExpired') });
    return ended;
  }

  // ---- The host ----

  function currentAuthenticationState(): AuthenticationState {
    const { accessToken, expiresAt } = tokens.value;
    const accountId = jwtSubject(accessToken);
    // The host needs an account and an expiry time. A token lacking either is reported as signed
    // out, whereas an expired one with a refresh token still counts as signed in.
    if (accessToken === null || !accountId || expiresAt === null || !isSignedIn(tokens.value)) {
      return { state: 'unauthenticated' };
    }
    return { state: 'authenticated', accountId, expiresAt: new Date(expiresAt).toISOString(), accessToken };
  }

  /** What the user does on this computer alone does not wait for a service that gives no answer. */
  async function ensureLocalCliAuthentication(force = false): Promise<boolean> {
    // Remembered to tell afterwards whether a renewal took place. If the token changed,
    // `applyTokenResponse` has already informed the host and its last result is enough; otherwise
    // the host is told now.
    const { accessToken } = tokens.value;
    const late = { success: false, error: 'temporary' } as const;
    const result = await boundedWait(getValidAccessToken(force), renewalWait).catch(() => late);
    if (result.success) return result.token === accessToken ? host.sync() : host.lastSync();
    // The renewal failed or took too long, but the user is still signed in, so the host gets the
    // present state, even with an expired token.
    if (result.error === 'temporary' && isAuthenticated.value) return host.sync();
    host.errorCode.value =
      result.error === 'temporary' ? 'authentication_verification_unavailable' : 'authentication_required';
    return false;
  }

  const unsubscribe = getOptionalPlatformAdapter()?.remoteAccess.onAuthenticationRefresh?.((request) => {
    // A request for an account other than the present one is ignored.
    if (request.accountId === userId.value) void ensureLocalCliAuthentication(request.forceRefresh);
  });
  onScopeDispose(() => unsubscribe?.());

  // ---- Signing out ----

  let signedOut: Promise<void> = Promise.resolve();

  /** The page is signed out when this returns; the promise settles when the host and the connections have followed. */
  function logout(): Promise<void> {
    const { accessToken, refreshToken } = tokens.value;
    const wasPending = deviceRegistrationPending.value;
    // Stands before the early return, so that a sign-out without tokens still cancels a sign-in
    // under way.
    grants.renew();
    registration.value = 'none';
    // A repeated call gets the promise of the sign-out already running instead of starting
    // another.
    if (accessToken === null && refreshToken === null) return signedOut;
    logTokensCleared({
      hadAccess: accessToken !== null,
      hadRefresh: refreshToken !== null,
      deviceRegistrationPending: wasPending,
    });
    // Must precede the steps below: listeners to the end of the account find nobody signed in, and
    // the host reads this ref when its turn comes.
    tokens.value = noTokens;
    forgetTokens();
    const accountEnded = endAccount();
    dropTraceReportQueue();
    // A failure of either part does not reject the promise, so callers can await it without
    // handling errors.
    signedOut = Promise.allSettled([accountEnded, host.sync()]).then(() => {});
    return signedOut;
  }

  // The tokens leave the store only as computed values, so outside code cannot replace them
  // without the saving and host updates done here.
  return {
    accessToken: computed(() => tokens.value.accessToken),
    refreshToken: computed(() => tokens.value.refreshToken),
    expiresAt: computed(() => tokens.value.expiresAt),
    refreshAt: computed(() => tokens.value.refreshAt),
    loading,
    isAuthenticated,
    isSignedOut,
    userId,
    deviceRegistrationPending,
    canBootstrapAuthenticatedData,
    localCliAuthenticationGeneration: host.generation,
    localCliAuthenticationErrorCode: host.errorCode,
    ...oneTimeCode,

    restore,
    loginWithOtp,
    oauthLogin,
    wechatLogin,
    beginDeviceRegistration,
    completeDeviceRegistration,
    cancelDeviceRegistration,
    getToken,
    getValidAccessToken,
    initializeLocalCliAuthentication: host.initialize,
    ensureLocalCliAuthentication,
    logout,
  };
});

/**
 * An expired access token with a refresh token is signed in, and without one it is not. A refresh
 * token alone does not count either.
 */
const isSignedIn = (tokens: AuthTokens): boolean =>
  tokens.accessToken !== null && (tokens.refreshToken !== null || isUsable(tokens));

/**
 * At the exact millisecond of `expiresAt` the token is already unusable; one without a known
 * expiry is used until the service refuses it.
 */
const isUsable = ({ accessToken, expiresAt }: AuthTokens): boolean =>
  accessToken !== null && (expiresAt === null || expiresAt > Date.now());
