// @vitest-environment happy-dom
import { enableAutoUnmount, flushPromises, mount, type VueWrapper } from '@vue/test-utils';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createMemoryHistory, createRouter, type Router } from 'vue-router';
import { reply, startTestPage } from '#pages/auth/testing.ts';
import { Avatar } from '#pages/components/avatar/index.ts';
import { useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import type { WorkspaceMachine } from '#pages/workspace/workspace-api.ts';
import { useLocale } from '#pages/messages/locale.ts';
import { useChannelStore } from '#pages/messaging/channels/channel-store.ts';
import { useAgentStore } from '#pages/workspace/agents/agent-store.ts';
import type { CloudAgent, CloudAgentDetail } from '#pages/workspace/records.ts';
import { useWorkspaceStore } from '#pages/workspace/workspace-store.ts';
import WorkspaceSettingsView from '#pages/views/workspace/WorkspaceSettingsView.vue';
import AgentCard from './AgentCard.vue';
import AgentCreateDialog from './AgentCreateDialog.vue';
import AgentDetailsPanel from './AgentDetailsPanel.vue';
import AgentProfileForm from './AgentProfileForm.vue';
import AgentRuntime from './AgentRuntime.vue';
import { metaOf, sizeText } from './memory-format.ts';

// Wrappers are unmounted after each test, so that no watcher or open dialog reaches into the next
// one.
enableAutoUnmount(afterEach);
// Dialogs are drawn straight into the body, outside their wrapper. The language is set anew
// because the test of sizes and ages leaves Chinese behind.
beforeEach(() => {
  document.body.replaceChildren();
  useLocale().setLocale('en');
});

const machine = (machineId: string) => ({ machineId, machineName: '', status: 'online' }) as WorkspaceMachine;
/**
 * The stamp tells the versions of the agent apart: a request that carries "first" was made from
 * this one.
 */
const otto = {
  id: 'otto',
  name: 'Otto',
  description: 'Exports',
  archiveStatus: 'active',
  placementStatus: 'alive',
  vendorType: 'claude_code',
  concurrencyStamp: 'first',
} as CloudAgentDetail;

/**
 * What a case of the slow conversation may use to act between the click and the answer.
 */
interface Details {
  readonly router: Router;
  readonly panel: Pick<VueWrapper, 'setProps'>;
}

/**
 * Answers the basic requests and loads the workspace before anything is mounted. A test can
 * replace an answer later, since the handlers are found by method and path when a request comes.
 * The given fields are spread last and so win over the role of owner.
 */
async function openWorkspace(workspace: object = {}) {
  const page = startTestPage();
  page.service['GET /api/app/workspace/default'] = () => ({ id: 'w', currentUserRole: 'owner', ...workspace });
  page.service['GET /api/app/workspace-machine'] = () => ({ items: [] });
  page.service['GET /api/app/agents'] = () => ({ items: [otto], totalCount: 1 });
  page.service['GET /api/app/agents/otto'] = () => otto;
  await useWorkspaceStore().load();
  // Reads the requests at the time of the call, in the order they were made. One without a body
  // counts as an empty object.
  const sent = (method: string): object[] =>
    page.requests.filter((request) => request.method === method).map(({ body }) => JSON.parse(body || '{}'));
  return { ...page, sent };
}

/**
 * Searches the whole document, as the dialog is not inside its wrapper. A part that is not there
 * fails at its first use.
 */
const inDialog = <Found extends Element = HTMLInputElement>(part: string): Found =>
  document.querySelector<Found>(`[data-skin-id="agentCreateDialog-${part}"]`)!;
/**
 * Setting the value from a script fires no event, so the form would not notice the text without
 * this one.
 */
function write(part: string, text: string): void {
  inDialog(part).value = text;
  inDialog(part).dispatchEvent(new Event('input'));
}
async function submit(): Promise<void> {
  inDialog<HTMLElement>('submit').click();
  await flushPromises();
}

describe('the form of an agent', () => {
  it('makes one on the first computer, and keeps what is written while computers come', async () => {
    const { service, sent } = await openWorkspace();
    service['POST /api/app/agents'] = () => otto;
    const dialog = mount(AgentCreateDialog, {
      props: { modelValue: true, workspaceId: 'w', machines: [] as WorkspaceMachine[] },
    });
    expect(document.body.textContent).toContain('当前工作空间没有可用设备');
    // An ideographic space is white space like any other, so this name counts as missing.
    write('name', ' \u3000 ');
    await dialog.setProps({ machines: [machine('desk'), machine('attic')] });
    await submit();
    expect(document.body.textContent).toContain('Please enter an agent name');
    // One letter above the limit once the white space is cut off; the name of exactly 100 further
    // down passes.
    write('name', `\u3000${'x'.repeat(101)}`);
    await submit();
    write('name', 'a\0b');
    await submit();
    // None of the three refused names has reached the service.
    expect(sent('POST')).toEqual([]);

    write('name', `\u3000${'x'.repeat(100)} `);
    write('description', '  ');
    await submit();
    const told = { name: 'x'.repeat(100), description: null, systemPrompt: null };
    // Nobody has chosen a computer, so the first of the two is taken. The blank description goes
    // out as null.
    expect(sent('POST')).toEqual([{ workspaceId: 'w', ...told, vendorType: 'claude_code', machineId: 'desk' }]);
    // There is one inner list for each time an event was emitted: closed once with false, saved
    // once without a value.
    expect([dialog.emitted('update:modelValue'), dialog.emitted('saved')]).toEqual([[[false]], [[]]]);
  });

  // In the first case the others have left the name alone, so one press settles it. In the second
  // they have changed the very field that is written here, and it takes another press to overwrite
  // theirs.
  it.each([
    ['once, beside what others have changed', 'Otto', 1],
    ['twice, over what others have written there', 'Ottokar', 2],
  ])('is saved by pressing %s, and then hands over another runtime', async (_, name, presses) => {
    const { service, sent } = await openWorkspace();
    // The store must know the agent under its first stamp before the service moves on to the
    // second.
    await useAgentStore().fetchAgentDetail('otto', 'w');
    const renewed = { ...otto, name, description: 'Exports of others', concurrencyStamp: 'second' };
    service['GET /api/app/agents/otto'] = () => renewed;
    // Accepts only changes that are based on the second stamp and answers the others with a
    // conflict.
    service['PUT /api/app/agents/otto'] = ({ body }) => {
      const changes = JSON.parse(body);
      return changes.concurrencyStamp === 'second'
        ? { ...otto, ...changes, concurrencyStamp: 'third' }
        : reply(409, { error: { code: 'App:AgentPlacement:ConcurrentStateChanged', message: 'Changed' } });
    };
    const dialog = mount(AgentCreateDialog, {
      props: { modelValue: true, workspaceId: 'w', machines: [], editAgent: otto },
    });
    write('name', 'Otto the Second');
    inDialog<HTMLElement>('vendor').click();
    await flushPromises();
    // The list of runtimes is drawn outside the dialog element; its last entry is the one expected
    // below as "codex".
    document.querySelector<HTMLElement>('[role=option]:last-child')!.click();
    for (let press = 1; press <= presses; press++) {
      // Checked before each press, so the runtime is handed over by the last press and not by the
      // refused one.
      expect(dialog.emitted()).not.toHaveProperty('vendorSwitch');
      await submit();
    }
    // Both cases send exactly two requests. With one press the second follows by itself; with two,
    // each press sends its own. The description of the others survives either way.
    expect(sent('PUT')).toMatchObject([
      { name: 'Otto the Second', concurrencyStamp: 'first' },
      { name: 'Otto the Second', description: 'Exports of others', concurrencyStamp: 'second' },
    ]);
    expect(dialog.emitted('vendorSwitch')).toMatchObject([[{ id: 'otto' }, 'codex']]);
  });
});

it('a note that is being written when its panel closes is saved to its own agent', async () => {
  const { service, sent, requests } = await openWorkspace();
  service['PUT /api/app/agents/otto'] = () => otto;
  const form = mount(AgentProfileForm, { props: { agent: otto } });
  const note = form.get('textarea');
  // Leaving the field without a change sends nothing.
  await note.trigger('blur');
  expect(sent('PUT')).toEqual([]);
  await note.setValue('Exports and tests');
  // There is no blur before this, so it is the unmounting itself that has to save the note.
  form.unmount();
  await flushPromises();
  expect(sent('PUT')).toEqual([{ workspaceId: 'w', description: 'Exports and tests', concurrencyStamp: 'first' }]);
  expect(requests.find(({ method }) => method === 'PUT')?.path).toMatch(/otto$/);
});

it('a picture that is chosen while the note is being saved follows with the new stamp', async () => {
  const { service, sent } = await openWorkspace();
  let stored = otto;
  service['GET /api/app/agents/otto'] = () => stored;
  // Keeps what was sent, so that a later reading agrees with it, and hands out the stamp that the
  // next change has to carry.
  service['PUT /api/app/agents/otto'] = ({ body }) =>
    (stored = { ...otto, ...JSON.parse(body), concurrencyStamp: 'second' });
  await useAgentStore().fetchAgentDetail('otto', 'w');
  const form = mount(AgentProfileForm, { props: { agent: otto } });
  await form.get('textarea').setValue('Tests');
  // The trigger waits only for the next tick and not for the answer to the saving, so the picture
  // is chosen right behind it.
  await form.get('textarea').trigger('blur');
  const picture = form.getComponent(Avatar);
  expect(picture.props('disabled')).toBe(false);
  picture.vm.$emit('defaultAvatarChange', 3);
  await flushPromises();
  // The picture carries the stamp from the answer to the note. Sent with the first one, it would
  // have been based on an outdated version.
  expect(sent('PUT')).toMatchObject([
    { description: 'Tests', concurrencyStamp: 'first' },
    { description: 'Tests', concurrencyStamp: 'second', defaultAvatarType: 3 },
  ]);
});

// Each case gives changes to the workspace, changes to the agent, and the buttons expected in
// their order, with "(off)" behind a disabled one.
it.each<[string, object, Partial<CloudAgent>, string[]]>([
  ['at work', {}, {}, ['Kill', 'Runtime Tools']],
  ['the main one', {}, { isMain: true }, ['Kill', 'Runtime Tools', 'Memory Files']],
  ['gone', {}, { placementStatus: 'gone' }, ['Resume']],
  ['starting', {}, { placementStatus: 'spawning' }, ['Resume (off)']],
  ['of a plain member', { currentUserRole: 'member' }, {}, ['Runtime Tools']],
  ['of an archived workspace', { status: 'archived' }, { placementStatus: 'gone' }, []],
])('an agent %s offers what can be done', async (_, workspace, changes, offered) => {
  await openWorkspace(workspace);
  const card = mount(AgentCard, { props: { agent: { ...otto, ...changes } } });
  const buttons = card
    .findAll('button')
    .map((button) => button.text() + ('disabled' in button.attributes() ? ' (off)' : ''));
  expect(buttons).toEqual(offered);
});

it('an agent that wakes while its details are open tells what it remembers', async () => {
  const { service } = await openWorkspace();
  const agents = useAgentStore();
  service['GET /api/app/agents/otto'] = () => ({ ...otto, placementStatus: 'standby' });
  service['GET /api/app/agents/otto/memory-files'] = () => ({ available: false, reason: 'not_alive' });
  await agents.fetchAgentDetail('otto', 'w');
  const panel = mount(AgentDetailsPanel, { props: { visible: true } });
  await flushPromises();
  expect(panel.text()).toContain('Agent is not running, unable to read memory files');
  // Both answers are changed before the agent is fetched again, because its new state is what
  // makes the panel read the files once more.
  service['GET /api/app/agents/otto/memory-files'] = () => ({ available: true, files: [] });
  service['GET /api/app/agents/otto'] = () => otto;
  await agents.fetchAgentDetail('otto', 'w');
  await flushPromises();
  expect(panel.text()).toContain('No memory files');
});

// Each case acts after the click and before the answer, then names the path where the router must
// end up.
it.each([
  ['who waits for it', () => {}, '/channels/dm'],
  ['not who has gone elsewhere', ({ router }: Details) => router.push('/chats'), '/chats'],
  ['not who has closed the details', ({ panel }: Details) => panel.setProps({ visible: false }), '/'],
])('a conversation with an agent that the service is slow to name opens for %s', async (_, act, path) => {
  const { service } = await openWorkspace();
  await useAgentStore().fetchAgentDetail('otto', 'w');
  // Holds the answer back until the case has acted.
  const answer = Promise.withResolvers<object>();
  service['POST /api/app/channel/dm'] = () => answer.promise;
  const page = { render: () => null };
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/', component: page },
      { path: '/chats', name: 'chats', component: page },
      { path: '/channels/:channelId', name: 'channel', component: page },
    ],
  });
  // The first navigation has to be over before the panel is mounted, or it could mix with the one
  // under test.
  await router.push('/');
  const panel = mount(AgentDetailsPanel, { props: { visible: true }, global: { plugins: [router] } });
  await panel.get('[data-skin-id="agentDetailsPanel-open-chat"]').trigger('click');
  await act({ router, panel });
  answer.resolve({ channel: { id: 'dm', type: 'dm', name: 'Otto' } });
  // The channel reaches the store in all three cases. Without this wait the two that expect no
  // navigation could pass before the answer was even handled.
  await vi.waitFor(() => expect(useChannelStore().channels).toHaveLength(1));
  await flushPromises();
  expect(router.currentRoute.value.path).toBe(path);
});

