import { onMounted } from 'vue';
import { useRoute, useRouter, type LocationQuery, type RouteLocationRaw } from 'vue-router';
import { useAuthStore } from '#pages/auth/index.ts';
import { readStored, writeStored } from '#pages/kit/page-storage.ts';

type Reason = 'oauth_cancelled' | 'oauth_session_lost' | 'state_mismatch' | 'oauth_failed';

const setup = '/setup';
const loginWith = (error: Reason): RouteLocationRaw => ({ name: 'login', query: { error } });

/** A new account finds every page begun anew, and so this one, which is still at work. */
let isAtWork = false;

/** Ends a sign-in that a provider has sent back to this page; its address does not stay in the history. */
export function useOAuthCallback(complete: (query: LocationQuery) => Promise<RouteLocationRaw | undefined>): void {
  const { query } = useRoute();
  const router = useRouter();
  onMounted(async () => {
    if (isAtWork) return;
    isAtWork = true;
    try {
      const target = await complete(query);
      if (target) await router.replace(target);
    } finally {
      isAtWork = false;
    }
  });
}

export async function completeGoogleSignIn({ error, code, state }: LocationQuery): Promise<RouteLocationRaw> {
  const sentState = takeStored('oauth_state');
  const codeVerifier = takeStored('oauth_code_verifier');
  if (error === 'access_denied') return loginWith('oauth_cancelled');
  if (!sentState || !codeVerifier) return loginWith('oauth_session_lost');
  if (!isText(code) || state !== sentState) return loginWith('state_mismatch');
  try {
    await useAuthStore().oauthLogin('google', code, codeVerifier);
    return setup;
  } catch {
    return loginWith('oauth_failed');
  }
}

/** Inside a frame the page around it does the rest. */
export async function completeWeChatSignIn(query: LocationQuery): Promise<RouteLocationRaw | undefined> {
  const { error = null, auth_code: authCode = null, state = null } = query;
  if (window.parent !== window) {
    window.parent.postMessage({ type: 'wechat-auth', authCode, state, error }, location.origin);
    return undefined;
  }
  const sentState = takeStored('wechat_oauth_state');
  if (error) return loginWith(error === 'user_denied' ? 'oauth_cancelled' : 'oauth_failed');
  if (!sentState || state !== sentState) return loginWith('state_mismatch');
  const isSignedIn =
    isText(authCode) &&
    (await useAuthStore()
      .wechatLogin(authCode)
      .catch(() => false));
  return isSignedIn ? setup : loginWith('oauth_failed');
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';

/** What one attempt has stored never serves a second one. */
function takeStored(key: string): string | null {
  const value = readStored(key, 'page');
  writeStored(key, null, 'page');
  return value;
}
