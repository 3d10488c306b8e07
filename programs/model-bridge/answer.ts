import { randomUUID } from 'node:crypto';
import { estimateTokens } from './content.ts';
import type {
  AnswerBlock,
  AnswerEvent,
  AnswerMessage,
  BlockDelta,
  MessagesRequest,
  StopReason,
  Usage,
} from './messages.ts';

const identifier = (prefix: string): string => `${prefix}_${randomUUID().replaceAll('-', '')}`;

/** A call of a tool, with as much of its input as has come. */
export interface ToolCall {
  readonly id: string | undefined;
  readonly name: string;
  input: string;
}

/** Follows an object of JSON that comes in pieces: reading it anew with each of them would take minutes for a long one. */
class ObjectProgress {
  #depth = 0;
  #isInText = false;
  #isEscaped = false;
  #hasBegun = false;

  get isWhole(): boolean {
    return this.#hasBegun && this.#depth === 0 && !this.#isInText;
  }

  add(piece: string): void {
    for (const sign of piece) {
      if (this.#isEscaped) this.#isEscaped = false;
      else if (sign === '"') this.#isInText = !this.#isInText;
      else if (this.#isInText) this.#isEscaped = sign === '\\';
      else if (sign === '{' || sign === '[') this.#depth++;
      else if (sign === '}' || sign === ']') this.#depth--;
    }
    this.#hasBegun ||= piece.trim() !== '';
  }
}

/**
 * Writes one answer as the events of the Messages protocol: one block after another, each closed before the next.
 * Providers may write several at once; what comes in the middle of a tool's input waits for the end of the answer.
 */
export class Answer {
  #index = 0;
  #open: AnswerBlock['type'] | undefined;
  #signature = '';
  /** The call that was begun last. */
  #call: ToolCall | undefined;
  #callProgress = new ObjectProgress();
  readonly #waitingCalls: ToolCall[] = [];
  #waitingText = '';
  /** Some providers number their calls anew in each answer, and Claude Code drops a call whose id it knows. */
  readonly #callIds = new Set<string>();
  #hasEnded = false;

  get hasEnded(): boolean {
    return this.#hasEnded;
  }

  *start(request: MessagesRequest): Generator<AnswerEvent> {
    for (const { content } of request.messages) {
      if (typeof content === 'string') continue;
      for (const block of content) if (block.type === 'tool_use') this.#callIds.add(block.id);
    }
    const message: AnswerMessage = {
      id: identifier('msg'),
      type: 'message',
      role: 'assistant',
      model: request.model,
      content: [],
      stop_reason: null,
      stop_sequence: null,
      usage: usageOf({ input: estimateTokens(request) }),
    };
    yield { type: 'message_start', message };
  }

  *text(text: string): Generator<AnswerEvent> {
    if (text === '') return;
    if (this.#isWithinCall || this.#waitingText) return void (this.#waitingText += text);
    if (this.#open !== 'text') yield* this.#begin({ type: 'text', text: '' });
    yield this.#delta({ type: 'text_delta', text });
  }

  /** The signature is what comes back with this reasoning in later requests. */
  *thinking(thinking: string, signature = ''): Generator<AnswerEvent> {
    if (thinking === '' || this.#isWithinCall) return;
    if (this.#open !== 'thinking') yield* this.#begin({ type: 'thinking', thinking: '', signature: '' });
    this.#signature = signature;
    yield this.#delta({ type: 'thinking_delta', thinking });
  }

  /** Ends the reasoning of one item; without any readable text only the seal is kept. */
  *seal(signature: string): Generator<AnswerEvent> {
    if (this.#open === 'thinking') this.#signature = signature;
    else yield* this.#begin({ type: 'redacted_thinking', data: signature });
    yield* this.close();
  }

  *tool(call: ToolCall): Generator<AnswerEvent> {
    if (this.#isWithinCall || this.#waitingCalls.length > 0) this.#waitingCalls.push(call);
    else yield* this.#beginCall(call);
  }

  *toolInput(call: ToolCall, json: string): Generator<AnswerEvent> {
    call.input += json;
    if (call === this.#call) this.#callProgress.add(json);
    const isOpen = call === this.#call && this.#open === 'tool_use';
    if (isOpen && json !== '') yield this.#delta({ type: 'input_json_delta', partial_json: json });
  }

  *close(): Generator<AnswerEvent> {
    if (!this.#open) return;
    if (this.#signature) yield this.#delta({ type: 'signature_delta', signature: this.#signature });
    yield { type: 'content_block_stop', index: this.#index };
    this.#index += 1;
    this.#open = undefined;
    this.#signature = '';
  }

  *end(reason: StopReason, usage: Usage): Generator<AnswerEvent> {
    if (this.#hasEnded) return;
    this.#hasEnded = true;
    for (const call of this.#waitingCalls) yield* this.#beginCall(call);
    yield* this.close();
    const text = this.#waitingText.trim();
    this.#waitingText = '';
    yield* this.text(text);
    yield* this.close();
    const stop_reason = reason === 'end_turn' && this.#call ? 'tool_use' : reason;
    yield { type: 'message_delta', delta: { stop_reason, stop_sequence: null }, usage };
    yield { type: 'message_stop' };
  }

  get #isWithinCall(): boolean {
    return this.#open === 'tool_use' && !this.#callProgress.isWhole;
  }

  *#beginCall(call: ToolCall): Generator<AnswerEvent> {
    const id = call.id && !this.#callIds.has(call.id) ? call.id : identifier('toolu');
    this.#callIds.add(id);
    this.#call = call;
    this.#callProgress = new ObjectProgress();
    this.#callProgress.add(call.input);
    yield* this.#begin({ type: 'tool_use', id, name: call.name, input: {} });
    if (call.input) yield this.#delta({ type: 'input_json_delta', partial_json: call.input });
  }

  *#begin(content_block: AnswerBlock): Generator<AnswerEvent> {
    yield* this.close();
    this.#open = content_block.type;
    yield { type: 'content_block_start', index: this.#index, content_block };
  }

  #delta(delta: BlockDelta): AnswerEvent {
    return { type: 'content_block_delta', index: this.#index, delta };
  }
}

/** Providers count cached input as part of the input, the Messages protocol counts it apart. */
export const usageOf = ({
  input,
  cached,
  output,
}: Partial<Record<'input' | 'cached' | 'output', number | null>>): Usage => ({
  input_tokens: Math.max((input ?? 0) - (cached ?? 0), 0),
  cache_read_input_tokens: cached ?? 0,
  cache_creation_input_tokens: 0,
  output_tokens: output ?? 0,
});

/** The answer in one piece, for callers that did not ask for a stream. */
export async function wholeMessage(events: AsyncIterable<AnswerEvent>): Promise<AnswerMessage | undefined> {
  let message: AnswerMessage | undefined;
  let toolInput = '';
  for await (const event of events) {
    if (event.type === 'message_start') message = event.message;
    else if (event.type === 'content_block_start') message?.content.push(event.content_block);
    else if (event.type === 'message_delta' && message) {
      message.stop_reason = event.delta.stop_reason;
      message.usage = event.usage;
    }
    if (event.type === 'message_stop') break;
    const block = message?.content.at(-1);
    if (event.type === 'content_block_delta') {
      const { delta } = event;
      if (delta.type === 'input_json_delta') toolInput += delta.partial_json;
      else if (delta.type === 'text_delta' && block?.type === 'text') block.text += delta.text;
      else if (delta.type === 'thinking_delta' && block?.type === 'thinking') block.thinking += delta.thinking;
      else if (delta.type === 'signature_delta' && block?.type === 'thinking') block.signature = delta.signature;
    } else if (event.type === 'content_block_stop' && block?.type === 'tool_use') {
      block.input = JSON.parse(toolInput || '{}');
      toolInput = '';
    }
  }
  return message;
}
