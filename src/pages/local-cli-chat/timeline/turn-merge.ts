/** Two versions of one turn become one that keeps the best of both. */
import type {
  ContentItemOf,
  ResourceDescriptor,
  UnifiedContentItem,
  UnifiedError,
  UnifiedTurn,
} from '#shared-types/local-cli-chat/codecs.ts';
import { isEqual, omit } from '../plain-values.ts';
import {
  hasEqualContent,
  isCompaction,
  isCoveredBy,
  isFileItem,
  isStructured,
  resourcesOf,
  sameUserText,
  type SpokenKind,
  type UserMessage,
} from './turn-content.ts';
import { confirmedRouteEvidence, isRicherTurnVersion, isUserOrigin } from './turn-matching.ts';

/** A turn seen live and its stored version. */
export function mergeMatchedTurns(seen: UnifiedTurn, stored: UnifiedTurn): UnifiedTurn {
  // The stored id wins even where the live version is richer, so the merged turn is found under
  // the id that the history uses.
  const { turnId } = stored;
  const isSeenRicher = isRicherTurnVersion(seen, stored);
  const [first, second] = isSeenRicher ? [seen, stored] : [stored, seen];
  // 'unknown_native' is used only when neither version knows better: stored 'unknown_native' and
  // seen 'human' give 'human'.
  const origin = knownOrigin(stored) ?? knownOrigin(seen) ?? first.origin ?? stored.origin ?? seen.origin;
  const primary = withTurnId({ ...first, ...(origin && { origin }) }, turnId);
  const secondary = withTurnId(second, turnId);
  const merged = mergeTurnVersions(primary, secondary);

  // The words are chosen for each kind on its own, whichever version is primary. The stored ones
  // are taken if they cover all that was seen live; otherwise the live ones stay, so no words seen
  // on screen get lost.
  const spoken = (kind: SpokenKind): Spoken[] => {
    const source = isCoveredBy(seen, stored, kind) ? stored : seen;
    return withTurnId(source, turnId).items.filter((item): item is Spoken => item.type === kind);
  };
  // Until here the merged items hold the primary version's own items and, from the secondary one,
  // only files, compactions and the user's message. This adds its remaining work, such as tool
  // calls.
  const withWork = mergeWork(merged.items, secondary.items);
  // Answers are placed before reasoning, so that reasoning can then find its place in front of the
  // answer that follows it.
  const items = (['assistant_message', 'reasoning'] as const).reduce<readonly UnifiedContentItem[]>(
    (list, kind) => withSpoken(list, kind, spoken(kind), isCoveredBy(seen, stored, kind) ? stored : seen),
    withWork,
  );
  // Errors are filtered a second time because adding the secondary version's work may have brought
  // back those that the first merge removed. The evidence is judged by the two originals, as the
  // merged turn no longer shows which of them named the model.
  return withEvidence({ ...merged, items: withoutErrors(items, suppressedErrors(primary, secondary)) }, seen, stored);
}

/** Keeps the id, the status and the words of the primary version. */
export function mergeTurnVersions(primary: UnifiedTurn, secondary: UnifiedTurn): UnifiedTurn {
  // A turn that still runs gets neither an end nor a duration, even if the other version has them.
  const isRunning = primary.status === 'running';
  const completedAt = primary.completedAt ?? secondary.completedAt;
  const durationMs = primary.durationMs ?? secondary.durationMs;
  const origin = knownOrigin(primary) ?? secondary.origin ?? primary.origin;
  const error = mergedTurnError(primary, secondary);
  const items = mergeTurnItems(primary.items, secondary, isUserOrigin(origin) && isUserOrigin(secondary.origin));
  return {
    ...present({
      actualModel: secondary.actualModel,
      reasoningEffort: secondary.reasoningEffort,
      usage: secondary.usage,
      startedAt: secondary.startedAt,
      fileDiffStats: secondary.fileDiffStats,
    }),
    ...omit(primary, 'error', 'completedAt', 'durationMs'),
    ...(!isRunning && present({ completedAt, durationMs })),
    ...present({ origin, error }),
    items: withoutErrors(items, suppressedErrors(primary, secondary)),
  };
}

/** Says which model served the turn only when both versions agree. */
export function withEvidence(turn: UnifiedTurn, a: UnifiedTurn, b: UnifiedTurn): UnifiedTurn {
  // The old evidence is removed first; otherwise what only one version claims would survive when
  // nothing is confirmed.
  return { ...omit(turn, 'turnRouteEvidence'), ...present({ turnRouteEvidence: confirmedRouteEvidence(a, b) }) };
}

// ---- Errors ----

const canFail = ({ status }: UnifiedTurn): boolean => status === 'failed' || status === 'interrupted';

