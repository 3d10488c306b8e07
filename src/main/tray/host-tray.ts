import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Tray, TrayIcon } from '#desktop/services/index.ts';
import { buildTrayMenuTemplate, type TrayActions, type TrayMenuInputs } from './tray-menu.ts';

export interface HostTrayOptions {
  readonly tray: Tray;
  readonly actions: TrayActions;
  readMenuInputs(): TrayMenuInputs;
}

/** The program's icon beside the clock. It stays until the program ends. */
export class HostTray {
  readonly #options: HostTrayOptions;
  #icon: TrayIcon | undefined;

  constructor(options: HostTrayOptions) {
    this.#options = options;
  }

  create(): void {
    if (this.#icon) return;
    const { tray, actions } = this.#options;
    const iconPath = join(import.meta.dirname, 'app-logo.png');
    if (!existsSync(iconPath)) return console.error('[Tray] 未找到托盘图标 app-logo.png，跳过托盘创建');
    const menu = this.#buildMenu();
    this.#icon = tray.create({ iconPath, toolTip: 'Varlune', menu, onDoubleClick: actions.showWindow });
  }

  /** To be called whenever something that the menu tells has changed. */
  refresh(): void {
    this.#icon?.setMenu(this.#buildMenu());
  }

  #buildMenu() {
    return buildTrayMenuTemplate(this.#options.readMenuInputs(), this.#options.actions);
  }
}
