// @vitest-environment happy-dom
import { mount } from '@vue/test-utils';
import { expect, it, onTestFinished } from 'vitest';
import type { CatalogSupplier } from '#shared-types/model-catalog.ts';
import { startChatPage } from '#pages/local-cli-chat/testing/chat-page.ts';
import { FakeHost } from '#pages/local-cli-chat/testing/fake-host.ts';
import { getPlatformAdapter, setPlatformAdapter, type PlatformAdapter } from '#pages/platform/index.ts';
import { useModelProvidersStore } from '#pages/stores/models/model-providers.ts';
import ProviderDeletionDialog from './ProviderDeletionDialog.vue';

it('the question tells what its deletion would cut off now, not when it was asked', async () => {
  const host = new FakeHost();
  const session = host.addSession('one');
  await startChatPage(host);
  // Starts a turn that goes on until `finish`, so one turn is active when the question is first
  // asked.
  host.submit(session, 'first', [{ type: 'text', text: 'Hello' }]);
  // The figures are worked out at each call from the session as it is then. The dialog can
  // therefore only show 0 active turns if it asks again.
  const previewDeletion = async () => ({
    ok: true,
    data: { affectedSessions: 1, activeTurns: session.isRunning ? 1 : 0, queuedMessages: 0 },
  });
  // The rest of the adapter is kept, because the chat page that was started above still runs on
  // it.
  setPlatformAdapter({ ...getPlatformAdapter(), modelSettings: { previewDeletion } } as unknown as PlatformAdapter);
  await useModelProvidersStore().previewDeletion({ type: 'provider', providerId: 'own' });
  const dialog = mount(ProviderDeletionDialog, {
    props: { provider: { providerId: 'own', displayName: 'Own' } as CatalogSupplier },
    global: { stubs: { ConfirmDialogShell: { template: '<div><slot /></div>' } } },
  });
  onTestFinished(() => dialog.unmount());
  const figures = () => dialog.findAll('dd').map((figure) => figure.text());
  // In order: affected sessions, active turns, queued messages.
  expect(figures()).toEqual(['1', '1', '0']);
  host.finish(session);
  // Nobody asks for a new preview here. The end of the turn has to cause it, and its answer comes
  // later, hence the polling.
  await expect.poll(figures).toEqual(['1', '0', '0']);
});
