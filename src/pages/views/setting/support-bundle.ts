/*
 * Asks the user to confirm a support report, hands the request to the host and turns the host's
 * news into state and toasts. The confirmation runs report, which puts a new request id into
 * progress; the listener then compares the id of arriving news with it. A refused request and a
 * report that breaks off later both end in fail, an arrived one in complete, and both of these
 * clear isBusy.
 */
import { defineStore } from 'pinia';
import { ref, shallowRef } from 'vue';
import { uiConfirm, uiToast } from '#pages/kit/ui-feedback.ts';
import type { SupportBundleProgressEvent } from '#shared-types/desktop-records.ts';
import { translate } from '#pages/messages/locale.ts';
import { getPlatformAdapter } from '#pages/platform/index.ts';

const uploadFailed = {
  errorCode: 'UploadFailed',
  messageKey: 'observability.supportBundle.errors.UploadFailed',
} as const;

/** Has the host collect and upload what helps to explain a fault, and follows it through closed settings. */
export const useSupportBundle = defineStore('supportBundle', () => {
  const platform = getPlatformAdapter();
  const isBusy = ref(false);
  /** Of the last report, unless it has arrived. */
  const progress = shallowRef<SupportBundleProgressEvent | null>(null);

  platform.onSupportBundleProgress((news) => {
    // After a completed report progress is null, so late news finds no id to match and is dropped.
    if (news.requestId !== progress.value?.requestId) return;
    if (news.status === 'completed') complete(news.bundleId);
    else if (news.status === 'failed' || news.status === 'cancelled') fail(news);
    else progress.value = news;
  });

  const askToReport = (): Promise<boolean> =>
    uiConfirm({
      title: translate('observability.supportBundle.confirm.title'),
      message: translate('observability.supportBundle.confirm.body'),
      confirmText: translate('observability.supportBundle.confirm.submit'),
      onConfirm: report,
    });

  /** Fails when nothing is uploaded, so that the question stays and can be answered again. */
  async function report(): Promise<void> {
    const requestId = crypto.randomUUID();
    // Set before the host is called, so that news arriving ahead of the answer already finds its
    // id here.
    progress.value = { requestId, status: 'queued', progressPercent: 0 };
    isBusy.value = true;
    // A rejected call takes the form of a refusal, so the lines below handle both alike.
    const answer = await platform
      .createSupportBundle({ requestId })
      .catch(() => ({ accepted: false as const, ...uploadFailed }));
    // Accepted means begun, not finished: isBusy stays true until the host reports the end.
    if (answer.accepted) return;
    const { errorCode, messageKey } = answer;
    fail({ requestId, status: 'failed', progressPercent: 100, errorCode, messageKey });
    throw new Error(errorCode);
  }

  function complete(bundleId: string | undefined): void {
    isBusy.value = false;
    progress.value = null;
    uiToast.success(
      bundleId
        ? translate('observability.supportBundle.completedWithId', { bundleId })
        : translate('observability.supportBundle.completed'),
    );
  }

  function fail(news: SupportBundleProgressEvent): void {
    isBusy.value = false;
    progress.value = news;
    uiToast.error(translate(news.messageKey ?? uploadFailed.messageKey));
  }

  return { isBusy, progress, askToReport };
});
