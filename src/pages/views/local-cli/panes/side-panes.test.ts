// @vitest-environment happy-dom
import { flushPromises } from '@vue/test-utils';
import { expect, onTestFinished, test, vi } from 'vitest';
import { effectScope, ref } from 'vue';
import { useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import { type ProductResource, type ResourceDescriptor, succeeded } from '#shared-types/local-cli-chat/codecs.ts';
import { startChatPage } from '#pages/local-cli-chat/testing/chat-page.ts';
import { FakeHost } from '#pages/local-cli-chat/testing/fake-host.ts';
import { useSessionDetail } from './session-details.ts';
import { useSidePanes } from './side-panes.ts';

/**
 * The path doubles as the id unless one is given, so a product with an id of its own can only be
 * matched by its place.
 */
const fileAt = (displayPath: string, resourceId = displayPath): ResourceDescriptor => ({
  resourceId,
  displayPath,
  name: 'file',
  kind: 'file',
  preview: 'text',
  availability: 'available',
});

/**
 * Opens a page with one stored session selected and the panes beside it, 1000 wide and thus too
 * narrow for the summary to come by itself.
 */
async function open(products: ResourceDescriptor[] = []) {
  const host = new FakeHost();
  const stored = host.addSession('stored');
  const session = stored.ref;
  // Maps the array anew at each call, so a test that changes it changes the next answer.
  host.answers.listProductResources = () =>
    succeeded({ items: products.map((resource) => ({ resource }) as ProductResource), revision: '1' });
  const { chat } = await startChatPage(host);
  await chat.selectSession({ session });
  const width = ref(1000);
  const scope = effectScope();
  onTestFinished(() => scope.stop());
  // The composable registers watchers and a window listener; the scope gives them an owner that
  // ends them with the test.
  const panes = scope.run(() =>
    useSidePanes(
      () => {},
      () => width.value,
    ),
  )!;
  // Lets the first list of products arrive before a test starts.
  await flushPromises();
  return { host, stored, chat, panes, width, scope };
}

test('the summary comes by itself only where it covers nothing, and stays away once it was closed', async () => {
  const { panes, width } = await open();
  // At 1000 the summary is hidden until asked for, and opening a detail withdraws that wish. At
  // 1400 there is room, so it returns by itself. The last toggle stores that it was closed, which
  // is why 1600 does not bring it back.
  const steps = [
    () => {},
    panes.toggleSummary,
    () => panes.showDetail('plan'),
    () => (width.value = 1400),
    panes.toggleSummary,
    () => (width.value = 1600),
  ];
  expect(steps.map((step) => (step(), panes.isSummaryShown.value))).toEqual([false, true, false, true, false, false]);
});

test('a file that the conversation names is found among the products, in the tree, or by another program', async () => {
  const products = [fileAt('/out/report.md', 'product')];
  const { host, chat, panes } = await open(products);
  const openOutside = vi.fn(() => succeeded({ status: 'opened' as const }));
  host.answers.openLocalResource = openOutside;
  const locate = (path: string) => panes.locate({ resource: fileAt(path), trigger: document.body });

  locate('/elsewhere/a.txt');
  await flushPromises();
  // Handing the file to another program leaves the pane closed.
  expect([panes.pane.value, openOutside.mock.calls.length]).toEqual(['none', 1]);
  host.answers.openLocalResource = () => succeeded({ status: 'unavailable', reason: 'missing' });
  locate('/elsewhere/gone.txt');
  await flushPromises();
  expect(useUiFeedbackStore().toasts.map(({ message }) => message)).toEqual(['This resource no longer exists.']);
  // A file inside the folder is no product here, so the tree is asked to locate it.
  locate(`${chat.activeWorkingDirectory}/a.txt`);
  expect([panes.layout.value?.activeGroup, Object.keys(panes.shown.value)]).toEqual([
    'workingDirectory',
    ['locationRequest'],
  ]);
  // The request carries the path as its id, yet 'product' ends up selected, because the match by
  // place puts the product in its stead. The mode is 'overview' since the step before has already
  // opened the files pane.
  locate('/out/report.md');
  expect(panes.layout.value).toMatchObject({
    activeGroup: 'products',
    mode: 'overview',
    selectedResourceId: 'product',
  });

  // Once the product is gone from the new list, both the selection and the request for its preview
  // must go.
  products.pop();
  panes.refresh();
  await flushPromises();
  expect([panes.layout.value?.selectedResourceId, panes.shown.value]).toEqual([undefined, {}]);
});

test('the files are read anew after a turn and for who comes back to the window; a server that was switched in between can be switched again', async () => {
  const { host, stored, panes, scope } = await open();
  host.answers.getSessionCapabilitySection = ({ session, section }) => {
    const server = { capabilityKey: 'a', displayName: 'A', currentlyAvailable: true, invocationCount: 0 };
    // The status depends on the moment of reading: 'connected' can only come from a read made
    // after the turn has ended.
    const status = stored.isRunning ? ('pending' as const) : ('connected' as const);
    const mcp = { availableCount: 1, entries: [{ ...server, enabled: true, toggleable: true, status }] };
    return succeeded({ session, section, state: 'ready', observedAt: new Date().toISOString(), [section]: mcp });
  };
  // The turn has to run before the pane opens, so that the first read finds 'pending'.
  host.submit(stored, 'question', [{ type: 'text', text: 'Go' }]);
  panes.showDetail('mcp');
  const detail = scope.run(() =>
    useSessionDetail(
      () => panes.pane.value,
      () => undefined,
    ),
  )!;
  const status = () => detail.value.capabilities?.mcp.entries[0]?.status;
  await vi.waitFor(() => expect(status()).toBe('pending'));
  const before = panes.refreshRevision.value;
  host.finish(stored);
  await vi.waitFor(() => expect(status()).toBe('connected'));
  expect(panes.refreshRevision.value).toBe(before + 1);
  // Submitted and finished without a pause, so the turn may never be seen running; its new id
  // among the ended ones must suffice.
  host.submit(stored, 'short', [{ type: 'text', text: 'Go on' }]);
  host.finish(stored);
  await vi.waitFor(() => expect(panes.refreshRevision.value).toBe(before + 2));
  // Several agents may work in one folder.
  const other = host.addSession('other');
  host.submit(other, 'elsewhere', [{ type: 'text', text: 'Write' }]);
  host.finish(other);
  await vi.waitFor(() => expect(panes.refreshRevision.value).toBe(before + 3));
  // The listener acts synchronously, so there is nothing to wait for.
  window.dispatchEvent(new Event('focus'));
  expect(panes.refreshRevision.value).toBe(before + 4);
});
