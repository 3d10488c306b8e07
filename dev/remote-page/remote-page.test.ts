// @vitest-environment happy-dom
import { flushPromises, mount } from '@vue/test-utils';
import { expect, test, vi } from 'vitest';
import { reactive } from 'vue';
import RemotePage from './RemotePage.vue';

const supplierOf = (supplierId: string) => ({
  supplierId,
  displayName: supplierId,
  models: [{ modelId: 'm', displayName: 'M' }],
});
/**
 * Hoisted because vi.mock moves above the imports, and its factory needs this object.
 */
const chat = vi.hoisted(() => ({ state: {}, comeBack: vi.fn(), send: vi.fn(async () => true) }));
vi.mock('./remote-chat.ts', () => ({ useRemoteChat: () => chat }));

test('it goes on sending when the computer has lost the model that was chosen here', async () => {
  const state = reactive({
    phase: 'connected',
    sessions: [],
    projects: [],
    turns: [],
    runtimes: {},
    usual: { supplierId: 'b', modelId: 'm' },
    suppliers: ['a', 'b', 'own'].map(supplierOf),
  });
  // Has to be set before mounting, as the page takes its state from the mocked chat.
  chat.state = state;
  const page = mount(RemotePage);
  const sendTo = async (supplierId: string) => {
    await page.get('textarea').setValue('Hello');
    await page.get('textarea').trigger('keydown', { key: 'Enter' });
    expect(chat.send).toHaveBeenLastCalledWith('Hello', [], { supplierId, modelId: 'm', projectId: undefined });
    await flushPromises();
  };
  // With one model for each supplier, the third option belongs to "own".
  await page.findAll('option')[2]!.setValue();
  await sendTo('own');
  // "own" moves from the third place to the second, so the choice has to follow the supplier and
  // not the position.
  state.suppliers = ['new', 'own'].map(supplierOf);
  await sendTo('own');
  // Now "own" is gone, and the usual supplier "b" steps in, not "a", the first of the list.
  state.suppliers = ['a', 'b'].map(supplierOf);
  await sendTo('b');
});

test('a new link that is opened in place of the page is taken', () => {
  chat.state = reactive({ phase: 'unpaired' });
  // Replaced so that the test can count reloads without causing one.
  const reload = vi.spyOn(location, 'reload').mockReturnValue();
  mount(RemotePage);
  // A hash without an exchange id is no pairing link and must leave the page alone.
  location.hash = 'part-of-an-answer';
  window.dispatchEvent(new Event('hashchange'));
  expect(reload).not.toHaveBeenCalled();
  location.hash = 'exchangeId=1';
  window.dispatchEvent(new Event('hashchange'));
  expect(reload).toHaveBeenCalled();
});
