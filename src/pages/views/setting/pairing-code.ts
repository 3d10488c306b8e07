/*
 * Draws the QR code for the pairing link in the remote-access store and counts down until that
 * link lapses. Each new `exchange` in the store resets the state, starts the countdown and draws
 * once. `tick` refreshes the clocks, from which the time left and the link are computed, and
 * removes the picture when the time is up. Every drawing belongs to a scope that is renewed when
 * it is overtaken, so a late result changes nothing.
 */
import { toDataURL } from 'qrcode';
import { computed, onScopeDispose, reactive, ref, shallowRef, watch } from 'vue';
import { Scope } from '#app-shared/base/scope.ts';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import { translate } from '#pages/messages/locale.ts';
import { useRemoteAccessStore } from '#pages/stores/remote-access.ts';

export type PairingCode = ReturnType<typeof usePairingCode>;

const times = () => ({ wall: Date.now(), monotonic: performance.now() });

/** The QR code of the pairing link, and how long it lasts. */
export function usePairingCode() {
  const remoteAccess = useRemoteAccessStore();
  const now = shallowRef(times());
  const image = ref('');
  const isDrawing = ref(false);
  const hasFailed = ref(false);
  const hasExpired = ref(false);
  const drawings = new Scope();

  const remainingMs = computed(() => {
    const { exchange, exchangeDeadline } = remoteAccess;
    if (!exchange || hasExpired.value) return 0;
    const { wall, monotonic } = now.value;
    // The earlier end counts. If the wall clock is set back, the monotonic one still ends the
    // countdown in time.
    return Math.max(0, Math.min(Date.parse(exchange.expiresAt) - wall, exchangeDeadline - monotonic));
  });

  const link = computed(() => {
    const { exchange, canPair } = remoteAccess;
    const url = canPair && remainingMs.value > 0 ? URL.parse(exchange?.url ?? '') : null;
    return url?.protocol === 'https:' && !url.username && !url.password ? exchange!.url : '';
  });

  function tick(): void {
    now.value = times();
    if (!remoteAccess.exchange || remainingMs.value > 0) return;
    // This stays set until the next exchange, so a clock that is set back can't revive a lapsed
    // code.
    hasExpired.value = true;
    dropImage();
  }

  function dropImage(): void {
    drawings.renew();
    isDrawing.value = false;
    image.value = '';
  }

  async function draw(): Promise<void> {
    const drawing = drawings.renew();
    isDrawing.value = true;
    try {
      if (!link.value) throw new Error('There is no link that a browser could open');
      const drawn = await toDataURL(link.value, { width: 224, margin: 4, errorCorrectionLevel: 'M' });
      // The link may have lapsed during the drawing. A fresh tick then renews the scope, and the
      // check below keeps the dead code off the page.
      tick();
      if (!drawing.isCurrent) return;
      image.value = drawn;
      uiToast.success(translate('remoteAccess.qrReady'));
    } catch {
      if (!drawing.isCurrent) return;
      hasFailed.value = true;
    }
    isDrawing.value = false;
  }

  const ticking = setInterval(tick, 1000);
  let expiry: ReturnType<typeof setTimeout> | undefined;
  watch(
    () => remoteAccess.exchange,
    () => {
      clearTimeout(expiry);
      // Cleared before the tick, because `hasExpired` would hold the time left at 0 and nothing
      // would be drawn.
      hasExpired.value = hasFailed.value = false;
      dropImage();
      tick();
      if (remainingMs.value === 0) return;
      // The interval alone could notice the end up to a second late.
      expiry = setTimeout(tick, remainingMs.value);
      void draw();
    },
    { flush: 'sync' },
  );
  onScopeDispose(() => {
    clearInterval(ticking);
    clearTimeout(expiry);
    dropImage();
  });

  return reactive({
    image,
    link,
    isDrawing,
    hasFailed,
    secondsLeft: computed(() => Math.ceil(remainingMs.value / 1000)),
    now: computed(() => now.value.wall),
    tick,
  });
}
