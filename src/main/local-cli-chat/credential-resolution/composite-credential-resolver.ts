import type { VendorType } from '#shared-types/local-cli-chat/session.ts';
import type { ModelCatalogSnapshot, ProviderWireProtocol } from '#shared-types/model-catalog.ts';
import { CliCredentialResolutionError } from './cli-credential-resolution-error.ts';
import type { ClaudeCredential, CredentialRoute, RuntimeCredential } from './credential-snapshot.ts';
import type { CredentialResolutionRequest, CredentialResolver } from './resolve-cli-credential.ts';

/** A supplier that offers models to one agent now. */
export interface SupplierOption {
  supplierId: string;
  displayName: string;
  vendorType: VendorType;
  compatibleModelIds: string[];
  maximumContextWindowTokensByModel: Record<string, number>;
  maximumOutputTokensByModel: Record<string, number>;
}

export interface SupplierSelectionPort {
  listAvailable(request: { vendorType: VendorType }): Promise<SupplierOption[]>;
}

/** What the signed-in user's subscription gives: one key for both agents. */
export interface SubscriptionCredential {
  apiKey: string;
  claude: { baseUrl: string; authEnv: ClaudeCredential['authEnv'] };
  codex: { baseUrl: string };
}

export interface SubscriptionCredentialSource {
  withCredential<T>(callback: (credential: SubscriptionCredential, accountId: string) => T | Promise<T>): Promise<T>;
}

/** How a provider of the user's own is reached. */
export interface LaunchConnection {
  apiKey: string;
  wireProtocol: ProviderWireProtocol;
  inferenceEndpoint: string;
  /** Only of a provider that speaks Claude Code's own protocol. */
  claudeBaseUrl?: string;
}

export interface LaunchCatalog {
  getCatalog(accountId: string): Promise<ModelCatalogSnapshot>;
  revealLaunchConnection(accountId: string, providerId: string): Promise<LaunchConnection>;
}

export interface CompositeCredentialResolverOptions {
  supplierSelectionPort: SupplierSelectionPort;
  subscriptionProvider: SubscriptionCredentialSource;
  modelCatalog: LaunchCatalog;
  getAccountId: () => string | undefined;
}

/** Finds the route to a model: through the user's subscription, or with the key of a provider of the user's own. */
export class CompositeCredentialResolver implements CredentialResolver {
  readonly #options: CompositeCredentialResolverOptions;

  constructor(options: CompositeCredentialResolverOptions) {
    this.#options = options;
  }

  async resolve(request: CredentialResolutionRequest): Promise<CredentialRoute> {
    const { supplierId, modelId, vendorType } = request;
    const supplier = await this.#validateSelection(request);
    const credential = supplierId.startsWith('default:')
      ? await this.#resolveOfficial(request)
      : await this.#resolveCustom(request);
    return {
      supplierId,
      vendorType,
      modelId,
      compatibleModelIds: [...new Set(supplier.compatibleModelIds)],
      credential,
      capabilities: {
        maximumContextWindowTokens: supplier.maximumContextWindowTokensByModel[modelId],
        maximumOutputTokens: supplier.maximumOutputTokensByModel[modelId],
      },
    };
  }

  async #validateSelection({ supplierId, modelId, vendorType }: CredentialResolutionRequest): Promise<SupplierOption> {
    const suppliers = await this.#options.supplierSelectionPort.listAvailable({ vendorType });
    const [supplier, another] = suppliers.filter(
      (option) =>
        option.supplierId === supplierId &&
        option.vendorType === vendorType &&
        option.compatibleModelIds.includes(modelId),
    );
    if (!supplier || another) throw unavailable();
    return supplier;
  }

  async #resolveOfficial({ supplierId, modelId: model, vendorType }: CredentialResolutionRequest) {
    if (supplierId !== `default:${vendorType}`) throw unavailable();
    return this.#options.subscriptionProvider.withCredential(({ apiKey, claude, codex }): RuntimeCredential => {
      if (vendorType === 'codex') return { vendorType, baseUrl: codex.baseUrl, apiKey, model, wireApi: 'responses' };
      return { vendorType, baseUrl: claude.baseUrl, apiKey, authEnv: claude.authEnv, model };
    });
  }

  async #resolveCustom(request: CredentialResolutionRequest): Promise<RuntimeCredential> {
    const { modelId: model, vendorType } = request;
    const { modelCatalog, getAccountId } = this.#options;
    const accountId = getAccountId();
    if (!accountId) throw new CliCredentialResolutionError('Authentication is required', 'authentication_required');

    const { suppliers } = await modelCatalog.getCatalog(accountId).catch(() => {
      throw failed('Provider catalog could not be loaded', true);
    });
    const supplier = suppliers.find(({ supplierId }) => supplierId === request.supplierId);
    if (
      !supplier?.providerId ||
      !supplier.baseUrl ||
      supplier.supplierKind !== 'custom' ||
      supplier.credentialState !== 'configured' ||
      !supplier.availableVendorTypes.includes(vendorType) ||
      !supplier.models.some(({ modelId }) => modelId === model)
    ) {
      throw unavailable();
    }
    const connection = await modelCatalog.revealLaunchConnection(accountId, supplier.providerId).catch(() => {
      throw failed('Provider credential could not be resolved');
    });
    const { apiKey, wireProtocol, inferenceEndpoint, claudeBaseUrl } = connection;
    // The provider may have been edited between the two reads.
    if (wireProtocol !== supplier.wireProtocol) throw failed('Provider route changed during resolution');

    if (vendorType === 'codex') {
      if (wireProtocol !== 'openai_responses') throw unavailable();
      // Codex adds the last segment itself.
      const baseUrl = inferenceEndpoint.replace(/\/responses$/, '');
      return { vendorType, baseUrl, apiKey, model, wireApi: 'responses' };
    }
    const credential = { vendorType, apiKey, authEnv: 'ANTHROPIC_API_KEY', model } as const;
    if (wireProtocol === 'anthropic_messages') {
      if (!claudeBaseUrl) throw failed('Provider Claude route is unavailable');
      return { ...credential, baseUrl: claudeBaseUrl };
    }
    const bridgeRoute = { upstreamEndpoint: inferenceEndpoint, upstreamProtocol: wireProtocol };
    return { ...credential, baseUrl: supplier.baseUrl, bridgeRoute };
  }
}

const unavailable = (): CliCredentialResolutionError =>
  new CliCredentialResolutionError('Provider selection is unavailable', 'provider_unavailable', {
    category: 'model',
    stage: 'selection',
  });

const failed = (message: string, retryable = false): CliCredentialResolutionError =>
  new CliCredentialResolutionError(message, 'credential_resolution_failed', { retryable });
