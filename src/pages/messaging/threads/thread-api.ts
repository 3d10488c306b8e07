/*
 * Wraps the service's thread endpoints and turns its error codes into keys of translated texts.
 * The stores call `threadApi` and hold the codes; whoever shows an error passes its code to
 * `threadErrorMessageKey`.
 */
import { apiClient } from '#pages/client/index.ts';
import type { ThreadDetail } from '../records.ts';

const pathOf = (threadId: string): string => `/thread/${encodeURIComponent(threadId)}`;

export const threadApi = {
  get: (threadId: string) => apiClient.get<ThreadDetail>(pathOf(threadId)),
  // Without a workspace the parameter is left out altogether, since spreading `undefined` adds no
  // field.
  list: (workspaceId: string | undefined, maxResultCount: number) =>
    apiClient.get<{ items: ThreadDetail[] }>('/thread', {
      params: { ...(workspaceId && { workspaceId }), maxResultCount },
    }),
  archive: (threadId: string) => apiClient.post(`${pathOf(threadId)}/archive`),
};

export const ThreadErrorCodes = {
  InvalidThreadId: 'App:Thread:InvalidThreadId',
  RootNotFound: 'App:Thread:RootNotFound',
  RootNotSupported: 'App:Thread:RootNotSupported',
  InvalidRoot: 'App:Thread:InvalidRoot',
  ChannelMismatch: 'App:Thread:ChannelMismatch',
  SenderTypeForbidden: 'App:Thread:SenderTypeForbidden',
  IdempotencyConflict: 'App:Thread:IdempotencyConflict',
  RealtimeUnavailable: 'App:Thread:RealtimeUnavailable',
  NotMember: 'App:Channel:NotMember',
  InvalidCursorParams: 'App:Messaging:InvalidCursorParams',
} as const;

/**
 * `SenderTypeForbidden` and `InvalidCursorParams` have no entry here, so they end in the generic
 * text. A new code does too until it gets a line of its own.
 */
const messageKeys: Readonly<Record<string, string>> = {
  [ThreadErrorCodes.InvalidThreadId]: 'thread.error.invalidThreadId',
  [ThreadErrorCodes.RootNotFound]: 'thread.error.rootNotFound',
  [ThreadErrorCodes.RootNotSupported]: 'thread.error.rootNotSupported',
  [ThreadErrorCodes.InvalidRoot]: 'thread.error.invalidRoot',
  [ThreadErrorCodes.ChannelMismatch]: 'thread.error.channelMismatch',
  [ThreadErrorCodes.NotMember]: 'thread.error.notMember',
  [ThreadErrorCodes.RealtimeUnavailable]: 'thread.error.realtimeUnavailable',
  [ThreadErrorCodes.IdempotencyConflict]: 'thread.error.idempotencyConflict',
};

/**
 * Gives a key in every case: a missing code is treated like one that the table does not know.
 */
export const threadErrorMessageKey = (code: string | null | undefined): string =>
  messageKeys[code ?? ''] ?? 'thread.error.generic';
