/*
 * Builds the helpers that follow live sessions, and the operations through which a page reads and
 * changes what a session can do. The helpers are made before the controller they work with, so
 * they get a function that returns it later. The capability operations are made once the
 * controller exists and take it directly. Most of them first pass a wrapper that looks for the
 * session among those of the asking account, and only then reach SessionCapabilities or the
 * context usage requests.
 */
import { authenticationRequiredResult, errorResult, type FailedResult } from '#shared-types/local-cli-chat/errors.ts';
import type { LocalCliChatChannels } from '#shared-types/local-cli-chat/operations.ts';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { SessionIndex, TemporarySessionRegistry } from '../../history/index.ts';
import type { GuardedOperations, OperationRequest } from '../../ipc/guarded-surface.ts';
import {
  ComposerCommandDiscovery,
  type ComposerCommandDiscoveryOptions,
} from '../commands/composer-command-discovery.ts';
import { ContextUsageRequests } from './context-usage.ts';
import { NativeTitles, type NativeTitlesOptions } from './native-titles.ts';
import type { RuntimeFeatureFactory, SessionExecution } from '../../contract/ports.ts';
import { SessionCapabilities, type SessionCapabilitiesOptions } from './session-capabilities.ts';

export interface SessionFeaturesOptions
  extends Omit<NativeTitlesOptions, 'execution'>, Omit<ComposerCommandDiscoveryOptions, 'execution'> {
  /** It is made after its features. */
  execution: () => SessionExecution;
}

export interface SessionFeatures {
  /** For the controller, in the order in which they hear of things. */
  features: RuntimeFeatureFactory[];
  titles: NativeTitles;
  contextUsage: ContextUsageRequests;
  commands: ComposerCommandDiscovery;
}

/** What follows every live session beside its conversation. */
export function createSessionFeatures(options: SessionFeaturesOptions): SessionFeatures {
  const titles = new NativeTitles(options);
  const contextUsage = new ContextUsageRequests(options.execution);
  const commands = new ComposerCommandDiscovery(options);
  // The array order is the order in which the controller's features hear of things: context usage,
  // then titles, then commands. The same three objects are also returned by name for direct use.
  return { features: [contextUsage.follow, titles.follow, commands.follow], titles, contextUsage, commands };
}

export interface CapabilityOperationsOptions extends SessionCapabilitiesOptions, Pick<SessionFeatures, 'contextUsage'> {
  sessionIndex: Pick<SessionIndex, 'findSession'>;
  temporarySessions: Pick<TemporarySessionRegistry, 'isTemporary'>;
}

/** What the page asks about the abilities of a session, and how it changes them. */
export function createCapabilityOperations(options: CapabilityOperationsOptions) {
  const { contextUsage, sessionIndex, temporarySessions } = options;
  const capabilities = new SessionCapabilities(options);

  // Wraps an operation so that it runs only for a session that belongs to the account of the
  // request, and otherwise answers native_session_missing.
  const ofOwnSession =
    <Input extends { session: SessionRef }, Result>(
      work: (input: Input, lease: OperationRequest['lease']) => Promise<Result>,
    ) =>
    async (input: Input, { accountId, lease }: OperationRequest): Promise<Result | FailedResult> => {
      const { vendorType, nativeSessionId } = input.session;
      // Temporary sessions are tried first; the index is searched only when that says no.
      const isOwn =
        temporarySessions.isTemporary(accountId, input.session) ||
        (await sessionIndex.findSession(vendorType, nativeSessionId, accountId)) !== undefined;
      // The lookup may have waited, so the lease is tested after it. An ended sign-in is reported
      // as such, whether or not the session was found.
      if (!lease.assertCurrent()) return authenticationRequiredResult();
      return isOwn ? work(input, lease) : errorResult('native_session_missing');
    };

  // The methods are bound because they reach private fields through this, which they would lose
  // when handed over as plain functions.
  return {
    getSessionCapabilitySummary: ofOwnSession(capabilities.getSessionCapabilitySummary.bind(capabilities)),
    getSessionCapabilitySection: ofOwnSession(capabilities.getSessionCapabilitySection.bind(capabilities)),
    getSessionPluginDetails: ofOwnSession(capabilities.getSessionPluginDetails.bind(capabilities)),
    manageSessionPlugin: ofOwnSession(capabilities.manageSessionPlugin.bind(capabilities)),
    setSessionMcpEnabled: ofOwnSession(capabilities.setSessionMcpEnabled.bind(capabilities)),
    refreshContextUsage: ofOwnSession(contextUsage.refreshContextUsage.bind(contextUsage)),
    // Needs the window id, which the wrapper does not hand on; a scheduled activity is cancelled
    // by a message submitted for that window.
    stopSessionActivity: (input, { lease, windowId }) => capabilities.stopSessionActivity(input, lease, windowId),
  } satisfies GuardedOperations<LocalCliChatChannels>;
}
