import { LocalCliOperationError } from '#shared-types/local-cli-chat/errors.ts';

export type ModelCatalogFailure =
  | 'authentication_required'
  | 'invalid_account_id'
  | 'invalid_request'
  | 'model_catalog_unavailable'
  | 'credential_storage_unavailable'
  | 'credential_reentry_required'
  | 'provider_not_found'
  | 'provider_unavailable'
  | 'model_not_found'
  | 'model_configuration_conflict'
  | 'provider_protocol_detection_failed'
  | 'model_discovery_authentication_failed'
  | 'model_discovery_credentials_required'
  | 'model_discovery_failed'
  | 'model_discovery_invalid_response'
  | 'model_discovery_response_too_large'
  | 'model_discovery_unsupported';

export class ModelCatalogError extends LocalCliOperationError {
  constructor(code: ModelCatalogFailure, { retryable = false, cause }: { retryable?: boolean; cause?: unknown } = {}) {
    const isRefusal = code === 'authentication_required' || code === 'model_discovery_authentication_failed';
    super(isRefusal ? 'authentication' : 'protocol', code, { stage: 'configuration', retryable });
    this.cause = cause;
  }
}
