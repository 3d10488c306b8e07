import { CliCredentialResolutionError } from './cli-credential-resolution-error.ts';

/** The service cannot be reached or does not answer as it should. */
export class SubscriptionCredentialUnavailableError extends CliCredentialResolutionError {
  constructor({ httpStatus, retryable }: { httpStatus?: number; retryable?: boolean } = {}) {
    super('Subscription credential is unavailable', 'credential_endpoint_unavailable', {
      retryable: retryable ?? (httpStatus === undefined || httpStatus >= 500),
      context: httpStatus === undefined ? undefined : { httpStatus },
    });
  }
}

export class SubscriptionCredentialInvalidResponseError extends CliCredentialResolutionError {
  constructor() {
    super('Subscription credential response is invalid', 'credential_response_invalid');
  }
}

/** The account has no subscription that gives a credential. */
export class SubscriptionRequiredError extends CliCredentialResolutionError {
  constructor() {
    super('Subscription is required', 'subscription_required');
  }
}

export const authenticationRequired = (httpStatus?: number): CliCredentialResolutionError =>
  new CliCredentialResolutionError('Authentication is required', 'authentication_required', {
    context: httpStatus === undefined ? undefined : { httpStatus },
  });

/** The sign-in has changed while the service was asked. */
export const authenticationExpired = (): CliCredentialResolutionError =>
  new CliCredentialResolutionError('Authentication generation has expired', 'authentication_required');
