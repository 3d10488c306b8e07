/*
 * Keeps the messenger bindings and the configurations of both bots for the signed-in account.
 * Reads and changes go through the API module, and what they answer replaces the held value as a
 * whole, as the refs are shallow. News of a changed binding comes in through
 * `handleImBindingStatusChanged`. At the end of the account everything held is cleared.
 */
import { defineStore } from 'pinia';
import { ref, shallowRef, type ShallowRef } from 'vue';
import { newestAnswer } from '#pages/client/service-answers.ts';
import { answerForAccount, onAccountEnd } from '#pages/kit/account-scope.ts';
import {
  imBindingApi,
  type ImBinding,
  type ImPlatform,
  type TelegramBotConfig,
  type WeChatBotConfig,
} from './im-binding-api.ts';

interface StatusNews {
  /** "bound", "unbound" or "failed". */
  readonly status: string;
  readonly imBindingId: string;
}

/** The messengers through which the user reaches the main agent. Operations fail when the service does. */
export const useImBindingStore = defineStore('imBinding', () => {
  const bindings = shallowRef<readonly ImBinding[]>([]);
  const loading = ref(false);
  const telegramBotConfig = shallowRef<TelegramBotConfig | null>(null);
  const wechatBotConfig = shallowRef<WeChatBotConfig | null>(null);
  const answers = newestAnswer();

  async function fetchBindings(platform?: ImPlatform): Promise<void> {
    // Taken before the request, so that of two overlapping reads only the newer one may set the
    // list, whichever answers last.
    const isNews = answers();
    loading.value = true;
    try {
      const list = await answerForAccount(imBindingApi.getBindings(platform));
      if (isNews()) bindings.value = list;
    } finally {
      loading.value = false;
    }
  }

  // The list is read again only after the service has agreed. If it refuses, the error reaches the
  // caller and the list stays as it was.
  async function unbind(id: string): Promise<void> {
    await answerForAccount(imBindingApi.unbind(id));
    await fetchBindings();
  }

  // The news carries only an id, so a new binding has to be fetched. A removed one can be dropped
  // from the list without a request, and an unknown id changes nothing.
  async function handleImBindingStatusChanged({ status, imBindingId }: StatusNews): Promise<void> {
    if (status === 'bound' || status === 'failed') await fetchBindings();
    if (status === 'unbound') bindings.value = bindings.value.filter(({ id }) => id !== imBindingId);
  }

  /** An answer without content is no configuration. */
  async function keep<Config>(held: ShallowRef<Config | null>, answer: Promise<Config | undefined | void>) {
    // The value is set only once the answer is there, so a failed request keeps the earlier
    // configuration. The caller gets the same value that is held.
    return (held.value = (await answerForAccount(answer)) || null);
  }

  function reset(): void {
    bindings.value = [];
    loading.value = false;
    telegramBotConfig.value = wechatBotConfig.value = null;
  }
  onAccountEnd(reset);

  return {
    bindings,
    loading,
    telegramBotConfig,
    wechatBotConfig,
    fetchBindings,
    startTelegramBinding: imBindingApi.startTelegramBinding,
    startWechatBinding: imBindingApi.startWechatBinding,
    unbind,
    handleImBindingStatusChanged,
    // Gives undefined both when the platform has no binding and when it has one with a status
    // other than "bound".
    getBindingByPlatform: (platform: ImPlatform) =>
      bindings.value.find((binding) => binding.platform === platform && binding.status === 'bound'),
    fetchTelegramBotConfig: () => keep(telegramBotConfig, imBindingApi.getTelegramBotConfig()),
    saveTelegramBotConfig: (...body: Parameters<typeof imBindingApi.saveTelegramBotConfig>) =>
      keep(telegramBotConfig, imBindingApi.saveTelegramBotConfig(...body)),
    // Goes through `keep` like the reads: an answer without content sets the held configuration to
    // null.
    deleteTelegramBotConfig: () => keep(telegramBotConfig, imBindingApi.deleteTelegramBotConfig()),
    validateBotToken: imBindingApi.validateBotToken,
    fetchWeChatBotConfig: () => keep(wechatBotConfig, imBindingApi.getWeChatBotConfig()),
    saveWeChatBotConfig: (...body: Parameters<typeof imBindingApi.saveWeChatBotConfig>) =>
      keep(wechatBotConfig, imBindingApi.saveWeChatBotConfig(...body)),
    deleteWeChatBotConfig: () => keep(wechatBotConfig, imBindingApi.deleteWeChatBotConfig()),
    reset,
  };
});
