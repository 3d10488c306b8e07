/*
 * Completes a Google or WeChat sign-in when the provider sends the browser back. The query goes to
 * the function of the provider, which compares it with what was stored before the redirect and
 * then signs in. Its result decides the next route: /setup, or the login page with the failure
 * code in its query and a toast. A WeChat answer inside a frame leaves this path at once and is
 * posted to the parent window.
 */
import { onMounted } from 'vue';
import { useRoute, useRouter, type LocationQuery } from 'vue-router';
import { useAuthStore } from '#pages/auth/index.ts';
import { readStored, writeStored } from '#pages/kit/page-storage.ts';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import { translate } from '#pages/messages/locale.ts';

export type OAuthProvider = 'google' | 'wechat';
type Failure = 'oauth_cancelled' | 'oauth_session_lost' | 'state_mismatch' | 'oauth_failed';

const signIns = { google: signInWithGoogle, wechat: signInWithWeChat };
const failureKeys = { google: 'auth.googleError', wechat: 'auth.wechatError' };

/** A new account finds every page begun anew, and so this one, which is still at work. */
let isAtWork = false;

/** Ends a sign-in that a provider has sent back to this page; its address does not stay in the history. */
export function useOAuthCallback(provider: OAuthProvider): void {
  const { query } = useRoute();
  const router = useRouter();
  onMounted(async () => {
    // Outside a frame, window.parent is the window itself. Inside one, the stored state is left
    // untaken and the route stays.
    if (provider === 'wechat' && window.parent !== window) return tellFrameOwner(query);
    if (isAtWork) return;
    isAtWork = true;
    try {
      const error = await signIns[provider](query);
      if (error) uiToast.error(translate(error === 'oauth_cancelled' ? 'auth.oauthCancelled' : failureKeys[provider]));
      await router.replace(error ? { name: 'login', query: { error } } : '/setup');
    } finally {
      // Runs after a throw too; a flag left standing would make later callbacks return without
      // doing anything.
      isAtWork = false;
    }
  });
}

async function signInWithGoogle({ error, code, state }: LocationQuery): Promise<Failure | undefined> {
  // Both values are taken before the first return, so a cancelled attempt leaves neither behind.
  const sentState = takeStored('oauth_state');
  const codeVerifier = takeStored('oauth_code_verifier');
  if (error === 'access_denied') return 'oauth_cancelled';
  if (!sentState || !codeVerifier) return 'oauth_session_lost';
  // Any error but 'access_denied' arrives here as well: without a code, 'server_error' ends as a
  // state mismatch.
  if (!isText(code) || state !== sentState) return 'state_mismatch';
  return failureOf(useAuthStore().oauthLogin('google', code, codeVerifier));
}

async function signInWithWeChat({ error, auth_code: code, state }: LocationQuery): Promise<Failure | undefined> {
  const sentState = takeStored('wechat_oauth_state');
  // The error is judged before the state, so 'user_denied' counts as cancelled even when nothing
  // was stored.
  if (error) return error === 'user_denied' ? 'oauth_cancelled' : 'oauth_failed';
  if (!sentState || state !== sentState) return 'state_mismatch';
  return isText(code) ? failureOf(useAuthStore().wechatLogin(code)) : 'oauth_failed';
}

/**
 * A rejection and an answer of false both become 'oauth_failed'.
 */
async function failureOf(signIn: Promise<boolean>): Promise<Failure | undefined> {
  return (await signIn.catch(() => false)) ? undefined : 'oauth_failed';
}

/**
 * Missing parameters are sent as null. The browser delivers the message only if the parent has the
 * same origin as this page.
 */
function tellFrameOwner({ error = null, auth_code: authCode = null, state = null }: LocationQuery): void {
  window.parent.postMessage({ type: 'wechat-auth', authCode, state, error }, location.origin);
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';

/** What one attempt has stored never serves a second one. */
function takeStored(key: string): string | null {
  const value = readStored(key, 'page');
  writeStored(key, null, 'page');
  return value;
}
