import { defineStore } from 'pinia';
import { ref } from 'vue';

/** The sign-in panel over the page. */
export const useLoginDialogStore = defineStore('loginDialog', () => {
  const isOpen = ref(false);
  const redirectAfterLogin = ref<string | null>(null);

  /** `redirect` is the address that the user wanted to see. */
  function open(redirect: string | null = null): void {
    redirectAfterLogin.value = redirect;
    isOpen.value = true;
  }

  function close(): void {
    isOpen.value = false;
    redirectAfterLogin.value = null;
  }

  function takeRedirectAfterLogin(): string | null {
    const redirect = redirectAfterLogin.value;
    redirectAfterLogin.value = null;
    return redirect;
  }

  return { isOpen, redirectAfterLogin, open, close, takeRedirectAfterLogin };
});
