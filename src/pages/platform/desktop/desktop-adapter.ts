/*
 * Answers the pages' requests to the desktop by handing them to the bridge in the window, with a
 * fallback for a page that has none. The operation families are taken from the bridge once, when
 * the module loads, while members made by passedOn look it up at each call. Most fallbacks are
 * refusals in the shape of a normal result; the update queries reject instead. File operations
 * that can be aborted go through runAbortableFileOperation, which ties the signal to the
 * operation's id.
 */
import { whileWanted } from '#app-shared/base/abort.ts';
import type { DesktopApi } from '#shared-types/page-bridge.ts';
import { pageBridge, type PlatformAdapter } from '../platform-adapter.ts';
import {
  unsupportedConnectorsBridge,
  unsupportedLocalCliChatApi,
  unsupportedLocalPluginsBridge,
  unsupportedModelSettingsBridge,
  unsupportedRemoteAccessApi,
} from '../unsupported-bridges.ts';
import { cancelGoogleOAuth, startGoogleOAuth } from './google-oauth.ts';

/**
 * Read at load time, so the bridge has to be in the window before this module is evaluated;
 * otherwise the families below stay with their refusals.
 */
const { varlune } = pageBridge();

/**
 * Also serves as the unsubscribe function that noSubscription returns. These constants have to
 * stand above the adapter, whose members are built from them at load time.
 */
const nothing = () => {};
const noSubscription = () => nothing;
const unsupportedImage = async () => ({ status: 'failed', errorCode: 'unsupported' }) as const;
const noDaemon = async () => ({ status: 'failed', errorCode: 'daemon_unavailable' }) as const;
/**
 * The literal types kept by as const let these objects match the bridge's result unions.
 */
const failed = { status: 'failed', errorCode: 'protocol_error' } as const;
/**
 * Local file actions report a missing bridge with this status, whereas openWorkspace uses the
 * plain failed one.
 */
const notLaunched = { status: 'launch_failed', errorCode: 'protocol_error' } as const;
const cancelled = { status: 'cancelled' } as const;
/**
 * Rejects, so that a caller does not mistake a made-up update state for a real one.
 */
const noDesktop = async () => {
  throw new Error('The desktop is not there.');
};

