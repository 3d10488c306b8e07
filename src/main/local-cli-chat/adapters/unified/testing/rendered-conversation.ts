/** Runtime inputs as the conversation that a user would read, so that tests can hold it against a few lines of text. */
import { defineCodec } from '#shared-types/codec.ts';
import type { UnifiedError } from '#shared-types/local-cli-chat/errors.ts';
import type { MessagePart, ResourceDescriptor } from '#shared-types/local-cli-chat/messages.ts';
import { type UnifiedContentItem, unifiedContentItem } from '#shared-types/local-cli-chat/turns.ts';
import { hasPublicContent } from '../content-items.ts';
import { isExecutionItem, settleExecutionItem } from '../execution-items.ts';
import type { ConvertedInput, RuntimeInputOf } from '../runtime-inputs.ts';

/**
 * `items` keeps the order in which ids first appeared: setting a known id again replaces the item
 * in its old place. `end` is written with `??=`, so the first ending of a turn stands.
 */
interface Turn {
  end?: RuntimeInputOf<'turn.completed'>;
  items: Map<string, UnifiedContentItem>;
  files: string[];
}

const itemCodec = defineCodec(unifiedContentItem);

/**
 * Collects everything first and prints afterwards. Titles and errors without a turn therefore
 * stand above all turns, whenever they arrived, and turns follow in the order in which they were
 * first mentioned.
 */
export function renderedConversation(inputs: Iterable<ConvertedInput>): string {
  const turns = new Map<string, Turn>();
  const lines: string[] = [];
  // Makes the turn when it is not known yet, so items, evidence or an ending that come without a
  // `turn.started` still show up.
  const turnOf = (turnId: string): Turn => {
    const turn = turns.get(turnId) ?? { items: new Map(), files: [] };
    turns.set(turnId, turn);
    return turn;
  };
  const fail = (turnId: string | undefined, error: UnifiedError): void => {
    // An error ends its turn as failed unless it has already ended; a `turn.completed` that
    // follows no longer changes the outcome.
    if (turnId) turnOf(turnId).end ??= { type: 'turn.completed', turnId, status: 'failed', error };
    else lines.push(`runtime error: ${error.message}`);
  };

  for (const input of inputs) {
    switch (input.type) {
      case 'turn.started':
        // Called for its side effect: a turn that never gets an item is printed too.
        turnOf(input.turn.turnId);
        break;
      case 'item.started':
      case 'item.completed':
        put(turnOf(input.turnId).items, itemCodec.parse(input.item));
        break;
      case 'item.delta': {
        const { items } = turnOf(input.turnId);
        const item = items.get(input.itemId);
        // A delta for an unknown item is dropped. The grown item goes through `put` again because
        // its first public text may be what completes the notices before it.
        if (item) put(items, grown(item, input.delta.text));
        break;
      }
      case 'turn.evidence': {
        const files = input.fileDiffStats?.map(({ path, added, removed }) => `${path} +${added} -${removed}`);
        // Later evidence replaces the list as a whole; evidence without file counts leaves the
        // earlier list alone.
        if (files) turnOf(input.turnId).files = files;
        break;
      }
      case 'turn.completed':
        turnOf(input.turnId).end ??= input;
        break;
      case 'runtime.error':
        fail(input.turnId, input.error);
        break;
      case 'title.changed':
        lines.push(`title: ${input.title}`);
    }
  }
  for (const { end, items, files } of turns.values()) {
    // Gives `turn (completed)` without an error and the status followed by the error code with
    // one, as the filter drops a missing code.
    const outcome = end ? [end.status, end.error?.code].filter(Boolean).join(', ') : 'running';
    lines.push(`turn (${outcome})`);
    for (const item of items.values()) lines.push(`  ${rendered(end ? settled(item, end.status) : item)}`);
    lines.push(...files.map((file) => `  changes ${file}`));
  }
  return lines.join('\n');
}

/** When the model is asked again, what it had begun to answer is gone. Its next words end the notice about it. */
function put(items: Turn['items'], item: UnifiedContentItem): void {
  const isAnswer = item.type === 'assistant_message' || item.type === 'reasoning';
  if (item.type === 'notice' && item.code) {
    // Walks back from the newest item, removes answers and reasoning, steps over notices and stops
    // at anything else: tool call, reasoning, answer becomes tool call alone, then the notice is
    // added. The walk goes over a reversed copy, so deleting from the map does not disturb it.
    for (const { itemId, type } of [...items.values()].reverse()) {
      if (type !== 'assistant_message' && type !== 'reasoning' && type !== 'notice') break;
      if (type !== 'notice') items.delete(itemId);
    }
  } else if (isAnswer && hasPublicContent(item)) {
    for (const earlier of items.values()) {
      // Sets an id that the map already has, so the notice keeps its place and the loop gets no
      // new entries to visit.
      if (earlier.type === 'notice') items.set(earlier.itemId, { ...earlier, status: 'completed' });
    }
  }
  items.set(item.itemId, item);
}

