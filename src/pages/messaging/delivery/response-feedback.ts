import { defineStore } from 'pinia';
import { shallowReactive } from 'vue';
import { onAccountEnd } from '#pages/kit/account-scope.ts';

/** "awaiting_authority": the service has the message, and no agent shows yet that it works on it. */
export type ResponseFeedbackPhase = 'preflight' | 'sending' | 'awaiting_authority';

/** An agent's end may have been told in an outage. */
const longestWait = 3 * 60_000;

/** What was just sent, by conversation, until agents are seen to work on it. */
export const useResponseFeedbackStore = defineStore('responseFeedback', () => {
  const requests = shallowReactive(new Map<string, ReadonlyMap<string, ResponseFeedbackPhase>>());

  function keep(key: string, phases: ReadonlyMap<string, ResponseFeedbackPhase>): void {
    if (phases.size > 0) requests.set(key, phases);
    else requests.delete(key);
  }

  const set = (key: string, clientRequestId: string, phase: ResponseFeedbackPhase): void =>
    keep(key, new Map(requests.get(key)).set(clientRequestId, phase));

  /** Nothing for a message that has been answered meanwhile. */
  function advance(key: string, clientRequestId: string, phase: ResponseFeedbackPhase): boolean {
    const isKnown = requests.get(key)?.has(clientRequestId) === true;
    if (isKnown) set(key, clientRequestId, phase);
    return isKnown;
  }

  function remove(key: string, clientRequestId: string): void {
    const phases = new Map(requests.get(key));
    if (phases.delete(clientRequestId)) keep(key, phases);
  }

  function commitSend(key: string, clientRequestId: string): void {
    if (advance(key, clientRequestId, 'awaiting_authority'))
      setTimeout(() => remove(key, clientRequestId), longestWait);
  }

  /** No agent is at work: the end of what the service has went unheard. */
  function endWaits(): void {
    for (const [key, phases] of requests)
      keep(key, new Map([...phases].filter(([, phase]) => phase !== 'awaiting_authority')));
  }

  /** A conversation that has begun elsewhere goes on under its own name. */
  function bindChannel(fromKey: string, toKey: string): void {
    const moved = requests.get(fromKey);
    if (fromKey === toKey || !moved) return;
    requests.delete(fromKey);
    keep(toKey, new Map([...(requests.get(toKey) ?? []), ...moved]));
  }

  const reset = (): void => requests.clear();
  onAccountEnd(reset);

  return {
    requests,
    beginSend: (key: string, clientRequestId: string) => set(key, clientRequestId, 'preflight'),
    markSending: (key: string, clientRequestId: string) => void advance(key, clientRequestId, 'sending'),
    commitSend,
    failSend: remove,
    consumeTerminal: remove,
    takeOver: (key: string) => void requests.delete(key),
    endWaits,
    bindChannel,
    hasFeedback: (key: string) => requests.has(key),
    reset,
  };
});
