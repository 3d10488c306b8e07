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

/** Writes one answer as the events of the Messages protocol: one block after another, each closed before the next. */
export class Answer {
  #index = 0;
  #open: AnswerBlock['type'] | undefined;
  #signature = '';
  #calledTool = false;
  #hasEnded = false;

  get hasEnded(): boolean {
    return this.#hasEnded;
  }

  *start(request: MessagesRequest): Generator<AnswerEvent> {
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
    if (this.#open !== 'text') yield* this.#begin({ type: 'text', text: '' });
    yield this.#delta({ type: 'text_delta', text });
  }

  /** The signature is what comes back with this reasoning in later requests. */
  *thinking(thinking: string, signature = ''): Generator<AnswerEvent> {
    if (thinking === '') return;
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

  *tool(id: string | undefined, name: string): Generator<AnswerEvent> {
    this.#calledTool = true;
    yield* this.#begin({ type: 'tool_use', id: id || identifier('toolu'), name, input: {} });
  }

  *toolInput(json: string): Generator<AnswerEvent> {
    if (json !== '') yield this.#delta({ type: 'input_json_delta', partial_json: json });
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
    yield* this.close();
    const stop_reason = reason === 'end_turn' && this.#calledTool ? 'tool_use' : reason;
    yield { type: 'message_delta', delta: { stop_reason, stop_sequence: null }, usage };
    yield { type: 'message_stop' };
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
export const usageOf = ({ input = 0, cached = 0, output = 0 }): Usage => ({
  input_tokens: Math.max(input - cached, 0),
  cache_read_input_tokens: cached,
  cache_creation_input_tokens: 0,
  output_tokens: output,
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
