import { defineStore } from 'pinia';
import { computed, ref, shallowRef } from 'vue';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import { createInitialUpdateState, type UpdateState } from '#shared-types/updates.ts';
import { translate } from '#pages/messages/locale.ts';
import { getPlatformAdapter } from '#pages/platform/index.ts';
import { isEndAgreed } from './unfinished-work.ts';

/** The host's search for a new version of the program, as the pages see it. It belongs to no account. */
export const useUpdateStore = defineStore('update', () => {
  const platform = getPlatformAdapter();
  const state = shallowRef<UpdateState>(createInitialUpdateState());
  const initialized = ref(false);
  const optionalPromptDismissed = ref(false);

  const updateInfo = computed(() => state.value.updateInfo);
  const isReady = computed(() => state.value.status === 'ready');
  const isMandatory = computed(() => updateInfo.value?.isMandatory ?? false);

  function take(next: UpdateState): void {
    if (next.updateInfo?.latestVersion !== updateInfo.value?.latestVersion) optionalPromptDismissed.value = false;
    state.value = next;
  }

  let isPushed = false;
  platform.onUpdateStateChanged((pushed) => {
    isPushed = true;
    take(pushed);
  });
  void platform
    .getUpdateState()
    .then((read) => isPushed || take(read))
    .catch(() => {})
    .finally(() => (initialized.value = true));

  return {
    state,
    initialized,
    optionalPromptDismissed,
    status: computed(() => state.value.status),
    updateInfo,
    downloadProgress: computed(() => state.value.progressPercent),
    errorMessage: computed(() => state.value.errorMessage),
    isMandatory,
    isReady,
    shouldShowMandatoryPrompt: computed(() => isReady.value && isMandatory.value),
    shouldShowOptionalPrompt: computed(() => isReady.value && !isMandatory.value && !optionalPromptDismissed.value),

    /** For somebody who asked: that there is none is told too. */
    async checkForUpdate(): Promise<void> {
      take(await platform.checkForUpdate());
      if (state.value.checkOutcome === 'up_to_date') uiToast.success(translate('update.upToDate'));
    },
    retryDownload: async () => take(await platform.retryUpdateDownload()),
    /** Fails when the program goes on as it is. */
    installAndRestart: () => platform.installUpdate(),
    /** The same for a version that can wait until the work under way has ended. */
    async installAndRestartIfAgreed(): Promise<void> {
      const words = translate('update.installNow');
      if (await isEndAgreed({ title: words, confirmText: words })) await platform.installUpdate();
    },
    exitForMandatoryUpdate: () => platform.exitForMandatoryUpdate(),
    dismissOptionalPrompt: () => void (optionalPromptDismissed.value = true),
  };
});
