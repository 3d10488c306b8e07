import { defineStore } from 'pinia';
import { computed, shallowReactive, shallowRef } from 'vue';
import { questionsTo, type SignInOptions } from '#pages/client/host-mirror.ts';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import { type LocalPluginState, localPluginErrorCodes } from '#shared-types/local-plugins.ts';
import { accountTicket, onAccountEnd } from '#pages/kit/account-scope.ts';
import { type MessageKey, translate } from '#pages/messages/locale.ts';
import { getLocalPluginsBridge } from '#pages/platform/index.ts';

/** Failures that may be over at the next try. */
const passing = ['local_plugin_catalog_unavailable', 'local_plugin_auth_required'];

export type LocalPluginAction = 'install' | 'enable' | 'disable' | 'update' | 'uninstall';

export function localPluginErrorKey(code?: string): MessageKey {
  if (code === 'authentication_required') return 'localPlugins.errors.local_plugin_auth_required';
  return `localPlugins.errors.${localPluginErrorCodes.find((known) => known === code) ?? 'unknown'}`;
}

/** The local plugins as the host knows them. A failed action is told wherever the user is. */
export const useLocalPluginsStore = defineStore('local-plugins', () => {
  const ask = questionsTo(getLocalPluginsBridge);
  const states = shallowRef<readonly LocalPluginState[]>();
  /** Why the last listing has failed. */
  const listError = shallowRef<{ readonly code?: string }>();
  /** Whether the service was not there to say what it offers, or to let the user have it. */
  const isIncomplete = computed(
    () =>
      listError.value !== undefined ||
      (states.value ?? []).some(
        ({ catalogStatus, operation }) =>
          catalogStatus === 'catalog_unavailable' || passing.includes(operation.error?.code ?? ''),
      ),
  );
  /** What this page waits for, by plugin. */
  const pendingActions = shallowReactive(new Map<string, LocalPluginAction>());
  /** Heard since the list was asked for: newer than what it will say. */
  let news: LocalPluginState[] = [];
  let unfollow: (() => void) | undefined;

  function show(...next: readonly LocalPluginState[]): void {
    states.value = [...new Map(next.map((state) => [state.pluginId, state])).values()];
  }

  function hear(state: LocalPluginState): void {
    news.push(state);
    show(...(states.value ?? []), state);
  }

  async function load(options?: SignInOptions): Promise<void> {
    const ownNews: LocalPluginState[] = (news = []);
    const answer = await ask((api) => {
      unfollow ??= api.subscribe(hear);
      return api.listStates();
    }, options);
    if (!answer || news !== ownNews) return;
    listError.value = answer.ok ? undefined : answer.error;
    if (answer.ok) show(...answer.data, ...ownNews);
  }

  async function run(pluginId: string, action: LocalPluginAction): Promise<void> {
    if (pendingActions.has(pluginId)) return;
    const account = accountTicket();
    pendingActions.set(pluginId, action);
    const operation = { pluginId, operationId: crypto.randomUUID() };
    const answer = await ask((api) =>
      action === 'enable' || action === 'disable'
        ? api.setEnabled({ ...operation, enabled: action === 'enable' })
        : api[action](operation),
    );
    if (!account.isCurrent) return;
    pendingActions.delete(pluginId);
    if (answer?.ok) hear(answer.data);
    const error = answer?.ok ? answer.data.operation.error : answer?.error;
    if (error) uiToast.error(translate(localPluginErrorKey(error.code)));
  }

  onAccountEnd(() => {
    unfollow?.();
    unfollow = states.value = listError.value = undefined;
    pendingActions.clear();
  });

  return { states, listError, isIncomplete, pendingActions, load, run };
});
