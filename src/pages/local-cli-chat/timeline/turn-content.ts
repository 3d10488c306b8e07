/** What a turn says, read such that two versions of it can be compared. */
import type {
  ContentItemOf,
  MessagePart,
  ResourceDescriptor,
  UnifiedContentItem,
  UnifiedTurn,
} from '#shared-types/local-cli-chat/codecs.ts';
import { isEqual, omit } from '../plain-values.ts';

export type UserMessage = ContentItemOf<'user_message'>;
export type SpokenKind = 'assistant_message' | 'reasoning';

export const userMessagesOf = ({ items }: UnifiedTurn): UserMessage[] =>
  items.filter((item) => item.type === 'user_message');

/**
 * The order of messages and parts is kept and so are duplicates, because callers count the result
 * or pair it up by position.
 */
export const resourcesOf = (messages: readonly { parts: readonly MessagePart[] }[]): ResourceDescriptor[] =>
  messages.flatMap(({ parts }) => parts.flatMap((part) => (part.type === 'resource' ? [part.resource] : [])));

const textsOf = (parts: readonly MessagePart[]): string[] =>
  parts.flatMap((part) => (part.type === 'text' ? [part.text] : []));

/**
 * A message without an actor counts as the main agent's; only the words of a subagent are left
 * out.
 */
export const isMainMessage = (item: UnifiedContentItem): item is ContentItemOf<'assistant_message'> =>
  item.type === 'assistant_message' && item.actor !== 'subagent';

export const mainMessageIds = ({ items }: UnifiedTurn): string[] =>
  items.filter(isMainMessage).map(({ itemId }) => itemId);

/**
 * False as soon as either turn has no main message, so two silent turns never match here.
 */
export const sharesMainMessage = (a: UnifiedTurn, b: UnifiedTurn): boolean => {
  const ids = new Set(mainMessageIds(b));
  return mainMessageIds(a).some((id) => ids.has(id));
};

/**
 * Blank texts are dropped, and a turn without words gives undefined instead of an empty string. An
 * anchor skips what is undefined, so a silent neighbour is not taken for evidence.
 */
export function mainAssistantText(turn: UnifiedTurn | undefined): string | undefined {
  const texts = turn?.items.filter(isMainMessage).flatMap(({ parts }) => textsOf(parts)) ?? [];
  const spoken = texts.map((text) => text.trim()).filter((text) => text !== '');
  return spoken.join('\n') || undefined;
}

// ---- Messages of the user ----

export const userTextOf = ({ parts }: UserMessage): string => textsOf(parts).join('\n').trimEnd();

/**
 * Text and resources carry different prefixes, so a text that happens to equal a resource id is
 * not mistaken for that resource.
 */
const signatureOf = ({ parts }: UserMessage): string =>
  parts
    .map((part) => (part.type === 'text' ? `text:${part.text}` : `resource:${part.resource.resourceId}`))
    .join('\u001F');

export function sameUserText(a: UserMessage | undefined, b: UserMessage | undefined): boolean {
  // Two absent messages are the same; an absent one and a present one are not.
  if (!a || !b) return a === b;
  const [text, other] = [userTextOf(a), userTextOf(b)];
  // Attachments decide only when neither message has text. As soon as one has, the texts alone are
  // compared.
  return text === '' && other === '' ? signatureOf(a) === signatureOf(b) : text === other;
}

// ---- Is everything that one version says in the other? ----

export function isCoveredBy(a: UnifiedTurn, b: UnifiedTurn, kind: SpokenKind): boolean {
  const [said, known] = [itemsOf(a, kind), itemsOf(b, kind)];
  // Saying nothing is covered by anything, even by a version that says nothing either. This has to
  // come before the next test, which would answer false.
  if (said.length === 0) return true;
  if (known.length === 0) return false;
  const [texts, knownTexts] = [textVariants(said), textVariants(known)];
  // Without any text there is nothing to search for, so the number of items is compared instead.
  if (texts.length === 0 && known.length < said.length) return false;
  // Being contained is enough: "Hello wor", broken off in the middle, is covered by "Hello world".
  if (texts.length > 0 && !texts.some((text) => knownTexts.some((other) => other.includes(text)))) return false;
  return (
    isSubsequence(attachmentsOf(said), attachmentsOf(known)) && isSubsequence(citationsOf(said), citationsOf(known))
  );
}

