/*
 * Tracks whether a messenger platform is linked and offers the way to unlink it. Bindings come
 * from the shared store, while the platform's own configuration calls come in through `bot`.
 * Loading starts as soon as useImLink is called and ends in "linked", "config" or "failed"; a
 * failed read is repeated through readAgainWhile. Unlinking asks the user, removes what is there
 * and loads again.
 */
import { computed, reactive, ref } from 'vue';
import { readAgainWhile } from '#pages/kit/recovery.ts';
import { uiConfirm, uiToast } from '#pages/kit/ui-feedback.ts';
import { translate } from '#pages/messages/locale.ts';
import type { ImPlatform } from '#pages/workspace/im-binding-api.ts';
import { useImBindingStore } from '#pages/workspace/im-binding-store.ts';

interface Bot<Config> {
  readonly platformName: () => string;
  /** For a bot that nobody is bound to. */
  readonly name: string;
  readonly readConfig: () => Promise<Config | null>;
  readonly deleteConfig: () => Promise<unknown>;
  readonly isActive: (config: Config) => boolean;
}

export type ImLink = ReturnType<typeof useImLink>;

/** Whether the user reaches the main agent through a messenger, and the way to end it. */
export function useImLink<Config>(platform: ImPlatform, bot: Bot<Config>) {
  const store = useImBindingStore();
  const binding = computed(() => store.getBindingByPlatform(platform));
  const state = ref<'loading' | 'failed' | 'config' | 'linked'>('loading');

  function load(): Promise<void> {
    state.value = 'loading';
    return read();
  }

  // Leaves the state alone until there is a result, so a repeat after a failure keeps showing
  // "failed" and not "loading".
  async function read(): Promise<void> {
    try {
      await store.fetchBindings(platform);
    } catch {
      state.value = 'failed';
      return;
    }
    // A binding settles the matter without the configuration. If reading that fails, it counts as
    // absent and the state becomes "config", which is not retried.
    const config = binding.value ? null : await bot.readConfig().catch(() => null);
    state.value = binding.value || (config && bot.isActive(config)) ? 'linked' : 'config';
  }
  void load();
  readAgainWhile(() => state.value === 'failed', read);

  /** Asks first. A bot that stays set up would go on answering, so it goes with the binding. */
  async function unlink(): Promise<void> {
    const { platformUsername, externalUserId } = binding.value ?? {};
    const account = platformUsername || externalUserId || bot.name;
    const isDone = await uiConfirm({
      title: translate('imBinding.unbindConfirmTitle'),
      message: translate('imBinding.unbindWarning', { platform: bot.platformName(), account }),
      confirmText: translate('imBinding.card.unlink'),
      confirmTone: 'danger',
      async onConfirm() {
        try {
          // Read when the user confirms and kept, as unbinding may empty `binding` before the next
          // line tests it. With a binding, the configuration is deleted only if one is found;
          // without one, it is deleted straight away.
          const bound = binding.value;
          if (bound) await store.unbind(bound.id);
          if (!bound || (await bot.readConfig())) await bot.deleteConfig();
        } catch (error) {
          uiToast.error(translate('imBinding.unbindFailed'));
          // Passes the failure on to uiConfirm and skips the success toast.
          throw error;
        }
        uiToast.success(translate('imBinding.unbindSuccess'));
      },
    });
    if (isDone) await load();
  }

  return reactive({ platform, binding, state, load, unlink });
}
