/*
 * Asks the service who has read one message and who has not; the id is escaped, so a slash in it
 * cannot change the path, and the answer goes through `answerForAccount`.
 */
import { apiClient } from '#pages/client/index.ts';
import { answerForAccount } from '#pages/kit/account-scope.ts';

export interface MessageReader {
  readonly memberId: string;
  readonly memberType: 'human' | 'agent';
  readonly displayName: string;
}

/** Who has read one message. */
export interface MessageReadStatus {
  readonly readCount: number;
  readonly readMembers: readonly MessageReader[];
  readonly unreadMembers: readonly MessageReader[];
}

export const getMessageReadStatus = (messageId: string): Promise<MessageReadStatus> =>
  answerForAccount(apiClient.get<MessageReadStatus>(`/message/${encodeURIComponent(messageId)}/read-status`));
