/*
 * Translates between Claude Code's messages and the Responses protocol, in both directions.
 * `responsesBody` flattens the conversation into a list of input items in which calls, results and
 * reasoning stand beside the messages and not inside them. `responsesAnswer` reads the provider's
 * events one by one and lets an `Answer` turn them into the events Claude Code expects. Both have
 * to be given the same endpoint, because reasoning is sealed with it when it arrives and opened
 * with it when it goes back.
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
import type { AnswerEvent, Block, Message, MessagesRequest } from './messages.ts';
import { openReasoning, sealReasoning } from './reasoning.ts';

/**
 * Fields that are undefined drop out when the body becomes JSON, so a missing temperature or empty
 * instructions are not sent at all. Since `store: false` asks the provider to keep nothing, its
 * reasoning has to come back encrypted and travel with the next request.
 */
export function responsesBody(request: MessagesRequest, endpoint: string): Body {
  const tools = functionToolsOf(request);
  const { format } = request.output_config ?? {};
  const effort = effortOf(request);
  return {
    model: request.model,
    instructions: instructionsOf(request) || undefined,
    input: request.messages.flatMap((message) => inputItems(message, endpoint)),
    ...(tools.length > 0 && { tools: tools.map(responsesTool), tool_choice: responsesToolChoice(request.tool_choice) }),
    max_output_tokens: request.max_tokens,
    temperature: request.temperature,
    ...(effort && { reasoning: { effort, summary: 'auto' }, include: ['reasoning.encrypted_content'] }),
    text: format && { format: { type: 'json_schema', name: 'answer', schema: format.schema, strict: false } },
    store: false,
    stream: true,
  };
}

const responsesTool = ({ name, description, input_schema: parameters }: FunctionTool) => ({
  type: 'function',
  name: shortToolName(name),
  description,
  parameters,
  strict: false,
});

/**
 * `any` is called `required` in this protocol; other types keep their name, and no choice gives
 * undefined. A named tool has to be shortened just as in `responsesTool`, or the choice would
 * point to a tool that is not in the list.
 */
function responsesToolChoice(choice: MessagesRequest['tool_choice']) {
  if (choice?.type === 'tool') return { type: 'function', name: shortToolName(choice.name ?? '') };
  return choice?.type === 'any' ? 'required' : choice?.type;
}

/**
 * Results go first, wherever they stood in the message, so that outputs directly follow the calls
 * of the turn before. A text and a result, for example, give a `function_call_output` and then a
 * `message`. If no parts are left, no empty message is added.
 */
function inputItems({ role, content }: Message, endpoint: string): object[] {
  const blocks: Block[] = typeof content === 'string' ? [{ type: 'text', text: content }] : content;
  if (role === 'assistant') return answerItems(blocks, endpoint);
  const results = blocks.flatMap((block) => (block.type === 'tool_result' ? [resultItem(block)] : []));
  const parts = partsOf(blocks);
  if (parts.length === 0) return results;
  return [
    ...results,
    { type: 'message', role: role === 'system' ? 'developer' : 'user', content: parts.map(responsesPart) },
  ];
}

/**
 * Text alone becomes one string; a single picture or file makes the whole output a list of parts.
 * `every` is also true for an empty list, so a result without parts takes the path of text.
 */
function resultItem({ tool_use_id: call_id, content }: Extract<Block, { type: 'tool_result' }>) {
  const parts = partsOf(content);
  const output = parts.every(({ type }) => type === 'text') ? joinText(parts) : parts.map(responsesPart);
  return { type: 'function_call_output', call_id, output };
}

function responsesPart(part: Part) {
  if (part.type === 'text') return { type: 'input_text', text: part.text };
  if (part.type === 'image') return { type: 'input_image', image_url: part.url, detail: 'auto' };
  return { type: 'input_file', filename: part.name, file_data: part.url };
}

function answerItems(blocks: Block[], endpoint: string): object[] {
  // Reasoning that led to nothing, as after an interruption, would be refused.
  const last = blocks.findLastIndex(({ type }) => type === 'text' || type === 'tool_use');
  // For text followed by thinking, `last` is 0 and only the text is kept. With neither text nor a
  // call it is -1, and `slice(0, 0)` leaves nothing.
  return blocks.slice(0, last + 1).flatMap((block): object[] => {
    switch (block.type) {
      case 'text':
        return [{ type: 'message', role: 'assistant', content: [{ type: 'output_text', text: block.text }] }];
      case 'tool_use': {
        const { id: call_id, name, input } = block;
        return [{ type: 'function_call', call_id, name: shortToolName(name), arguments: JSON.stringify(input) }];
      }
      case 'thinking':
        return reasoningItem(openReasoning(endpoint, block.signature), block.thinking);
      case 'redacted_thinking':
        return reasoningItem(openReasoning(endpoint, block.data), '');
      default:
        return [];
    }
  });
}

