/*
 * Turns a finished turn into the title and body of a notice. The title is the session's own, with
 * a fixed text as substitute; the body comes from the error when the turn failed and otherwise
 * from the assistant's last words. Those words are sought first in the running snapshot and then
 * in the full history, which costs a request. Nothing is shown from here: the caller gets the
 * notice and decides.
 */
import { isChineseLocale } from '#app-shared/base/text.ts';
import { hostLocale, message } from '#app-shared/messages/messages.ts';
import type { ResultEnvelope, UnifiedError } from '#shared-types/local-cli-chat/errors.ts';
import type { UnifiedEventOf } from '#shared-types/local-cli-chat/events.ts';
import type { SessionHistory } from '#shared-types/local-cli-chat/listings.ts';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { RuntimeSnapshot } from '#shared-types/local-cli-chat/snapshots.ts';
import type { UnifiedTurn } from '#shared-types/local-cli-chat/turns.ts';
import { type ChatNotice, noticeBodyText } from '../../tray/index.ts';

const ENGLISH = {
  failedTitle: 'Local task failed',
  completedTitle: 'Local task completed',
  failedBody: 'Claude could not finish the local task.',
  completedBody: 'Claude has finished the local task.',
};

/**
 * The type makes a text that is added to one language but not the other a compile error.
 */
const CHINESE: typeof ENGLISH = {
  failedTitle: '本地任务失败',
  completedTitle: '本地任务已完成',
  failedBody: 'Claude 未能完成本地任务。',
  completedBody: 'Claude 已完成本地任务。',
};

export interface CompletionNoticeSources {
  resolveTitle(accountId: string, session: SessionRef): Promise<string | undefined>;
  getRuntimeSnapshot(session: SessionRef): RuntimeSnapshot | undefined;
  listMessages(
    request: { session: SessionRef; itemsView: 'full' },
    owner: undefined,
    accountId: string,
  ): Promise<ResultEnvelope<SessionHistory>>;
}

/** Says what came of a turn: the end of the answer, or why there is none. */
export async function buildCompletionNotice(
  sources: CompletionNoticeSources,
  accountId: string,
  { session, turnId, status, error }: UnifiedEventOf<'turn.completed'>,
  locale: string,
): Promise<ChatNotice> {
  const texts = isChineseLocale(locale) ? CHINESE : ENGLISH;
  // A title of nothing but spaces is trimmed to an empty string, which || below replaces by the
  // fixed title.
  const title = (await sources.resolveTitle(accountId, session))?.trim();
  // Every status other than 'failed' takes the path below and is announced as completed.
  if (status === 'failed') {
    const body = noticeBodyText(error && wordsOf(error, locale), texts.failedBody);
    return { accountId, session, title: title || texts.failedTitle, body };
  }
  const body = noticeBodyText(await findAnswer(sources, accountId, session, turnId), texts.completedBody);
  return { accountId, session, title: title || texts.completedTitle, body };
}

/** Most failures bring no other words than their code, which has a text of its own. */
function wordsOf(error: UnifiedError, locale: string): string | undefined {
  // A message that differs from the code was written for this failure and is shown as it is,
  // untranslated.
  if (error.message !== error.code) return error.message;
  const key = `localCliChat.errors.${error.code}`;
  const text = message(hostLocale(locale), key);
  // Getting the key back is taken to mean that there is no text for this code, so the general
  // failure text is used instead of a raw key.
  return text === key ? undefined : text;
}

/** The session may have begun its next turn already; then only its history still knows this one. */
async function findAnswer(
  { getRuntimeSnapshot, listMessages }: CompletionNoticeSources,
  accountId: string,
  session: SessionRef,
  turnId: string,
): Promise<string | undefined> {
  const running = getRuntimeSnapshot(session)?.currentTurn;
  // The turn ids must match, or the words of the following turn would be announced as the answer
  // to this one.
  const live = running?.turnId === turnId ? finalAssistantText(running) : undefined;
  if (live) return live;
  const history = await listMessages({ session, itemsView: 'full' }, undefined, accountId);
  // A failed request or a turn that the history lacks gives undefined, so the notice still appears
  // with its fixed body.
  return history.ok ? finalAssistantText(history.data.turns.find((turn) => turn.turnId === turnId)) : undefined;
}

function finalAssistantText(turn: UnifiedTurn | undefined): string | undefined {
  const messages = turn?.items.filter((item) => item.type === 'assistant_message');
  // Prefers the last message marked final; without such a mark the last message of any stage
  // counts.
  const last = messages?.findLast(({ stage }) => stage === 'final') ?? messages?.at(-1);
  // Parts that are not text vanish, and the rest go on lines of their own: text A, another part,
  // text B gives A and B on two lines.
  return last?.parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n');
}
