/*
 * Signs the user in with Google through the desktop's OAuth bridge and returns the code with what
 * is needed to redeem it. The settings are fetched from the service first, then the bridge opens
 * the browser. Both start and cancel renew the shared scope, so an attempt that was overtaken
 * while it waited for the settings stops before the browser opens.
 */
import { Scope } from '#app-shared/base/scope.ts';
import { apiClient } from '#pages/client/api-client.ts';
import { pageBridge, type GoogleAuthorization } from '../platform-adapter.ts';

interface GoogleOAuthConfig {
  readonly enabled: boolean;
  readonly clientId: string;
  readonly prompt: string;
}

const attempts = new Scope();

/** Lets the user agree in the browser of the system. */
export async function startGoogleOAuth(): Promise<GoogleAuthorization> {
  const oauth = pageBridge().varlune?.oauth;
  if (!oauth) throw new Error('OAuth is not available outside the desktop shell');
  const own = attempts.renew();
  const { clientId, prompt } = await fetchGoogleOAuthConfig();
  // Has to stand between the fetch and oauth.start: a cancel during the fetch finds no browser
  // flow to stop yet.
  if (!own.isCurrent) throw new Error('user_cancelled');
  const answer = await oauth.start('google', clientId, prompt);
  if (!answer.success) throw new Error(answer.reason || 'server_error');
  const { code, codeVerifier, redirectUri } = answer;
  return { code, codeVerifier, redirectUri };
}

export async function cancelGoogleOAuth(): Promise<void> {
  // Renewed before the bridge is called, so it takes effect even where there is no bridge.
  attempts.renew();
  await pageBridge().varlune?.oauth.cancel();
}

export async function fetchGoogleOAuthConfig(): Promise<GoogleOAuthConfig> {
  const config = await apiClient
    .get<Partial<GoogleOAuthConfig> | undefined>('/auth/oauth-config/google', { cache: 'no-store' })
    .catch(() => undefined);
  const { enabled, clientId, prompt } = config ?? {};
  // A failed request, an empty answer and a field of the wrong type all end here, apart from a
  // service that has the sign-in switched off.
  if (typeof enabled !== 'boolean' || typeof clientId !== 'string' || typeof prompt !== 'string') {
    throw new Error('oauth_config_unavailable');
  }
  if (!enabled || clientId.trim() === '') throw new Error('oauth_not_configured');
  return { enabled, clientId, prompt };
}
