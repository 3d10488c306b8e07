/** How the items of a live turn replace, extend and outlive each other. */
import type { ItemDelta } from '#shared-types/local-cli-chat/events.ts';
import type { MessagePart } from '#shared-types/local-cli-chat/messages.ts';
import type { TurnOrigin, UnifiedContentItem } from '#shared-types/local-cli-chat/turns.ts';
import { appendWithinByteBudget } from '../adapters/unified/public-text-budget.ts';

/** A completion that comes without its content keeps what has been streamed. */
export function withStreamedContent(stored: UnifiedContentItem, incoming: UnifiedContentItem): UnifiedContentItem {
  if (incoming.status === 'running') return incoming;
  if (incoming.type === 'assistant_message' && stored.type === 'assistant_message') {
    return incoming.parts.length > 0 ? incoming : { ...incoming, parts: stored.parts };
  }
  if (incoming.type === 'reasoning' && stored.type === 'reasoning') {
    return incoming.summaries.length > 0 ? incoming : { ...incoming, summaries: stored.summaries };
  }
  if (incoming.type === 'plan' && stored.type === 'plan') return { ...incoming, text: incoming.text || stored.text };
  if (incoming.type === 'tool_call' && stored.type === 'tool_call') {
    return incoming.outputSummary || !stored.outputSummary
      ? incoming
      : { ...incoming, outputSummary: stored.outputSummary };
  }
  if (incoming.type === 'skill_call' && stored.type === 'skill_call') {
    const { skillName, inputSummary } = stored;
    return { ...(skillName && { skillName }), ...(inputSummary && { inputSummary }), ...incoming };
  }
  return incoming;
}

interface Growth {
  item: UnifiedContentItem;
  accepted: string;
  isFull: boolean;
}

/** The item with the text added, as far as that fits in. Nothing when it does not take such text. */
export function grown(item: UnifiedContentItem, { kind, text }: ItemDelta): Growth | undefined {
  const extend = (current: string, itemWith: (value: string) => UnifiedContentItem): Growth => {
    const { value, acceptedDelta, capReached } = appendWithinByteBudget(current, text);
    return { item: itemWith(value), accepted: acceptedDelta, isFull: capReached };
  };
  if (kind === 'output') {
    if (item.type !== 'tool_call') return undefined;
    return extend(item.outputSummary ?? '', (outputSummary) => ({ ...item, outputSummary }));
  }
  switch (item.type) {
    case 'assistant_message': {
      const place = item.parts.findLastIndex(({ type }) => type === 'text');
      const part = item.parts[place];
      const withText = (value: string): MessagePart[] =>
        part ? item.parts.with(place, { type: 'text', text: value }) : [...item.parts, { type: 'text', text: value }];
      return extend(part?.type === 'text' ? part.text : '', (value) => ({ ...item, parts: withText(value) }));
    }
    case 'reasoning':
      return extend(item.summaries.at(-1) ?? '', (value) => ({
        ...item,
        summaries: [...item.summaries.slice(0, -1), value],
      }));
    case 'plan':
      return extend(item.text, (value) => ({ ...item, text: value }));
    default:
      return undefined;
  }
}

/** Whether the agent has begun to answer with it. */
export function countsAsResponse(item: UnifiedContentItem): boolean {
  if (item.type === 'reasoning') return item.status === 'running' || item.summaries.length > 0;
  return item.type !== 'user_message' && item.type !== 'unsupported';
}

/** Whether it shows that the agent goes on. */
export function hasVisibleContent(item: UnifiedContentItem): boolean {
  switch (item.type) {
    case 'assistant_message':
      return item.parts.some((part) => part.type !== 'text' || part.text !== '');
    case 'reasoning':
      return item.summaries.some((summary) => summary !== '');
    case 'plan':
      return item.text !== '' || (item.steps ?? []).length > 0;
    case 'file_change':
      return item.changes.length > 0;
    case 'generated_media':
      return item.resources.length > 0;
    case 'user_message':
    case 'notice':
    case 'error':
    case 'unsupported':
      return false;
    default:
      return true;
  }
}

/** The provider did not answer, and the agent asks it again. */
export const isUpstreamRetryNotice = (item: UnifiedContentItem): boolean =>
  item.type === 'notice' &&
  item.status === 'running' &&
  [item.code, item.message].includes('upstream_service_retrying');

/** The first to know who began a turn is right, except that only the agent recognises its local commands. */
export function mergeTurnOrigin(present?: TurnOrigin, incoming?: TurnOrigin): TurnOrigin | undefined {
  if (!incoming || incoming === 'unknown_native') return present ?? incoming;
  const gives = !present || present === 'unknown_native' || (present === 'human' && incoming === 'local_command');
  return gives ? incoming : present;
}
