/** What is written to channels and threads outlives the page, the program and a sign-in that the service has ended. */
import { computed, watch, type Ref } from 'vue';
import { parseJson } from '#pages/kit/page-storage.ts';
import { useKeptTextStore } from '#pages/stores/kept-text.ts';
import type { Conversations, Place } from '../conversations.ts';
import { noMentions, type Attempt, type Draft, type Mentions } from './draft.ts';

const TEXT = 'message:';
/** Whom it names, and whether it may have been sent. */
const DETAILS = 'message-details:';

interface Details {
  readonly mentions?: Mentions;
  readonly attempt?: Attempt | null;
}

export function keepDrafts(conversations: Readonly<Ref<Conversations>>): void {
  const kept = useKeptTextStore();

  const texts = computed(() => {
    const found = new Map<string, string>();
    for (const { place, draft } of conversations.value.drafts.values()) {
      const address = addressOf(place);
      found.set(TEXT + address, draft.written.value);
      found.set(DETAILS + address, detailsOf(draft));
    }
    return { of: conversations.value, found };
  });
  /**
   * What the drafts of a sign-in held when last looked at. A field that begins empty in a new one has lost nothing: its
   * text is about to come back.
   */
  const held = new WeakMap<Conversations, Map<string, string>>();
  function heldBy(owner: Conversations): Map<string, string> {
    const known = held.get(owner) ?? new Map<string, string>();
    held.set(owner, known);
    return known;
  }
  watch(texts, ({ of, found }) => {
    if (of !== conversations.value) return;
    const before = heldBy(of);
    for (const [address, text] of found) if (text !== (before.get(address) ?? '')) kept.keep(address, text);
    held.set(of, found);
  });

  function readAgain(): void {
    for (const [address, text] of kept.texts) {
      if (!address.startsWith(TEXT)) continue;
      const place = placeOf(address.slice(TEXT.length));
      const draft = conversations.value.draftAt(place);
      const details = kept.texts.get(DETAILS + addressOf(place)) ?? '';
      const { mentions, attempt } = (parseJson(details) ?? {}) as Details;
      // It may be sent before anybody looks.
      heldBy(conversations.value)
        .set(address, text)
        .set(DETAILS + addressOf(place), details);
      draft.text.value = text;
      draft.mentions.value = mentions ?? noMentions;
      draft.attempt.value = attempt ?? null;
    }
  }
  watch(
    () => kept.readings,
    (count) => count > 0 && readAgain(),
    { immediate: true, flush: 'sync' },
  );
}

function detailsOf({ written, mentions, attempt }: Draft): string {
  const hasDetails = attempt.value || mentions.value !== noMentions;
  return written.value && hasDetails ? JSON.stringify({ mentions: mentions.value, attempt: attempt.value }) : '';
}

const addressOf = ({ channelId, threadRootId }: Place): string =>
  [channelId, threadRootId ?? ''].map(encodeURIComponent).join('/');

function placeOf(address: string): Place {
  const [channelId = '', threadRootId = ''] = address.split('/').map(decodeURIComponent);
  return { channelId, threadRootId: threadRootId || null };
}