export const desktopAdapter: PlatformAdapter = {
  getPlatform: () => 'desktop',
  /** The host tells its notices by itself. */
  showNotification: nothing,

  localCliChat: varlune?.localCliChat ?? unsupportedLocalCliChatApi,
  modelSettings: varlune?.modelSettings ?? unsupportedModelSettingsBridge,
  connectors: varlune?.connectors ?? unsupportedConnectorsBridge,
  localPlugins: varlune?.localPlugins ?? unsupportedLocalPluginsBridge,
  remoteAccess: varlune?.remoteAccess ?? unsupportedRemoteAccessApi,

  openExternal: passedOn('openExternal', nothing),
  openLocalPath: passedOn('openLocalPath', async () => false),
  revealLocalPath: passedOn('revealLocalPath', async () => false),
  getAppVersion: passedOn('getAppVersion', async () => '0.0.0'),
  getFileLocalPath: passedOn('getFileLocalPath', async () => ''),

  startGoogleOAuth,
  cancelGoogleOAuth,
  // Without a bridge the optional chain gives undefined, and the checkout returns to the current
  // page whether it succeeds or is cancelled.
  prepareCheckoutReturn: async () =>
    (await pageBridge().varlune?.checkout.begin()) ?? { successUrl: location.href, cancelUrl: location.href },
  updateCheckoutReturnExpiry: async (expiresAt) =>
    (await pageBridge().varlune?.checkout.updateExpiresAt(expiresAt)) ?? false,
  // Goes through the adapter's own member, so without a bridge it does nothing.
  launchCheckout: (url) => desktopAdapter.openExternal(url),

  getUpdateState: passedOn('getUpdateState', noDesktop),
  checkForUpdate: passedOn('checkForUpdate', noDesktop),
  retryUpdateDownload: passedOn('retryUpdateDownload', noDesktop),
  onUpdateStateChanged: passedOn('onUpdateStateChanged', noSubscription),
  // Only an explicit false from the host is turned into an error. Without a bridge the comparison
  // sees undefined and the promise resolves.
  async installUpdate() {
    if ((await pageBridge().desktopApi?.installUpdate()) === false) throw new Error('The update was not installed.');
  },
  async exitForMandatoryUpdate() {
    if ((await pageBridge().desktopApi?.exitForMandatoryUpdate()) === false) throw new Error('The program goes on.');
  },

  getCliUpgradeStates: passedOn('getCliUpgradeStates', async () => []),
  onCliUpgradeStateChanged: passedOn('onCliUpgradeStateChanged', noSubscription),
  requestCliUpgrade: passedOn('requestCliUpgrade', async () => ({
    accepted: false,
    error: { code: 'request_failed', params: { reason: 'not_supported' } },
  })),

  copyPng: passedOn('copyPng', unsupportedImage),
  savePng: passedOn('savePng', unsupportedImage),
  copyImage: passedOn('copyImage', unsupportedImage),
  saveImageAs: passedOn('saveImageAs', unsupportedImage),

  recordAttachmentLocal: passedOn('recordAttachmentLocal', noDaemon),
  ensureWorkspace: passedOn('ensureWorkspace', noDaemon),
  cancelDesktopFileOperation: passedOn('cancelDesktopFileOperation', async () => failed),
  cancelDesktopFileOperationsForLogout: passedOn('cancelDesktopFileOperationsForLogout', async () => failed),
  // The operationId of the request is what a later cancel names, so it has to be the one the host
  // runs under.
  executeLocalFileAction: (request, signal) =>
    runAbortableFileOperation(
      request.operationId,
      signal,
      (desktop) => desktop.executeLocalFileAction(request),
      notLaunched,
      cancelled,
    ),
  openWorkspace: (request, signal) =>
    runAbortableFileOperation(
      request.operationId,
      signal,
      (desktop) => desktop.openWorkspace(request),
      failed,
      cancelled,
    ),
  // Null stands both for a missing bridge and for a host that returned no file.
  async readFileFromPath(path) {
    const file = await pageBridge().desktopApi?.readFileFromPath(path);
    if (!file) return null;
    const { buffer, filename, mimeType, lastModified } = file;
    // The bridge delivers plain fields, from which a real File is built again. Without
    // lastModified the File would carry the present time.
    return new File([buffer as BlobPart], filename, { type: mimeType, lastModified });
  },

  createSupportBundle: passedOn('createSupportBundle', async ({ requestId }) => ({
    accepted: false,
    requestId,
    errorCode: 'DiagnosticsDisabled',
    messageKey: 'observability.supportBundle.errors.DiagnosticsDisabled',
  })),
  onSupportBundleProgress: passedOn('onSupportBundleProgress', noSubscription),
};

/** A member of the bridge under its own name, and the answer of a page that has none. */
function passedOn<const Name extends keyof DesktopApi>(name: Name, without: DesktopApi[Name]): DesktopApi[Name] {
  // Looks the bridge up at call time, so one that appears after loading is still used. The member
  // is called without its object, so it must not depend on this.
  const member = (...input: unknown[]): unknown => {
    const call = (pageBridge().desktopApi?.[name] ?? without) as (...input: unknown[]) => unknown;
    return call(...input);
  };
  return member as DesktopApi[Name];
}

/** An abort reaches the host, whose own answer is still awaited: it tells whether the abort came in time. */
async function runAbortableFileOperation<Result, Without, Cancelled>(
  operationId: string,
  signal: AbortSignal | undefined,
  run: (desktop: DesktopApi) => Promise<Result>,
  resultWithoutBridge: Without,
  cancelledResult: Cancelled,
): Promise<Result | Without | Cancelled> {
  // Taken once, so that the operation and its cancel reach the same bridge.
  const { desktopApi } = pageBridge();
  if (!desktopApi) return resultWithoutBridge;
  const cancel = async () => {
    // A cancel that fails is ignored, so it cannot take the place of the operation's own result.
    await desktopApi.cancelDesktopFileOperation(operationId).catch(nothing);
  };
  // A signal aborted beforehand means run is never called. The host is still told, and the answer
  // waits for that.
  if (signal?.aborted) {
    await cancel();
    return cancelledResult;
  }
  // From here on the result comes from whileWanted; cancelledResult serves only the early exit
  // above.
  return whileWanted(signal, cancel, () => run(desktopApi));
}
