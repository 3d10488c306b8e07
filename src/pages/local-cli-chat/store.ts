import { defineStore } from 'pinia';
import { computed, onScopeDispose, shallowRef, unref, type Ref } from 'vue';
import { systemClock } from '#app-shared/base/clock.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { onAccountEnd } from '#pages/kit/account-scope.ts';
import { createFrameScheduler } from '#pages/kit/frame-scheduler.ts';
import { getLocalCliChatBridge } from '#pages/platform/index.ts';
import { useKeptTextStore } from '#pages/stores/kept-text.ts';
import { createAccountChat } from './chat.ts';
import { modelCatalogSource } from './model-catalog-source.ts';
import type { LocalCliChat, Refs } from './surface.ts';

/** Text that has arrived is shown with the next frame, in a window that draws none after so many milliseconds. */
const LATEST_FRAME_MS = 100;

/** Owns nothing but the chat of the account that is signed in, and passes everything on to it. */
export const useLocalCliChatStore: () => LocalCliChat = defineStore('localCliChat', () => {
  const open = () =>
    createAccountChat({
      getBridge: getLocalCliChatBridge,
      signIn: useAuthStore(),
      catalog: modelCatalogSource,
      clock: systemClock,
      kept: useKeptTextStore(),
      createFrames: (task) => createFrameScheduler(task, { latest: LATEST_FRAME_MS }),
    });
  const chat = shallowRef(open());
  const members = forwarded(() => chat.value.surface);

  onAccountEnd(() => {
    chat.value.end();
    chat.value = open();
    // What nobody reads now would go on holding the words of whoever has left.
    for (const member of Object.values<unknown>(members)) unref(member);
  });
  onScopeDispose(() => chat.value.end());

  return members;
});

/** The members of whatever `current` answers at the time of their use. */
function forwarded(current: () => Refs<LocalCliChat>): Refs<LocalCliChat> {
  const names = Object.keys(current()) as (keyof LocalCliChat)[];
  const member = (name: keyof LocalCliChat): unknown =>
    typeof current()[name] === 'function'
      ? (...input: unknown[]) => (current()[name] as (...input: unknown[]) => unknown)(...input)
      : computed(() => (current()[name] as Ref).value);
  return Object.fromEntries(names.map((name) => [name, member(name)])) as unknown as Refs<LocalCliChat>;
}