it('another runtime is asked about once, however often it is pressed while the models are being read', async () => {
  const { service } = await openWorkspace();
  // Held open, so that the button can be looked at while the models are still being read.
  const models = Promise.withResolvers<object>();
  service['GET /api/app/model-definitions'] = () => models.promise;
  service['GET /api/app/model-specifications'] = () => ({ items: [] });
  const runtime = mount(AgentRuntime, { props: { agent: otto } });
  // The second of the runtime buttons; the agent itself runs on the other vendor, "claude_code".
  const codex = runtime.findAll('[data-skin-id="agentDetailsPanel-driver"]')[1]!;
  await codex.trigger('click');
  expect(codex.attributes()).toHaveProperty('disabled');
  models.resolve({ items: [{ vendorType: 'codex', modelId: 'gpt', displayName: 'GPT', reasoningEfforts: [] }] });
  const feedback = useUiFeedbackStore();
  await vi.waitFor(() => expect(feedback.activeConfirm?.title).toBe('Switch runtime'));
  await runtime.vm.$nextTick();
  // The button is free again as soon as the question is on the screen, not only once it is
  // answered.
  expect(codex.attributes()).not.toHaveProperty('disabled');
});

it('a computer that goes and comes at once is shown as it is, however the answers cross', async () => {
  const { service } = await openWorkspace();
  const workspace = useWorkspaceStore();
  const gone = Promise.withResolvers<object>();
  // The first request gets the slow answer, the second one the list with the computer at once.
  const answers = [gone.promise, { items: [machine('desk')] }];
  service['GET /api/app/workspace-machine'] = () => answers.shift()!;
  // Not awaited, so that two loads are under way together.
  const first = workspace.loadMachines();
  await workspace.loadMachines();
  gone.resolve({ items: [] });
  // The older answer comes last and is empty; it must not replace the newer list.
  await first;
  expect(workspace.machines).toEqual([machine('desk')]);
});

