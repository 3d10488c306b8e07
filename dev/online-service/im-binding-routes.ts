import { randomUUID } from 'node:crypto';
import type { Account } from './records/account.ts';
import type { ImBinding } from './records/im-bindings.ts';
import { type AccountCall, type Routes, ServiceError } from './routes.ts';

/** Somebody scans the code after this time; nobody can after the longer one. */
const SCAN_MS = 6000;
const EXPIRY_MS = 120_000;
const BOT_TOKEN = /^\d+:\S{3,}$/;

export const imBindingRoutes: Routes<AccountCall> = {
  'GET /im-binding': ({ account: { imBindings }, query }) =>
    imBindings.items.filter(({ platform }) => platform === (query.get('platform') ?? platform)),
  'DELETE /im-binding/telegram/bot-config': ({ account }) => unlink(account, 'telegram'),
  'DELETE /im-binding/wechat/bot-config': ({ account }) => unlink(account, 'wechat'),
  'DELETE /im-binding/{id}/admin': unbind,
  'DELETE /im-binding/{id}': unbind,
  'POST /im-binding/telegram/start': ({ account }) => bind(account, 'telegram'),
  'POST /im-binding/wechat/start': ({ account }) => bind(account, 'wechat'),

  'GET /im-binding/telegram/bot-config': ({ account }) => account.imBindings.telegram ?? undefined,
  'POST /im-binding/telegram/bot-config'({ account }, { botToken }: { botToken: string }) {
    if (!BOT_TOKEN.test(botToken)) throw new ServiceError(400, 'App:ImBinding:InvalidBotToken');
    account.imBindings.telegram = { botUsername: botNameOf(botToken) };
    return account.imBindings.telegram;
  },
  'POST /im-binding/telegram/validate-token': (_, { botToken }: { botToken: string }) =>
    BOT_TOKEN.test(botToken) ? { valid: true, botUsername: botNameOf(botToken) } : { valid: false },
  'GET /im-binding/wechat/bot-config': ({ account }) => account.imBindings.wechat ?? undefined,
  'POST /im-binding/wechat/bot-config': ({ account }) => (account.imBindings.wechat = { active: true }),

  'POST /wechat-admin/qrcode'({ account, origin }) {
    const qrcode = randomUUID();
    account.imBindings.codes.set(qrcode, Date.now());
    return { qrcode, qrcode_img_content: `${origin}/wechat/${qrcode}` };
  },
  'GET /wechat-admin/qrcode-status'({ account, query }) {
    const age = Date.now() - (account.imBindings.codes.get(query.get('qrcode') ?? '') ?? 0);
    if (age > EXPIRY_MS) return { status: 'expired' };
    if (age < SCAN_MS) return { status: 'wait' };
    account.imBindings.wechat = { active: true };
    return { status: 'confirmed' };
  },
};

function bind({ imBindings, profile }: Account, platform: ImBinding['platform']): ImBinding {
  const known = imBindings.items.find((binding) => binding.platform === platform);
  if (known) return known;
  const binding: ImBinding = { id: randomUUID(), platform, status: 'bound', platformUsername: profile.displayName };
  imBindings.items.push(binding);
  return binding;
}

/** The bot's own configuration stays. */
function unbind({ account: { imBindings }, parameters }: AccountCall): void {
  imBindings.items = imBindings.items.filter(({ id }) => id !== parameters.id);
}

const unlink = ({ imBindings }: Account, platform: ImBinding['platform']): void => void (imBindings[platform] = null);

const botNameOf = (botToken: string): string => `bot_${botToken.split(':')[0]}`;
