// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { startTestPage } from '#pages/auth/testing.ts';
import { accountTicket } from '#pages/kit/account-scope.ts';
import { writeStored } from '#pages/kit/page-storage.ts';
import { createAgents } from './agents/agents.ts';
import { createNotices } from './notices/notices.ts';
import { noticePorts, storedCursor } from './notices/notice-api.ts';
import { agentReads } from './service-ports.ts';

// Just the answers of the service are staged here; the agents, the notices and their ports run as
// they do in the page.
test('agents and notices are read from the service', async () => {
  const { service } = startTestPage();
  service['GET /api/app/agents'] = () => ({ items: [{ id: 'a/b', name: 'Ann' }], totalCount: 7 });
  // The slash in the id has to arrive encoded as one path segment, or the request would not match
  // this route.
  service['GET /api/app/agents/a%2Fb'] = () => ({ id: 'a/b', systemPrompt: 'Be kind' });
  const agents = createAgents(agentReads('home'), accountTicket());
  await Promise.all([agents.refresh(), agents.select('a/b')]);
  expect([agents.agents.value[0]?.name, agents.totalCount.value]).toEqual(['Ann', 7]);
  expect(agents.selectedAgent.value).toMatchObject({ systemPrompt: 'Be kind' });

  service['GET /api/app/notifications/recovery-snapshot'] = () => ({
    items: [{ id: 'one' }],
    unreadCount: 1,
    lastSequence: 3,
  });
  // Of the account before.
  writeStored('varlune_notification_cursor', '50');
  // Starts from the stored 50, which is ahead of the snapshot's 3. After the refresh the stored
  // cursor is 3: the snapshot's number replaces the old one even though it is lower.
  const notices = createNotices(noticePorts, accountTicket(), storedCursor());
  await notices.refresh();
  expect([notices.items.value.length, notices.unreadCount.value, storedCursor()]).toEqual([1, 1, 3]);
});

// Words, negative numbers and fractions must not get through as a cursor; they are read as 0.
test.each(['abc', '-1', '1.5', ''])('a stored number "%s" counts as none', (text) => {
  startTestPage();
  writeStored('varlune_notification_cursor', text);
  expect(storedCursor()).toBe(0);
});
