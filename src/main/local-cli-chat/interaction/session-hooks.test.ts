import { expect, test } from 'vitest';
import { createSessionHooks, type SessionHooksOptions } from './session-hooks.ts';

test('a chat is listed before it is written down: its first turn may be over by then', async () => {
  const listed: string[] = [];
  const never = new Promise<never>(() => {});
  const hooks = createSessionHooks({
    account: { requiredId: () => 'ada' },
    index: { projectAcceptedSession: async (_: string, { title }: { title: string }) => title },
    ownership: { upsert: () => never },
    publishIndex: (revision: string) => listed.push(revision),
  } as unknown as SessionHooksOptions);
  const session = { vendorType: 'claude_code', nativeSessionId: 's1' };
  const accepted = { draftId: 'd1', session, title: 'Hello', workingDirectory: '/work', persistenceMode: 'persistent' };
  void hooks.onDraftAcceptedSelection(accepted as Parameters<typeof hooks.onDraftAcceptedSelection>[0]);
  await expect.poll(() => listed).toEqual(['Hello']);
});
