/*
 * Runs the real stores and the live connection against an online service started within the test,
 * and checks that what happens at the service arrives in the page. The first test follows one
 * conversation through answer, thread, recall, removal, deletion and change of account, and each
 * section builds on the state the one before it left. The other two break the connection and check
 * that news lost meanwhile is read again. Since events arrive in their own time, expectations
 * about them poll, while plain ones check what must already hold.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { jsonReply } from '#dev/kit/reply.ts';
import { addMember, removeMember } from '#dev/online-service/channel-members.ts';
import { startOnlineService } from '#dev/online-service/index.ts';
import { recallMessage, writeMessage } from '#dev/online-service/write-message.ts';
import { openPage } from './testing/live-page.ts';

it('threads, statuses of agents and groups follow what happens at the service', async () => {
  // Agent steps of 5 ms keep the answer well within the time that `vi.waitFor` allows.
  const service = await startOnlineService({ secure: false, agentStepMs: 5 });
  onTestFinished(() => service.stop());
  // Any group will do, but not a direct conversation, because members are removed and the group is
  // deleted further down.
  const channel = service.accountOf('ann@our.team').workspace.channels.find(({ type }) => type !== 'dm')!;
  const { session, channels, inPage, switchTo } = await openPage(service, 'ann@our.team');
  // These modules are loaded after `openPage`, and the stores are made before the session
  // connects, so their handlers are attached when the first events come.
  const [{ useThreadStore }, { useThreadListStore }, { useMessageProcessingStatusStore }] = await Promise.all([
    import('./threads/thread-store.ts'),
    import('./threads/thread-list-store.ts'),
    import('./delivery/processing-status-store.ts'),
  ]);
  const [{ useTargetDeliveryStore }, { useGroupLifecycle }] = await Promise.all([
    import('./delivery/target-delivery-store.ts'),
    import('./lifecycle/group-lifecycle.ts'),
  ]);
  const [thread, threads] = [useThreadStore(), useThreadListStore()];
  const workspaceId = service.accountOf('ann@our.team').workspace.id;
  await channels.fetchChannels();
  await session.connect();
  await channels.openChannel(channel.id);

  // An agent answers, and all its states are told.
  const question = await channels.sendMessage(channel.id, 'say: Hello Ann');
  await vi.waitFor(() => expect(channels.currentMessages.at(-1)?.content).toContain('Hello Ann'));
  const [statuses, deliveries] = [useMessageProcessingStatusStore(), useTargetDeliveryStore()];
  // The unknown id goes along to show that it does not keep the summary of the real message from
  // arriving.
  await statuses.fetchBatchSummaries(channel.id, [question.id, 'unknown']);
  await vi.waitFor(() => expect(statuses.getSummary(question.id)?.processedCount).toBeGreaterThan(0));
  await deliveries.fetchTargetDeliveries(question.id, workspaceId);
  await vi.waitFor(() => expect(deliveries.getSummary(question.id)?.delivered).toBeGreaterThan(0));

  // A thread hangs on the question, in its channel alone.
  const dm = await channels.startDm();
  // The question belongs to the group, so asking for it under the direct conversation's id must be
  // refused and leave the thread closed.
  await thread.openThreadById(question.id, dm.id);
  expect([thread.isOpen, thread.detailError?.code]).toEqual([false, 'App:Thread:ChannelMismatch']);
  await thread.openThreadById('unknown', channel.id);
  expect(thread.detailError?.code).toBe('App:Thread:RootNotFound');
  await thread.openThread(question);
  await thread.sendReply({ content: 'Thank you', clientRequestId: 'reply' });
  await vi.waitFor(() => expect(thread.replies[0]?.content).toBe('Thank you'));
  // The list is never fetched in this section; the entry comes from the summary that the hub sends
  // with the thread.
  await vi.waitFor(() => expect(threads.items.map(({ threadId }) => threadId)).toEqual([question.id]));
  const root = channels.currentMessages.find(({ id }) => id === question.id);
  expect(root?.threadSummary?.replyCount).toBeGreaterThan(0);
  const { replyCount } = thread;
  // A notice that exists only in this page must not be counted as a reply.
  thread.insertLocalSystemMessage('subscription.activating');
  expect(thread.replyCount).toBe(replyCount);

  // Taken back, it is read nowhere any more.
  recallMessage(
    service.hubs,
    channel,
    channel.messages.find(({ id }) => id === question.id)!,
  );
  await vi.waitFor(() => expect(threads.items[0]?.rootMessage.recalledAt).toBeDefined());
  // Both copies of the root lose their text, the one in the open thread and the one in the list.
  // The wait above covers only the list, on which this line relies for both.
  expect([thread.detail?.rootMessage.content, threads.items[0]?.rootMessage.content]).toEqual([undefined, undefined]);

  // Of tasks and cards the newest form is kept.
  const { useActionCardStore, useTaskStore } = await import('#pages/workspace/pushed-records.ts');
  const [tasks, cards] = [useTaskStore(), useActionCardStore()];
  const ann = service.accountOf('ann@our.team').id;
  // Both forms have the same id and are pushed in this order, so the second has to replace the
  // first.
  for (const status of ['open', 'done']) service.hubs.push('messaging', ann, 'TaskUpdated', { id: 'task', status });
  service.hubs.push('messaging', ann, 'ActionCardUpdated', { id: 'card' });
  // The card is pushed last. Once it is here the two task events have been handled, and the tasks
  // can be checked without waiting.
  await vi.waitFor(() => expect(cards.cards.get('card')).toEqual({ id: 'card' }));
  expect([...tasks.tasks.values()]).toEqual([{ id: 'task', status: 'done' }]);

  // Who is taken out of a group sees it no more, and finds everything when he is back.
  const place = () => [channels.channels.some(({ id }) => id === channel.id), threads.items.length, thread.isOpen];
  // Taken before the removal, because the same record is handed back to `addMember`.
  const member = channel.members.find(({ memberId }) => memberId === ann)!;
  removeMember(service.hubs, channel, ann);
  await vi.waitFor(() => expect(place()).toEqual([false, 0, false]));
  addMember(service.hubs, channel, member);
  // The group and its thread are listed again, but the thread that was closed does not reopen by
  // itself.
  await vi.waitFor(() => expect(place()).toEqual([true, 1, false]));
  // Group and thread are opened again so that the deletion below has something on screen to close.
  await channels.openChannel(channel.id);
  await thread.openThread(question);

  // The group goes, and everything in it.
  const { requestDeleteGroup } = inPage(useGroupLifecycle);
  await requestDeleteGroup(channel.id, channel.name);
  // Asking for the deletion opens the direct conversation with the main agent, so the reader is
  // already there before the group disappears.
  expect(channels.currentChannelId).toBe(dm.id);
  await vi.waitFor(() => expect(channels.channels.some(({ id }) => id === channel.id)).toBe(false));
  expect([thread.isOpen, threads.items]).toEqual([false, []]);

  // The next user hears of his own channels, and finds nothing of the last one.
  switchTo('bob@example.com');
  // Checked right after the switch, without waiting: nothing of the former account may be visible
  // even for a moment.
  expect([channels.channels, session.connState.state.value]).toEqual([[], 'disconnected']);
  expect([tasks.tasks.size, cards.cards.size]).toEqual([0, 0]);
  const { channels: ofBob } = service.accountOf('bob@example.com').workspace;
  await vi.waitFor(() => expect(session.connState.state.value).toBe('connected'));
  await vi.waitFor(() => expect(channels.channels).toHaveLength(ofBob.length));
  // Shows that the handlers attached under the first account also serve the connection of the
  // second.
  writeMessage(service.hubs, ofBob[0]!, { senderType: 'human', senderId: 'noor', content: 'Hello Bob' });
  await vi.waitFor(() => expect(channels.channels[0]?.lastMessage?.content).toBe('Hello Bob'));
});

it('what was missed comes also when the service takes connections again before it answers', async () => {
  // Clears the module registry, so that stores and module-level state, such as the map of hub
  // listeners, do not carry over from the test before.
  vi.resetModules();
  const service = await startOnlineService({ secure: false });
  onTestFinished(() => service.stop());
  const channel = service.accountOf('ann@our.team').workspace.channels.find(({ type }) => type !== 'dm')!;
  const { session, channels } = await openPage(service, 'ann@our.team');
  await session.connect();
  await channels.openChannel(channel.id);
  // The first two reads of messages fail with 503 and the third succeeds, so a single attempt
  // after reconnecting would not be enough.
  service.faults.set('GET /api/app/message', { reply: jsonReply(503, {}), times: 2 });
  // Silence covers just this one message, which leaves reading it from the service as the way to
  // learn of it.
  service.hubs.isSilent = true;
  writeMessage(service.hubs, channel, { senderType: 'human', senderId: 'noor', content: 'Is anybody there?' });
  service.hubs.isSilent = false;
  service.hubs.drop('messaging');
  await expect.poll(() => channels.currentMessages.at(-1)?.content).toBe('Is anybody there?');
});

it('what becomes of a message is told also when it happens before its channel is joined again', async () => {
  vi.resetModules();
  // Steps of 50 ms, slower than in the first test, leave the agents still at work when the
  // connection is dropped.
  const service = await startOnlineService({ secure: false, agentStepMs: 50 });
  onTestFinished(() => service.stop());
  const { workspace } = service.accountOf('ann@our.team');
  const channel = workspace.channels.find(({ type }) => type !== 'dm')!;
  const { session, channels } = await openPage(service, 'ann@our.team');
  const { useMessageProcessingStatusStore } = await import('./delivery/processing-status-store.ts');
  const { useTargetDeliveryStore } = await import('./delivery/target-delivery-store.ts');
  const [statuses, deliveries] = [useMessageProcessingStatusStore(), useTargetDeliveryStore()];
  await session.connect();
  await channels.openChannel(channel.id);
  const { id } = await channels.sendMessage(channel.id, 'say: Hello Ann');
  // Both states are read once before the break, so that there is a summary to be brought up to
  // date afterwards.
  await Promise.all([
    statuses.fetchBatchSummaries(channel.id, [id]),
    deliveries.fetchTargetDeliveries(id, workspace.id),
  ]);
  // The next catch-up waits for this one.
  service.faults.set('GET /api/app/message', { delayMs: 1_000, times: 1 });
  // Deliberately not awaited: the slow read has to be still running when the connection drops.
  void channels.fetchMessages(channel.id);
  service.hubs.drop('messaging');
  // The number of recipients is fixed before the wait, and both counts must reach it in full, not
  // merely rise above zero.
  const { totalRecipients } = statuses.getSummary(id)!;
  await expect.poll(() => statuses.getSummary(id)?.processedCount).toBe(totalRecipients);
  await expect.poll(() => deliveries.getSummary(id)?.delivered).toBe(totalRecipients);
});