/**
 * A seal of another endpoint opens to undefined, and an empty list makes the reasoning vanish
 * while the text and calls around it stay. Redacted reasoning has no text, so its summary is
 * empty.
 */
function reasoningItem(encrypted_content: string | undefined, text: string): object[] {
  if (!encrypted_content) return [];
  return [{ type: 'reasoning', summary: text ? [{ type: 'summary_text', text }] : [], encrypted_content }];
}

interface ResponsesEvent {
  type: string;
  delta?: string;
  output_index?: number;
  summary_index?: number;
  item?: { type: string; call_id?: string; name?: string; arguments?: string; encrypted_content?: string | null };
  response?: {
    error?: { code?: string; message?: string } | null;
    incomplete_details?: { reason?: string } | null;
    usage?: {
      input_tokens?: number;
      output_tokens?: number;
      input_tokens_details?: { cached_tokens?: number } | null;
    } | null;
  };
}

export async function* responsesAnswer(
  events: AsyncIterable<string>,
  request: MessagesRequest,
  endpoint: string,
): AsyncGenerator<AnswerEvent> {
  const answer = new Answer();
  const toolName = toolNameReader(request);
  // Pieces of several calls may arrive in turns, so calls are kept by their index. Events without
  // one share the key undefined: there a new call replaces the one before, and pieces go to the
  // latest.
  const calls = new Map<number | undefined, ToolCall>();

  yield* answer.start(request);
  for await (const text of events) {
    if (text === '[DONE]') continue;
    const event = JSON.parse(text) as ResponsesEvent;
    const { type, delta = '', item, response, output_index: index } = event;
    // Looked up before the switch, so for a newly added item this is still whatever the index held
    // before. That case therefore reads the map again.
    const call = calls.get(index);
    switch (type) {
      case 'response.output_item.added':
        if (item?.type !== 'function_call') break;
        calls.set(index, { id: item.call_id, name: toolName(item.name ?? ''), input: '' });
        yield* answer.tool(calls.get(index)!);
        break;
      case 'response.function_call_arguments.delta':
        if (call) yield* answer.toolInput(call, delta);
        break;
      case 'response.output_text.delta':
      case 'response.refusal.delta':
        yield* answer.text(delta);
        break;
      case 'response.reasoning_summary_part.added':
        // The first part has index 0 and needs no gap; each later one is set off by a blank line.
        if (event.summary_index) yield* answer.thinking('\n\n');
        break;
      case 'response.reasoning_summary_text.delta':
      case 'response.reasoning_text.delta':
        yield* answer.thinking(delta);
        break;
      case 'response.output_item.done':
        // Arguments may come in pieces, only in the finished item, or both ways. The finished ones
        // count only while the input is still empty, or `{}` would become `{}{}`.
        if (item?.type === 'function_call' && call?.input === '') yield* answer.toolInput(call, item.arguments ?? '');
        if (item?.type === 'reasoning' && item.encrypted_content) {
          yield* answer.seal(sealReasoning(endpoint, item.encrypted_content));
        }
        break;
      case 'response.completed':
      case 'response.incomplete': {
        const { input_tokens: input, output_tokens: output, input_tokens_details: details } = response?.usage ?? {};
        const reason = response?.incomplete_details?.reason;
        // Any reason other than the content filter counts as a reached limit.
        const stop = reason === 'content_filter' ? 'refusal' : reason ? 'max_tokens' : 'end_turn';
        yield* answer.end(stop, usageOf({ input, output, cached: details?.cached_tokens }));
        break;
      }
      case 'response.failed':
      case 'error':
        throw failureInStream(JSON.stringify(response ?? event));
    }
  }
  // A connection can also end quietly, without an error. Only a closing event proves that the
  // answer is whole.
  if (!answer.hasEnded) throw new BridgeFailure('bridge_upstream_unavailable', 'The provider broke off its answer.');
}
