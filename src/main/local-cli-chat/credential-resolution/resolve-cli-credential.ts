import type { VendorType } from '#shared-types/local-cli-chat/session.ts';
import { CliCredentialResolutionError } from './cli-credential-resolution-error.ts';
import { type CredentialRoute, CredentialSnapshot } from './credential-snapshot.ts';

export interface CredentialResolutionRequest {
  /** "default:" and the vendor type for the service's own models, "custom:" and the provider id for the user's. */
  supplierId: string;
  modelId: string;
  vendorType: VendorType;
  operation: 'start' | 'resume';
}

export interface CredentialResolver {
  resolve(request: CredentialResolutionRequest): Promise<CredentialRoute>;
}

/** Resolves the route of one launch and makes sure that it is the one that was asked for. */
export async function resolveCliCredential(
  resolver: CredentialResolver,
  request: CredentialResolutionRequest,
): Promise<CredentialSnapshot> {
  const route = await resolver.resolve(request).catch((error: unknown) => {
    throw error instanceof CliCredentialResolutionError
      ? error
      : new CliCredentialResolutionError('CLI credential resolver failed');
  });
  if (!answers(route, request)) {
    throw new CliCredentialResolutionError('CLI credential resolver returned an invalid snapshot');
  }
  return new CredentialSnapshot(route);
}

function answers(route: CredentialRoute, request: CredentialResolutionRequest): boolean {
  const { credential, compatibleModelIds: models, capabilities } = route;
  return (
    route.supplierId === request.supplierId &&
    route.vendorType === request.vendorType &&
    route.modelId === request.modelId &&
    credential.vendorType === request.vendorType &&
    credential.model === request.modelId &&
    credential.baseUrl !== '' &&
    credential.apiKey !== '' &&
    models.includes(request.modelId) &&
    new Set(models).size === models.length &&
    models.every((id) => id !== '' && id === id.trim()) &&
    isLimit(capabilities.maximumContextWindowTokens) &&
    isLimit(capabilities.maximumOutputTokens)
  );
}

const isLimit = (tokens: number | undefined): boolean =>
  tokens === undefined || (Number.isSafeInteger(tokens) && tokens > 0);
