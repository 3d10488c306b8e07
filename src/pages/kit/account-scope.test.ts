import { effectScope } from 'vue';
import { expect, test, vi } from 'vitest';
import { accountTicket, endAccount, onAccountEnd, previousAccountEnded } from './account-scope.ts';

test('the end of an account empties every store at once and outdates what is under way', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  let disconnect = () => {};
  let messages = ['hello'];
  const entered = [
    onAccountEnd(() => {
      throw new Error('broken store');
    }),
    onAccountEnd(() => void (messages = [])),
    onAccountEnd(() => new Promise((resolve) => (disconnect = resolve))),
  ];
  const ticket = accountTicket();

  const ended = endAccount();
  expect(messages).toEqual([]);
  expect(ticket.isCurrent).toBe(false);
  expect(accountTicket().isCurrent).toBe(true);

  const settled = vi.fn();
  void previousAccountEnded().then(settled);
  await Promise.resolve();
  expect(settled).not.toHaveBeenCalled();
  disconnect();
  await ended;
  expect(log).toHaveBeenCalledOnce();
  for (const leave of entered) leave();
  log.mockRestore();
});

test('a store that is gone is not asked any more', async () => {
  const reset = vi.fn();
  const store = effectScope();
  store.run(() => onAccountEnd(reset));
  await endAccount();
  store.stop();
  await endAccount();
  expect(reset).toHaveBeenCalledOnce();
});
