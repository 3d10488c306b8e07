/*
 * Brings a message from the guide page into its direct conversation, by one of two ways. If the
 * check allows it, it is sent from here and the conversation is shown afterwards. Otherwise it is
 * saved as a pending record, waits for onboarding, credentials and the computer, and is then
 * handed to the conversation page, which sends it. The phase of the record says where a reloaded
 * page has to go on, and the abort signal of the current coordination stops a run that has been
 * replaced or given up.
 */
import { onBeforeUnmount, onMounted, shallowRef, watch } from 'vue';
import { useRouter } from 'vue-router';
import { delay } from '#app-shared/base/clock.ts';
import { SingleFlight } from '#app-shared/base/queues.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { answeredInTime } from '#pages/client/service-answers.ts';
import { onAccountEnd } from '#pages/kit/account-scope.ts';
import { readStored, writeStored } from '#pages/kit/page-storage.ts';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import { until } from '#pages/kit/until.ts';
import { useTranslation } from '#pages/messages/locale.ts';
import { useChannelSidebar, useChannelStore } from '#pages/messaging/channels/channel-store.ts';
import { useResponseFeedbackStore } from '#pages/messaging/delivery/response-feedback.ts';
import type { MessageSendSnapshot } from '#pages/messaging/writing/draft.ts';
import {
  useGuideTransition,
  usePendingFirstMessageStore,
  type PendingFirstMessage,
} from '#pages/messaging/writing/pending-first-message.ts';
import { createMessageSendInterruptedError } from '#pages/messaging/writing/send-interrupted.ts';
import { useUploadStore } from '#pages/messaging/writing/upload-store.ts';
import { useLoginDialogStore } from '#pages/stores/account/login-dialog.ts';
import { isEntitled, type CurrentSubscription, type TokenMode } from '#pages/stores/billing/subscription-api.ts';
import { useSubscriptionStore } from '#pages/stores/billing/subscription.ts';
import { useKeptTextStore } from '#pages/stores/kept-text.ts';
import { useDaemonStore } from '#pages/workspace/machines/daemon-store.ts';
import { takeAlong, unloadTime } from './first-message-delivery.ts';

/** Of what was sent before its conversation is known. */
const guideKey = '__guide__';
const readinessInterval = 3000;
/**
 * At 3000 ms a round this allows about 30 pauses. It is checked after the requests of a round, so
 * the real end can come somewhat later.
 */
const longestWait = 90_000;

type Reason = `onboarding.firstMessage.${string}`;
/**
 * The answer is false when the attachments of the message could not be brought back.
 */
interface Composer {
  restoreSendSnapshot(snapshot: MessageSendSnapshot): boolean;
}

