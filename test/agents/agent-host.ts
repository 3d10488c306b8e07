import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { type Clock, delay } from '#app-shared/base/clock.ts';
import { CodexProcessManager } from '#main/local-cli-chat/adapters/codex/index.ts';
import type { RuntimeCredential } from '#main/local-cli-chat/credential-resolution/index.ts';
import { noopLocalCliDiagnostics } from '#main/local-cli-chat/diagnostics/index.ts';
import { InteractionRegistry } from '#main/local-cli-chat/interaction/interaction-registry.ts';
import { NativeRuntimeFactory } from '#main/local-cli-chat/runtime/native-runtime-factory.ts';
import {
  SessionExecutionController,
  type SessionExecutionOptions,
} from '#main/local-cli-chat/interaction/session-execution-controller.ts';
import { newDraft, storedSession, surroundings } from '#main/local-cli-chat/interaction/testing/surroundings.ts';
import { emptyContextUsage } from '#main/local-cli-chat/adapters/unified/context-usage.ts';
import type { ClaudeSessionStore } from '#main/local-cli-chat/runtime/claude-ports.ts';
import { CompositeNativeLaunch } from '#main/local-cli-chat/runtime/composite-native-launch.ts';
import { LocalModelBridgeProcessManager } from '#main/local-cli-chat/runtime/local-model-bridge-process-manager.ts';
import type { NativeLaunchOptions } from '#main/local-cli-chat/runtime/native-launch.ts';
import { RuntimeLifecycleManager } from '#main/local-cli-chat/runtime/runtime-lifecycle-manager.ts';
import type { ManagedCliReader } from '#main/provisioning/index.ts';
import type { UnifiedEvent } from '#shared-types/local-cli-chat/events.ts';
import type { InteractionResponse } from '#shared-types/local-cli-chat/messages.ts';
import type { PermissionMode, SessionRef } from '#shared-types/local-cli-chat/session.ts';

export const emptyClaudeStore: ClaudeSessionStore = {
  getSessionHistoryMessages: async () => ({ activityMessages: [], contextUsage: emptyContextUsage() }),
  renameSession: async () => {},
};

export interface AgentHostOptions {
  agents: ManagedCliReader;
  home: string;
  workingDirectory: string;
  credential: RuntimeCredential;
  /** By which sessions go to sleep. */
  idleClock?: Clock;
}

const PATIENCE_MS = 60_000;

/** Session execution with the installed agents and the model bridge, without a window. */
export function startAgentHost(options: AgentHostOptions) {
  const { agents, home, workingDirectory, credential, idleClock } = options;
  const { vendorType, model: modelId } = credential;
  const events: UnifiedEvent[] = [];
  /** All that a sink for diagnostics gets to see. */
  const reported: string[] = [];
  const report = (record: object): void => void reported.push(JSON.stringify(record));
  const diagnostics = { ...noopLocalCliDiagnostics, emit: report, trace: report, conversion: report };
  const interactions = new InteractionRegistry();
  const bridge = new LocalModelBridgeProcessManager({
    command: [process.execPath, join(import.meta.dirname, '../../programs/model-bridge/main.ts')],
    workingDirectory: home,
  });
  const launchPort = new CompositeNativeLaunch({
    diagnostics,
    codexHome: join(home, '.codex'),
    codexProcessManager: new CodexProcessManager(),
    claudeSessions: emptyClaudeStore,
    isTrustedFolder: async () => true,
    loadClaudeSkillDisplayNames: async () => undefined,
    localModelBridge: bridge,
  } as Partial<NativeLaunchOptions> as NativeLaunchOptions);
  const route = { vendorType, supplierId: 'own', modelId, compatibleModelIds: [modelId] };
  const supplier = { ...route, displayName: 'Own', maximumContextWindowTokensByModel: {} };
  const choice = { modelId, permissionMode: 'ask' as PermissionMode, workingDirectory };

  const execution = new SessionExecutionController(
    surroundings({
      diagnostics,
      interactions,
      managedCliRegistry: agents,
      lifecycle: new RuntimeLifecycleManager({ clock: idleClock }),
      outlet: { setSink() {}, emit: (batch) => void events.push(...batch) },
      catalog: {
        listAvailable: async () => [{ ...supplier, maximumOutputTokensByModel: {} }],
        normalizeSelection: async ({ selection }) => selection,
        getCatalogRevision: () => 1,
      },
      existingSessions: { resolve: async () => ({ ...storedSession, ...choice }) },
      resolveDefaultPermissionMode: async () => choice.permissionMode,
      drafts: {
        get: (draftId) => ({ ...newDraft, ...choice, draftId, vendorType }),
        titleOf: (text) => text,
        accepted() {},
      },
      nativeInputMapper: textInputMapper,
      runtimeFactory: new NativeRuntimeFactory({
        credentialResolver: { resolve: async () => ({ ...route, credential, capabilities: {} }) },
        launchPort,
        diagnostics,
      }),
    }),
  );
  bridge.subscribeInvalidation((run) => execution.configuration.handleBridgeInvalidation(run));

  /** Sends a message, which the models play as a script: to a new session when none is named. */
  async function send(script: string, to?: SessionRef) {
    const start = events.length;
    const message = { operationId: randomUUID(), text: script, resourceIds: [] };
    const answer = await execution.submitMessage(
      { ...message, ...(to ? { session: to } : { draftId: randomUUID() }) },
      1,
    );
    if (!answer.ok) throw new Error(`The message is refused: ${JSON.stringify(answer.error)}`);
    const session = answer.data.session!;
    const snapshot = () => execution.getRuntimeSnapshot(session)!;
    const own = () =>
      events
        .slice(start)
        .filter((event) => 'session' in event && event.session?.nativeSessionId === session.nativeSessionId);
    const items = () => own().flatMap((event) => (event.type === 'item.completed' ? [event.item] : []));
    return {
      session,
      snapshot,
      items,
      /** The text of its answers. */
      said: () =>
        items()
          .flatMap((item) => (item.type === 'assistant_message' ? item.parts : []))
          .flatMap((part) => (part.type === 'text' ? [part.text] : [])),
      asked: () => until('a question', () => snapshot().interactions[0]),
      streams: () => until('a word', () => own().some(({ type }) => type === 'item.delta')),
      ended: () => until('the end of the turn', () => own().find((event) => event.type === 'turn.completed')),
      async answer(response: InteractionResponse) {
        const { interactionId } = await this.asked();
        return interactions.respond(session, interactionId, response);
      },
      cancel: () =>
        execution.cancelTurn({ operationId: randomUUID(), session, turnId: snapshot().currentTurn!.turnId }),
    };
  }

  return {
    execution,
    events,
    reported,
    send,
    choose: (permissionMode: PermissionMode) => void (choice.permissionMode = permissionMode),
    stop: () => bridge.stopAfter(() => execution.stopAll()),
  };
}

/** For messages without files. */
export const textInputMapper: SessionExecutionOptions['nativeInputMapper'] = {
  async map({ session, operationId, parts }) {
    const { vendorType } = session;
    const texts = parts.flatMap((part) => (part.type === 'text' ? [part] : []));
    const input =
      vendorType === 'codex'
        ? { vendorType, content: texts.map((part) => ({ ...part, text_elements: [] as [] })) }
        : { vendorType, content: texts };
    return { ok: true, data: { ...input, session, operationId } };
  },
};

export async function until<T>(what: string, find: () => T): Promise<NonNullable<T>> {
  for (const end = Date.now() + PATIENCE_MS; Date.now() < end; await delay(10)) {
    const found = find();
    if (found) return found;
  }
  throw new Error(`Waited in vain for ${what}`);
}