it('an agent that ends a turn while its details are open tells what its session holds by then', async () => {
  const { service } = await openWorkspace();
  const agents = useAgentStore();
  service['GET /api/app/agents/otto'] = () => ({ ...otto, workStatus: 'thinking', sessionContextTokens: 1500 });
  await agents.fetchAgentDetail('otto', 'w');
  const panel = mount(AgentDetailsPanel, { props: { visible: true } });
  // The first reading after the turn still brings the old count, so the panel has to read again to
  // come to 3,000.
  const answers = [1500, 3000];
  service['GET /api/app/agents/otto'] = () => ({
    ...otto,
    workStatus: 'idle',
    sessionContextTokens: answers.shift() ?? 3000,
  });
  await agents.fetchAgentDetail('otto', 'w');
  await flushPromises();
  expect(panel.text()).toContain('3,000');
});

it('sizes and ages of memory files are told in the words of the page', () => {
  // Stops the clock, so that the ages below come out the same on every run.
  vi.useFakeTimers({ now: Date.parse('2026-06-03T12:00:00Z') });
  // The samples sit at the edges: 1023 is still bytes, 1536 is one and a half times 1024, and ten
  // times 1024 to the fourth stays in GB because no larger unit exists.
  const sizes = [0, 500, 1023, 1536, 1024 ** 2, 10 * 1024 ** 4].map(sizeText);
  expect(sizes).toEqual(['Unknown size', '500 B', '1,023 B', '1.5 KB', '1 MB', '10,240 GB']);
  // A size of one byte gives a known beginning, which is cut off to leave the age alone.
  const meta = (lastModifiedAt: string): string =>
    metaOf({ displayName: '', path: 'a', kind: '', size: 1, lastModifiedAt }).replace('1 B · ', '');
  // Half a minute counts as one, 59 minutes are not yet an hour, 60 are, and 49 hours are two full
  // days.
  const times = ['2026-06-03T11:59:30Z', '2026-06-03T11:01:00Z', '2026-06-03T11:00:00Z', '2026-06-01T11:00:00Z', ''];
  expect(times.map(meta)).toEqual(
    ['1m', '59m', '1h', '2d'].map((age) => `Updated ${age} ago`).concat('Updated unknown'),
  );
  useLocale().setLocale('zh-Hans');
  expect(meta(times[1]!)).toContain('59 分钟前');
  vi.useRealTimers();
});

