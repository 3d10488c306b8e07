import { ref } from 'vue';
import { SerialQueue } from '#app-shared/base/queues.ts';
import type { VoidResult } from '#shared-types/local-cli-chat/errors.ts';
import type { LocalCliChatBridge } from '#shared-types/local-cli-chat/bridge.ts';
import type { AuthenticationState } from '#shared-types/local-cli-chat/session.ts';
import { getOptionalPlatformAdapter } from '#pages/platform/platform-adapter.ts';

/** Keeps the host's view of the sign-in in step with the page's. */
export function useHostSignIn(currentState: () => AuthenticationState) {
  /** Counts the sign-ins that the host has begun for this page. */
  const generation = ref(0);
  const errorCode = ref<string | null>(null);
  const turns = new SerialQueue();
  let last: Promise<boolean> = Promise.resolve(false);
  let initialized = false;

  /**
   * Whether the host holds the present state. Each call tells the state of its turn, not of the time when it was made:
   * a refresh that ends during a sign-out must not sign the host in again.
   */
  function sync(): Promise<boolean> {
    last = turns.run(async () => {
      const chat = getOptionalPlatformAdapter()?.localCliChat;
      return chat ? handOver(chat, currentState()) : false;
    });
    return last;
  }

  /** Makes sure that the host has heard of the sign-in, however often it is asked. */
  function initialize(): Promise<boolean> {
    const isInStep = initialized && errorCode.value === null;
    return isInStep || turns.size > 0 ? last : sync();
  }

  async function handOver(chat: LocalCliChatBridge, state: AuthenticationState): Promise<boolean> {
    if (!initialized) return begin(chat, state);
    if (note(await chat.syncAuthenticationState(state))) {
      initialized = state.state === 'authenticated';
      return true;
    }
    if (errorCode.value !== 'authentication_required') return false;
    initialized = false;
    return state.state === 'authenticated' && begin(chat, state);
  }

  async function begin(chat: LocalCliChatBridge, state: AuthenticationState): Promise<boolean> {
    initialized = note(await chat.initializeAuthenticationState(state));
    if (initialized) generation.value++;
    return initialized;
  }

  function note(answer: VoidResult): boolean {
    errorCode.value = answer.ok ? null : (answer.error.code ?? answer.error.message);
    return answer.ok;
  }

  return { generation, errorCode, sync, initialize, lastSync: () => last };
}
