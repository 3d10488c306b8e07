/*
 * Turns the stored content of a system message into the text shown, by way of a fixed table of
 * keys.
 */
import { parseJson } from '#pages/kit/page-storage.ts';
import type { Translate } from '#pages/messages/locale.ts';

/**
 * From the key in the content to the key in the catalog; the two differ for
 * "subscription.activating". A key that is not listed here shows its raw JSON.
 */
const texts: Readonly<Record<string, string>> = {
  'channel.memberAdded': 'channel.memberAdded',
  'channel.memberJoined': 'channel.memberJoined',
  'channel.memberLeft': 'channel.memberLeft',
  'channel.memberRemoved': 'channel.memberRemoved',
  'chat.turnAbortedByUser': 'chat.turnAbortedByUser',
  'subscription.activating': 'messageComposer.subscriptionActivating',
};

/** The content names a text of the catalog; what names none is shown as it is. */
export function formatSystemMessageText(content: string | undefined, t: Translate): string {
  if (!content) return '';
  const { key, params } = (parseJson(content) ?? {}) as { key?: string; params?: Parameters<Translate>[1] };
  // Only own keys count, so "toString" does not reach what the table inherits.
  const text = key !== undefined && Object.hasOwn(texts, key) ? texts[key] : undefined;
  return text ? t(text, params) : content;
}