it('a failed order is told in the words of the service', async () => {
  const { service } = await openWorkspace();
  const { useAgentOrders } = await import('#pages/workspace/agents/agent-orders.ts');
  service['POST /api/app/agents/otto/resume'] = () => reply(409, { error: { code: 'App:Busy', message: 'Busy' } });
  await useAgentOrders().resume(otto);
  expect(useUiFeedbackStore().toasts).toMatchObject([{ type: 'error', message: 'Busy' }]);
});

it.each([
  [409, 'App:Workspace:ConcurrencyConflict'],
  [502, ''],
])('a workspace that was renamed although %i was answered has its new name', async (status, code) => {
  const { service } = await openWorkspace({ name: 'Old' });
  // The new name is stored although the answer is an error, so only reading the workspace again
  // can tell that it worked.
  service['PUT /api/app/workspace/w'] = () => {
    service['GET /api/app/workspace/default'] = () => ({ id: 'w', name: 'New' });
    return reply(status, { error: { code, message: 'No.' } });
  };
  const store = useWorkspaceStore();
  // The entries are evaluated from left to right, so the name and the error are read after the
  // update has ended.
  expect([await store.updateName('New'), store.workspace?.name, store.error]).toEqual([true, 'New', null]);
  // The service still says "New", so this one has really failed. Only the 502 leaves its message
  // in the store.
  expect([await store.updateName('Newer'), store.error?.message]).toEqual([false, status === 502 ? 'No.' : undefined]);
});

