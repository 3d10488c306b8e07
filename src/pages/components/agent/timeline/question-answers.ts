/*
 * Keeps half-finished answers to an agent's questions in a reactive map for the account, with a
 * copy in the kept texts. Components edit the array that `answersTo` returns, and a watcher writes
 * each change back until `forgetAnswers` is called for the same place.
 */
import { reactive, watch } from 'vue';
import type { InteractionQuestion, InteractionRequest, SessionRef } from '#shared-types/local-cli-chat/codecs.ts';
import { accountState } from '#pages/kit/account-state.ts';
import { parseJson } from '#pages/kit/page-storage.ts';
import { sessionKeyOf } from '#pages/local-cli-chat/index.ts';
import { useKeptTextStore } from '#pages/stores/kept-text.ts';

export interface Answer {
  /** In the order in which they were chosen. */
  chosen: string[];
  custom: string;
  isCustomActive: boolean;
}

const begun = accountState(() => new Map<string, Answer[]>());

/** What was answered so far. The user may look elsewhere before he submits it, or the page may load anew. */
export function answersTo(questions: readonly InteractionQuestion[], place: string): Answer[] {
  // Memory goes before the kept copy, and blanks come last, one per question in the same order. A
  // single secret question keeps the whole set out of the kept texts.
  const kept = useKeptTextStore();
  const address = `answer:${place}`;
  const known = begun.value.get(place) ?? (parseJson(kept.texts.get(address)) as Answer[] | undefined);
  const answers = reactive(known ?? questions.map((): Answer => ({ chosen: [], custom: '', isCustomActive: false })));
  begun.value.set(place, answers);
  const isSecret = questions.some(({ secret }) => secret);
  watch(answers, () => isSecret || kept.keep(address, JSON.stringify(answers)));
  return answers;
}

/**
 * Without a session the key starts with the word undefined, so the interaction id alone tells
 * places apart.
 */
export const interactionPlace = (session: SessionRef | undefined, { interactionId }: InteractionRequest): string =>
  `${session && sessionKeyOf(session)}:${interactionId}`;

/**
 * Addresses both stores, since `answersTo` would otherwise fall back on the other one.
 */
export function forgetAnswers(place: string): void {
  begun.value.delete(place);
  useKeptTextStore().keep(`answer:${place}`, '');
}
