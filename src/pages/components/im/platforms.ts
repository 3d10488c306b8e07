/*
 * Gives each messenger its logo's address; the Record type makes a missing platform a type error.
 */
import telegramLogo from '#pages/assets/img/im/telegram.svg?url';
import wechatLogo from '#pages/assets/img/im/wechat.svg?url';
import type { ImPlatform } from '#pages/workspace/im-binding-api.ts';

export const platformLogos: Readonly<Record<ImPlatform, string>> = { telegram: telegramLogo, wechat: wechatLogo };