it('a workspace loses a computer once however often that is pressed, and is archived only by its typed name', async () => {
  const { service, sent } = await openWorkspace({ name: 'Lab', concurrencyStamp: 'first' });
  let machines = [machine('desk'), machine('attic')];
  service['GET /api/app/workspace-machine'] = () => ({ items: machines });
  service['POST /api/app/workspace-machine/disassociate'] = () => {
    machines = [machine('attic')];
    return {};
  };
  service['POST /api/app/workspace/w/archive'] = () => ({ id: 'w', name: 'Lab', status: 'archived' });
  const page = mount(WorkspaceSettingsView, { attachTo: document.body });
  await flushPromises();
  // Searches anew at each call, since the rows change when the machines are loaded again.
  const rows = () => page.findAll('[data-skin-id="workspaceMachines-row"]');
  const leave = rows()[0]!.get('button');
  await leave.trigger('click');
  // Comes before the answer to the first click has been handled; the single request counted below
  // shows that it adds none.
  await leave.trigger('click');
  await flushPromises();
  expect(rows()).toHaveLength(1);
  expect(sent('POST')).toHaveLength(1);

  // Compares the whole trimmed label, so a longer one that merely contains the text is not taken.
  const dialogButton = (text: string) =>
    [...document.querySelectorAll<HTMLButtonElement>('[role="dialog"] button, dialog button')].find(
      (button) => button.textContent?.trim() === text,
    )!;
  const open = page.get('[data-skin-id="workspaceArchiving-open"]');
  const type = async (name: string): Promise<void> => {
    const field = document.querySelector<HTMLInputElement>('[aria-label="输入工作空间名称"]')!;
    field.value = name;
    field.dispatchEvent(new Event('input'));
    await flushPromises();
  };
  await open.trigger('click');
  // Upper and lower case matter, while the space behind the name further down does not.
  await type('lab');
  expect(dialogButton('确认归档').disabled).toBe(true);
  await type('Lab ');
  expect(dialogButton('确认归档').disabled).toBe(false);
  dialogButton('取消').click();
  await flushPromises();
  await open.trigger('click');
  // Cancelling has forgotten the typed name, so it must be written again before the button works.
  expect(dialogButton('确认归档').disabled).toBe(true);
  await type('Lab');
  dialogButton('确认归档').click();
  await flushPromises();
  expect(sent('POST').at(-1)).toEqual({ confirmedName: 'Lab', concurrencyStamp: 'first' });
  // An archived workspace no longer offers to remove the computer that is left.
  expect(page.findAll('[data-skin-id="workspaceMachines-disassociate"]')).toHaveLength(0);
});
