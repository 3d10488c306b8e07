/*
 * Fetches the subscription's key and keeps it, with its display state, at module level, so that
 * every page using it shares one copy. Asking stores the answer before trying to show it, which
 * lets an answer survive a page that closed meanwhile. The next reveal then shows the stored key
 * without a request.
 */
import { shallowRef } from 'vue';
import { accountTicket, onAccountEnd } from '#pages/kit/account-scope.ts';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import { translate } from '#pages/messages/locale.ts';
import type { RevealedCredential } from '#pages/stores/billing/subscription-api.ts';
import { useSubscriptionStore } from '#pages/stores/billing/subscription.ts';

/**
 * The service gives it out once. It outlives a page that was left before it could be shown; afterwards it is forgotten
 * with the page.
 */
const credential = shallowRef<RevealedCredential | null>(null);
const isRevealing = shallowRef(false);
const isShown = shallowRef(false);
/**
 * Tells a key that was seen from one that only arrived; only the former may be dropped on leaving.
 */
let wasShown = false;

function forget(): void {
  credential.value = null;
  isShown.value = wasShown = false;
}
onAccountEnd(() => {
  forget();
  isRevealing.value = false;
});

export function useCredential() {
  const store = useSubscriptionStore();
  let isPageOpen = true;

  function show(): void {
    if (!isPageOpen) return;
    isShown.value = wasShown = true;
  }

  async function ask(): Promise<void> {
    const account = accountTicket();
    isRevealing.value = true;
    const revealed = await store.revealCredential();
    // When the account ended during the wait, the flags were already reset and may belong to a
    // newer request.
    if (!account.isCurrent) return;
    isRevealing.value = false;
    if (!revealed) return;
    credential.value = revealed;
    show();
  }

  async function reveal(): Promise<void> {
    if (credential.value) return show();
    const account = accountTicket();
    await ask();
    if (credential.value || !account.isCurrent) return;
    // No key and no error means that the service had none left to give.
    if (store.error) uiToast.error(store.error.message);
    else uiToast.warn(translate('subscription.credentialAlreadyRevealed'));
  }

  return {
    credential,
    isRevealing,
    isShown,
    reveal,
    /** There is another subscription, with a key of its own. */
    revealNew(): void {
      forget();
      void ask();
    },
    leave(): void {
      isPageOpen = false;
      if (wasShown) forget();
    },
  };
}
