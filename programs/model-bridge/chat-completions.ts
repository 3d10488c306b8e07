/*
 * Translates between the Messages protocol and Chat Completions in both directions. The request
 * side turns tools, instructions and history into one streaming request body; the answer side
 * reads the provider's stream and passes text, reasoning, tool calls and usage through one Answer,
 * which gives the events to yield. Both sides share conventions: shortened tool names are turned
 * back by toolNameReader, and the signature sealed onto streamed reasoning is opened when that
 * reasoning returns in a later request.
 */
import { Answer, type ToolCall, usageOf } from './answer.ts';
import type { Body } from './concessions.ts';
import {
  effortOf,
  type FunctionTool,
  functionToolsOf,
  instructionsOf,
  joinText,
  type Part,
  partsOf,
  shortToolName,
  toolNameReader,
} from './content.ts';
import { BridgeFailure, failureInStream } from './failures.ts';
import type { AnswerEvent, Block, MessagesRequest, StopReason } from './messages.ts';
import { openReasoning, sealReasoning } from './reasoning.ts';

export function chatCompletionsBody(request: MessagesRequest, endpoint: string): Body {
  // Throws when the request lists tools but none that can be offered, or forces one that cannot,
  // so no body is built then.
  const tools = functionToolsOf(request);
  const { output_config, stop_sequences: stop } = request;
  return {
    model: request.model,
    messages: chatMessages(request, endpoint),
    ...(tools.length > 0 && { tools: tools.map(chatTool), tool_choice: chatToolChoice(request.tool_choice) }),
    max_tokens: request.max_tokens,
    temperature: request.temperature,
    stop: stop?.length ? stop : undefined,
    reasoning_effort: effortOf(request),
    response_format: output_config?.format && {
      type: 'json_schema',
      json_schema: { name: 'answer', schema: output_config.format.schema },
    },
    stream: true,
    stream_options: { include_usage: true },
  };
}

const chatTool = ({ name, description, input_schema: parameters }: FunctionTool) => ({
  type: 'function',
  function: { name: shortToolName(name), description, parameters },
});

/**
 * 'any' becomes 'required'; 'auto' and 'none' pass unchanged, and no choice stays undefined. A
 * forced tool must be shortened like its definition, or the names would not match.
 */
function chatToolChoice(choice: MessagesRequest['tool_choice']) {
  if (choice?.type === 'tool') return { type: 'function', function: { name: shortToolName(choice.name ?? '') } };
  return choice?.type === 'any' ? 'required' : choice?.type;
}

type ChatMessage =
  | { role: 'system'; content: string }
  | { role: 'user'; content: string | object[] }
  | { role: 'tool'; content: string; tool_call_id: string }
  | {
      role: 'assistant';
      content: string | null;
      tool_calls?: object[];
      reasoning_content?: string;
      reasoning?: string;
    };

/**
 * What stands between two answers becomes one user message behind the tool results: many providers want results right
 * behind their calls, roles that take turns, and instructions at the very beginning only.
 */
function chatMessages(request: MessagesRequest, endpoint: string): ChatMessage[] {
  const messages: ChatMessage[] = [];
  // Collects parts until an assistant message or the end of the history, so that neighbouring user
  // and system messages merge.
  let said: Part[] = [];
  const flush = (): void => {
    if (said.length > 0) messages.push({ role: 'user', content: chatContent(said) });
    said = [];
  };

  const instructions = instructionsOf(request);
  if (instructions) messages.push({ role: 'system', content: instructions });
  for (const { role, content } of request.messages) {
    const blocks: Block[] = typeof content === 'string' ? [{ type: 'text', text: content }] : content;
    if (role === 'assistant') {
      flush();
      messages.push(...chatAnswer(blocks, endpoint));
      continue;
    }
    for (const block of blocks) {
      if (block.type !== 'tool_result') continue;
      const parts = partsOf(block.content);
      // A tool message holds only a string here, so pictures and files move to the user message
      // that follows. A result with just a picture yields the placeholder text, and the picture
      // waits in said.
      const shown = parts.filter(({ type }) => type !== 'text');
      const text = joinText(parts) || (shown.length > 0 ? 'The next message shows the result.' : '');
      messages.push({ role: 'tool', tool_call_id: block.tool_use_id, content: text });
      said.push(...shown);
    }
    // partsOf gives nothing for tool_result blocks, so the results handled above are not sent
    // twice.
    const parts = partsOf(blocks);
    // Read after the loop above, so that reminders right behind tool results join the last of
    // them. Once said holds something, a reminder must queue there to keep the order.
    const last = messages.at(-1);
    if (role === 'user' || parts.length === 0) said.push(...parts);
    else if (last?.role !== 'tool' || said.length > 0) said.push({ type: 'text', text: reminder(parts) });
    // A user message of its own would begin a new turn, and models forget their reasoning then.
    else last.content = `${last.content}\n\n${reminder(parts)}`;
  }
  flush();
  return messages;
}

