import type { UnifiedContentItem } from '#shared-types/local-cli-chat/turns.ts';
import { publicActivityId } from '../../../activity/activity-values.ts';
import type { ClaudeNativeEvent } from '../../claude/claude-events.ts';
import { ClaudeFileTracker } from './claude-file-tracker.ts';
import { ClaudeTurn } from './claude-turn.ts';
import type { ItemResolvers } from '../content-items.ts';
import type { ConvertedInput } from '../runtime-inputs.ts';

interface SubagentOptions extends ItemResolvers {
  workingDirectory?: string;
}

/** What subagents say and do, kept apart from the conversation that has called them. */
export class ClaudeSubagentConverter {
  readonly #nativeSessionId: string;
  readonly #options: SubagentOptions;
  /** One conversation for each, by the tool use that has called it. It never ends here: the activities tell the end. */
  readonly #turns = new Map<string, ClaudeTurn>();

  constructor(nativeSessionId: string, options: SubagentOptions) {
    this.#nativeSessionId = nativeSessionId;
    this.#options = options;
  }

  convert(parentToolUseId: string, event: ClaudeNativeEvent): ConvertedInput[] {
    const activityId = this.#idOf(parentToolUseId);
    const turnId = `${activityId}:live`;
    const turn = this.#turns.get(parentToolUseId) ?? this.#newTurn(turnId);
    this.#turns.set(parentToolUseId, turn);
    const items = convertEvent(turn, event).flatMap((input): UnifiedContentItem[] => {
      if (input.type !== 'item.started' && input.type !== 'item.completed') return [];
      return [{ ...input.item, actor: 'subagent', itemId: this.#idOf(`${parentToolUseId}\0${input.item.itemId}`) }];
    });
    return items.length > 0 ? [{ type: 'subagent.items', activityId, turnId, items }] : [];
  }

  #idOf = (nativeId: string): string => publicActivityId(this.#nativeSessionId, 'subagent', nativeId);

  /** Its tools are not reported like those of the session. */
  #newTurn(turnId: string): ClaudeTurn {
    const files = new ClaudeFileTracker(this.#options);
    return new ClaudeTurn(turnId, 'unknown_native', { ...this.#options, onMcpToolLifecycle: undefined, files });
  }
}

function convertEvent(turn: ClaudeTurn, event: ClaudeNativeEvent): ConvertedInput[] {
  if (event.type === 'tool_result') return event.results.flatMap((result) => turn.addToolResult(result));
  if (event.type !== 'assistant' || turn.noteError(event.message, event.event)) return [];
  return turn.addMessage(event.message, { isStreamed: false });
}