type Spoken = ContentItemOf<SpokenKind>;

const itemsOf = ({ items }: UnifiedTurn, kind: SpokenKind): Spoken[] =>
  items.filter((item): item is Spoken => item.type === kind);

/** One agent breaks its answer where the other does not. */
function textVariants(items: readonly Spoken[]): string[] {
  const texts = items.flatMap((item) => (item.type === 'reasoning' ? item.summaries : textsOf(item.parts)));
  // Texts 'a' and 'b' give 'ab' and 'a\nb', so they match a version that has either form as one
  // text.
  const variants = ['', '\n'].map((joint) => texts.join(joint).replaceAll('\r\n', '\n').trim());
  // The empty variant must go, since every string includes it and it would count as covered by
  // anything.
  return [...new Set(variants)].filter((text) => text !== '');
}

/**
 * The whole descriptor is compared, so the same resource with another availability counts as a
 * different attachment.
 */
const attachmentsOf = (items: readonly Spoken[]): string[] =>
  resourcesOf(items.filter((item) => item.type === 'assistant_message')).map((resource) => JSON.stringify(resource));

const citationsOf = (items: readonly Spoken[]): string[] =>
  items
    .flatMap((item) => (item.type === 'assistant_message' ? (item.citations ?? []) : []))
    .map(({ kind, label = null, uri = null, text = null }) => JSON.stringify([kind, label, uri, text]));

/**
 * The order counts, but gaps are allowed: x, y is found in x, z, y. An empty wanted list is always
 * found.
 */
function isSubsequence(wanted: readonly string[], list: readonly string[]): boolean {
  let found = 0;
  for (const entry of list) if (entry === wanted[found]) found++;
  return found === wanted.length;
}

// ---- The agent's work beside what it says ----

const unstructured: ReadonlySet<UnifiedContentItem['type']> = new Set([
  'user_message',
  'assistant_message',
  'reasoning',
  'generated_media',
  'unsupported',
]);
/**
 * A type that is not in the set counts as work, so a new item type is compared unless it is added
 * there.
 */
export const isStructured = ({ type }: UnifiedContentItem): boolean => !unstructured.has(type);

export const isFileItem = ({ type }: UnifiedContentItem): boolean =>
  type === 'file_change' || type === 'generated_media';

export const isCompaction = ({ type }: UnifiedContentItem): boolean => type === 'context_compaction';

/** Equal but for when and where it happened. */
export const hasEqualContent = (a: UnifiedContentItem, b: UnifiedContentItem): boolean =>
  isEqual(contentOf(a), contentOf(b));

/**
 * The duration is set to undefined on both sides, so an item that has one can equal an item that
 * has none. The item id stays part of the content.
 */
const contentOf = (item: UnifiedContentItem): object => ({
  ...omit(item, 'turnId', 'status', 'startedAt', 'completedAt'),
  durationMs: undefined,
});

const sameItem = (a: UnifiedContentItem) => (b: UnifiedContentItem) => b.itemId === a.itemId && b.type === a.type;

export const hasExtraFileItem = (a: UnifiedTurn, b: UnifiedTurn): boolean =>
  a.items.some((item) => isFileItem(item) && !b.items.some(sameItem(item)));

/**
 * Compactions are only counted, whatever their ids. Other work is extra when the other version
 * lacks the item or has it with different content.
 */
export function hasExtraStructuredContent(a: UnifiedTurn, b: UnifiedTurn): boolean {
  if (a.items.filter(isCompaction).length > b.items.filter(isCompaction).length) return true;
  const isExtra = (item: UnifiedContentItem): boolean =>
    !b.items.some((other) => sameItem(item)(other) && hasEqualContent(item, other));
  return a.items.some((item) => isStructured(item) && !isCompaction(item) && isExtra(item));
}
