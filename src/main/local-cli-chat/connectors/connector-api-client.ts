/** The connectors that the online service offers, and which of them an account has switched on. */
import { defineCodec, type Infer, listOf, oneOf, refuse } from '#shared-types/codec.ts';
import { listed, membersOf, wholeNumber } from '#shared-types/extension-values.ts';
import { boolean, text } from '#shared-types/values.ts';
import { askService, type RendererAuthorization, type SignedInService } from '../authentication/index.ts';
import { ConnectorError, type ConnectorFailure } from './connector-error.ts';

/**
 * An empty string is falsy and therefore runs into `refuse`.
 */
const filledText = (value: unknown): string => text(value) || refuse('must not be empty');
const anyWholeNumber = wholeNumber(Number.MIN_SAFE_INTEGER, 'expected whole number');
const category = listed(['data', 'image'], 'invalid category');

/** The service may know more members; they are left out. */
const builtInConnector = membersOf({
  id: filledText,
  provider: filledText,
  /** The name by which the agents know it. */
  connectorKey: filledText,
  name: filledText,
  description: text,
  // A connector without a category, or with null, counts as `data`.
  category: (value: unknown) => category(value ?? 'data'),
  endpointCount: anyWholeNumber,
  runtime: membersOf({ transport: oneOf('http'), url: filledText }),
});
export interface BuiltInConnector extends Infer<typeof builtInConnector> {}

/**
 * The answer to reading and the answer to a change both have to pass this codec, so callers get
 * the same checked shape from either.
 */
const connectorConfigurationCodec = defineCodec(
  membersOf({
    catalogVersion: text,
    bindingRevision: anyWholeNumber,
    /** The service itself works with an older copy of its catalog. */
    stale: boolean,
    connectors: listOf(builtInConnector),
    enabledConnectorIds: listOf(text),
  }),
);
export interface ConnectorConfiguration extends Infer<typeof connectorConfigurationCodec> {}

/**
 * The expected values come from the configuration on which the decision rests; with them the
 * service can refuse a change that is based on an older state.
 */
export interface BindingChange {
  readonly id: string;
  readonly enabled: boolean;
  readonly expectedRevision: number;
  readonly expectedCatalogVersion?: string;
}

/**
 * Keyed by the last part of the service's code. A name that is not listed becomes
 * `connector_failed`.
 */
const FAILURES: ReadonlyMap<string, ConnectorFailure> = new Map([
  ['CatalogUnavailable', 'connector_catalog_unavailable'],
  ['RevisionConflict', 'connector_revision_conflict'],
  ['NotFound', 'connector_not_found'],
  ['CatalogChanged', 'connector_catalog_changed'],
  ['InvalidInput', 'connector_invalid_input'],
  ['Unsupported', 'connector_unsupported'],
]);

/**
 * Holds no configuration itself. A change also answers the whole configuration, so the caller can
 * put it in place of the one it knew.
 */
export class ConnectorApiClient {
  readonly #service: SignedInService;

  constructor(service: SignedInService) {
    this.#service = service;
  }

  getConfiguration(caller: RendererAuthorization): Promise<ConnectorConfiguration> {
    return this.#ask(caller, 'configuration', { method: 'GET' });
  }

  /**
   * The id goes into the path and the rest into the body. Encoding keeps an id in one path
   * segment: `a/b` gives `connectors/a%2Fb/binding`.
   */
  updateBinding(caller: RendererAuthorization, { id, ...change }: BindingChange): Promise<ConnectorConfiguration> {
    const body = JSON.stringify(change);
    return this.#ask(caller, `${encodeURIComponent(id)}/binding`, { method: 'PUT', body });
  }

  /**
   * No reply at all means that a sign-in is required, a refusal is translated by its code, and an
   * accepted reply of the wrong shape is a failure that keeps the codec's error as its cause.
   */
  async #ask(
    { authEpoch }: RendererAuthorization,
    path: string,
    request: RequestInit,
  ): Promise<ConnectorConfiguration> {
    const reply = await askService(this.#service, authEpoch, `connectors/${path}`, request);
    if (!reply) throw new ConnectorError('connector_authentication_required');
    if (!reply.ok) throw new ConnectorError(failureIn(reply.answer));
    const configuration = connectorConfigurationCodec.safeParse(reply.answer);
    if (configuration.success) return configuration.data;
    throw new ConnectorError('connector_failed', { cause: configuration.error });
  }
}

/** The service's codes began with another name before. */
function failureIn(answer: unknown): ConnectorFailure {
  // `Object` turns null or undefined into an empty object, so that taking `error` out of it cannot
  // throw.
  const { error } = Object(answer) as { error?: { code?: unknown } | null };
  // `App:Connector:NotFound` yields `NotFound` and so `connector_not_found`; a missing code
  // matches nothing and falls through to `connector_failed`.
  const [, name = ''] = /^(?:App|Tessimor):Connector:(\w+)$/.exec(String(error?.code)) ?? [];
  return FAILURES.get(name) ?? 'connector_failed';
}
