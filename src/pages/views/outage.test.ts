// @vitest-environment happy-dom
import { enableAutoUnmount, mount } from '@vue/test-utils';
import { afterEach, expect, it, vi } from 'vitest';
import { nextTick, type Component } from 'vue';
import { startTestPage } from '#pages/auth/testing.ts';
import WechatBindCard from '#pages/components/im/WechatBindCard.vue';
import PlanSelectDialog from '#pages/components/subscription/plans/PlanSelectDialog.vue';
import { useLocale } from '#pages/messages/locale.ts';
import { readMissedNews } from '#pages/messaging/connection/missed-news.ts';
import { useAgentStore } from '#pages/workspace/agents/agent-store.ts';
import { useWorkspaceStore } from '#pages/workspace/workspace-store.ts';
import AuditLogView from './workspace/AuditLogView.vue';
import MemoryView from './workspace/MemoryView.vue';

// The views of all cases share document.body, where the failure texts and parts are looked up, so
// none may outlive its test.
enableAutoUnmount(afterEach);

const entry = { id: 'one', scope: 'global', key: 'language', value: 'Swedish', updatedAt: '' };
const event = { id: 'one', actorName: 'Noor', actionType: 'created', targetType: 'task', timestamp: '' };

// Each case names a view, the answers by path that it needs, the text it shows on failure, and the
// part that appears only with the data.
it.each<[string, Component, Record<string, object>, failure: string, part: string]>([
  ['the audit log', AuditLogView, { '/audit-log': [event] }, 'Failed to load audit log', 'auditLogView-event'],
  ['what agents remember', MemoryView, { '/app/memory': [entry] }, 'Failed to load memory', 'memoryView-entry'],
  ['the link to a messenger', WechatBindCard, { '/im-binding': [] }, 'Retry', 'wechatBindCard-get-code'],
  [
    'plans to choose from',
    PlanSelectDialog,
    { '/billing/paywall': { plans: [], packs: [] } },
    'Failed to load subscription info',
    'planSelectDialog-plan-grid',
  ],
])('%s that was opened in an outage is there when it is over', async (_, view, answers, failure, part) => {
  // The failures are compared as English texts, so the locale must not depend on the environment.
  useLocale().setLocale('en');
  const { service } = startTestPage();
  mount(view, { props: { modelValue: true }, attachTo: document.body });
  // No answer is registered for the view's paths yet, which is what makes its first load fail.
  await vi.waitFor(() => expect(document.body.textContent).toContain(failure));
  const end = Promise.withResolvers<void>();
  const asked = vi.fn();
  // The answers arrive in two steps: asked records that a request came, while the data waits for
  // end. That opens a gap in which the view is loading again.
  for (const [path, answer] of Object.entries(answers))
    service[`GET /api/app${path}`] = () => (asked(), end.promise.then(() => answer));
  window.dispatchEvent(new Event('online'));
  // The failure stands until there is an answer.
  await vi.waitFor(() => expect(asked).toHaveBeenCalled());
  // One more rendering gets its chance, so a view that cleared its failure as soon as it asked
  // again would be caught here.
  await nextTick();
  expect(document.body.textContent).toContain(failure);
  end.resolve();
  await vi.waitFor(() => expect(document.querySelector(`[data-skin-id="${part}"]`)).not.toBeNull());
  expect(document.body.textContent).not.toContain(failure);
});

it('what an agent was asked for in an outage is told when it is over', async () => {
  const { service } = startTestPage();
  // The workspace is loaded with the id 'w', the same one that the memory files are asked for
  // below.
  service['GET /api/app/workspace/default'] = () => ({ id: 'w' });
  service['GET /api/app/workspace-machine'] = () => ({ items: [] });
  await useWorkspaceStore().load();
  const agents = useAgentStore();
  // The route for the memory files does not exist yet, so this request fails and gives null, yet
  // the store has to remember that it was made.
  expect(await agents.fetchMemoryFiles('otto', 'w')).toBeNull();
  const answer = { available: true, files: [] };
  service['GET /api/app/agents/otto/memory-files'] = () => answer;
  // Nobody calls fetchMemoryFiles again: catching up on missed news alone must repeat the request.
  void readMissedNews();
  await vi.waitFor(() => expect(agents.memoryFilesByAgentId.get('otto')).toEqual(answer));
});