/** Takes the message of the guide page through onboarding and readiness to its conversation. */
export function useFirstMessage(getComposer: () => Composer | null | undefined) {
  const { t } = useTranslation();
  const router = useRouter();
  const auth = useAuthStore();
  const channels = useChannelStore();
  const daemon = useDaemonStore();
  const feedback = useResponseFeedbackStore();
  const kept = useKeptTextStore();
  const uploads = useUploadStore();
  const subscription = useSubscriptionStore();
  const firstMessage = usePendingFirstMessageStore();
  const { showChannelList } = useChannelSidebar();
  const { setGuideTransitionContent, clearGuideTransitionContent } = useGuideTransition();

  // Names the place under which the feedback on the sending is kept: the guide key until the
  // conversation is known, then its id.
  const feedbackKey = shallowRef(guideKey);
  const isOnboardingOpen = shallowRef(false);

  // A record left by another account counts as none.
  const ownRecord = (): PendingFirstMessage | null =>
    firstMessage.pending?.userId === auth.userId ? firstMessage.pending : null;
  const isConnected = (): boolean => daemon.connectionState === 'connected';

  // Reads for the same user share one request. A failed or late answer becomes null, which the
  // check before sending takes as not ready and the waiting takes as a reason to give up.
  const reads = new SingleFlight<string | null, CurrentSubscription | null>();
  const readSubscription = (): Promise<CurrentSubscription | null> =>
    reads.run(auth.userId, () => answeredInTime(subscription.fetchCurrentSubscription()).catch(() => null));

  // ---- Onboarding ----

  onAccountEnd(() => void (isOnboardingOpen.value = false));

  const onboardingKey = (userId: string): string => `varlune_onboarding_completed_${userId}`;
  // Remembered beside the stored mark, so it holds on this page even when the storage does not
  // keep it.
  let onboardedUser: string | null = null;
  const isOnboarded = (userId: string): boolean =>
    userId === onboardedUser || readStored(onboardingKey(userId)) === '1';

  function noteOnboarded(): void {
    onboardedUser = auth.userId;
    if (onboardedUser) writeStored(onboardingKey(onboardedUser), '1');
  }

  // The chosen mode is passed on, because the waiting has to check for that mode and not for the
  // one the service reports first.
  function completeOnboarding(mode: TokenMode): void {
    noteOnboarded();
    isOnboardingOpen.value = false;
    void resumePendingFirstMessage(mode);
  }

  // Touches just a message that still waits for onboarding. One that has moved on to waiting for
  // readiness is not pulled back when the dialog closes.
  function interruptOnboarding(): void {
    if (ownRecord()?.phase !== 'awaiting_onboarding') return;
    firstMessage.setPhase('draft');
    firstMessage.invalidateCoordination();
  }

  // ---- Sending ----

  /** False keeps the message here; it leaves by itself once everything is ready. */
  async function isAllowed(message: MessageSendSnapshot): Promise<boolean> {
    // Kept for comparison after the wait: if the account has changed by then, nothing is saved for
    // the new one.
    const { userId } = auth;
    if (!userId) return false;
    feedbackKey.value = guideKey;
    // For an onboarded user neither plan nor computer is checked here. Without a pending record
    // the message goes out at once; with one, the record takes the new text and continues on the
    // waiting way.
    if (isOnboarded(userId)) {
      if (!ownRecord() || !firstMessage.updateSnapshot(message)) return true;
      void resumePendingFirstMessage();
      return false;
    }
    const areReady = areCredentialsReady(await readSubscription());
    if (auth.userId !== userId) return false;
    if (!areReady) {
      // Saved before the dialog opens, since completing it resumes whatever record it finds.
      firstMessage.save(userId, message);
      isOnboardingOpen.value = true;
      return false;
    }
    noteOnboarded();
    // The plan is ready, so a missing computer is the one thing left to wait for, and no dialog is
    // needed.
    if (isConnected()) return true;
    firstMessage.save(userId, message, 'waiting_readiness');
    void resumePendingFirstMessage('varlune');
    return false;
  }

  async function send(
    content: string,
    attachmentIds: readonly string[] | undefined,
    mentionedAgentIds: readonly string[] | undefined,
    clientRequestId: string,
  ): Promise<void> {
    // Throwing tells the caller that nothing was sent, so it does not treat the message as
    // delivered.
    if (!auth.isAuthenticated) {
      useLoginDialogStore().open('/workspace/guide');
      throw createMessageSendInterruptedError();
    }
    const { id } = await channels.startDm();
    // Moved to the conversation before the request, because success and failure below are both
    // reported under its id. If the conversation cannot be started, the feedback stays under the
    // old key.
    feedback.bindChannel(feedbackKey.value, id);
    feedbackKey.value = id;
    try {
      const sent = await channels.sendMessage(id, content, attachmentIds, mentionedAgentIds, { clientRequestId });
      // After a lost answer the service may have an earlier text: what was added since is still to be sent.
      channels.draftAt({ channelId: '' }).confirm({ content: sent.content, clientRequestId });
    } catch (error) {
      feedback.failSend(id, clientRequestId);
      throw error;
    }
    feedback.commitSend(id, clientRequestId);
    // It has arrived, whatever becomes of the page. Who has left that meanwhile stays where he is.
    if (!isLeft) await showConversation(id, content).catch(() => {});
    // Has to follow the confirmation, which takes the sent text out of the guide's draft; what is
    // left there moves. It also runs when the page was left or the navigation failed.
    takeAlong(channels.draftAt({ channelId: '' }), channels.draftAt({ channelId: id }));
  }

  // The content is set for the transition before the navigation and cleared if that fails.
  // Replacing takes the guide page out of the history.
  async function showConversation(channelId: string, content: string): Promise<void> {
    showChannelList();
    setGuideTransitionContent(content);
    channels.setCurrentChannel(channelId);
    try {
      // The router resolves with a failure, instead of rejecting, when a navigation is aborted or
      // cancelled. Throwing it brings both kinds to the same cleanup.
      const failure = await router.replace({ name: 'channel', params: { channelId }, query: { transition: 'guide' } });
      if (failure) throw failure;
    } catch (error) {
      clearGuideTransitionContent();
      throw error;
    }
  }

  // ---- The way of a message that could not be sent at once ----

  let running: { readonly identity: string; readonly signal: AbortSignal; readonly work: Promise<void> } | undefined;

  // Runs at most one live coordination for a message. A second call for the same record gets the
  // promise of the first, and its mode is ignored; after an abort, or for another message, a new
  // run begins.
  function resumePendingFirstMessage(mode?: TokenMode): Promise<void> {
    const record = ownRecord();
    if (!record) return Promise.resolve();
    const identity = `${record.userId}:${record.createdAt}:${record.snapshot.clientRequestId}`;
    if (running?.identity === identity && !running.signal.aborted) return running.work;
    const signal = firstMessage.beginCoordination();
    // The signal is compared because an older run can end after a newer one has begun, and must
    // not clear that one.
    const work = takeToConversation(record, signal, mode).finally(() => {
      if (running?.signal === signal) running = undefined;
    });
    running = { identity, signal, work };
    return work;
  }

  async function takeToConversation(
    { phase, channelId, snapshot }: PendingFirstMessage,
    signal: AbortSignal,
    mode?: TokenMode,
  ): Promise<void> {
    // Judged by the phase at the start of the run. A message already on its way was found ready
    // before, so after a reload it skips the waiting.
    const isOnItsWay = phase === 'transitioning' || phase === 'sending';
    if (!isOnItsWay) {
      firstMessage.setPhase('waiting_readiness');
      const problem = await waitUntilReady(signal, mode);
      if (problem) return giveBackUnlessLeaving(problem, signal);
      // The waiting also answers without a reason when it was aborted, so that has to be told
      // apart from being ready.
      if (signal.aborted) return;
    }
    try {
      // A recorded conversation is used again; otherwise one is started.
      const target = isOnItsWay && channelId ? channelId : (await channels.startDm()).id;
      if (signal.aborted) return;
      // Recorded before the navigation, because the conversation page delivers only a record that
      // names its own channel. One that is already being sent keeps its phase.
      if (phase !== 'sending') firstMessage.setTransitionTarget(target);
      await showConversation(target, snapshot.content);
    } catch {
      await giveBackUnlessLeaving('onboarding.firstMessage.transitionFailed', signal);
    }
  }

  /** Answers why it has given up. */
  async function waitUntilReady(signal: AbortSignal, mode?: TokenMode): Promise<Reason | undefined> {
    // Each round reads the plan, asks for the computer if it is not connected, and ends when both
    // are ready, the time is up or the run is aborted. No reason is returned for readiness or an
    // abort.
    const end = Date.now() + longestWait;
    const told = new Set<Reason>();
    let target = mode;
    while (!signal.aborted) {
      const current = await readSubscription();
      if (signal.aborted) return;
      // Without a mode from onboarding, the first answer settles it for the whole run.
      target ??= current?.activeTokenMode;
      const isLocal = target === 'local';
      // Ends at once instead of trying again: with "local" chosen while the service still reports
      // "varlune", the first round gives up.
      if (!current || (isLocal && current.activeTokenMode !== 'local'))
        return 'onboarding.firstMessage.readinessFailed';
      // A failure is ignored here, since the connection state is read again below.
      if (!isConnected()) await answeredInTime(Promise.resolve(daemon.checkStatus())).catch(() => {});
      if (signal.aborted) return;
      const isModeReady = isLocal || areCredentialsReady(current);
      if (isModeReady && isConnected()) return;
      // Checked after readiness, so a computer that connects in the last round still counts.
      if (Date.now() >= end)
        return `onboarding.firstMessage.${isModeReady ? 'daemonReadinessTimeout' : 'readinessTimeout'}`;
      const reasons: Reason[] = [];
      if (!isModeReady) reasons.push('onboarding.firstMessage.waitingCredentials');
      if (!isConnected()) reasons.push('onboarding.firstMessage.waitingDaemon');
      // At most one new reason is told in a round. If both are missing, the credentials are named
      // first and the computer a round later.
      const news = reasons.find((reason) => !told.has(reason));
      if (news) uiToast.warn(t(news));
      if (news) told.add(news);
      await delay(readinessInterval);
    }
  }

  /** The next page goes on with what a reload has broken off. */
  async function giveBackUnlessLeaving(reason: Reason, signal: AbortSignal): Promise<void> {
    // The record keeps its phase during this pause, so a page that reloads meanwhile finds it
    // still waiting or on its way, not as a draft.
    await delay(unloadTime);
    if (!signal.aborted) giveBack(reason);
  }

  /** The composer holds it, and the user sends it again. */
  function giveBack(reason: Reason): void {
    const record = ownRecord();
    // Keeps the creation time, so it remains the same record. No channel is passed, as the message
    // returns to the guide page and not to a conversation.
    if (record) firstMessage.save(record.userId, record.snapshot, 'draft', record.createdAt);
    uiToast.error(t(reason));
  }

  // ---- After a reload ----

  async function restore(): Promise<void> {
    const { userId } = auth;
    if (!userId) return;
    // What was being typed comes back by itself, and would be added to the message.
    await until(() => kept.readings > 0);
    // Both can change during the wait: another account may have signed in, or the composer may be
    // gone.
    if (auth.userId !== userId || !getComposer()) return;
    const record = firstMessage.hydrate(userId);
    if (firstMessage.hydrationIssue === 'invalid_record')
      uiToast.error(t('onboarding.firstMessage.snapshotRestoreFailed'));
    // A message that was given back in its conversation is written there.
    if (!record || (record.phase === 'draft' && record.channelId)) return;
    // Put back before it resumes, so the composer already holds the message if the waiting ends in
    // giving it back.
    if (!putBack(record)) return giveBack('onboarding.firstMessage.attachmentRestoreFailed');
    if (firstMessage.isLocked) await resumePendingFirstMessage();
  }

  /** What the user has changed since then, or written behind it, stays. */
  function putBack({ snapshot }: PendingFirstMessage): boolean {
    const draft = channels.draftAt({ channelId: '' });
    // The same request id means that the draft already is this message, perhaps changed since.
    const isThere = draft.attempt.value?.clientRequestId === snapshot.clientRequestId;
    const hasFiles = snapshot.attachments.length === 0 || uploads.getChannelUploads('').length > 0;
    if (isThere && hasFiles && !firstMessage.isLocked) return true;
    // Taken before the composer restores the snapshot and written back after it. With "Hello" in
    // the snapshot and "Hello\nAnd then?" in the draft, the longer text stays.
    const text = isThere ? draft.text.value : snapshot.content;
    const areRestored = getComposer()!.restoreSendSnapshot(snapshot);
    draft.text.value = text;
    return areRestored;
  }

  // Waits for the mount because restoring needs the composer, and runs again when the account
  // changes.
  onMounted(() => watch(() => auth.userId, restore, { immediate: true }));
  let isLeft = false;
  onBeforeUnmount(() => {
    // Read by the sending after its answer has come, so that a late answer does not navigate.
    isLeft = true;
    // The conversation carries on with one that is on its way there.
    if (firstMessage.pending?.phase === 'waiting_readiness') firstMessage.invalidateCoordination();
  });

  return {
    feedbackKey,
    isOnboardingOpen,
    completeOnboarding,
    interruptOnboarding,
    isAllowed,
    send,
    resumePendingFirstMessage,
  };
}

/**
 * Covers the "varlune" mode alone. A "local" subscription is not ready by this measure, so the
 * waiting judges that mode separately, and a user not yet onboarded is shown the dialog.
 */
const areCredentialsReady = (subscription: CurrentSubscription | null): boolean =>
  subscription !== null &&
  isEntitled(subscription) &&
  subscription.activeTokenMode === 'varlune' &&
  subscription.credentialStatus === 'active';
