import { vi } from 'vitest';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { AuthorizationLease } from '../../authentication/index.ts';
import type { SessionIndexEntry } from '../../history/index.ts';
import { BatchingEventOutlet, ProcessRevisionClock } from '../../runtime/event-outlet.ts';
import type {
  NativeComposerEvent,
  NativeRuntimeHandle,
  NativeTitleSettlement,
  RuntimeCallbacks,
} from '../../contract/native-runtime.ts';
import { createSessionFeatures, type SessionFeaturesOptions } from '../features/session-features.ts';
import { FakeAgent } from './fake-agent.ts';
import { liveSessions, storedSession, surroundings } from './surroundings.ts';

export const claude: SessionRef = { vendorType: 'claude_code', nativeSessionId: 'claude' };
export const codex: SessionRef = { vendorType: 'codex', nativeSessionId: 'codex' };

/** A sign-in that ends when `isCurrent` is cleared. */
export class FakeLease implements AuthorizationLease {
  readonly authEpoch = 'epoch';
  readonly signal = new AbortController().signal;
  isCurrent = true;
  assertCurrent(): boolean {
    return this.isCurrent;
  }
  extend(): AuthorizationLease | undefined {
    return this.isCurrent ? this : undefined;
  }
  release(): void {}
}

/** An agent that also tells what concerns its commands and titles. */
export class TalkingAgent extends FakeAgent {
  readonly #tell: RuntimeCallbacks;

  constructor(...[request, callbacks]: ConstructorParameters<typeof FakeAgent>) {
    super(request, callbacks);
    this.#tell = callbacks;
  }

  tellCommands(subtype: 'init' | 'commands_changed', event: object): void {
    this.#tell.onNativeComposerEvent({ vendorType: 'claude_code', event: { type: 'system', subtype, event } });
  }

  notify(notification: Extract<NativeComposerEvent, { vendorType: 'codex' }>['notification']): void {
    this.#tell.onNativeComposerEvent({ vendorType: 'codex', notification });
  }

  settleTitle(settlement: Omit<NativeTitleSettlement, 'runtimeInstanceId' | 'durationMs'>): void {
    const { runtimeInstanceId } = this;
    this.#tell.onNativeTitleControlSettled({ runtimeInstanceId, durationMs: 1, ...settlement });
  }
}

/** Live sessions with everything that follows them; `abilities` are what their agents can do beside the usual. */
export function featuredSessions(
  abilities: Partial<NativeRuntimeHandle> = {},
  own: Partial<SessionFeaturesOptions> = {},
) {
  const agents: TalkingAgent[] = [];
  const index = {
    findSession: vi.fn(async (): Promise<SessionIndexEntry | undefined> => undefined),
    reload: vi.fn(async () => 'revision'),
  };
  const publishIndex = vi.fn();
  const { managedCliRegistry, catalog } = surroundings({} as never);
  const revisionClock = new ProcessRevisionClock();
  const outlet = new BatchingEventOutlet();
  const features = createSessionFeatures({
    execution: () => world.controller,
    index,
    publishIndex,
    currentAccountId: () => 'account',
    remoteCaller: { check: () => {}, commit: () => {} },
    existingSessions: { resolve: async () => storedSession },
    catalog,
    managedCliRegistry,
    codexHome: '/nowhere',
    revisionClock,
    outlet,
    ...own,
  });
  const world = liveSessions({
    features: features.features,
    commands: features.commands,
    revisionClock,
    outlet,
    runtimeFactory: {
      async start(request, callbacks) {
        const agent = Object.assign(new TalkingAgent(request, callbacks), abilities);
        agents.push(agent);
        return agent;
      },
    },
  });
  outlet.setSink((batch) => void world.events.push(...batch));

  let operations = 0;
  /** Sends a message and lets the agent work it off. */
  const say = async (session: SessionRef, text: string, status: 'completed' | 'failed' = 'completed') => {
    const operationId = `${++operations}`;
    const answer = await world.controller.submitMessage({ operationId, session, text, resourceIds: [] }, 1);
    const turnId = `turn-${operationId}`;
    agents.at(-1)!.hear({ type: 'turn.completed', turnId, status });
    return answer;
  };
  return { ...world, ...features, agents, index, publishIndex, say };
}
