// @vitest-environment happy-dom
import { enableAutoUnmount, mount } from '@vue/test-utils';
import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
import { reply, startTestPage } from '#pages/auth/testing.ts';
import { useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import TelegramBindCard from './TelegramBindCard.vue';
import WechatBindCard from './WechatBindCard.vue';

// Unmounts each card after its test, so that its timers and watchers don't run on into the next
// one.
enableAutoUnmount(afterEach);

const path = '/api/app/im-binding';
const part = (id: string) => `[data-skin-id="${id}"]`;

it('a login code is followed until its card is closed, and each code on its own', async () => {
  const { service, requests } = startTestPage();
  // Counts anew at each call, so the tests can compare the number before and after time has
  // passed.
  const looks = () => requests.filter((request) => request.path.endsWith('/qrcode-status')).length;
  let codes = 0;
  Object.assign(service, {
    [`GET ${path}`]: () => [{ id: 't', platform: 'telegram', status: 'bound' }],
    [`GET ${path}/wechat/bot-config`]: () => ({ active: false }),
    'POST /api/app/wechat-admin/qrcode': () => ({ qrcode: `code-${++codes}`, qrcode_img_content: 'scan me' }),
    'GET /api/app/wechat-admin/qrcode-status': () => ({ status: 'wait' }),
  });
  const card = mount(WechatBindCard);
  const button = () => card.find(part('wechatBindCard-get-code'));
  await vi.waitFor(() => expect(button().exists()).toBe(true));
  // Loaded while the clock is still real: a later import of the same module then comes from the
  // module cache and doesn't have to wait under fake timers.
  await import('qrcode');
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const requestCode = async () => {
    const before = codes;
    await button().trigger('click');
    // The count shows that the service has given a new code, the missing aria-busy that the card
    // has finished with the answer.
    await vi.waitUntil(() => codes > before && !button().attributes('aria-busy'));
  };

  await requestCode();
  expect(card.find('img').exists()).toBe(true);
  await vi.advanceTimersByTimeAsync(2_000);
  expect(looks()).toBe(0);
  await vi.advanceTimersByTimeAsync(5_000);
  // No look after two seconds and two after seven fit a look every three seconds, at three and at
  // six.
  expect(looks()).toBe(2);

  // Holds back the answer about the first code until a second one is on show. Its "expired" must
  // not take away the picture of the new code.
  const late = Promise.withResolvers<object>();
  service['GET /api/app/wechat-admin/qrcode-status'] = () => late.promise;
  await vi.advanceTimersByTimeAsync(3_000);
  await requestCode();
  late.resolve({ status: 'expired' });
  await vi.advanceTimersByTimeAsync(10);
  expect(card.find('img').exists()).toBe(true);

  card.unmount();
  // The count is taken after unmounting, so a single look in the following minute would fail the
  // test.
  const asked = looks();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(looks()).toBe(asked);
});

it('a token that was changed is verified anew, and a bot goes with its binding', async () => {
  const { service, requests } = startTestPage();
  // These two variables are the service's memory: the handlers below read and change them, and the
  // last check reads them directly.
  let config: object | undefined;
  let bindings: object[] = [];
  Object.assign(service, {
    [`GET ${path}`]: () => bindings,
    [`GET ${path}/telegram/bot-config`]: () => config,
    [`POST ${path}/telegram/validate-token`]: () => ({ valid: true, botUsername: 'otto' }),
    [`POST ${path}/telegram/bot-config`]: () => (config = { botUsername: 'otto' }),
    [`DELETE ${path}/telegram/bot-config`]: () => (config = undefined),
    // The id "b/1" has a slash, so this route is met only if the id is encoded in the path.
    [`DELETE ${path}/b%2F1`]: () => void (bindings = []),
  });
  const card = mount(TelegramBindCard, { attachTo: document.body });
  const shows = (id: string) => vi.waitFor(() => expect(card.find(part(id)).exists()).toBe(true));
  await shows('telegramBindCard-token');
  const token = card.find<HTMLInputElement>(part('telegramBindCard-token'));
  expect(token.attributes('type')).toBe('password');
  await token.setValue('   ');
  expect(card.find(part('telegramBindCard-verify')).attributes('disabled')).toBeDefined();
  await token.setValue(' one ');
  // Keeps the working handler while a 503 stands in for it. A service that fails must lead to a
  // toast and not to a verdict that the token is invalid.
  const validate = service[`POST ${path}/telegram/validate-token`]!;
  service[`POST ${path}/telegram/validate-token`] = () => reply(503);
  await card.find('form').trigger('submit');
  await vi.waitFor(() => expect(useUiFeedbackStore().toasts).toHaveLength(1));
  expect(card.text()).not.toContain('Invalid');
  service[`POST ${path}/telegram/validate-token`] = validate;
  await card.find('form').trigger('submit');
  await shows('telegramBindCard-link');
  // Editing a verified token has to bring back the verify button in place of the link button.
  await token.setValue('two');
  await shows('telegramBindCard-verify');
  await card.find('form').trigger('submit');
  await shows('telegramBindCard-link');
  await card.find('form').trigger('submit');
  await shows('imCardFrame-unlink');
  const sent = requests.filter(({ method }) => method === 'POST').map(({ body }) => JSON.parse(body).botToken);
  // In order: the failed check of "one", its repeat, the check of "two" and the saving of "two".
  // The blanks typed around "one" are gone.
  expect(sent).toEqual(['one', 'one', 'two', 'two']);

  // Changed behind the card's back, so a fresh card is mounted to read it.
  bindings = [{ id: 'b/1', platform: 'telegram', status: 'bound', platformUsername: 'ann' }];
  card.unmount();
  const linked = mount(TelegramBindCard);
  await vi.waitFor(() => expect(linked.find(part('imCardFrame-unlink')).exists()).toBe(true));
  await linked.find(part('imCardFrame-unlink')).trigger('click');
  const feedback = useUiFeedbackStore();
  expect(feedback.activeConfirm?.message).toContain('ann');
  await feedback.confirm();
  // Confirming has removed the binding and the bot's configuration, and closed the question.
  expect([bindings, config, feedback.activeConfirm]).toEqual([[], undefined, null]);
});
