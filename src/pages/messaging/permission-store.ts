/*
 * Holds how far the user may go with action cards, as one global level and exceptions for single
 * channels. The service's own words for levels are translated on arrival, and the rest of the code
 * sees only the three levels. `usePermissionStore` answers for a given channel, and
 * `useChannelPermission` applies it reactively to the current one.
 */
import { defineStore } from 'pinia';
import { computed, ref, shallowRef } from 'vue';
import { apiClient } from '#pages/client/index.ts';
import { accountTicket, onAccountEnd } from '#pages/kit/account-scope.ts';
import { useChannelStore } from './channels/channel-store.ts';

/** Each allows what the ones before it allow. */
export type PermissionLevel = 'read' | 'suggest' | 'prepare_card';

interface Grant<Level> {
  readonly channelId: string;
  readonly level: Level;
}
interface PermissionAnswer {
  readonly globalLevel: string;
  readonly grants?: readonly Grant<string>[] | null;
}

const levels: Readonly<Record<string, PermissionLevel>> = {
  suggest: 'suggest',
  execute_approved: 'prepare_card',
  prepare_card: 'prepare_card',
};
/**
 * An unknown or empty level gives the least right, `read`, so a word the table lacks can never
 * widen what is allowed.
 */
const levelOf = (serviceLevel: string): PermissionLevel => levels[serviceLevel] ?? 'read';

/** What the user may do with the action cards of agents. */
export const usePermissionStore = defineStore('permission', () => {
  const globalLevel = ref<PermissionLevel>('read');
  const grants = shallowRef<readonly Grant<PermissionLevel>[]>([]);
  const loading = ref(false);

  /** Never fails: whoever cannot be asked for may only read. Answers whether the service has told. */
  async function fetchPermissions(): Promise<boolean> {
    const account = accountTicket();
    loading.value = true;
    const answer = await apiClient.get<PermissionAnswer>('/permission/my').catch(() => null);
    // The account ended while the request was under way. `reset` has already cleared the state,
    // and this answer must not be written into the next account's.
    if (!account.isCurrent) return false;
    globalLevel.value = levelOf(answer?.globalLevel ?? '');
    // A failed request or missing grants give an empty list, which also removes the exceptions
    // known before.
    grants.value = (answer?.grants ?? []).map(({ channelId, level }) => ({ channelId, level: levelOf(level) }));
    loading.value = false;
    return answer !== null;
  }

  // A grant replaces the global level in both directions: with `prepare_card` globally and `read`
  // for a channel, that channel is read-only.
  const getChannelLevel = (channelId: string): PermissionLevel =>
    grants.value.find((grant) => grant.channelId === channelId)?.level ?? globalLevel.value;
  const levelIn = (channelId?: string | null): PermissionLevel =>
    channelId ? getChannelLevel(channelId) : globalLevel.value;

  function reset(): void {
    globalLevel.value = 'read';
    grants.value = [];
    loading.value = false;
  }
  onAccountEnd(reset);

  return {
    globalLevel,
    grants,
    loading,
    currentLevel: computed(() => globalLevel.value),
    fetchPermissions,
    getChannelLevel,
    // Anything above `read` passes, so `prepare_card` includes suggesting. Without a channel the
    // global level decides.
    canSuggest: (channelId?: string | null) => levelIn(channelId) !== 'read',
    canPrepareCard: (channelId?: string | null) => levelIn(channelId) === 'prepare_card',
    reset,
  };
});

/** In the channel that is open. */
export function useChannelPermission() {
  const permissions = usePermissionStore();
  const channels = useChannelStore();
  // While no channel is open the global level stands in.
  const currentLevel = computed(() =>
    channels.currentChannelId ? permissions.getChannelLevel(channels.currentChannelId) : permissions.currentLevel,
  );
  return {
    currentLevel,
    canSuggest: computed(() => permissions.canSuggest(channels.currentChannelId)),
    canPrepareCard: computed(() => permissions.canPrepareCard(channels.currentChannelId)),
    isReadOnly: computed(() => currentLevel.value === 'read'),
  };
}
