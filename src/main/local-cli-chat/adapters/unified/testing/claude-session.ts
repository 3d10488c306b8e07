/** Recorded sessions of Claude Code, as the host lives through them. */
import { readFileSync } from 'node:fs';
import type { InteractionRequest } from '#shared-types/local-cli-chat/messages.ts';
import { classifyClaudeEvent } from '../../claude/claude-events.ts';
import { isText, type JsonObject } from '../../../../kit/json.ts';
import { ClaudeEventConverter, type ClaudeEventConverterOptions } from '../claude/claude-event-converter.ts';
import { toClaudeInteractionRequest } from '../claude/claude-interactions.ts';
import type { ConvertedInput } from '../runtime-inputs.ts';
import { renderedConversation } from './rendered-conversation.ts';

/**
 * The text is trimmed before it is split, so a newline at the end of a recording makes no empty
 * last line, on which JSON.parse would throw; an empty line in the middle still does. The path is
 * resolved against this module, so the directory from which the tests run does not matter.
 */
export const recordedClaudeLines = (name: string): JsonObject[] =>
  readFileSync(new URL(`../fixtures/claude-${name}.jsonl`, import.meta.url), 'utf8')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line) as JsonObject);

/** Also answers the converter, for what remains known of the session. */
export function playClaudeSession(lines: readonly JsonObject[], options: ClaudeEventConverterOptions = {}) {
  const converter = new ClaudeEventConverter({
    nativeSessionId: 'session-1',
    workingDirectory: '/home/ada/work',
    ...options,
  });
  // Requests that a `control_request` line has opened, kept by its `request_id`; an `answered`
  // line names the same id as `requestId`. Lines have to be played in their recorded order: an
  // answer that comes before its request finds no prompt and yields nothing.
  const prompts = new Map<unknown, InteractionRequest>();
  const inputs = lines.flatMap((line): ConvertedInput[] => {
    const { turnId, text } = line;
    // Without a textual turnId the line falls through to the classification further down. With a
    // turnId but no text, only the converter's own inputs are kept.
    if (line.type === 'input.accepted' && isText(turnId)) {
      const said = converter.convert({ type: 'input.accepted', operationId: turnId, turnId });
      return isText(text) ? [...said, userMessage(turnId, text)] : said;
    }
    const prompt = prompts.get(line.requestId);
    if (line.type === 'answered') return prompt ? converter.completeInteraction(prompt) : [];
    // A control request that gives no prompt goes to the converter like an ordinary event.
    const request = line.type === 'control_request' ? toClaudeInteractionRequest('prompt-1', line) : undefined;
    if (!request) return converter.convert(classifyClaudeEvent(line), line);
    prompts.set(line.request_id, request);
    return converter.openInteraction(request);
  });
  return { converter, inputs };
}

/** Session execution knows what the user has written, and adds it. */
const userMessage = (turnId: string, text: string): ConvertedInput => ({
  type: 'item.completed',
  turnId,
  item: {
    itemId: `user:${turnId}`,
    turnId,
    status: 'completed',
    type: 'user_message',
    parts: [{ type: 'text', text }],
  },
});

/** The conversation, those of subagents behind it, and what the panel lists. */
export function renderedClaudeSession({ converter, inputs }: ReturnType<typeof playClaudeSession>): string {
  const main = renderedConversation(inputs);
  // `renderedConversation` passes over `subagent.items`, so their items are wrapped as completed
  // ones and rendered in a second pass. No ending is wrapped with them, which is why the heading
  // of such a turn reads `subagent turn (running)` and its items are not settled.
  const aside = inputs.flatMap((input): ConvertedInput[] =>
    input.type === 'subagent.items'
      ? input.items.map((item) => ({ type: 'item.completed', turnId: input.turnId, item }))
      : [],
  );
  const { plan, subagents, backgroundTasks, skillInvocations, mcpInvocations } = converter
    .getActivityProjector()
    .getSummary();
  // A run count of zero is left out like a missing one.
  const panel = [
    ...plan.steps.map(({ title, status }) => `step: ${title} (${status})`),
    ...subagents.map(({ title, status }) => `subagent: ${title} (${status})`),
    ...backgroundTasks.map(
      ({ title, status, runCount }) => `task: ${title} (${status}${runCount ? `, ${runCount} runs` : ''})`,
    ),
    ...[...skillInvocations, ...mcpInvocations].map(
      ({ displayName, invocationCount, lastStatus }) => `calls: ${displayName} ${invocationCount} (${lastStatus})`,
    ),
  ];
  const origins = inputs.flatMap((input) => (input.type === 'turn.started' ? (input.turn.origin ?? []) : []));
  const others = origins.filter((origin) => origin !== 'human').map((origin) => `begun by itself: ${origin}`);
  return [main, ...others, ...(aside.length > 0 ? [`subagent ${renderedConversation(aside)}`] : []), ...panel].join(
    '\n',
  );
}
