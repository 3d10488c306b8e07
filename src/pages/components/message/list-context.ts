/** What all messages of a list share. */
import { inject, provide, type InjectionKey } from 'vue';
import type { AgentFaces } from '#pages/workspace/agents/agent-faces.ts';
import type { MessageAttachments } from './message-attachments.ts';

export interface MessageListContext {
  readonly workspaceId?: string;
  readonly channelId?: string;
  readonly channelType?: 'dm' | 'public' | 'private';
  readonly threadRootMessageId?: string;
  readonly dmAgentId?: string;
  readonly showThreadIndicator: boolean;
  readonly isOwnerOrAdmin: boolean;
  readonly currentUserId: string | null;
  readonly faces: AgentFaces;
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
