import { channelOf } from '#shared-types/catalogue.ts';
import { folderTrustChannels } from '#shared-types/desktop-channels.ts';
import { serveDesktopFamily } from '../../desktop-channels.ts';
import type { Chat } from '../contract/chat.ts';

/** Asks the user at this computer whether he trusts a folder. */
export function startFolderQuestions({
  desktop: { channels, mainWindow },
  account,
}: Chat): (folder: string) => Promise<boolean | undefined> {
  const open = new Map<string, (isTrusted: boolean | undefined) => void>();
  const tell = (folder: string): unknown => mainWindow.push(channelOf('folderTrust', 'asked'), folder);
  const answer = ({ folder, isTrusted }: { folder: string; isTrusted?: boolean }): void => {
    open.get(folder)?.(isTrusted);
    open.delete(folder);
  };
  serveDesktopFamily(channels, 'folderTrust', folderTrustChannels, { answer }, mainWindow.isSender);
  // A page that has loaded anew knows nothing of the questions.
  account.onSignIn(() => [...open.keys()].forEach(tell));
  account.onEnd(() => [...open.keys()].forEach((folder) => answer({ folder })));

  return async (folder) => {
    const { promise, resolve } = Promise.withResolvers<boolean | undefined>();
    open.set(folder, resolve);
    tell(folder);
    return promise;
  };
}