/**
 * Only a failed or interrupted turn has an error. That of the secondary version adds to it only if
 * both ended with the same status, as otherwise it tells of another outcome.
 */
function mergedTurnError(primary: UnifiedTurn, secondary: UnifiedTurn): UnifiedError | undefined {
  if (!canFail(primary)) return undefined;
  return combineTurnErrors(primary.error, secondary.status === primary.status ? secondary.error : undefined);
}

export function combineTurnErrors(a: UnifiedError | undefined, b: UnifiedError | undefined): UnifiedError | undefined {
  if (!a || !b) return a ?? b;
  // The thrashed compaction replaces the invalid request as a whole, with none of its members
  // mixed in.
  if (a.code === 'upstream_invalid_request' && b.code === 'context_compaction_thrashed') return b;
  // Members of `a` win. The contexts are merged on their own, since a plain spread would drop all
  // that only the context of `b` holds.
  return { ...b, ...a, ...((a.context || b.context) && { context: { ...b.context, ...a.context } }) };
}

/** What a later attempt has made good. */
function suppressedErrors(primary: UnifiedTurn, secondary: UnifiedTurn): UnifiedError[] {
  // With a completed primary and a failed secondary version, the error of the failed one is listed
  // here and its item disappears from the merged turn. If both failed, nothing is suppressed.
  const errors = [
    !canFail(primary) && primary.error,
    (!canFail(primary) || primary.status !== secondary.status) && secondary.error,
  ];
  return errors.filter((error) => typeof error === 'object');
}

function withoutErrors(items: readonly UnifiedContentItem[], errors: readonly UnifiedError[]): UnifiedContentItem[] {
  // Code, category and message must all agree; an error item that differs in one of them stays.
  const isSuppressed = ({ code, category, message }: UnifiedError): boolean =>
    errors.some((error) => error.code === code && error.category === category && error.message === message);
  return items.filter((item) => item.type !== 'error' || !isSuppressed(item.error));
}

// ---- Items ----

type Spoken = ContentItemOf<SpokenKind>;

function mergeTurnItems(
  primary: readonly UnifiedContentItem[],
  { items: secondary }: UnifiedTurn,
  areOfUser: boolean,
): UnifiedContentItem[] {
  const items = [...primary];
  for (const item of secondary.filter(isFileItem)) {
    const place = items.findIndex(({ itemId }) => itemId === item.itemId);
    // Looked up anew for each file, because every insertion moves the final answer. A missing file
    // goes in front of that answer, or to the end if there is none.
    const final = items.findIndex((other) => other.type === 'assistant_message' && other.stage === 'final');
    if (place < 0) items.splice(final < 0 ? items.length : final, 0, item);
    else if (!isFileItem(items[place]!)) items[place] = item;
  }
  // Compactions are matched by number, not by id: if the primary version has one and the secondary
  // has three, the last two are appended.
  items.push(...secondary.filter(isCompaction).slice(items.filter(isCompaction).length));
  return areOfUser ? withUserMessage(items, secondary.find(isUserMessage)) : items;
}

const isUserMessage = (item: UnifiedContentItem): item is UserMessage => item.type === 'user_message';

/**
 * Only the first message of each version is looked at. A missing one is put in front; one with
 * another text leaves the items as they are, because its attachments would belong to a different
 * message.
 */
function withUserMessage(items: UnifiedContentItem[], other: UserMessage | undefined): UnifiedContentItem[] {
  const place = items.findIndex(isUserMessage);
  if (!other) return items;
  if (place < 0) return [other, ...items];
  const message = items[place] as UserMessage;
  return sameUserText(message, other) ? items.with(place, mergeUserResources(message, other)) : items;
}

const availabilityRank: Readonly<Partial<Record<ResourceDescriptor['availability'], number>>> = {
  available: 3,
  changed: 2,
  missing: 1,
};
/**
 * An availability without a rank counts as 0, below a missing one.
 */
const rankOf = ({ availability }: ResourceDescriptor): number => availabilityRank[availability] ?? 0;

