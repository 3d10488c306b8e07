import { apiClient } from '#pages/client/index.ts';

export type ImPlatform = 'telegram' | 'wechat';

/** An account of a messenger through which the user talks with the main agent. */
export interface ImBinding {
  readonly id: string;
  readonly platform: ImPlatform;
  /** "bound" or anything else. */
  readonly status: string;
  readonly platformUsername?: string | null;
  readonly externalUserId?: string | null;
  readonly avatarUrl?: string | null;
}

/** That there is one tells that the bot is set up. */
export type TelegramBotConfig = object;
export interface WeChatBotConfig {
  /** The bot is logged in. */
  readonly active: boolean;
}

interface BotToken {
  readonly botToken: string;
}
export interface TokenValidation {
  readonly valid: boolean;
  readonly botUsername?: string | null;
}
export interface LoginCode {
  /** Names this attempt to log in. */
  readonly qrcode: string;
  /** What is drawn as the code. */
  readonly qrcode_img_content: string;
}

const path = '/im-binding';
const bindingPath = (id: string): string => `${path}/${encodeURIComponent(id)}`;

export const imBindingApi = {
  getBindings: (platform?: ImPlatform) =>
    apiClient.get<ImBinding[]>(path, platform ? { params: { platform } } : undefined),
  startTelegramBinding: () => apiClient.post<unknown>(`${path}/telegram/start`),
  startWechatBinding: () => apiClient.post<unknown>(`${path}/wechat/start`),
  unbind: (id: string) => apiClient.delete(bindingPath(id)),
  adminUnbind: (id: string) => apiClient.delete(`${bindingPath(id)}/admin`),

  getTelegramBotConfig: () => apiClient.get<TelegramBotConfig | undefined>(`${path}/telegram/bot-config`),
  saveTelegramBotConfig: (token: BotToken) => apiClient.post<TelegramBotConfig>(`${path}/telegram/bot-config`, token),
  deleteTelegramBotConfig: () => apiClient.delete(`${path}/telegram/bot-config`),
  validateBotToken: (token: BotToken) => apiClient.post<TokenValidation>(`${path}/telegram/validate-token`, token),

  getWeChatBotConfig: () => apiClient.get<WeChatBotConfig | undefined>(`${path}/wechat/bot-config`),
  saveWeChatBotConfig: (config: object) => apiClient.post<WeChatBotConfig>(`${path}/wechat/bot-config`, config),
  deleteWeChatBotConfig: () => apiClient.delete(`${path}/wechat/bot-config`),
  getWeChatQrCode: () => apiClient.post<LoginCode>('/wechat-admin/qrcode'),
  getWeChatQrCodeStatus: (qrcode: string) =>
    apiClient.get<{ readonly status: string }>('/wechat-admin/qrcode-status', { params: { qrcode } }),
};
