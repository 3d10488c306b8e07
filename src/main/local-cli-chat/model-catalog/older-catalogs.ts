/** What earlier versions have stored, in the form of today. */
import { readFile, rename } from 'node:fs/promises';
import { defineCodec, integerValue, objectValue, oneOf, optional, record } from '#shared-types/codec.ts';
import { trimmedText } from '#shared-types/extension-values.ts';
import { vendorType } from '#shared-types/local-cli-chat/session.ts';
import { writeFileAtomically } from '../../kit/atomic-write.ts';
import { errorCode, isMissingFile } from '../../kit/errors.ts';
import {
  type CustomProvider,
  distinctProviders,
  emptyCatalog,
  isConnectionUrl,
  type ModelCatalogDocument,
  modelCatalogDocumentCodec,
  providerMembers,
  sessionSelections,
  storedChoice,
} from './catalog-document.ts';
import { connectionTo } from './provider-connection.ts';

/**
 * To be done before the catalog is read: it may have an older form, or lie in the folder that one version kept beside
 * it. What cannot be read stays as it is, for the store to deal with.
 */
export async function bringCatalogUpToDate(path: string, formerPath: string): Promise<void> {
  const stored = await readStored(path);
  if (stored && !isOlder(stored)) return;
  const former = await readStored(formerPath);
  const older = adopted(former) ?? (stored && converted(stored));
  if (stored && !older) return;
  const content = `${JSON.stringify(older ?? emptyCatalog(), null, 2)}\n`;
  const written = writeFileAtomically(path, content, { mode: 0o600 });
  // An account without a catalog can do without the file until it has something to store.
  await (older ? written : written.catch(() => {}));
  // Left in its place it would bring deleted providers back one day.
  if (former) await rename(formerPath, `${formerPath}.old`).catch(() => {});
}

async function readStored(path: string): Promise<Record<string, unknown> | undefined> {
  try {
    return objectValue(JSON.parse(await readFile(path, 'utf8')));
  } catch (failure) {
    if (isMissingFile(failure)) return undefined;
    if (errorCode(failure)) throw failure;
    return {};
  }
}

const isOlder = ({ version }: Record<string, unknown>): boolean => [1, 2, 3, 4].includes(version as number);

function soundCatalog(document: object): ModelCatalogDocument | undefined {
  const checked = modelCatalogDocumentCodec.safeParse(document);
  return checked.success ? checked.data : undefined;
}

const adopted = ({ sourceLegacy: _, ...document }: Record<string, unknown> = {}): ModelCatalogDocument | undefined =>
  soundCatalog(document);

// ---- Versions 1 to 4: each provider served one agent, whose protocol it spoke ----

const olderProvider = record({ ...providerMembers, apiFormat: vendorType, baseUrl: trimmedText(2048) });

const olderCatalogCodec = defineCodec(
  record({
    version: oneOf(1, 2, 3, 4),
    revision: integerValue(),
    providers: distinctProviders(olderProvider),
    sessionSelections,
    newSessionSelection: optional(storedChoice),
  }),
);

function converted({ customSessionBindings, ...stored }: Record<string, unknown>): ModelCatalogDocument | undefined {
  const checked = olderCatalogCodec.safeParse({ sessionSelections: customSessionBindings, ...stored });
  if (!checked.success) return undefined;
  const { revision, providers, sessionSelections: selections, newSessionSelection: choice } = checked.data;
  const isCustom = choice?.supplierId.startsWith('custom:');
  return soundCatalog({
    version: 5,
    revision,
    providers: providers.map(convertedProvider),
    sessionSelections: selections,
    // Codex could begin sessions then; with the user's own models Claude Code does it now.
    newSessionSelection: isCustom ? { ...choice, vendorType: 'claude_code' } : choice,
  });
}

function convertedProvider({ apiFormat, baseUrl, ...rest }: ReturnType<typeof olderProvider>): CustomProvider {
  const forCodex = apiFormat === 'codex';
  const legacyVendorTypes: CustomProvider['legacyVendorTypes'] = forCodex ? ['codex', 'claude_code'] : ['claude_code'];
  if (!isConnectionUrl(baseUrl)) return { ...rest, legacyVendorTypes, migrationState: 'requires_connection_reentry' };
  const connection = connectionTo(baseUrl, forCodex ? 'openai_responses' : 'anthropic_messages');
  return { ...rest, legacyVendorTypes, migrationState: 'ready', baseUrl, ...connection };
}