/** All attachments of both versions, each as reachable as either has it. */
function mergeUserResources(message: UserMessage, other: UserMessage): UserMessage {
  const [own, others] = [resourcesOf([message]), resourcesOf([other])];
  const best = new Map<string, ResourceDescriptor>();
  for (const resource of [...own, ...others]) {
    const known = best.get(resource.resourceId);
    // Only a higher rank replaces an entry. On a tie the message's own descriptor stays, as its
    // resources come first in the loop.
    if (!known || rankOf(resource) > rankOf(known)) best.set(resource.resourceId, resource);
  }
  // The longer list sets the order and number of attachments, and on a tie the message's own does.
  // The result is therefore never shorter than the message's own list.
  const [chosen, rest] = others.length > own.length ? [others, own] : [own, others];
  const resources = withPicturesAsSent(
    chosen.map(({ resourceId }) => best.get(resourceId)!),
    rest,
  );
  // The texts stay where they are and each resource slot takes the next attachment. What is left
  // over goes to the end: one slot and three attachments fill the slot and append two.
  const parts: UserMessage['parts'] = [
    ...message.parts.map((part) =>
      part.type === 'text' ? part : { type: 'resource' as const, resource: resources.shift()! },
    ),
    ...resources.map((resource) => ({ type: 'resource' as const, resource })),
  ];
  // The same object is returned when nothing has changed.
  return isEqual(parts, message.parts) ? message : { ...message, parts };
}

/** The file of a picture may hold another by now. The agent's history has the one that was sent. */
function withPicturesAsSent(
  resources: readonly ResourceDescriptor[],
  others: readonly ResourceDescriptor[],
): ResourceDescriptor[] {
  const isPicture = ({ kind }: ResourceDescriptor): boolean => kind === 'image';
  const copies = others.filter(isPicture);
  // Pictures are paired by position alone, so with unequal numbers no pair could be relied on and
  // all stay as they are.
  if (copies.length !== resources.filter(isPicture).length) return [...resources];
  return resources.map((resource) => {
    const { localPath, displayPath } = (isPicture(resource) && copies.shift()) || {};
    // The other entry counts as the sent copy when it has no display path while this one does.
    // Then only its local path is taken over, and the display path stays.
    const isCopy = resource.displayPath !== undefined && displayPath === undefined;
    return localPath !== undefined && isCopy ? { ...resource, localPath } : resource;
  });
}

/** The agent's work of both versions, without its words. */
function mergeWork(
  primary: readonly UnifiedContentItem[],
  secondary: readonly UnifiedContentItem[],
): UnifiedContentItem[] {
  const items = [...primary];
  for (const item of secondary) {
    if (item.type === 'user_message' || item.type === 'assistant_message' || item.type === 'reasoning') continue;
    // An edit that came to nothing is a file's in one version and a tool's in the other.
    const place = items.findIndex(({ itemId }) => itemId === item.itemId);
    // Work that only the secondary version has goes to the end. For work that both have with equal
    // content, the secondary item is taken, which can differ only in its status and times; with
    // different content the primary item stays.
    if (place < 0) items.push(item);
    else if (isStructured(item) && hasEqualContent(items[place]!, item)) items[place] = item;
  }
  return items;
}

/**
 * Puts the chosen words in the place of those in the list. Where their number differs, each stands before the work that
 * follows it in the version that it comes from.
 */
function withSpoken(
  items: readonly UnifiedContentItem[],
  kind: SpokenKind,
  chosen: readonly Spoken[],
  { items: source }: UnifiedTurn,
): UnifiedContentItem[] {
  // With equal numbers the words are exchanged one for one by position, so differing ids do not
  // matter and the surrounding work does not move.
  if (items.filter(({ type }) => type === kind).length === chosen.length) {
    const rest = chosen.values();
    return items.map((item) => (item.type === kind ? rest.next().value! : item));
  }
  const result = items.filter(({ type }) => type !== kind);
  // Going backwards, the later words already stand in the result when an earlier one looks for its
  // followers. From the source A, tool, B, first B goes to the end, then A goes in front of the
  // tool.
  for (const item of chosen.toReversed()) {
    const place = source.findIndex(({ itemId }) => itemId === item.itemId);
    const followers = new Set(source.slice(place + 1).map(({ itemId }) => itemId));
    // The first item in the result that comes later in the source marks the place. If none does,
    // the words go to the end.
    const next = result.findIndex(({ itemId }) => followers.has(itemId));
    result.splice(next < 0 ? result.length : next, 0, item);
  }
  return result;
}

// ---- Fields ----

const knownOrigin = ({ origin }: UnifiedTurn): UnifiedTurn['origin'] =>
  origin === 'unknown_native' ? undefined : origin;

/**
 * The items carry the turn id as well and must change with it. Those that already have the right
 * id are reused, not copied.
 */
const withTurnId = (turn: UnifiedTurn, turnId: string): UnifiedTurn => ({
  ...turn,
  turnId,
  items: turn.items.map((item) => (item.turnId === turnId ? item : { ...item, turnId })),
});

/**
 * Spreading a member that is undefined would overwrite a value set before it, so such members are
 * removed first.
 */
const present = <Fields extends object>(fields: Fields): Partial<Fields> =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Partial<Fields>;
