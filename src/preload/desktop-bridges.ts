/** The desktop services in the pages: `desktopApi`, sign-in, checkout, and the tokens kept as secrets. */
import {
  checkoutChannels,
  desktopChannels,
  folderTrustChannels,
  keptTextChannels,
  oauthChannels,
  secureStorageChannels,
} from '#shared-types/desktop-channels.ts';
import type { DesktopApi, Varlune } from '#shared-types/page-bridge.ts';
import type { HostChannel } from './channel.ts';
import { createFamilyBridge } from './family-bridge.ts';

/**
 * The members come from the catalogue first, and those written after the spread replace the ones
 * of the same name. The replacements take separate arguments and pack them into the one record
 * that a request can carry.
 */
export function createDesktopApi(host: HostChannel): DesktopApi {
  const desktop = createFamilyBridge(host, 'desktop', desktopChannels, sameNames(desktopChannels));
  return Object.freeze({
    ...desktop,
    // Answered from the browser's own data, without a request to the host.
    getPlatform: () => platformNamed(navigator.platform),
    getFileLocalPath: (file) => host.pathOf(file),
    // `checkVendorLogin('codex')` sends `{ vendor: 'codex', trigger: 'automatic' }`.
    checkVendorLogin: (vendor, trigger = 'automatic') => desktop.checkVendorLogin({ vendor, trigger }),
    configureUpdateMock: (mode, percent) => desktop.configureUpdateMock({ mode, percent }),
    recordAttachmentLocal: (attachmentId, localPath) => desktop.recordAttachmentLocal({ attachmentId, localPath }),
    ensureWorkspace: (scope) => desktop.ensureWorkspace({ scope }),
    cancelDesktopFileOperation: (targetOperationId) => desktop.cancelDesktopFileOperation({ targetOperationId }),
    cancelDesktopFileOperationsForLogout: () => desktop.cancelDesktopFileOperationsForLogout({ reason: 'logout' }),
  } satisfies DesktopApi);
}

export function createSignInBridges(
  host: HostChannel,
): Pick<Varlune, 'oauth' | 'checkout' | 'secureStorage' | 'keptText' | 'folderTrust'> {
  const oauth = createFamilyBridge(host, 'oauth', oauthChannels, sameNames(oauthChannels));
  return {
    oauth: Object.freeze({
      // An argument that was not given leaves no key behind, not even one holding undefined:
      // `start('google', 'client', 'consent')` sends a record without `redirectUri`. Spreading
      // `false` adds nothing.
      start: (provider, clientId, prompt, redirectUri) =>
        oauth.start({
          provider,
          ...(clientId !== undefined && { clientId }),
          ...(prompt !== undefined && { prompt }),
          ...(redirectUri !== undefined && { redirectUri }),
        }),
      cancel: oauth.cancel,
    } satisfies Varlune['oauth']),
    checkout: createFamilyBridge(host, 'checkout', checkoutChannels, sameNames(checkoutChannels)),
    secureStorage: createFamilyBridge(host, 'secureStorage', secureStorageChannels, sameNames(secureStorageChannels)),
    keptText: createFamilyBridge(host, 'keptText', keptTextChannels, sameNames(keptTextChannels)),
    folderTrust: createFamilyBridge(host, 'folderTrust', folderTrustChannels, sameNames(folderTrustChannels)),
  };
}

/**
 * Turns a catalogue into the member table of a family whose members are named like their entries.
 * The cast restores the literal names, which `Object.fromEntries` widens to plain strings and
 * which the type of the bridge is built from.
 */
const sameNames = <Entries extends object>(entries: Entries) =>
  Object.fromEntries(Object.keys(entries).map((name) => [name, name])) as {
    [Name in keyof Entries & string]: Name;
  };

/**
 * The keys are beginnings of `navigator.platform`, so their spelling and capitals matter.
 */
const platforms = { Win: 'win32', Mac: 'darwin', Linux: 'linux' };

/** The browser says "Win32", "MacIntel" or "Linux x86_64", the system names them as Node does. */
function platformNamed(name: string): string {
  // "MacIntel" starts with "Mac" and gives "darwin". A name that fits no beginning is passed on in
  // lower case, so "FreeBSD amd64" becomes "freebsd amd64".
  const known = Object.entries(platforms).find(([start]) => name.startsWith(start));
  return known?.[1] ?? name.toLowerCase();
}