/**
 * Joins all parts or summaries into one before adding the text: summaries `a` and `b` grown by `c`
 * become the single `abc`. A part that is no text survives only as its name in angle brackets.
 * Items of other kinds come back unchanged.
 */
function grown(item: UnifiedContentItem, text: string): UnifiedContentItem {
  if (item.type === 'assistant_message') return { ...item, parts: [{ type: 'text', text: textOf(item.parts) + text }] };
  if (item.type === 'reasoning') return { ...item, summaries: [item.summaries.join('') + text] };
  return item.type === 'plan' ? { ...item, text: item.text + text } : item;
}

/**
 * Only execution items that still run when their turn has ended are changed. They count as
 * cancelled after a cancelled or interrupted turn, and as failed after any other ending, even a
 * completed one.
 */
function settled(item: UnifiedContentItem, turnStatus: string): UnifiedContentItem {
  const isOpen = isExecutionItem(item) && item.status === 'running';
  const wasStopped = turnStatus === 'cancelled' || turnStatus === 'interrupted';
  return isOpen ? settleExecutionItem(item, wasStopped ? 'cancelled' : 'failed', 'protocol') : item;
}

const textOf = (parts: MessagePart[]): string =>
  parts.map((part) => (part.type === 'text' ? part.text : `<${nameOf(part.resource)}>`)).join('');

const nameOf = ({ displayPath, name, availability }: ResourceDescriptor): string =>
  `${displayPath ?? name}${availability === 'available' ? '' : ` ${availability}`}`;

function rendered(item: UnifiedContentItem): string {
  const state = item.status === 'completed' ? '' : ` (${item.status})`;
  // Further lines of an item are indented by four blanks, two more than the item itself, so text
  // with line breaks cannot pass for another item.
  return `${content(item)}${state}`.replaceAll('\n', '\n    ');
}

/**
 * There is no default case: under strict null checks TypeScript reports a kind of item that is
 * added to the union but not handled here.
 */
function content(item: UnifiedContentItem): string {
  switch (item.type) {
    case 'user_message':
      return `user: ${textOf(item.parts)}`;
    case 'assistant_message':
      return `agent: ${textOf(item.parts)}`;
    case 'reasoning':
      return `thinks: ${item.summaries.join(' | ')}`;
    case 'plan':
      return [`plan: ${item.text}`, ...(item.steps ?? []).map(({ text, status }) => `${status}: ${text}`)].join('\n');
    case 'command_execution':
      // Compared with undefined because an exit code of 0 has to be printed: `runs: ls = 0`.
      return `runs: ${item.command}${item.exitCode === undefined ? '' : ` = ${item.exitCode}`}`;
    case 'tool_call': {
      const media = item.resources?.map((resource) => ` <${nameOf(resource)}>`).join('') ?? '';
      const call = [item.displayName ?? item.toolName, item.inputSummary].filter(Boolean).join(' ');
      return `tool: ${call}${item.outputSummary ? ` = ${item.outputSummary}` : ''}${media}`;
    }
    case 'skill_call':
      return `skill: ${[item.skillName, item.inputSummary].filter(Boolean).join(' ')}`;
    case 'file_change':
      return item.changes.map(({ changeType, resource }) => `${changeType}: ${nameOf(resource)}`).join('\n');
    case 'task':
      return `task: ${item.title} ${item.taskStatus}`;
    case 'interaction_request':
      return `asks: ${item.request.kind === 'permission' ? item.request.subject : item.request.prompt}`;
    case 'generated_media':
      return `media: ${item.resources.map(nameOf).join(', ')}`;
    case 'mode_change':
      return `mode: ${item.name} ${item.value}`;
    case 'context_compaction':
      return 'context compacted';
    case 'notice':
      return `notice: ${item.message}${item.retry ? ` ${JSON.stringify(item.retry)}` : ''}`;
    case 'error':
      return `error: ${item.error.code}`;
    case 'unsupported':
      return `unsupported: ${item.nativeType}`;
  }
}
