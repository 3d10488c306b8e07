/*
 * Turns a snapshot of the program's condition into the list of items for the tray menu. HostTray
 * reads the inputs and builds the list when it creates the icon and again at each refresh; nothing
 * is remembered here in between. The locale picks one of two text tables, and two helpers turn the
 * agent upgrades and the update state into items, or into none when there is nothing to tell.
 * Clicks go straight to the callbacks of TrayActions.
 */
import { isChineseLocale } from '#app-shared/base/text.ts';
import { interpolateMessage } from '#app-shared/messages/messages.ts';
import type { TrayMenuItem } from '#desktop/services/index.ts';
import type { CliUpgradeState } from '#shared-types/desktop-records.ts';
import type { UpdateState } from '#shared-types/updates.ts';

export interface TrayMenuInputs {
  readonly locale: string;
  readonly updateState: UpdateState | undefined;
  readonly isDaemonRunning: boolean;
  readonly cliUpgrades: readonly Pick<CliUpgradeState, 'tool' | 'status'>[];
}

export interface TrayActions {
  showWindow(): void;
  restartDaemon(): void;
  retryDownload(): void;
  openSettings(): void;
  quit(): void;
}

/**
 * The keys of this table are the type of the English one too, so a text added here alone does not
 * compile. The five minutes in updateRetryWaiting are plain words and have to be kept in step with
 * RETRY_DELAY_MS in update-coordinator.ts.
 */
const CHINESE = {
  showWindow: '显示主窗口',
  daemonRunning: 'Daemon：运行中',
  daemonStopped: 'Daemon：已停止',
  restartDaemon: '重启 Daemon',
  updateDownloading: '更新预下载中... ({percent}%)',
  updateRetryWaiting: '更新预下载将在 5 分钟后重试',
  updateFailed: '更新预下载失败，点击重试',
  cliUpgrading: '{label} 升级中...',
  cliReady: '{label} 已准备，将在下次启动验证后生效',
  cliUpgradeFailed: '{label} 升级失败，点击打开设置',
  quit: '退出',
};

const ENGLISH: typeof CHINESE = {
  showWindow: 'Show Window',
  daemonRunning: 'Daemon: Running',
  daemonStopped: 'Daemon: Stopped',
  restartDaemon: 'Restart Daemon',
  updateDownloading: 'Predownloading update... ({percent}%)',
  updateRetryWaiting: 'Update predownload will retry in 5 minutes',
  updateFailed: 'Update predownload failed, click to retry',
  cliUpgrading: '{label} upgrading...',
  cliReady: '{label} prepared; activates after verification on next launch',
  cliUpgradeFailed: '{label} upgrade failed, open settings',
  quit: 'Quit',
};

/**
 * Indexed by the tool of an upgrade, so a new tool needs its label here.
 */
const TOOL_LABELS = { 'claude-code': 'Claude Code CLI', codex: 'Codex CLI' };

export function buildTrayMenuTemplate(inputs: TrayMenuInputs, actions: TrayActions): TrayMenuItem[] {
  const texts = isChineseLocale(inputs.locale) ? CHINESE : ENGLISH;
  return [
    action(texts.showWindow, actions.showWindow),
    'separator',
    ...followedBySeparator(inputs.cliUpgrades.flatMap((upgrade) => cliUpgradeItem(upgrade, texts, actions))),
    ...followedBySeparator(updateItem(inputs.updateState, texts, actions)),
    state(inputs.isDaemonRunning ? texts.daemonRunning : texts.daemonStopped),
    action(texts.restartDaemon, actions.restartDaemon),
    'separator',
    action(texts.quit, actions.quit),
  ];
}

function cliUpgradeItem(
  { tool, status }: TrayMenuInputs['cliUpgrades'][number],
  texts: typeof CHINESE,
  { openSettings }: TrayActions,
): TrayMenuItem[] {
  // Fills {label} in whichever language was chosen; a text that renames the placeholder would lose
  // the name of the tool.
  const label = (text: string): string => interpolateMessage(text, { label: TOOL_LABELS[tool] });
  switch (status) {
    case 'checking':
    case 'preparing':
      return [state(label(texts.cliUpgrading))];
    case 'ready':
      return [state(label(texts.cliReady))];
    case 'failed':
      return [action(label(texts.cliUpgradeFailed), openSettings)];
    case 'idle':
      return [];
  }
}

function updateItem(
  update: UpdateState | undefined,
  texts: typeof CHINESE,
  { retryDownload }: TrayActions,
): TrayMenuItem[] {
  // An undefined update falls to the default, as do the statuses without a line of their own, such
  // as "idle", "checking" and "ready".
  switch (update?.status) {
    case 'downloading':
      return [state(interpolateMessage(texts.updateDownloading, { percent: update.progressPercent }))];
    case 'retry_wait':
      return [state(texts.updateRetryWaiting)];
    case 'failed':
      return [action(texts.updateFailed, retryDownload)];
    default:
      return [];
  }
}

const action = (label: string, click: () => void): TrayMenuItem => ({ label, enabled: true, click });

/**
 * A line that only informs: it is disabled, and its empty click gives it the same shape as an
 * action.
 */
const state = (label: string): TrayMenuItem => ({ label, enabled: false, click() {} });

/**
 * An empty group brings no separator, so two never stand side by side: without upgrades and
 * update, the one after "Show Window" is followed directly by the daemon's line.
 */
const followedBySeparator = (items: TrayMenuItem[]): TrayMenuItem[] =>
  items.length > 0 ? [...items, 'separator'] : [];
