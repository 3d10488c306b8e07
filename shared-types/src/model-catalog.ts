/** The records of the model catalog: the service's own models, the user's providers, and the requests that change them. */
import {
  booleanValue,
  defineCodec,
  exactly,
  objectValue,
  optional,
  record,
  refined,
  refuse,
  variant,
} from './codec.ts';
import type { Infer, Validator } from './codec.ts';
import {
  anyNumberOf,
  headerText,
  listed,
  membersOf,
  stepwise,
  trimmedText,
  webAddress,
  wholeNumber,
} from './extension-values.ts';
import { choice, filled, filledRecord, knownMembers } from './record-rules.ts';

// ---- Single values ----

const vendorType = choice('claude_code', 'codex');

const wireProtocols = ['anthropic_messages', 'openai_responses', 'openai_chat_completions'] as const;
export type ProviderWireProtocol = (typeof wireProtocols)[number];
export type ProtocolSelection = 'auto' | ProviderWireProtocol;
const unknownProtocol = 'expected a supported provider wire protocol';
const wireProtocol = listed(wireProtocols, unknownProtocol);
/**
 * "auto" can be chosen for a provider, but wireProtocol does not accept it, so a connection test
 * has to name one actual protocol.
 */
const protocolSelection = listed(['auto', ...wireProtocols], unknownProtocol);

/**
 * The pattern admits versions 1 to 5 and the variant digits 8, 9, a and b. Uppercase is refused
 * and not converted, so two ids can be compared as plain text.
 */
