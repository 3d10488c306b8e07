/** What the launch of Claude Code is given by its neighbours. */
import type { ContextUsage } from '#shared-types/local-cli-chat/activity.ts';
import type { ClaudeBridgeBinding } from '../adapters/claude/index.ts';
import type { JsonObject } from '../../kit/json.ts';

/** Claude Code's own store of sessions. */
export interface ClaudeSessionStore {
  getSessionHistoryMessages(nativeSessionId: string): Promise<{
    activityMessages: JsonObject[];
    contextUsage: ContextUsage;
    /** That the user has handed over with his messages. */
    attachedFiles?: string[];
    substitutes?: JsonObject[];
  }>;
  renameSession(nativeSessionId: string, name: string): Promise<void>;
}

/** Runs on this computer and carries requests to providers that speak another protocol. */
export interface LocalModelBridge {
  ensureRunning(): Promise<LocalModelBridgeBinding>;
}
export interface LocalModelBridgeBinding extends ClaudeBridgeBinding {
  /** Counts the runs of the bridge. */
  generation: number;
  /** Fires when that run has ended. */
  signal: AbortSignal;
}
