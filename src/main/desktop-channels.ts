import { channelOf, type Family, type InputOf, type OperationName, type ResultOf } from '#shared-types/catalogue.ts';
import { RuntimeCodecError } from '#shared-types/codec.ts';
import type { DesktopOperation } from '#shared-types/desktop-channels.ts';
import type { Sender } from '#desktop/index.ts';
import type { PageChannels } from './page-channels.ts';

/** One function for each operation of the family. It sees checked input only. */
export type DesktopHandlers<Entries extends Family> = {
  [Name in OperationName<Entries>]: (
    input: InputOf<Entries[Name]>,
    sender: Sender,
  ) => ResultOf<Entries[Name]> | Promise<ResultOf<Entries[Name]>>;
};

/** Opens the channels of a desktop family. The table says who may ask, and what a refused request hears. */
export function serveDesktopFamily<Entries extends Family>(
  channels: PageChannels,
  family: string,
  entries: Entries,
  handlers: DesktopHandlers<Entries>,
  isMainWindowSender: (sender: Sender) => boolean,
): void {
  for (const [name, handler] of Object.entries(handlers) as [string, DesktopHandlers<Entries>[never]][]) {
    const entry = entries[name] as DesktopOperation;
    channels.handle(channelOf(family, name), (sender, value) => {
      if ('toStranger' in entry && !isMainWindowSender(sender)) return entry.toStranger;
      const input = entry.input?.safeParse(value);
      if (input?.success !== false) return handler(input?.data as never, sender);
      if ('toWrongInput' in entry) return entry.toWrongInput;
      throw new RuntimeCodecError(input.error.path, input.error.message);
    });
  }
}
