import type { PayloadOf } from '#shared-types/catalogue.ts';
import type { DesktopChannels } from '#shared-types/desktop-channels.ts';
import type { CliInstallProgress } from '#shared-types/desktop-records.ts';

type ProvisioningStream =
  'onStartupPreflightProgress' | 'onNodeInstallProgress' | 'onCliInstallProgress' | 'onCliUpgradeStateChanged';

/** Tells the main window how far things are; without one the news is dropped. */
export type Publish = <Stream extends ProvisioningStream>(
  stream: Stream,
  payload: PayloadOf<DesktopChannels[Stream]>,
) => void;

export type ReportInstall = (stage: CliInstallProgress['stage'], message: string) => void;

export type Log = Pick<Console, 'info' | 'warn' | 'error'>;

/** Progress has nowhere to go without the main window, so installations refuse to begin. */
export const NO_MAIN_WINDOW = '主窗口未初始化';
