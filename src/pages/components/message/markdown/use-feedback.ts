import { onScopeDispose, ref, type Ref } from 'vue';

const SHOWN_MS = 2000;

/** What has come of the latest press, for two seconds: "idle" before and after. */
export function useFeedback<State extends string>() {
  const state = ref('idle') as Ref<State | 'idle'>;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function show(next: State): void {
    clearTimeout(timer);
    state.value = next;
    timer = setTimeout(() => (state.value = 'idle'), SHOWN_MS);
  }

  onScopeDispose(() => clearTimeout(timer));
  return { state, show };
}
