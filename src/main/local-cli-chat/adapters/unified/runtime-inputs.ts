/**
 * What happens inside a live session, in one vocabulary for both agents. The converters and session execution write it,
 * the session's snapshot is folded from it. It never leaves the host.
 */
import type {
  BackgroundTask,
  ContextStaleReason,
  ContextUsage,
  ContextUsageReport,
  ExecutionSelection,
  FileDiffStat,
  InteractionRequest,
  ItemDelta,
  MessagePart,
  PermissionMode,
  ProcessState,
  QueueItem,
  QueuePausedReason,
  QueueState,
  RouteEvidence,
  Sendability,
  SessionActivitySummary,
  TokenUsage,
  TurnOrigin,
  TurnStatus,
  UnifiedContentItem,
  UnifiedError,
  UnifiedTurn,
} from '#shared-types/local-cli-chat/codecs.ts';

/** What the converter of either agent makes of a native event. */
export type ConvertedInput =
  | { type: 'turn.started'; turn: UnifiedTurn }
  | ({ type: 'turn.evidence' } & TurnEvidence)
  | ({ type: 'turn.completed' } & TurnCompletion)
  | { type: 'item.started'; turnId: string; item: UnifiedContentItem }
  | { type: 'item.delta'; turnId: string; itemId: string; delta: ItemDelta }
  | { type: 'item.completed'; turnId: string; item: UnifiedContentItem }
  | { type: 'subagent.items'; activityId: string; turnId: string; items: UnifiedContentItem[] }
  | { type: 'context.usage.changed'; change: ContextUsageChange }
  | { type: 'session_activity.changed'; summary: SessionActivitySummary }
  | { type: 'background_tasks.changed'; tasks: BackgroundTask[] }
  | { type: 'runtime.error'; turnId?: string; error: UnifiedError }
  | { type: 'input.accepted'; operationId: string; turnId: string; origin?: TurnOrigin; parts?: MessagePart[] }
  | { type: 'input.acceptance_unknown'; operationId: string; error: UnifiedError }
  | { type: 'title.changed'; title: string };

/** What only session execution adds. */
export type ExecutionInput =
  | {
      /**
       * Ends an input that did not become part of a turn's normal course; acceptance has its own
       * type, input.accepted, among the converted inputs.
       */
      type: 'input.settled';
      operationId: string;
      status: 'failed' | 'cancelled';
      /**
       * Required here but optional in input.accepted, so a reader of this variant can rely on
       * having the message itself.
       */
      parts: MessagePart[];
      origin?: TurnOrigin;
      /**
       * Optional for both statuses: the type does not promise an error even when the status is
       * failed.
       */
      error?: UnifiedError;
    }
  | { type: 'queue.changed'; queueState: QueueState; queue: QueueItem[]; reason?: QueuePausedReason }
  | { type: 'interaction.changed'; interactions: InteractionRequest[] }
  | { type: 'execution_selection.changed'; selection?: ExecutionSelection }
  | { type: 'permission.changed'; permissionMode: PermissionMode }
  | { type: 'process.changed'; processState: ProcessState; error?: UnifiedError }
  | { type: 'turn.stopping.changed'; turnId: string; stopping: boolean }
  | { type: 'sendability.changed'; sendability: Sendability };

/**
 * The type member tells the variants apart, so a check on it narrows to the right members. A new
 * variant must bring a type string of its own.
 */
export type RuntimeInput = ConvertedInput | ExecutionInput;
/**
 * Picks a variant by name: RuntimeInputOf<'turn.completed'> is TurnCompletion together with its
 * type. A name that no variant has is rejected by the bound on Type.
 */
export type RuntimeInputOf<Type extends RuntimeInput['type']> = Extract<RuntimeInput, { type: Type }>;

/** Facts about a running turn that are known before it ends. */
export interface TurnEvidence {
  /**
   * The one required member, so evidence can arrive piece by piece, for instance with the model
   * alone.
   */
  turnId: string;
  actualModel?: string;
  reasoningEffort?: string;
  origin?: TurnOrigin;
  usage?: TokenUsage;
  fileDiffStats?: FileDiffStat[];
}

/**
 * Model, effort and usage can come here as well as in TurnEvidence; origin and fileDiffStats have
 * no place here and must arrive as evidence.
 */
export interface TurnCompletion {
  turnId: string;
  /**
   * Excluding running makes it a compile error to complete a turn with the status of one that
   * still goes on.
   */
  status: Exclude<TurnStatus, 'running'>;
  /** Corrects the end of a turn that was already completed. */
  refineTerminal?: true;
  actualModel?: string;
  reasoningEffort?: string;
  startedAt?: string;
  completedAt?: string;
  /**
   * Independent of the two times above: any of the three may be present without the others, so a
   * reader cannot count on working one out from the rest.
   */
  durationMs?: number;
  usage?: TokenUsage;
  error?: UnifiedError;
}

/**
 * Told apart by kind and wrapped in the change member of context.usage.changed, so kind does not
 * mix with the outer type.
 */
export type ContextUsageChange =
  | { kind: 'count'; count: ContextUsage['count'] }
  | { kind: 'compaction'; usedTokens?: number; route?: RouteEvidence; observedAt?: number }
  | { kind: 'window'; windowTokens: number; source: 'native' | 'configured' }
  | {
      /**
       * Both token numbers are optional in this variant, unlike in window, which needs
       * windowTokens and the source it came from. A reader must handle either one missing.
       */
      kind: 'structured';
      usedTokens?: number;
      windowTokens?: number;
      report?: ContextUsageReport;
      observedAt?: number;
      route?: RouteEvidence;
    }
  | { kind: 'stale'; reason: ContextStaleReason }
  | { kind: 'failed' }
  | { kind: 'refresh'; state: 'loading' | 'idle'; detail?: ContextUsageReport['detail'] }
  | { kind: 'report'; report: ContextUsageReport; route?: RouteEvidence };
