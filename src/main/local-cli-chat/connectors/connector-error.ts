import { LocalCliOperationError } from '#shared-types/local-cli-chat/errors.ts';
import {
  SubscriptionCredentialUnavailableError,
  SubscriptionRequiredError,
} from '../credential-resolution/subscription-errors.ts';

export type ConnectorFailure =
  | 'connector_invalid_input'
  | 'connector_duplicate_name'
  | 'connector_catalog_unavailable'
  | 'connector_catalog_changed'
  | 'connector_not_found'
  | 'connector_revision_conflict'
  | 'connector_unsupported'
  | 'connector_tools_unavailable'
  | 'connector_requires_reentry'
  | 'connector_subscription_required'
  | 'connector_subscription_credential_unavailable'
  | 'connector_authentication_required'
  | 'connector_failed';

const WORTH_A_RETRY: readonly ConnectorFailure[] = [
  'connector_catalog_unavailable',
  'connector_subscription_credential_unavailable',
  'connector_tools_unavailable',
  'connector_failed',
];

export class ConnectorError extends LocalCliOperationError {
  readonly code: ConnectorFailure;

  constructor(code: ConnectorFailure, options?: ErrorOptions) {
    super('protocol', code, { retryable: WORTH_A_RETRY.includes(code) });
    this.code = code;
    this.cause = options?.cause;
  }
}

/** What a page is told of a failure, whoever has caused it. */
export function toConnectorError(cause: unknown): ConnectorError {
  if (cause instanceof ConnectorError) return cause;
  if (cause instanceof SubscriptionRequiredError) return new ConnectorError('connector_subscription_required');
  if (cause instanceof SubscriptionCredentialUnavailableError) {
    return new ConnectorError('connector_subscription_credential_unavailable');
  }
  return new ConnectorError('connector_failed', { cause });
}