const lowercaseUuid = refined(trimmedText(36), (value) => {
  if (!/^[\da-f]{8}-[\da-f]{4}-[1-5][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/.test(value)) {
    refuse('expected lowercase UUID');
  }
});

/** Blanks stay part of a key. */
const apiKey: Validator<string> = (value) => {
  if (typeof value !== 'string') refuse('expected string');
  // A key of blanks alone passes, since nothing is trimmed here; 8192 characters pass and 8193 do
  // not.
  if (value === '' || value.length > 8192) refuse('expected 1..8192 characters');
  return value;
};

/**
 * Callers get a URL or do not go on at all, so none of them has to test for a missing result.
 */
function requireWebAddress(text: string): URL {
  return webAddress(text) ?? refuse('expected absolute HTTP or HTTPS URL');
}

/**
 * The parsed URL serves only as a check; the trimmed text itself is kept.
 */
const iconUrl = refined(trimmedText(2048), requireWebAddress);

/** Paths are appended to it, hence without a slash at its end. */
const baseUrl: Validator<string> = (value) => {
  // Must come before the parsing: a URL parser silently drops line breaks and tabs, so control
  // characters could no longer be found in its result.
  const text = headerText(2048)(value);
  const { username, password } = requireWebAddress(text);
  // The query and fragment are searched for in the text because a bare "?" or "#" leaves those
  // parts of a parsed URL empty.
  if (username || password || /[?#]/.test(text)) refuse('URL credentials, query, and fragment are not allowed');
  return text.replace(/\/+$/, '');
};

const calendarDate: Validator<string> = (value) => {
  if (typeof value !== 'string' || !/^\d{4}-\d{2}-\d{2}$/.test(value)) refuse('expected ISO date');
  const date = new Date(value);
  // The first test has to stand first, as toISOString throws on an invalid date. The second
  // catches days that roll over: where "2024-02-30" is read as 1 March, the text starts with
  // "2024-03-01" and differs. A date without a time is read as UTC and written as UTC, so the
  // local time zone has no part in it.
  if (Number.isNaN(date.getTime()) || !date.toISOString().startsWith(value)) refuse('expected valid ISO date');
  return value;
};

const positiveLimit = wholeNumber(1, 'expected positive safe integer');
const counter = wholeNumber(0, 'expected non-negative safe integer');

const modelId = trimmedText(255);
const displayName = trimmedText(100);
const maker = trimmedText(100);
const reasoningEffort = trimmedText(100);
/**
 * Besides being spread into the records of models, the keys of this object tell withUnknownLimits
 * which members may be null. A limit added here gets both.
 */
const tokenLimits = {
  maximumContextWindowTokens: optional(positiveLimit),
  maximumOutputTokens: optional(positiveLimit),
};

// ---- What the online service tells of its models ----

/** The service writes null for a limit that it does not know. */
const withUnknownLimits =
  <T>(validate: Validator<T>): Validator<T> =>
  (value) =>
    validate(
      Object.fromEntries(
        Object.entries(objectValue(value)).filter(
          ([key, member]) => member !== null || !Object.hasOwn(tokenLimits, key),
        ),
      ),
    );

/**
 * Null limits are removed before the record sees them. A null in another member, such as the
 * description, stays and is judged by that member's validator.
 */
const officialModel = withUnknownLimits(
  record({
    vendorType,
    description: optional(trimmedText(128)),
    rate: optional(trimmedText(32)),
    modelId,
    displayName,
    provider: maker,
    modelGroup: trimmedText(64),
    reasoningEfforts: anyNumberOf(reasoningEffort),
    defaultReasoningEffort: optional(reasoningEffort),
    iconKey: optional(trimmedText(100)),
    iconUrl: optional(iconUrl),
    ...tokenLimits,
  }),
);
export interface OfficialModel extends Infer<typeof officialModel> {}

/**
 * The context window is required here, unlike in the other records. A null for it is removed first
 * and then found missing, which makes the specification unreadable and so empties the whole list
 * in modelSpecifications.
 */
const modelSpecification = withUnknownLimits(
  filledRecord({
    maximumContextWindowTokens: positiveLimit,
    modelId,
    provider: maker,
    aliases: anyNumberOf(modelId),
    maximumOutputTokens: optional(positiveLimit),
    releaseDate: filled(calendarDate),
  }),
);
export interface ModelSpecification extends Infer<typeof modelSpecification> {}

/** Specifications only enrich the catalog: with one of them unreadable it goes on without any. */
const modelSpecifications: Validator<ModelSpecification[]> = (value) => {
  // safeParse turns a refusal into a result, so neither a bad entry nor a value that is no list
  // can stop the request around it.
  const checked = defineCodec(anyNumberOf(modelSpecification)).safeParse(value);
  return checked.success ? checked.data : [];
};

// ---- Requests ----

const providerModelInput = record({ modelId, displayName, ...tokenLimits });
export interface ProviderModelInput extends Infer<typeof providerModelInput> {}

/**
 * The bounds are checked on the list once it has been read: 1 and 1000 models pass, 0 and 1001 do
 * not.
 */
const providerModels = refined(anyNumberOf(providerModelInput), ({ length }) => {
  if (length === 0) refuse('expected at least one model');
  if (length > 1000) refuse('expected at most 1000 models');
});

const modelDeletionTarget = knownMembers(
  ['type', 'providerId'],
  ['modelConfigId'],
  variant(
    'type',
    {
      provider: (value) => {
        // Looks for the key and not for its value, so even an undefined modelConfigId is refused.
        // Without this step a request meant for one model could pass as one for its whole
        // provider.
        if (Object.hasOwn(objectValue(value), 'modelConfigId')) {
          refuse('provider target cannot include modelConfigId', '.modelConfigId');
        }
        return membersOf({ type: choice('provider'), providerId: lowercaseUuid })(value);
      },
      model: membersOf({ type: choice('model'), providerId: lowercaseUuid, modelConfigId: lowercaseUuid }),
    },
    'expected provider or model',
  ),
);
export type ModelDeletionTarget = Infer<typeof modelDeletionTarget>;

/** A provider is reached with the key given, or with the stored one of a known provider. */
const credential = { providerId: filled(lowercaseUuid), apiKey: filled(apiKey) };
/**
 * Tests only that one of the keys is present; the step after it checks the values. Both may be
 * given together.
 */
function requireCredential(request: object): void {
  if (!Object.hasOwn(request, 'apiKey') && !Object.hasOwn(request, 'providerId')) {
    refuse('apiKey or providerId is required', '.apiKey');
  }
}

/**
 * The two lists differ in strictness: one bad model refuses the request, one bad specification
 * only costs the specifications.
 */
export const replaceOfficialCatalogInputCodec = defineCodec(
  record({ models: anyNumberOf(officialModel), specifications: modelSpecifications }),
);
/**
 * The credential comes first, so a request that lacks it is told so even when its address is wrong
 * too.
 */
export const discoverModelsInputCodec = defineCodec(stepwise(requireCredential, { ...credential, baseUrl }));
export const testProviderConnectionInputCodec = defineCodec(
  stepwise(requireCredential, { ...credential, baseUrl, modelId, wireProtocol }),
);
export const createProviderInputCodec = defineCodec(
  filledRecord({
    name: displayName,
    baseUrl,
    apiKey,
    protocolSelection: filled(protocolSelection),
    models: providerModels,
  }),
);
/** Without a key the stored one stays; the models replace the whole list. */
export const updateProviderInputCodec = defineCodec(
  filledRecord({
    providerId: lowercaseUuid,
    name: displayName,
    baseUrl,
    apiKey: filled(apiKey),
    protocolSelection: filled(protocolSelection),
    models: providerModels,
  }),
);
export const revealApiKeyInputCodec = defineCodec(record({ providerId: lowercaseUuid }));
/**
 * A limit that is not known has to be left out here; null is refused, since these records do not
 * pass through withUnknownLimits.
 */
export const addModelInputCodec = defineCodec(
  record({ providerId: lowercaseUuid, displayName, modelId, ...tokenLimits }),
);
export const updateModelInputCodec = defineCodec(
  record({ providerId: lowercaseUuid, modelConfigId: lowercaseUuid, displayName, modelId, ...tokenLimits }),
);
export const previewDeletionInputCodec = defineCodec(record({ target: modelDeletionTarget }));
/**
 * One codec for both steps, so the target that was previewed can be sent unchanged to confirm.
 */
export const confirmDeletionInputCodec = previewDeletionInputCodec;

// ---- Answers ----

const discoveredModel = filledRecord({ modelId, displayName, ...tokenLimits, releaseDate: filled(calendarDate) });
export interface DiscoveredModel extends Infer<typeof discoveredModel> {}
export const discoveredModelListCodec = defineCodec(anyNumberOf(discoveredModel));

export const deletionPreviewCodec = defineCodec(
  record({ affectedSessions: counter, activeTurns: counter, queuedMessages: counter }),
);
export interface DeletionPreview extends Infer<typeof deletionPreviewCodec> {}

/**
 * Looser than the service's own record: the maker and the group may be missing. The override is
 * not one of tokenLimits, and modelConfigId may be absent but not undefined.
 */
const catalogModel = filledRecord({
  description: optional(trimmedText(128)),
  rate: optional(trimmedText(32)),
  modelConfigId: filled(lowercaseUuid),
  maximumContextWindowTokensOverride: optional(positiveLimit),
  releaseDate: filled(calendarDate),
  modelId,
  displayName,
  reasoningEfforts: anyNumberOf(reasoningEffort),
  defaultReasoningEffort: optional(reasoningEffort),
  iconKey: optional(trimmedText(100)),
  iconUrl: optional(iconUrl),
  modelGroup: optional(trimmedText(64)),
  provider: optional(maker),
  ...tokenLimits,
});
export interface CatalogModel extends Infer<typeof catalogModel> {}

/**
 * The order carries meaning: the ids are read first, the rule between them is checked next, and
 * the models come last. The rule can thus rely on values already validated, and a wrong identity
 * is told before any fault in the models.
 */
const catalogSupplier = stepwise(
  {
    supplierKind: listed(['official', 'custom'], 'invalid supplier kind'),
    credentialState: listed(['managed', 'configured', 'requires_reentry'], 'invalid credential state'),
    editable: booleanValue(),
    supplierId: trimmedText(255),
    providerId: filled(lowercaseUuid),
    vendorType,
    availableVendorTypes: refined(anyNumberOf(vendorType), (vendors) => {
      // A set drops repeats: two times "codex" gives size 1 against length 2.
      if (new Set(vendors).size !== vendors.length) refuse('expected unique vendor types');
    }),
  },
  ({ supplierKind, supplierId, providerId }) => {
    if (supplierKind === 'official' && providerId !== undefined) {
      refuse('official supplier cannot have providerId', '.providerId');
    }
    // Without a providerId this stays undefined, which no supplierId equals, so a custom supplier
    // that lacks one is refused by the same test as one with the wrong id. For a providerId "p"
    // the supplierId would have to be "custom:p".
    const customId = typeof providerId === 'string' ? `custom:${providerId}` : undefined;
    if (supplierKind === 'custom' && supplierId !== customId) {
      refuse('custom supplier identity mismatch', '.providerId');
    }
  },
  {
    displayName,
    wireProtocol: filled(wireProtocol),
    baseUrl: optional(trimmedText(2048)),
    models: anyNumberOf(catalogModel),
  },
);
export interface CatalogSupplier extends Infer<typeof catalogSupplier> {}

/**
 * Another schema version is refused outright, so a change of the format needs a change here as
 * well.
 */
export const modelCatalogSnapshotCodec = defineCodec(
  record({
    schemaVersion: exactly(1, 'expected version 1'),
    catalogRevision: counter,
    suppliers: anyNumberOf(catalogSupplier),
  }),
);
export interface ModelCatalogSnapshot extends Infer<typeof modelCatalogSnapshotCodec> {}

/**
 * The snapshot goes through the parse of its own codec, so the place in a message starts at the
 * snapshot and not at the event.
 */
export const modelCatalogChangedEventCodec = defineCodec(
  record({
    type: exactly('model_catalog.changed', 'expected model_catalog.changed'),
    snapshot: modelCatalogSnapshotCodec.parse,
  }),
);
export interface ModelCatalogChangedEvent extends Infer<typeof modelCatalogChangedEventCodec> {}
