export { ChatNotices, noticeBodyText, type ChatNotice } from './chat-notices.ts';
export { contextMenuLabels } from './edit-menu-texts.ts';
export { HostTray } from './host-tray.ts';
export { SettingsOpener } from './settings-opener.ts';
export { WindowAttention } from './window-attention.ts';
