/** What is stored of an account's model catalog: the user's own providers, and which models were chosen last. */
import { isDeepStrictEqual } from 'node:util';
import {
  defineCodec,
  exactly,
  identifierMatching,
  type Infer,
  integerValue,
  oneOf,
  optional,
  record,
  refined,
  refuse,
  textValue,
  type Validator,
  variant,
} from '#shared-types/codec.ts';
import { anyNumberOf, trimmedText, webAddress, wholeNumber } from '#shared-types/extension-values.ts';
import { vendorType } from '#shared-types/local-cli-chat/session.ts';
import { connectionTo } from './provider-connection.ts';

// ---- Single values ----

const uuid = identifierMatching(
  36,
  /^[\da-f]{8}-[\da-f]{4}-[1-5][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/,
  'expected lowercase UUID',
);
const supplierId = trimmedText(255);
const modelId = trimmedText(255);
const tokenLimit = wholeNumber(1, 'expected positive safe integer');

const timestamp = refined(trimmedText(64), (text) => {
  if (Number.isNaN(Date.parse(text))) refuse('expected date');
});

const encryptedKey = refined(identifierMatching(65536, /^[\w+/]+=*$/, 'expected base64'), (text) => {
  if (Buffer.from(text, 'base64').toString('base64') !== text) refuse('expected base64');
});

/** Paths are appended to it, and it is shown to everybody who looks at the provider. */
export function isConnectionUrl(text: string): boolean {
  const url = webAddress(text);
  return url !== undefined && !url.username && !url.password && !/[?#]|\/$/.test(text);
}

// ---- Providers ----

const providerModel = record({
  modelConfigId: uuid,
  displayName: trimmedText(100),
  modelId,
  maximumContextWindowTokens: optional(tokenLimit),
  maximumOutputTokens: optional(tokenLimit),
  createdAt: timestamp,
  updatedAt: timestamp,
});
export interface ProviderModel extends Infer<typeof providerModel> {}

export const providerMembers = {
  providerId: uuid,
  supplierId,
  name: trimmedText(100),
  encryptedApiKey: encryptedKey,
  models: anyNumberOf(providerModel),
  createdAt: timestamp,
  updatedAt: timestamp,
};

const currentMembers = {
  ...providerMembers,
  /** The agents whose sessions may use it: Claude Code, and Codex where the provider was once made for it. */
  legacyVendorTypes: refined(anyNumberOf(vendorType), (vendors) => {
    if (vendors.length === 0 || !areDistinct(vendors)) refuse('expected distinct vendor types');
  }),
};

const readyProvider = refined(
  record({
    ...currentMembers,
    migrationState: oneOf('ready'),
    baseUrl: trimmedText(2048),
    wireProtocol: oneOf('anthropic_messages', 'openai_responses', 'openai_chat_completions'),
    inferenceEndpoint: textValue(),
    claudeBaseUrl: optional(textValue()),
  }),
  ({ baseUrl, wireProtocol, inferenceEndpoint, claudeBaseUrl }) => {
    const stored = { wireProtocol, inferenceEndpoint, ...(claudeBaseUrl !== undefined && { claudeBaseUrl }) };
    const isSound = isConnectionUrl(baseUrl) && isDeepStrictEqual(stored, connectionTo(baseUrl, wireProtocol));
    if (!isSound) refuse('expected the addresses of the base URL');
  },
);
const disconnectedProvider = record({ ...currentMembers, migrationState: oneOf('requires_connection_reentry') });
const provider = variant('migrationState', {
  ready: readyProvider,
  requires_connection_reentry: disconnectedProvider,
});
export type CustomProvider = Infer<typeof provider>;

interface NamedProvider {
  providerId: string;
  supplierId: string;
  name: string;
  models: ProviderModel[];
}

export const distinctProviders = <T extends NamedProvider>(one: Validator<T>): Validator<T[]> =>
  refined(anyNumberOf(one), (providers) => {
    const belongs = providers.every((each) => each.supplierId === `custom:${each.providerId}`);
    const ids = providers.flatMap((each) => [each.providerId, ...each.models.map((model) => model.modelConfigId)]);
    if (!belongs || !areDistinct(ids) || hasConflict(providers)) refuse('expected distinct providers and models');
  });

/** Whether the user could not tell two providers, or two models of one, by their names. */
export const hasConflict = (providers: readonly Pick<NamedProvider, 'name' | 'models'>[]): boolean =>
  !areDistinct(providers.map(({ name }) => nameKey(name))) ||
  providers.some(
    ({ models }) =>
      !areDistinct(models.map((model) => model.modelId)) ||
      !areDistinct(models.map(({ displayName }) => nameKey(displayName))),
  );

const nameKey = (name: string): string => name.trim().toLowerCase();
const areDistinct = (values: readonly string[]): boolean => new Set(values).size === values.length;

// ---- Choices ----

const choiceMembers = {
  vendorType,
  supplierId,
  /** Only of a model of the user's own providers. */
  modelConfigId: optional(uuid),
  modelId,
  requestedReasoningEffort: optional(trimmedText(100)),
  updatedAt: timestamp,
};
export const storedChoice = record(choiceMembers);
export interface StoredChoice extends Infer<typeof storedChoice> {}

const sessionSelection = record({ sessionKey: trimmedText(2048), ...choiceMembers });
export interface SessionSelection extends Infer<typeof sessionSelection> {}

export const sessionSelections = refined(anyNumberOf(sessionSelection), (selections) => {
  if (!areDistinct(selections.map(({ sessionKey }) => sessionKey))) refuse('expected distinct sessions');
});

// ---- The whole ----

const catalogRecord = record({
  version: exactly(5, 'unknown version'),
  revision: integerValue(),
  providers: distinctProviders(provider),
  sessionSelections,
  newSessionSelection: optional(storedChoice),
});
export interface ModelCatalogDocument extends Infer<typeof catalogRecord> {}

/** Forgets the choice for new sessions as soon as they cannot begin with it. */
export const modelCatalogDocumentCodec = defineCodec((value): ModelCatalogDocument => {
  const { newSessionSelection, ...document } = catalogRecord(value);
  const isUsable = newSessionSelection && isOffered(newSessionSelection, document.providers);
  return isUsable ? { ...document, newSessionSelection } : document;
});

/** What the online service offers is not known here. */
function isOffered(choice: StoredChoice, providers: readonly CustomProvider[]): boolean {
  if (choice.vendorType !== 'claude_code') return false;
  if (!choice.supplierId.startsWith('custom:')) return choice.modelConfigId === undefined;
  const chosen = providers.find((one) => one.supplierId === choice.supplierId);
  return (
    chosen?.migrationState === 'ready' &&
    chosen.models.some((model) => model.modelConfigId === choice.modelConfigId && model.modelId === choice.modelId)
  );
}

export const emptyCatalog = (): ModelCatalogDocument => ({
  version: 5,
  revision: 0,
  providers: [],
  sessionSelections: [],
});
