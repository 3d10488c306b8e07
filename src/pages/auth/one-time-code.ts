import { computed, ref } from 'vue';
import { Scope } from '#app-shared/base/scope.ts';
import { useCountdown } from '#pages/kit/countdown.ts';
import { translate } from '#pages/messages/locale.ts';
import { ApiError } from './api-error.ts';
import { sendEmailOtp } from './token-endpoint.ts';

const secondsBetweenCodes = 60;

/** The state of the form that asks for a one-time code. */
export function useOneTimeCode() {
  const otpSending = ref(false);
  const otpError = ref<string | null>(null);
  const otpFailureStreak = ref(0);
  const countdown = useCountdown();
  /** Each begins empty, and hears nothing of what an earlier one has asked for. */
  const forms = new Scope();
  /** Who has a code that nobody has used yet. */
  let recipient: string | undefined;

  /** Whether a code is on its way; otherwise `otpError` tells why not. */
  async function sendOtp(email: string): Promise<boolean> {
    const form = forms.ticket();
    otpSending.value = true;
    otpError.value = null;
    try {
      await sendEmailOtp({ email });
      recipient = email;
      if (!form.isCurrent) return false;
      otpFailureStreak.value = 0;
      countdown.start(secondsBetweenCodes);
      return true;
    } catch (error) {
      if (!form.isCurrent) return false;
      if (error instanceof ApiError && error.code === 'App:Auth:OtpSendTooFrequent') {
        const seconds = Number(error.data.retryAfterSeconds ?? secondsBetweenCodes);
        countdown.start(seconds);
        // Whoever has gone back, or closed the form, can enter the one that he got a moment ago.
        if (email === recipient) return true;
        otpError.value = translate('auth.otpTooFrequent', { seconds });
      } else {
        otpFailureStreak.value++;
        otpError.value = translate('auth.otpSendFailed');
      }
      return false;
    } finally {
      if (form.isCurrent) otpSending.value = false;
    }
  }

  function resetOtpState(): void {
    forms.renew();
    otpError.value = null;
    otpFailureStreak.value = 0;
    otpSending.value = false;
    countdown.stop();
  }

  return {
    otpSending,
    otpError,
    otpFailureStreak,
    otpCountdown: countdown.seconds,
    otpShowFallbackHint: computed(() => otpFailureStreak.value >= 3),
    sendOtp,
    noteOtpUsed: () => void (recipient = undefined),
    resetOtpState,
  };
}
