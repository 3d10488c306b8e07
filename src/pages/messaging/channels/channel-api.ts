/*
 * Gathers the requests about channels and their members in one object, and gives a missing channel
 * an error of its own. The calls hand back the client's promise as it is, so waiting and failures
 * are left to the caller. A caller that must tell a missing channel from other failures passes the
 * promise through `ofChannel`.
 */
import { ApiError } from '#pages/auth/api-error.ts';
import { apiClient } from '#pages/client/index.ts';
import type { Channel, ChannelMember } from '../records.ts';

/**
 * The first segment brings its own slash and stays as it is; the others are encoded, so that an id
 * cannot split the path: `pathOf('a/b', 'pin')` gives `/channel/a%2Fb/pin`.
 */
const pathOf = (channelId: string, ...rest: readonly string[]): string =>
  ['/channel', channelId, ...rest].map((segment, place) => (place ? encodeURIComponent(segment) : segment)).join('/');

export type MemberKey = Pick<ChannelMember, 'memberId' | 'memberType'>;

export const channelApi = {
  list: () => apiClient.get<Channel[]>('/channel'),
  get: (channelId: string) => apiClient.get<Channel>(pathOf(channelId)),
  /** The conversation with the main agent. */
  startDm: () => apiClient.post<Channel>('/channel/start-dm', undefined, { isRepeatable: true }),
  getOrCreateAgentDm: (agentId: string, workspaceId: string) =>
    apiClient.post<{ channel: Channel }>(
      '/channel/dm',
      { targetMemberId: agentId, targetMemberType: 'agent', workspaceId },
      { isRepeatable: true },
    ),
  update: (channelId: string, changes: Partial<Pick<Channel, 'name' | 'description'>>) =>
    apiClient.put<Channel>(pathOf(channelId), changes),
  pin: (channelId: string) => apiClient.post(pathOf(channelId, 'pin')),
  unpin: (channelId: string) => apiClient.post(pathOf(channelId, 'unpin')),
  delete: (channelId: string) => apiClient.delete(pathOf(channelId)),
  markAllRead: (channelId: string) => apiClient.post(pathOf(channelId, 'mark-read')),
  markRead: (channelId: string, seq: number) => apiClient.put(pathOf(channelId, 'read'), { seq }),

  listMembers: (channelId: string) => apiClient.get<ChannelMember[]>(pathOf(channelId, 'members')),
  addMember: (channelId: string, { memberId, memberType }: MemberKey) =>
    apiClient.post(pathOf(channelId, 'members'), { memberId, memberType }),
  // The id goes into the path and the type beside it as a parameter, since a member is known by
  // both.
  removeMember: (channelId: string, { memberId, memberType }: MemberKey) =>
    apiClient.delete(pathOf(channelId, 'members', memberId), { params: { memberType } }),
};

/** The channel is gone, or was never there for this user. */
export class ChannelUnavailableError extends Error {
  override readonly name = 'ChannelUnavailableError';
  readonly channelId: string;
  /** The service's own. */
  readonly code: string | null;

  constructor(channelId: string, code: string | null) {
    super('channel-unavailable');
    this.channelId = channelId;
    this.code = code;
  }
}

/**
 * A plain 404 counts as well, for calls that did not go through `ofChannel`.
 */
export const isChannelUnavailableError = (error: unknown): boolean =>
  error instanceof ChannelUnavailableError || (error instanceof ApiError && error.status === 404);

/** The answer, or a `ChannelUnavailableError` when the service knows no such channel. */
export async function ofChannel<Answer>(channelId: string, answer: Promise<Answer>): Promise<Answer> {
  try {
    // The await keeps a rejection inside this try; a bare return of the promise would pass the
    // catch by.
    return await answer;
  } catch (error) {
    if (!isChannelUnavailableError(error)) throw error;
    throw new ChannelUnavailableError(channelId, error instanceof ApiError ? error.code : null);
  }
}
