/** Which agent, which session, how freely it may act, and who is signed in. */
import {
  defineCodec,
  identifierValue,
  oneOf,
  optional,
  persistenceModeValue,
  record,
  refined,
  refuse,
  variant,
} from '../codec.ts';
import type { Infer } from '../codec.ts';
import { finiteNumber, identifier } from '../values.ts';

/**
 * These two names also serve as keys of records, in productDefaults and capabilitiesByVendor.
 * Another agent has to be added there as well.
 */
export const vendorType = oneOf('claude_code', 'codex');
export type VendorType = Infer<typeof vendorType>;

export const sessionRef = record({ vendorType, nativeSessionId: identifier });
export interface SessionRef extends Infer<typeof sessionRef> {}

/**
 * Refuses at the path of the member, so the message points to vendorType and not to the reference
 * as a whole.
 */
export const claudeSessionRef = refined(sessionRef, (session) => {
  if (session.vendorType !== 'claude_code') refuse('expected claude_code', '.vendorType');
});

/** The key of a session in the pages and within lists. */
export const sessionListKey = ({ vendorType: vendor, nativeSessionId }: SessionRef): string =>
  `${vendor}:${nativeSessionId}`;

/** The key of a session in the maps of the host. */
export const sessionHostKey = ({ vendorType: vendor, nativeSessionId }: SessionRef): string =>
  `${vendor}\0${nativeSessionId}`;

/**
 * Compares both members, since an id counts only together with its agent. References are new
 * objects after each parse, so === would not do.
 */
export const isSameSession = (a: SessionRef, b: SessionRef): boolean =>
  a.vendorType === b.vendorType && a.nativeSessionId === b.nativeSessionId;

export const persistenceMode = persistenceModeValue();
export type PersistenceMode = Infer<typeof persistenceMode>;

export const permissionMode = oneOf('ask', 'auto_safe', 'full_access');
export type PermissionMode = Infer<typeof permissionMode>;

/**
 * Any figure may be missing, and that is not the same as zero: a reader has to decide what absence
 * means before adding up.
 */
const figure = optional(finiteNumber);
export const tokenUsage = record({
  contextWindowTokens: figure,
  contextUsedTokens: figure,
  inputTokens: figure,
  cacheCreationInputTokens: figure,
  cachedInputTokens: figure,
  outputTokens: figure,
  reasoningTokens: figure,
  totalTokens: figure,
  costUsd: figure,
});
export interface TokenUsage extends Infer<typeof tokenUsage> {}

/**
 * Only the signed in state has a token. The expiry is checked as an identifier and not as a time,
 * so its reader has to cope with one that does not parse.
 */
export const authenticationStateCodec = defineCodec(
  variant(
    'state',
    {
      unauthenticated: record({ state: oneOf('unauthenticated') }),
      authenticated: record({
        state: oneOf('authenticated'),
        accountId: identifier,
        expiresAt: identifier,
        accessToken: identifierValue(16384),
      }),
    },
    'unknown authentication state',
  ),
);
export type AuthenticationState = Infer<typeof authenticationStateCodec>;
