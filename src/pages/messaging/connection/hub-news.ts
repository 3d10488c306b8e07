/*
 * Ties each event name of the messaging hub to the type of its payload; there are only types here
 * and nothing runs. `onHubEvent` accepts the keys of `HubNews` as event names and types the
 * handler's argument from the matching entry, so an event has to be entered here before a handler
 * can be attached to it. Payloads are cast, not checked, when they arrive: an entry that differs
 * from what the service sends goes unnoticed until a handler reads the field.
 */
import type { CloudAgentDetail, MachineStatus, PlacementNews, WorkNews } from '#pages/workspace/records.ts';
import type { PushedRecord } from '#pages/workspace/pushed-records.ts';
import type { ProcessingNews } from '../delivery/processing-status.ts';
import type { TargetDelivery } from '../delivery/target-delivery.ts';
import type { Channel, ChannelMember, ChannelMessage, ThreadSummary } from '../records.ts';

interface OfChannel {
  readonly channelId: string;
}

/** What the messaging hub tells, by the name of the event. */
export interface HubNews {
  ReceiveMessage: ChannelMessage;
  /** No agent will answer this message. */
  ChannelResponseUnavailable: OfChannel & { readonly clientRequestId: string };
  MessageRead: MessageReadNews;
  MessageRecalled: OfChannel & { readonly messageId: string };
  /**
   * With `unknown`, a handler has to narrow the payload before it can read a field, or use the
   * event as a bare signal.
   */
  ReactionToggled: unknown;
  MessageStatusChanged: ProcessingNews;
  MessageTargetDeliveryStatusChanged: TargetDelivery;

  ThreadMessageReceived: ChannelMessage;
  ThreadCreated: ThreadSummary;
  ThreadUpdated: ThreadSummary;
  ThreadAccessRevoked: OfChannel;

  ChannelCreated: Channel;
  /**
   * Any field of the channel may be absent here, so this cannot stand in for a whole `Channel`.
   */
  ChannelUpdated: OfChannel & { readonly channel: Partial<Channel> };
  ChannelArchived: OfChannel;
  ChannelHidden: OfChannel;
  ChannelPinned: OfChannel & { readonly pinnedAt: string | null };
  ChannelUnpinned: OfChannel;
  GroupDeleted: { readonly groupId: string };
  GroupRecovered: GroupRecoveredNews;
  MemberJoined: OfChannel & { readonly member: ChannelMember };
  MemberLeft: Pick<ChannelMember, 'channelId' | 'memberId' | 'memberType'>;
  AgentStatusChanged: AgentStatusNews;

  AgentPlacementStatusChanged: PlacementNews & { readonly workspaceId: string };
  AgentWorkStatusChanged: { readonly agents: readonly WorkNews[] };
  AgentSessionRotationChanged: AgentSessionRotationNews;
  AgentLifecycleOperationChanged: {
    readonly workspaceId: string;
    readonly agentId: string;
    /**
     * `NonNullable` takes off the case of no list before `[number]` picks the type of one entry.
     */
    readonly operation: NonNullable<CloudAgentDetail['activeLifecycleOperations']>[number];
  };
  AgentChanged: { readonly workspaceId: string; readonly agentId: string; readonly changeType: string };
  ReceiveAgentModelChanged: {
    readonly agentId: string;
    readonly runtimeModelName: string | null;
    readonly runtimeReasoningEffort: string | null;
  };

  /** The service has lost the daemon of this account's computer. */
  DaemonDisconnected: unknown;
  DaemonReconnected: unknown;
  /**
   * `watchMachines` drops such news unless its `changedAt` is later than the one held for the same
   * machine.
   */
  OnDeviceStatusChanged: MachineStatus;
  TaskUpdated: PushedRecord;
  ActionCardUpdated: PushedRecord;
}

export interface MessageReadNews extends OfChannel {
  readonly memberId: string;
  readonly lastReadSeq: number;
}

export interface AgentStatusNews extends OfChannel {
  readonly agentId: string;
  readonly status: string;
  readonly statusDisplay: string;
}

export interface GroupRecoveredNews {
  readonly groupId: string;
  /**
   * May be missing, so a handler has to cope with the group's id alone.
   */
  readonly channel?: Channel;
}

export interface AgentSessionRotationNews {
  readonly agentId: string;
  readonly state: string;
  readonly effectiveOperationId?: string | null;
  readonly phaseRevision?: number;
  readonly result?: unknown;
  readonly canRequestRotation?: boolean;
}
