// @vitest-environment happy-dom
import { expect, it } from 'vitest';
import { reply, startTestPage } from '#pages/auth/testing.ts';
import { endAccount } from '#pages/kit/account-scope.ts';
import { useGuideCardsStore } from './guide-cards.ts';

/**
 * Runs the guide card store against a service whose answers each test sets by method and path.
 * Both tests watch the joined ids of the cards, first through opening and dismissing one after the
 * other, then while listings are still on their way.
 */
const listing = 'GET /api/app/guide-cards/onboarding';

function open() {
  const { service } = startTestPage();
  service[listing] = () => ({ dismissed: false, items: [{ id: 'a', logoUrl: '/logo.png' }, { id: 'b' }] });
  const guide = useGuideCardsStore();
  return { service, guide, shown: () => guide.cards.map(({ id }) => id).join() };
}

it('shows what the service suggests until it is opened or dismissed', async () => {
  const { service, guide, shown } = open();
  await guide.load();
  await guide.open('a');
  // The click has no answer set yet, so the report fails: card 'a' stays and its id has left the
  // reporting set.
  expect([shown(), guide.reporting.size]).toEqual(['a,b', 0]);
  service['POST /api/app/guide-cards/a/click'] = () => reply(204);
  await guide.open('a');
  expect(shown()).toBe('b');
  service['POST /api/app/guide-cards/onboarding/dismiss'] = () => reply(204);
  await guide.dismiss();
  expect(shown()).toBe('');

  // The dismissal outweighs the item that the listing still carries.
  service[listing] = () => ({ dismissed: true, items: [{ id: 'a' }] });
  await guide.load();
  expect(shown()).toBe('');
});

it('a listing that was on its way brings back neither an opened card nor those of another account', async () => {
  const { service, guide, shown } = open();
  await guide.load();
  const answer = Promise.withResolvers<object>();
  service[listing] = () => answer.promise;
  service['POST /api/app/guide-cards/a/click'] = () => reply(204);
  // The array is evaluated from left to right, so the listing is requested before the card is
  // opened.
  const [first] = [guide.load(), await guide.open('a')];
  const second = guide.load();
  await endAccount();
  answer.resolve({ dismissed: false, items: [{ id: 'a' }] });
  await Promise.all([first, second]);
  expect(shown()).toBe('');
});
