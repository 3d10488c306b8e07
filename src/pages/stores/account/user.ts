/*
 * Keeps the profile of the signed-in user and derives the shown name, picture address and initial
 * from it. `fetchProfile` puts the answer of the service in its place, and a picture that does not
 * load leads back to it, within limits. When the account ends the profile is emptied, and an
 * answer that comes later is dropped.
 */
import { defineStore } from 'pinia';
import { computed, ref } from 'vue';
import { apiClient } from '#pages/client/index.ts';
import { accountTicket, onAccountEnd } from '#pages/kit/account-scope.ts';
import { serverContentUrl } from '#pages/kit/service-origin.ts';

export interface AccountProfile {
  readonly displayName: string;
  readonly email: string;
  readonly avatarUrl: string | null;
}

/** The signed-in user as menus and messages show them. */
export const useUserStore = defineStore('user', () => {
  const profile = ref<AccountProfile | null>(null);
  const loading = ref(false);
  /** A picture that does not load is asked for anew only once. */
  let triedAvatarUrl: string | null = null;
  /** Some services name it anew in each answer. */
  let tries: readonly number[] = [];

  const avatarUrl = computed(() => serverContentUrl(profile.value?.avatarUrl));

  /** False on a failure, and when the user has changed meanwhile. */
  async function fetchProfile(): Promise<boolean> {
    const account = accountTicket();
    loading.value = true;
    try {
      const answer = await apiClient.get<AccountProfile>('/account-self-service/profile');
      if (!account.isCurrent) return false;
      const { email, avatarUrl: picture } = profile.value ?? {};
      // Another user or picture deserves a try of its own, so the remembered address is forgotten.
      if (email !== answer.email || picture !== answer.avatarUrl) triedAvatarUrl = null;
      profile.value = answer;
      return true;
    } catch (error) {
      if (account.isCurrent) console.error('Failed to fetch user profile:', error);
      return false;
    } finally {
      if (account.isCurrent) loading.value = false;
    }
  }

  async function refreshProfileOnAvatarError(): Promise<void> {
    const broken = avatarUrl.value;
    tries = tries.filter((time) => Date.now() - time < 60_000);
    // Failures with new addresses at 0, 10 and 20 s use up the three tries. One at 30 s is
    // ignored; at 61 s the first has dropped out, and the profile is fetched again.
    if (!broken || broken === triedAvatarUrl || tries.length >= 3) return;
    // Noted before the wait, so that further failures of the same address meanwhile ask nothing.
    triedAvatarUrl = broken;
    tries = [...tries, Date.now()];
    await fetchProfile();
  }

  function setProfile(next: AccountProfile | null): void {
    triedAvatarUrl = null;
    profile.value = next;
  }

  function reset(): void {
    setProfile(null);
    loading.value = false;
  }
  onAccountEnd(reset);

  return {
    profile,
    loading,
    username: computed(() => profile.value?.displayName || profile.value?.email || 'User'),
    avatarUrl,
    avatarInitial: computed(() => firstCharacter(profile.value?.displayName || profile.value?.email || 'U')),
    fetchProfile,
    refreshProfileOnAvatarError,
    setProfile,
    reset,
  };
});

/**
 * `Array.from` splits by code points, so an emoji at the start is not cut in half.
 */
const firstCharacter = (text: string): string => (Array.from(text)[0] ?? '').toUpperCase();
