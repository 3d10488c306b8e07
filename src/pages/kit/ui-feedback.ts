import { defineStore } from 'pinia';
import { readonly, ref, shallowRef, watch } from 'vue';
import { translate } from '#pages/messages/locale.ts';
import { onAccountEnd } from './account-scope.ts';

export type ToastType = 'success' | 'warn' | 'error';
export interface Toast {
  readonly id: string;
  readonly type: ToastType;
  readonly message: string;
}

interface Question {
  readonly title: string;
  readonly message?: string;
  readonly confirmText?: string;
  readonly confirmTone?: 'dark' | 'danger';
  /** The dialog closes when this has succeeded. A failure keeps it open; to tell it is the caller's part. */
  readonly onConfirm?: () => unknown;
}
export interface ConfirmOptions extends Question {
  readonly cancelText?: string;
  /** What there is to say by now, when that changes while the question is open. */
  readonly currentMessage?: () => string;
  /** Names a component that is shown in place of the message. */
  readonly contentKey?: 'mandatory-update';
  readonly closable?: boolean;
  readonly closeOnBackdrop?: boolean;
  readonly closeOnEscape?: boolean;
  /** Stays until one of its own buttons is pressed, whatever else wants to ask. */
  readonly locked?: boolean;
  readonly compact?: boolean;
  /** Aborted when nobody needs the answer any more. */
  readonly signal?: AbortSignal;
  /** Whether there still is what it asks about. Somebody else may remove that meanwhile, and the question goes with it. */
  readonly isThere?: () => boolean;
}

export interface ConfirmRequest extends ConfirmOptions {
  readonly mode: 'confirm' | 'alert';
  readonly resolve: (confirmed: boolean) => void;
}
export interface ActiveConfirm extends ConfirmRequest {
  readonly id: string;
}

const defaultDuration = 3000;

/** What any module tells or asks the user outside its own view. */
export const useUiFeedbackStore = defineStore('uiFeedback', () => {
  const toasts = ref<Toast[]>([]);
  const activeConfirm = shallowRef<ActiveConfirm | null>(null);
  const confirmLoading = ref(false);

  /** A duration of 0 keeps the toast until it is removed. */
  function enqueueToast(type: ToastType, message: string, { duration = defaultDuration } = {}): string {
    const id = crypto.randomUUID();
    toasts.value.push({ id, type, message });
    if (duration > 0) setTimeout(() => removeToast(id), duration);
    return id;
  }

  function removeToast(id: string): void {
    toasts.value = toasts.value.filter((toast) => toast.id !== id);
  }

  /** Whether the question is asked. It takes the place of an open one, but never of a locked one. */
  function openConfirm(request: ConfirmRequest): boolean {
    if (activeConfirm.value?.locked) {
      request.resolve(false);
      return false;
    }
    cancelActiveConfirm();
    const id = crypto.randomUUID();
    activeConfirm.value = { ...request, id };
    request.signal?.addEventListener('abort', () => activeConfirm.value?.id === id && cancelActiveConfirm());
    return true;
  }

  function resolveActiveConfirm(outcome: boolean): void {
    const answered = activeConfirm.value;
    activeConfirm.value = null;
    confirmLoading.value = false;
    answered?.resolve(outcome);
  }

  const cancelActiveConfirm = (): void => resolveActiveConfirm(false);
  watch(
    [() => activeConfirm.value?.id, () => confirmLoading.value || activeConfirm.value?.isThere?.() !== false],
    ([id, isThere], [formerId, wasThere]) => id === formerId && wasThere && !isThere && cancelActiveConfirm(),
  );
  // A question names things of the account, and its answer would act in the next one.
  onAccountEnd(() => {
    if (!activeConfirm.value?.locked) cancelActiveConfirm();
  });

  /** The confirm button. What a replaced dialog had begun never answers the one that replaced it. */
  async function confirm(): Promise<void> {
    const confirmed = activeConfirm.value;
    if (!confirmed || confirmLoading.value) return;
    const isStillAsked = (): boolean => activeConfirm.value?.id === confirmed.id;
    confirmLoading.value = true;
    try {
      await confirmed.onConfirm?.();
      if (isStillAsked()) resolveActiveConfirm(true);
    } catch {
      if (isStillAsked()) confirmLoading.value = false;
    }
  }

  return {
    toasts: readonly(toasts),
    activeConfirm,
    confirmLoading,
    enqueueToast,
    removeToast,
    openConfirm,
    resolveActiveConfirm,
    cancelActiveConfirm,
    confirm,
  };
});

const toastOf =
  (type: ToastType) =>
  (message: string, options?: { duration?: number }): string =>
    useUiFeedbackStore().enqueueToast(type, message, options);
export const uiToast = { success: toastOf('success'), warn: toastOf('warn'), error: toastOf('error') };

/** Whether the user agreed. */
export function uiConfirm(options: ConfirmOptions): Promise<boolean> {
  return ask({ ...options, mode: 'confirm' });
}

export async function uiAlert(options: Question): Promise<void> {
  await ask({ ...options, mode: 'alert' });
}

const ask = (request: Omit<ConfirmRequest, 'resolve'>): Promise<boolean> =>
  new Promise((resolve) => {
    const { confirmText = translate('common.confirm'), cancelText = translate('common.cancel') } = request;
    useUiFeedbackStore().openConfirm({ ...request, confirmText, cancelText, resolve });
  });
