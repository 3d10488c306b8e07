import type { ItemDelta } from '#shared-types/local-cli-chat/events.ts';
import type { UnifiedContentItem } from '#shared-types/local-cli-chat/turns.ts';

/** The text of an item that grows while the agent writes. Nothing for items that come whole. */
export function streamedTextOf(item: UnifiedContentItem): { kind: ItemDelta['kind']; text: string } | undefined {
  switch (item.type) {
    case 'assistant_message':
      return { kind: 'text', text: item.parts.findLast((part) => part.type === 'text')?.text ?? '' };
    case 'reasoning':
      return { kind: 'text', text: item.summaries.at(-1) ?? '' };
    case 'plan':
      return { kind: 'text', text: item.text };
    case 'tool_call':
      return { kind: 'output', text: item.outputSummary ?? '' };
    default:
      return undefined;
  }
}

export function withStreamedText(item: UnifiedContentItem, text: string): UnifiedContentItem {
  switch (item.type) {
    case 'assistant_message': {
      const place = item.parts.findLastIndex((part) => part.type === 'text');
      return { ...item, parts: item.parts.with(place, { type: 'text', text }) };
    }
    case 'reasoning':
      return { ...item, summaries: item.summaries.with(-1, text) };
    case 'plan':
      return { ...item, text };
    case 'tool_call':
      return { ...item, outputSummary: text };
    default:
      return item;
  }
}
