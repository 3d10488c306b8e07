import { defineStore } from 'pinia';
import { computed, shallowRef } from 'vue';
import { Scope } from '#app-shared/base/scope.ts';
import { apiClient } from '#pages/client/index.ts';
import { accountTicket, onAccountEnd } from '#pages/kit/account-scope.ts';
import { serverOrigin } from '#pages/kit/service-origin.ts';

/** What the online service suggests to somebody who is new. */
export interface GuideCard {
  readonly id: string;
  readonly title?: string;
  readonly subtitle?: string;
  readonly logoUrl?: string;
  /** Only cards with a link can be opened. */
  readonly linkUrl?: string;
}

interface Listing {
  readonly dismissed: boolean;
  readonly items: readonly GuideCard[];
}

const PLACEMENT = '/guide-cards/onboarding';

export const useGuideCardsStore = defineStore('guideCards', () => {
  const cards = shallowRef<readonly GuideCard[]>([]);
  /** What is being reported to the service: the ids of cards, and the wish to see none of them. */
  const reporting = shallowRef<ReadonlySet<string>>(new Set());
  /** Renewed by whatever outdates a listing on its way. */
  const listings = new Scope();

  async function load(): Promise<void> {
    const listing = listings.renew();
    const { dismissed, items } = await apiClient
      .get<Listing>(PLACEMENT)
      .catch((): Listing => ({ dismissed: false, items: [] }));
    if (listing.isCurrent) cards.value = dismissed ? [] : (items ?? []).map(withLogoAddress);
  }

  /** The service no longer offers a card that was opened. */
  const open = (id: string): Promise<void> =>
    report(id, `/guide-cards/${encodeURIComponent(id)}/click`, () => cards.value.filter((card) => card.id !== id));

  const dismiss = (): Promise<void> => report(PLACEMENT, `${PLACEMENT}/dismiss`, () => []);

  /** A failure leaves everything as it was. */
  async function report(subject: string, path: string, remaining: () => readonly GuideCard[]): Promise<void> {
    if (reporting.value.has(subject)) return;
    const account = accountTicket();
    reporting.value = new Set(reporting.value).add(subject);
    const isDone = await apiClient.post(path).then(
      () => true,
      () => false,
    );
    if (!account.isCurrent) return;
    reporting.value = new Set([...reporting.value].filter((other) => other !== subject));
    if (!isDone) return;
    listings.renew();
    cards.value = remaining();
  }

  onAccountEnd(() => {
    listings.renew();
    cards.value = [];
    reporting.value = new Set();
  });

  return { cards, reporting, dismissing: computed(() => reporting.value.has(PLACEMENT)), load, open, dismiss };
});

const withLogoAddress = (card: GuideCard): GuideCard =>
  card.logoUrl?.startsWith('/')
    ? { ...card, logoUrl: URL.parse(card.logoUrl, serverOrigin)?.href ?? card.logoUrl }
    : card;
