/** The desktop as the pages see it. The entry alone installs `desktop/desktop-adapter.ts`. */
export {
  getOptionalPlatformAdapter,
  getPlatformAdapter,
  pageBridge,
  setPlatformAdapter,
  type GoogleAuthorization,
  type PlatformAdapter,
  type RemoteAccessApi,
} from './platform-adapter.ts';
export {
  getConnectorsBridge,
  getLocalCliChatBridge,
  getLocalPluginsBridge,
  getModelSettingsBridge,
  unsupportedConnectorsBridge,
  unsupportedLocalCliChatApi,
  unsupportedLocalPluginsBridge,
  unsupportedModelSettingsBridge,
  unsupportedRemoteAccessApi,
} from './unsupported-bridges.ts';
