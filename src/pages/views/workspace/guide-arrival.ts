/*
 * Plays the passage from the guide page to the conversation as a timed sequence over three shared
 * refs. Calling prepare sets the opening picture, play leads it through the phases with fixed
 * delays, and end sets the resting picture and drops the transition content. Whether the page was
 * reached this way is read from the address: transition=guide in the query together with a channel
 * id.
 */
import { computed, nextTick, shallowRef } from 'vue';
import { useRoute, useRouter } from 'vue-router';
import { delay } from '#app-shared/base/clock.ts';
import { useChannelSidebar } from '#pages/messaging/channels/channel-store.ts';
import { useGuideTransition } from '#pages/messaging/writing/pending-first-message.ts';

export type ArrivalPhase = 'chat' | 'hiding-guide-hero' | 'docking' | 'revealing-sidebar';

/** The guide page becomes the conversation that was begun there. */
export function useGuideArrival() {
  const route = useRoute();
  const router = useRouter();
  const { showChannelList } = useChannelSidebar();
  const { clearGuideTransitionContent } = useGuideTransition();

  const isArriving = computed(() => route.query.transition === 'guide' && Boolean(route.params.channelId));
  const phase = shallowRef<ArrivalPhase>('chat');
  /** The guide page still lies over the conversation. */
  const guideShown = shallowRef(isArriving.value);
  const contentShown = shallowRef(!isArriving.value);

  function prepare(): void {
    showChannelList();
    guideShown.value = true;
    contentShown.value = false;
    phase.value = 'chat';
  }

  async function play(): Promise<void> {
    prepare();
    // Vue puts the opening picture on the page before the first phase alters it; set in one go,
    // both would be rendered as a single step.
    await nextTick();
    await delay(50);
    phase.value = 'hiding-guide-hero';
    await delay(200);
    phase.value = 'docking';
    await delay(200);
    contentShown.value = true;
    await delay(200);
    phase.value = 'revealing-sidebar';
    await delay(620);
    end();
    // The delays add up to 1270, time enough for the user to have gone elsewhere, and that address
    // must not be replaced.
    if (!isArriving.value) return;
    const query = { ...route.query };
    // Without this entry isArriving turns false, so a reload does not play the passage again. The
    // other entries of the query stay.
    delete query.transition;
    await router.replace({ name: route.name ?? 'channel', params: route.params, query }).catch(() => {});
  }

  function end(): void {
    phase.value = 'chat';
    guideShown.value = false;
    contentShown.value = true;
    clearGuideTransitionContent();
  }

  return { isArriving, phase, guideShown, contentShown, prepare, play, end };
}
