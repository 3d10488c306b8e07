/** How far one message has come to one agent. A retry has a record of its own. */
export interface TargetDelivery {
  readonly messageId: string;
  readonly agentId: string;
  readonly targetReceiptId: string;
  readonly status: DeliveryStatus;
  /** Its words stand in the catalog under "message.targetDelivery.reason". */
  readonly reason?: string;
  readonly stateChangedAt: string;
  readonly resolution: 'none' | 'retrying' | 'assumed' | 'retry_closed';
  readonly evidence?: 'local_accepted' | 'actual' | 'actual_after_resolution' | 'unknown';
  /** Of the retry. */
  readonly secondaryStatus: 'none' | 'pending' | 'adapter_accepted' | 'ambiguous' | 'failed' | 'cancelled';
  readonly secondaryReason?: string;
  readonly secondaryResolution: 'none' | 'assumed' | 'terminated' | 'actual' | 'retry_closed';
  /** The agent may have done the work twice, or has. */
  readonly duplicateExecutionRisk: boolean;
  readonly duplicateExecutionConfirmed: boolean;
  readonly retryOfTargetReceiptId?: string;
  readonly retrySuccessorTargetReceiptId?: string;
  readonly retryAvailable: boolean;
  readonly retryAttemptId: string | null;
  /** Rises with every change. */
  readonly publicStatusRevision: number;
}

export type DeliveryStatus = 'pending' | 'delivered' | 'ambiguous' | 'failed' | 'cancelled' | 'terminated';
