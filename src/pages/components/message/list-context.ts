/** What all messages of a list share. */
import { inject, provide, type InjectionKey } from 'vue';
import type { CloudAgent } from '#pages/workspace/records.ts';
import type { MessageAttachments } from './message-attachments.ts';

export type AgentFace = Pick<CloudAgent, 'name' | 'avatarUrl' | 'defaultAvatarType' | 'isMain'>;

export interface MessageListContext {
  readonly workspaceId?: string;
  readonly channelId?: string;
  readonly channelType?: 'dm' | 'public' | 'private';
  readonly threadRootMessageId?: string;
  readonly dmAgentId?: string;
  readonly showThreadIndicator: boolean;
  readonly isOwnerOrAdmin: boolean;
  readonly currentUserId: string | null;
  readonly faces: ReadonlyMap<string, AgentFace>;
  readonly attachments: MessageAttachments;
  /** The message whose deliveries are shown in full. */
  openDeliveryId: string | null;
  openThread(threadRootId: string): void;
  showAgent(agentId: string): void;
  showReadStatus(messageId: string): void;
  retryAttachment(attachmentId: string): void;
}

const key: InjectionKey<MessageListContext> = Symbol('messageList');
export const provideMessageList = (context: MessageListContext): void => provide(key, context);
export const useMessageList = (): MessageListContext => inject(key)!;
