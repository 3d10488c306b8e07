// @vitest-environment happy-dom
import { enableAutoUnmount, mount, type VueWrapper } from '@vue/test-utils';
import { afterEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import type {
  ActivityEntry,
  SessionActivitySummary,
  SessionCapabilitySummary,
  SessionGitSummary,
  UnifiedTurn,
} from '#shared-types/local-cli-chat/codecs.ts';
import { startChatPage } from '#pages/local-cli-chat/testing/chat-page.ts';
import LocalCliSessionDetailPanel from './LocalCliSessionDetailPanel.vue';
import LocalCliSessionSummaryPopover from './LocalCliSessionSummaryPopover.vue';

// Mounts the summary popover and the detail panel of a session with hand-made props and checks the
// words they show and the events they emit. Builders fill in the required fields, so that each
// test names only what matters to it. The visible text is compared as pieces joined by '|', and
// buttons are found by their accessible names. Both components get their state through props: a
// click only emits, and the test sets the props that would follow. Each mounted view is removed
// after its test.
enableAutoUnmount(afterEach);

const session = { vendorType: 'claude_code', nativeSessionId: '1' } as const;
/**
 * Moments within one minute, in order: at(3) is two seconds later than at(1).
 */
const at = (second: number): string => new Date(Date.UTC(2026, 0, 1, 12, 0, second)).toISOString();

/**
 * The title serves as the id too, so 'server' or 'nightly' can be used directly in stoppingIds and
 * selectedActivityId.
 */
const activity = (
  title: string,
  status: ActivityEntry['status'],
  more: Partial<ActivityEntry> = {},
): ActivityEntry => ({
  activityId: title,
  kind: 'background_task',
  title,
  status,
  stoppable: false,
  ...more,
});
const summaryOf = (parts: object) =>
  ({
    plan: { steps: [], completedCount: 0, totalCount: 0 },
    subagents: [],
    backgroundTasks: [],
    ...parts,
  }) as unknown as SessionActivitySummary;
/**
 * The count of available servers is held at 0 whatever the entries, so a row that shows 'MCP|3'
 * must have counted the entries.
 */
function capabilitiesOf({ skills = [], mcp = [], plugins = [] }: Record<string, object[]>) {
  const section = (entries: object[]) => ({ entries, availableCount: entries.length });
  return {
    skills: section(skills),
    mcp: { ...section(mcp), availableCount: 0 },
    plugins: section(plugins),
  } as SessionCapabilitySummary;
}
const capability = (displayName: string, more = {}) => ({
  capabilityKey: displayName,
  displayName,
  invocationCount: 0,
  currentlyAvailable: true,
  ...more,
});

/** What stands in an element, piece by piece. */
const wordsOf = (element: Node): string[] =>
  element.nodeType === Node.TEXT_NODE
    ? [element.textContent!.trim()].filter(Boolean)
    : [...element.childNodes].flatMap(wordsOf);
const textsOf = (view: VueWrapper, selector: string): string[] =>
  view.findAll(selector).map(({ element }) => wordsOf(element).join('|'));
/**
 * A missing button gives an empty wrapper, on which exists() is false but trigger() throws.
 */
const named = (view: VueWrapper, name: string) => view.find<HTMLButtonElement>(`button[aria-label="${name}"]`);

describe('the summary', () => {
  const open = (props: object) =>
    mount(LocalCliSessionSummaryPopover, { props: { gitStatus: 'ready', capabilityStatus: 'ready', ...props } });

  test.each<[Partial<SessionGitSummary>, string[]]>([
    [{ state: 'not_git' }, []],
    [{ state: 'unavailable', historicalBranchFallback: 'old' }, ['Current branch|Session branch: old']],
    [
      { state: 'ready', detachedCommit: 'abc' },
      ['Changes|+4|-2', 'Current branch|Detached at abc', 'Upstream|No upstream', 'Branch relation|None'],
    ],
    [
      { state: 'ready', branch: 'main', upstream: 'origin/main', ahead: 1, behind: 0, codeAdded: 0, codeRemoved: 9 },
      ['Changes|+0|-9', 'Current branch|main', 'Upstream|origin/main', 'Branch relation|+1|-0'],
    ],
  ])('tells of the repository %j', (git, rows) => {
    // The last six buttons are the rows for plan, activities and capabilities; what stands before
    // them tells of the repository. The changes come from codeChanges (4 and 2) unless the
    // repository has its own numbers, where 0 counts as a number too.
    expect(textsOf(open({ git, codeChanges: { added: 4, removed: 2 } }), 'button').slice(0, -6)).toEqual(rows);
  });

  test('leads to what there is, and counts what is still at work', async () => {
    const view = open({
      summary: summaryOf({
        plan: { steps: [{ status: 'in_progress' }], completedCount: 1, totalCount: 3 },
        subagents: [activity('a', 'completed')],
        backgroundTasks: (['running', 'running', 'scheduled', 'failed'] as const).map((status) =>
          activity('b', status),
        ),
      }),
      capabilities: {
        ...capabilitiesOf({ skills: [{}], mcp: [{}, {}, {}], plugins: [{}] }),
        sectionStates: { plugins: 'unavailable' },
      },
      capabilitySectionStatuses: { skills: 'loading' },
    });
    // Two running tasks and a scheduled one make 3; the failed one is not counted, and neither is
    // the completed subagent. Skills and plugins have an entry each but say 'None', as one section
    // is loading and the other unavailable.
    expect(textsOf(view, 'button')).toEqual([
      'Task list|1/3',
      'Subagent sessions',
      'Background tasks|3',
      'Skills|None',
      'MCP|3',
      'Plugins|None',
    ]);
    expect(view.find('[role="progressbar"]').attributes('aria-label')).toBe('1 / 3 completed · In progress');
    for (const row of view.findAll('button')) await row.trigger('click');
    // The rows that say 'None' emit nothing when clicked.
    expect(view.emitted('select')?.flat()).toEqual(['plan', 'subagents', 'background_tasks', 'mcp']);
  });
});

describe('the details', () => {
  const open = (props: object) => mount(LocalCliSessionDetailPanel, { props: { session, pane: 'plan', ...props } });

  test.each([
    [{ summaryStatus: 'loading' }, 'Task list|0/0|Loading...'],
    [{}, 'Task list|0/0|Unavailable'],
    [{ summary: summaryOf({}) }, 'Task list|0/0|No plan steps'],
    [{ pane: 'subagents', summary: summaryOf({}) }, 'Subagent sessions|No activity'],
    [{ pane: 'skills' }, 'Skills|0|Loading...'],
    [
      { pane: 'mcp', capabilities: capabilitiesOf({}), capabilitySectionStatuses: { mcp: 'unavailable' } },
      'MCP|0|Unavailable',
    ],
  ])('without entries say why (%#)', (props, text) => {
    // Without a summary the text depends on its status, while an empty summary says that there is
    // nothing to show.
    expect(wordsOf(open(props).element).join('|')).toBe(text);
  });

  test('of background tasks come newest first, with a stop only where it can work', async () => {
    const nightly = activity('nightly', 'scheduled', {
      stoppable: true,
      schedule: '0 3 * * *',
      humanSchedule: 'At 3',
      durable: true,
      runCount: 0,
    });
    const backgroundTasks = [
      activity('early', 'completed', { completedAt: at(1) }),
      activity('timeless', 'cancelled'),
      activity('late', 'failed', { completedAt: at(3) }),
      activity('remembered', 'scheduled'),
      nightly,
      activity('server', 'running', { stoppable: true, taskType: 'local_bash' }),
    ];
    const view = open({
      pane: 'background_tasks',
      summary: summaryOf({ backgroundTasks }),
      stoppingIds: new Set(['server']),
    });
    const titles = () => textsOf(view, 'li').map((text) => text.split('|')[0]);
    expect(textsOf(view, 'li')[0]).toContain('Command');
    // The running task leads. The two scheduled ones have no time and keep their given order. Of
    // the ended ones, at(3) precedes at(1), and the one without a time comes last.
    expect(titles()).toEqual(['server', 'remembered', 'nightly', 'late', 'early', 'timeless']);
    // This task is not stoppable, so it has no button at all.
    expect(named(view, 'Cancel scheduled task remembered').exists()).toBe(false);
    await named(view, 'Stopping server').trigger('click');
    await named(view, 'Cancel scheduled task nightly').trigger('click');
    // The click on 'server' emits nothing, since its id is among those already stopping.
    expect(view.emitted('stop')).toEqual([[nightly]]);
    await named(view, 'Collapse Recently finished').trigger('click');
    // Collapsing hides the three ended tasks and leaves the running and the scheduled ones.
    expect(titles()).toHaveLength(3);

    await view.setProps({ selectedActivityId: 'nightly' });
    // The first two rows, status and type, are skipped. The run count of 0 must still be there,
    // while rows without a value are missing.
    expect(textsOf(view, 'dl > div').slice(2)).toEqual([
      'Schedule|At 3',
      'Cron expression|0 3 * * *',
      'Recurrence|Recurring',
      'Retention|Persists across sessions',
      'Run count|0',
    ]);
  });

  test('of subagents tell how each has ended, and keep the time of one that runs', async () => {
    await startChatPage();
    // The clock stands at second 5 and the subagent started at second 0, hence the '5s' in the
    // list.
    vi.useFakeTimers({ now: Date.parse(at(5)) });
    onTestFinished(() => void vi.useRealTimers());
    const running = {
      startedAt: at(0),
      subagentType: ' Explore ',
      description: 'Look around',
      usage: { totalTokens: 12_300 },
    };
    const subagents = [activity('a', 'completed'), activity('b', 'running', running), activity('c', 'failed')];
    const view = open({ pane: 'subagents', summary: summaryOf({ subagents }) });
    // The running subagent moves to the front, and the others keep their order.
    expect(textsOf(view, 'li')).toEqual(['b|Look around · 5s|In progress', 'a|Completed', 'c|Failed']);

    const answer = {
      type: 'assistant_message',
      status: 'completed',
      stage: 'final',
      parts: [{ type: 'text', text: 'Seen' }],
    };
    const turnOf = (turnId: string, status: string) =>
      ({ turnId, status, items: [{ ...answer, itemId: turnId, turnId }] }) as UnifiedTurn;
    await view.setProps({ selectedActivityId: 'b', childTurns: [turnOf('1', 'completed'), turnOf('2', 'running')] });
    // Two more seconds turn 5s into 7s without new props, so the panel has to follow the clock by
    // itself.
    await vi.advanceTimersByTimeAsync(2000);
    expect(view.text()).toMatch(
      /Explore subagent · Running · 7s · 12.3K tokens.*Delegated by main conversation\s*Look around/s,
    );
    // Neither turn has times or tokens of its own. The running one borrows the subagent's start
    // and usage, while the completed one shows its status alone.
    expect(textsOf(view, 'footer')).toEqual(['Completed', 'Running · 12.3K tokens · 7s']);
  });

  test('of skills keep those that were used and are gone', () => {
    const skillInvocations = [capability('gone', { invocationCount: 2 }), capability('c', { invocationCount: 5 })];
    const capabilities = capabilitiesOf({ skills: ['b', 'c', 'A'].map((name) => capability(name)) });
    const view = open({ pane: 'skills', capabilities, summary: summaryOf({ skillInvocations }) });
    // 'c' takes its count of 5 from the invocations and stays available; 'gone' is known only from
    // them. Those with equal counts are sorted by name, 'A' before 'b', although 'b' was given
    // first.
    expect(textsOf(view, 'li')).toEqual(['c|5 calls', 'gone|No longer available|2 calls', 'A|0 calls', 'b|0 calls']);
  });

  test('of servers switch one at a time, and not while its change waits', async () => {
    const mcp = ['on', 'waiting', 'busy'].map((name) =>
      capability(name, { toggleable: true, enabled: true, status: name === 'waiting' ? 'pending' : 'connected' }),
    );
    const view = open({ pane: 'mcp', capabilities: capabilitiesOf({ mcp }), togglingMcpKeys: new Set(['busy']) });
    for (const { displayName } of mcp) await named(view, `Toggle ${displayName}`).trigger('click');
    // Only 'on' emits, asking for false because it is enabled now. The pending server and the one
    // being toggled stay silent.
    expect(view.emitted('toggleMcp')).toEqual([[mcp[0], false]]);
  });

  test('of plugins offer what their scope allows, one operation at a time', async () => {
    const plugin = (pluginKey: string, more: object) => ({ pluginKey, displayName: pluginKey, ...more });
    const own = plugin('own', { scope: 'user', enabled: false, version: '1.2', source: 'own@shop' });
    const plugins = [own, plugin('ruled', { scope: 'managed', enabled: true }), plugin('odd', { scope: 'local' })];
    const view = open({ pane: 'plugins', capabilities: capabilitiesOf({ plugins }) });
    // Only 'own' can be managed: 'ruled' has the managed scope, and the state of 'odd' is unknown.
    expect(textsOf(view, 'li')).toEqual(['own|Enable|v1.2|User', 'ruled|Managed', 'odd|Local project']);

    await named(view, 'Details: own').trigger('click');
    // The states are looked up by scope and key, joined as pluginKeyOf does it.
    await view.setProps({
      pluginDetailStates: { 'user:own': { status: 'ready', value: { details: { author: 'Ada' } } as never } },
    });
    // There is no description, so the state is followed directly by the facts that are known; the
    // marketplace is cut out of 'own@shop'.
    expect(textsOf(view, 'article p')).toEqual(['User · Disabled', 'Scope: User', 'Author: Ada', 'Marketplace: shop']);
    await named(view, 'Update own').trigger('click');
    await view.setProps({ pluginOperationPending: true });
    await named(view, 'Uninstall own').trigger('click');
    // The uninstall comes while an operation is pending and emits nothing, so 'update' remains the
    // only request.
    expect([view.emitted('selectPlugin'), view.emitted('managePlugin')]).toMatchObject([[[own]], [[own, 'update']]]);
    // The busy mark belongs to the action that was asked for, not to all buttons.
    expect(textsOf(view, 'button[aria-busy="true"]')).toEqual(['Update']);

    await view.setProps({ session: { ...session, nativeSessionId: '2' } });
    // Another session closes the open plugin and brings back the list of three.
    expect(view.findAll('li')).toHaveLength(3);
  });
});
