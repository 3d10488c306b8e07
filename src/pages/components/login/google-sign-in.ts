import { onBeforeUnmount, ref } from 'vue';
import { getPlatformAdapter, type GoogleAuthorization } from '#pages/platform/index.ts';

/** A build for another authority names its own address. */
const authorizationEndpoint: string =
  import.meta.env?.VITE_GOOGLE_AUTHORIZATION_ENDPOINT ?? 'https://accounts.google.com/o/oauth2/v2/auth';
const probeLimit = 3000;

const messageKeys: Readonly<Record<string, string>> = {
  user_cancelled: 'auth.oauthCancelled',
  timeout: 'auth.oauthLoginTimeout',
  oauth_config_unavailable: 'auth.oauthConfigUnavailable',
  oauth_not_configured: 'auth.oauthNotConfigured',
};
export const oauthErrorMessageKey = (reason: string): string => messageKeys[reason] ?? 'auth.googleError';

/** Google's part of the sign-in, for the time of a component: nothing goes on in the browser once it is gone. */
export function useGoogleSignIn() {
  const isReachable = ref(false);
  const isUnderWay = ref(false);
  let isGone = false;

  fetch(authorizationEndpoint, { method: 'HEAD', mode: 'no-cors', signal: AbortSignal.timeout(probeLimit) }).then(
    () => (isReachable.value = true),
    () => {},
  );
  onBeforeUnmount(() => {
    isGone = true;
    if (isUnderWay.value) void getPlatformAdapter().cancelGoogleOAuth();
  });

  /** `signIn` gets what Google has granted, unless the component is gone by then. */
  async function run(signIn: (granted: GoogleAuthorization) => Promise<void>): Promise<void> {
    isUnderWay.value = true;
    try {
      const granted = await getPlatformAdapter().startGoogleOAuth();
      if (!isGone) await signIn(granted);
    } finally {
      isUnderWay.value = false;
    }
  }

  return { isReachable, isUnderWay, run };
}
