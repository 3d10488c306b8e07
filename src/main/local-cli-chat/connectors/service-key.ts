import type { SubscriptionCredentialSource } from '../credential-resolution/index.ts';
import { ConnectorError } from './connector-error.ts';

/** The key of the account's subscription, with which the built-in connectors are reached. */
export const readServiceKey = (credentials: SubscriptionCredentialSource, accountId: string): Promise<string> =>
  credentials.withCredential(({ apiKey }, owner) => {
    if (owner !== accountId) throw new ConnectorError('connector_authentication_required');
    return apiKey;
  });
