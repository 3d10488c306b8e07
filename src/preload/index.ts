/** The bridge between the pages and the host. It runs in every page of the program, before any script of the page. */
import type { PageBridge } from '#shared-types/page-bridge.ts';
import type { PageLine } from '#shared-types/page-line.ts';
import { createHostChannel } from './channel.ts';
import { createDesktopApi, createSignInBridges } from './desktop-bridges.ts';
import {
  createConnectorsBridge,
  createLocalPluginsBridge,
  createModelSettingsBridge,
  createRemoteAccessBridge,
  createServerStartsBridge,
} from './extension-bridges.ts';
import { createLocalCliChatBridge } from './local-cli-chat-bridge.ts';

export function start(line: PageLine): void {
  const host = createHostChannel(line);
  const desktopApi = createDesktopApi(host);
  const { oauth, checkout, secureStorage, keptText, folderTrust } = createSignInBridges(host);
  const bridge: PageBridge = {
    desktopApi,
    stopDaemon: desktopApi.daemonStop,
    restartDaemon: desktopApi.daemonRestart,
    async getDaemonUrl() {
      const url = await desktopApi.daemonLogUrl();
      if (url) console.log(`[daemon] daemon log url: ${url}`);
      else console.warn('[daemon] daemon 未运行，无法获取 log url');
      return url;
    },
    varlune: Object.freeze({
      oauth,
      checkout,
      localCliChat: Object.freeze(createLocalCliChatBridge(host)),
      modelSettings: createModelSettingsBridge(host),
      connectors: createConnectorsBridge(host),
      localPlugins: createLocalPluginsBridge(host),
      remoteAccess: createRemoteAccessBridge(host),
      serverStarts: createServerStartsBridge(host),
      secureStorage,
      keptText,
      folderTrust,
    }),
  };

  // Whoever listens to the page gets the place of a line with it, which here would cost a second parsing of this script.
  queueMicrotask(() => console.log('[bridge] ready'));
  for (const [name, value] of Object.entries(bridge)) Object.defineProperty(window, name, { value, enumerable: true });
}
