import { nextTick, onScopeDispose, watch } from 'vue';
import { delay } from '#app-shared/base/clock.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import { until } from '#pages/kit/until.ts';
import { useTranslation } from '#pages/messages/locale.ts';
import { useChannelStore } from '#pages/messaging/channels/channel-store.ts';
import { useResponseFeedbackStore } from '#pages/messaging/delivery/response-feedback.ts';
import type { ChannelMessage } from '#pages/messaging/records.ts';
import type { Draft, MessageSendSnapshot } from '#pages/messaging/writing/draft.ts';
import { usePendingFirstMessageStore } from '#pages/messaging/writing/pending-first-message.ts';
import { useUploadStore } from '#pages/messaging/writing/upload-store.ts';
import { useKeptTextStore } from '#pages/stores/kept-text.ts';

/** From the end of a page's requests to its own: a reload breaks them off first. */
export const unloadTime = 500;

interface Composer {
  restoreSendSnapshot(snapshot: MessageSendSnapshot): boolean;
  confirmSendSnapshot(clientRequestId: string): boolean;
  hasRealWorkingAgents(): boolean;
}

/** What was written on the guide page behind the first message goes on in its conversation. */
export function takeAlong(guide: Draft, { text, next, written }: Draft): void {
  text.value = [written.value, guide.written.value].filter((part) => part !== '').join('\n');
  next.value = guide.text.value = guide.next.value = '';
}

/** Sends the message with which somebody came from the guide page, once the page shows its conversation. */
export function usePendingFirstMessageDelivery(getComposer: () => Composer | null | undefined) {
  const { t } = useTranslation();
  const auth = useAuthStore();
  const channels = useChannelStore();
  const feedback = useResponseFeedbackStore();
  const kept = useKeptTextStore();
  const uploads = useUploadStore();
  const firstMessage = usePendingFirstMessageStore();
  let isIssueTold = false;
  let running: { readonly clientRequestId: string; readonly work: Promise<void> } | undefined;

  /** It stands in the composer while the guide page becomes the conversation. */
  function showPendingFirstMessage(channelId: string): void {
    const { pending, isLocked } = firstMessage;
    if (!isLocked || pending?.userId !== auth.userId || pending.channelId !== channelId) return;
    makeRoom(channelId, pending.snapshot);
    channels.draftAt({ channelId }).restore(pending.snapshot);
  }

  /** What else is being written there follows it. After a reload both stand in one text. */
  function makeRoom(channelId: string, message: MessageSendSnapshot): void {
    const { confirm, text, next, written } = channels.draftAt({ channelId });
    confirm(message);
    next.value = written.value;
    text.value = '';
  }

  /** Never fails. */
  async function resumePendingFirstMessageDelivery(channelId: string): Promise<void> {
    const { userId } = auth;
    if (!userId) return;
    // What was being typed comes back by itself, and would be added to the message.
    await until(() => kept.readings > 0);
    if (auth.userId !== userId) return;
    const record = firstMessage.pending ?? firstMessage.hydrate(userId);
    if (firstMessage.hydrationIssue === 'invalid_record' && !isIssueTold) {
      isIssueTold = true;
      uiToast.error(t('onboarding.firstMessage.snapshotRestoreFailed'));
    }
    const isOnItsWay = record?.phase === 'transitioning' || record?.phase === 'sending';
    if (!isOnItsWay || record.userId !== userId || record.channelId !== channelId) return;
    const { clientRequestId } = record.snapshot;
    if (running?.clientRequestId !== clientRequestId) {
      const work = deliver(channelId, record.snapshot).finally(() => {
        if (running?.work === work) running = undefined;
      });
      running = { clientRequestId, work };
    }
    await running.work;
  }

  async function deliver(channelId: string, snapshot: MessageSendSnapshot): Promise<void> {
    const { content, clientRequestId, attachments, mentionedAgents } = snapshot;
    const signal = firstMessage.beginCoordination();
    await nextTick();
    const composer = getComposer();
    if (signal.aborted || !composer) return;
    makeRoom(channelId, snapshot);
    const areFilesThere = composer.restoreSendSnapshot(snapshot);
    // The guide page has nothing left to send.
    const guide = channels.draftAt({ channelId: '' });
    guide.confirm({ content, clientRequestId });
    uploads.clearChannelTasks('');
    if (!areFilesThere) return giveBack('onboarding.firstMessage.attachmentRestoreFailed');
    if (!firstMessage.setPhase('sending')) return;
    if (!composer.hasRealWorkingAgents()) {
      feedback.beginSend(channelId, clientRequestId);
      feedback.markSending(channelId, clientRequestId);
    }
    try {
      await channels.sendMessage(
        channelId,
        content,
        attachments.map(({ id }) => id),
        mentionedAgents.map(({ id }) => id),
        { clientRequestId },
      );
      if (signal.aborted) return;
      firstMessage.clear();
      composer.confirmSendSnapshot(clientRequestId);
      feedback.commitSend(channelId, clientRequestId);
    } catch {
      // The next page sends it again, as the same one.
      await delay(unloadTime);
      feedback.failSend(channelId, clientRequestId);
      if (signal.aborted) return;
      giveBack('messageComposer.sendFailed');
    }
    takeAlong(guide, channels.draftAt({ channelId }));
  }

  /** The composer holds the message; the user sends it. */
  function giveBack(reason: string): void {
    firstMessage.setPhase('draft');
    firstMessage.invalidateCoordination();
    uiToast.error(t(reason));
  }

  /** One that was given back is over when the user has sent it. */
  watch(
    () => {
      const { phase, snapshot } = firstMessage.pending ?? {};
      const isSent = ({ clientRequestId }: ChannelMessage): boolean => clientRequestId === snapshot?.clientRequestId;
      return phase === 'draft' && channels.currentMessages.some(isSent);
    },
    (isOver) => isOver && firstMessage.clear(),
  );

  const cancelPendingFirstMessageDelivery = (): void => firstMessage.invalidateCoordination();
  onScopeDispose(cancelPendingFirstMessageDelivery);

  return { showPendingFirstMessage, resumePendingFirstMessageDelivery, cancelPendingFirstMessageDelivery };
}
