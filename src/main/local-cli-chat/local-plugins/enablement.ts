/** Which plugins an account has switched on. The packages themselves are there for all accounts. */
import { join } from 'node:path';
import { defineCodec, exactly, type Infer, objectValue, refuse, within } from '#shared-types/codec.ts';
import { membersOf, wholeNumber } from '#shared-types/extension-values.ts';
import { isLocalPluginId } from '#shared-types/local-plugins.ts';
import { boolean, text } from '#shared-types/values.ts';
import { AccountStore } from '../../kit/account-store.ts';

const choice = membersOf({ enabled: boolean, updatedAt: text });

function choices(value: unknown): Record<string, Infer<typeof choice>> {
  const entries = Object.entries(objectValue(value)).map(([pluginId, entry]) => {
    if (!isLocalPluginId(pluginId)) refuse('invalid local plugin id');
    return [pluginId, within(`.${pluginId}`, () => choice(entry))] as const;
  });
  return Object.fromEntries(entries);
}

const documentCodec = defineCodec(
  membersOf({
    version: exactly(1, 'unknown version'),
    revision: wholeNumber(0, 'expected non-negative integer'),
    plugins: choices,
  }),
);
export interface EnablementDocument extends Infer<typeof documentCodec> {}

export type EnablementStore = AccountStore<EnablementDocument>;

export const createEnablementStore = (userDataDirectory: string): EnablementStore =>
  new AccountStore({
    folder: join(userDataDirectory, 'local-cli', 'plugins'),
    parse: documentCodec.parse,
    empty: () => ({ version: 1, revision: 0, plugins: {} }),
    whenInvalid: 'start_empty',
  });

export const enabledPluginsIn = ({ plugins }: EnablementDocument): string[] =>
  Object.keys(plugins)
    .filter((pluginId) => plugins[pluginId]?.enabled)
    .sort();