const reminder = (parts: Part[]): string => `<system-reminder>\n${joinText(parts)}\n</system-reminder>`;

function chatContent(parts: readonly Part[]) {
  if (parts.every(({ type }) => type === 'text')) return joinText(parts);
  return parts.map((part) => {
    if (part.type === 'text') return part;
    if (part.type === 'image') return { type: 'image_url', image_url: { url: part.url } };
    return { type: 'file', file: { filename: part.name, file_data: part.url } };
  });
}

function chatAnswer(blocks: Block[], endpoint: string): ChatMessage[] {
  const content = joinText(partsOf(blocks)) || null;
  const calls = blocks.flatMap((block) => (block.type === 'tool_use' ? [chatCall(block)] : []));
  // An answer that held nothing but reasoning is dropped whole.
  if (content === null && calls.length === 0) return [];
  const reasoning: Record<string, string> = {};
  // The opened signature names the member under which the reasoning goes back. Blocks with the
  // same member are joined without a separator, and a block that yields no member is left out.
  for (const block of blocks) {
    const member = block.type === 'thinking' && openReasoning(endpoint, block.signature);
    if (member) reasoning[member] = (reasoning[member] ?? '') + block.thinking;
  }
  return [{ role: 'assistant', content, ...(calls.length > 0 && { tool_calls: calls }), ...reasoning }];
}

const chatCall = ({ id, name, input }: Extract<Block, { type: 'tool_use' }>) => ({
  id,
  type: 'function',
  function: { name: shortToolName(name), arguments: JSON.stringify(input) },
});

interface ChatChunk {
  error?: unknown;
  choices?: { delta?: ChatDelta; finish_reason?: string | null }[];
  usage?: {
    prompt_tokens?: number;
    completion_tokens?: number;
    prompt_tokens_details?: { cached_tokens?: number } | null;
  } | null;
}

interface ChatDelta {
  content?: string | null;
  reasoning_content?: string | null;
  reasoning?: string | null;
  tool_calls?: { index?: number; id?: string; function?: { name?: string; arguments?: string } }[] | null;
}

/**
 * Other reasons, such as 'stop' or 'tool_calls', are passed on as 'end_turn'.
 */
const STOP_REASONS: Record<string, StopReason> = { length: 'max_tokens', content_filter: 'refusal' };

export async function* chatCompletionsAnswer(
  events: AsyncIterable<string>,
  request: MessagesRequest,
  endpoint: string,
): AsyncGenerator<AnswerEvent> {
  const answer = new Answer();
  const toolName = toolNameReader(request);
  const calls = new Map<number | undefined, ToolCall>();
  let finish: string | undefined;
  let usage = usageOf({});
  // Setting finish here makes a bare [DONE] count as a regular end for the check after the loop.
  // The closing call below then runs this again, so Answer.end has to bear a second call.
  const end = () => answer.end(STOP_REASONS[(finish ??= 'stop')] ?? 'end_turn', usage);

  yield* answer.start(request);
  for await (const event of events) {
    if (event === '[DONE]') {
      yield* end();
      continue;
    }
    const chunk = JSON.parse(event) as ChatChunk;
    if (chunk.error) throw failureInStream(event);
    if (chunk.usage) {
      const { prompt_tokens: input, completion_tokens: output, prompt_tokens_details: details } = chunk.usage;
      usage = usageOf({ input, output, cached: details?.cached_tokens });
    }
    // A chunk that carries only usage may have an empty list of choices; finish then keeps its
    // earlier value.
    const [choice] = chunk.choices ?? [];
    finish = choice?.finish_reason ?? finish;
    const delta = choice?.delta ?? {};
    // The name under which the reasoning came is the one under which the provider wants it back.
    const member = delta.reasoning_content ? 'reasoning_content' : 'reasoning';
    const reasoning = delta[member];
    if (reasoning) yield* answer.thinking(reasoning, sealReasoning(endpoint, member));
    yield* answer.text(delta.content ?? '');
    for (const { index, id, function: called } of delta.tool_calls ?? []) {
      // With index 0 throughout, id 'a' and a name start a call, a piece with arguments alone
      // extends it, and id 'b' with a name takes its place in the map, so later pieces go to 'b'.
      let call = calls.get(index);
      // Some providers number every call 0, others give every piece an id.
      if (!call || (called?.name && id && id !== call.id)) {
        if (!called?.name) throw new BridgeFailure('bridge_conversion_failed', 'The provider mixed up its tool calls.');
        call = { id, name: toolName(called.name), input: '' };
        calls.set(index, call);
        yield* answer.tool(call);
      }
      yield* answer.toolInput(call, called?.arguments ?? '');
    }
  }
  // Neither a finish reason nor [DONE] arrived, so the answer may be cut short and must not pass
  // as complete.
  if (!finish) throw new BridgeFailure('bridge_upstream_unavailable', 'The provider broke off its answer.');
  yield* end();
}
