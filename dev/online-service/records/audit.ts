import { randomUUID } from 'node:crypto';

export interface AuditEvent {
  id: string;
  timestamp: string;
  actorName: string;
  actorType: 'human' | 'agent';
  action: string;
  category: 'task' | 'action_card' | 'agent' | 'permission' | 'message';
  targetType: 'channel' | 'task' | 'agent' | 'action_card';
  targetName: string;
  description: string;
  meta: string;
  context?: Record<string, string>;
  changes?: Record<string, { before: string; after: string }>;
  metadata?: unknown;
  sourceMessageId?: string;
}

const EVENTS: Omit<AuditEvent, 'id' | 'timestamp'>[] = [
  {
    actorName: 'Varlune',
    actorType: 'agent',
    action: 'created',
    category: 'task',
    targetType: 'task',
    targetName: 'Compare three calendars',
    description: 'Created the task "Compare three calendars", with a table, please',
    meta: '#Launch',
    context: { channel: 'Launch' },
  },
  {
    actorName: 'Reviewer',
    actorType: 'agent',
    action: 'status_changed',
    category: 'task',
    targetType: 'task',
    targetName: 'Compare three calendars',
    description: 'Moved the task on',
    meta: 'open to done',
    changes: { status: { before: 'open', after: 'done' } },
  },
  {
    actorName: 'Noor',
    actorType: 'human',
    action: 'sent',
    category: 'message',
    targetType: 'channel',
    targetName: 'Launch',
    description: 'Wrote a message',
    meta: '#Launch',
    metadata: { length: 42 },
  },
  {
    actorName: 'Noor',
    actorType: 'human',
    action: 'approved',
    category: 'action_card',
    targetType: 'action_card',
    targetName: 'Send the newsletter',
    description: 'Approved "Send the newsletter"',
    meta: 'asked by Writer',
  },
  {
    actorName: 'Varlune',
    actorType: 'agent',
    action: 'permission_changed',
    category: 'permission',
    targetType: 'agent',
    targetName: 'Writer',
    description: 'Writer may read files now',
    meta: 'read',
    changes: { files: { before: 'none', after: 'read' } },
  },
  {
    actorName: 'Writer',
    actorType: 'agent',
    action: 'started',
    category: 'agent',
    targetType: 'agent',
    targetName: 'Writer',
    description: 'Began to work',
    meta: 'Claude Code',
  },
];

const SPAN_MINUTES = 47;

/** Newest first, going back as far as is needed. */
export const createAuditLog = (length: number, sourceMessageId?: string): AuditEvent[] =>
  Array.from({ length }, (_, place) => ({
    ...EVENTS[place % EVENTS.length]!,
    sourceMessageId,
    id: randomUUID(),
    timestamp: new Date(Date.now() - place * SPAN_MINUTES * 60_000).toISOString(),
  }));
