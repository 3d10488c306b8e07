/*
 * Speaks the Messages form. Reading a request means finding what the user typed last among
 * reminders, attachments and tool results, and counting steps and results from there. An Answer is
 * first built as a finished message; the stream then takes it apart, opening each block empty,
 * filling it with deltas and closing it. So the pieces add up to what the whole record would
 * contain.
 */
import {
  type Answer,
  type Content,
  countTokens,
  newId,
  type Part,
  piecesOf,
  plainText,
  type Question,
  type StreamEvent,
  type Wire,
  withoutReminders,
  wordsOf,
} from './conversation.ts';

interface MessagesRequest {
  model: string;
  system?: unknown;
  messages: { role: string; content: string | { type: string; text?: string; content?: Content }[] }[];
  tools?: { name: string }[];
}

type Block =
  | { type: 'text'; text: string }
  | { type: 'thinking'; thinking: string; signature: string }
  | { type: 'tool_use'; id: string; name: string; input: unknown };

export const messagesApi: Wire = {
  read(body) {
    const { model, system = '', messages, tools = [] } = body as MessagesRequest;
    // Tool results also arrive in messages of the user. They hold no typed text and give
    // undefined, so the search below passes over them to the message that began the turn.
    const typed = messages.map(({ role, content }) => (role === 'user' ? typedText(content) : undefined));
    // If nothing was typed this is -1: the text is then empty, and steps and results are counted
    // over all messages.
    const last = typed.findLastIndex((text) => text !== undefined);
    return {
      model,
      typed: typed[last] ?? '',
      step: messages.slice(last + 1).filter(({ role }) => role === 'assistant').length,
      results: messages.slice(last + 1).flatMap(({ content }) => resultsIn(content)),
      system: JSON.stringify(system),
      tools: new Map(tools.map(({ name }) => [name, {}])),
      inputTokens: countTokens(messages),
    };
  },

  *events(question, answer) {
    const message = wholeMessage(question, answer);
    // The opening message has its id and usage already, but no content and no reason to stop;
    // those follow in later events.
    yield event('message_start', { message: { ...message, content: [], stop_reason: null } });
    yield event('ping');
    for (const [index, block] of message.content.entries()) {
      yield event('content_block_start', { index, content_block: emptied(block) });
      // Pieces of tool input do not count as words, so they are neither slowed down nor a place
      // where the stream breaks.
      const words = block.type !== 'tool_use';
      for (const delta of deltasOf(block, answer.pieceLength))
        yield { ...event('content_block_delta', { index, delta }), word: words };
      yield event('content_block_stop', { index });
    }
    const { stop_reason, stop_sequence, usage } = message;
    // The reason to stop is known to the client only now, after the last block.
    yield event('message_delta', { delta: { stop_reason, stop_sequence }, usage });
    yield event('message_stop');
  },

  breakOff: () => event('error', { error: { type: 'overloaded_error', message: 'Overloaded' } }),
  whole: wholeMessage,
  // A status that is not in the table is reported as a general "api_error".
  failure: (status, message) => ({
    type: 'error',
    error: { type: ERROR_TYPES[status] ?? 'api_error', message },
    request_id: newId('req'),
  }),
};

const ERROR_TYPES: Record<number, string> = {
  400: 'invalid_request_error',
  401: 'authentication_error',
  403: 'permission_error',
  404: 'not_found_error',
  413: 'request_too_large',
  429: 'rate_limit_error',
  529: 'overloaded_error',
};

/** Files and pictures follow the message in texts of their own. */
const ATTACHMENT = /^(@"?(?:[a-z]:)?[\\/]|\[Image: source: )/i;

/**
 * The type is sent twice, as the name of the event and inside its data.
 */
const event = (type: string, content = {}): StreamEvent => ({ name: type, data: { type, ...content } });

function typedText(content: MessagesRequest['messages'][number]['content']): string | undefined {
  const parts = typeof content === 'string' ? [content] : content.map(({ text = '' }) => text);
  const texts = parts.map(withoutReminders).filter(Boolean);
  // Takes the last text that is no attachment: of "Look at this" and "@/tmp/a.png" it is the
  // first. If there are only attachments, the last one counts as typed; if no text is left at all,
  // the result is undefined.
  return texts.findLast((text) => !ATTACHMENT.test(text)) ?? texts.at(-1);
}

/**
 * A message that is a plain string cannot hold tool results.
 */
const resultsIn = (content: MessagesRequest['messages'][number]['content']): string[] =>
  typeof content === 'string'
    ? []
    : content.filter(({ type }) => type === 'tool_result').map((result) => plainText(result.content));

/**
 * One tool call among the parts is enough for the stop reason "tool_use", which tells the client
 * to run it and ask again.
 */
function wholeMessage({ model, inputTokens }: Question, answer: Answer) {
  return {
    id: newId('msg'),
    type: 'message',
    role: 'assistant',
    model,
    content: answer.parts.map(blockOf),
    stop_reason: answer.parts.some(({ type }) => type === 'tool') ? 'tool_use' : 'end_turn',
    stop_sequence: null,
    usage: {
      input_tokens: answer.inputTokens ?? inputTokens,
      cache_creation_input_tokens: 0,
      cache_read_input_tokens: 0,
      output_tokens: countTokens(answer.parts),
      service_tier: 'standard',
    },
  };
}

function blockOf(part: Part): Block {
  if (part.type === 'text') return { type: 'text', text: part.text };
  if (part.type === 'thinking') return { type: 'thinking', thinking: part.text, signature: 'ZmFrZQ==' };
  return { type: 'tool_use', id: newId('toolu'), name: part.name, input: part.input };
}

/**
 * Gives the block as it is announced. The id and name of a tool stay, since the deltas carry only
 * its input.
 */
function emptied(block: Block): Block {
  if (block.type === 'text') return { ...block, text: '' };
  if (block.type === 'thinking') return { ...block, thinking: '', signature: '' };
  return { ...block, input: {} };
}

function deltasOf(block: Block, pieceLength: number | undefined): object[] {
  if (block.type === 'text') {
    // With a length of 5, "Hello world" is cut into "Hello", " worl" and "d"; without one it goes
    // word by word, each with the space before it.
    const pieces = pieceLength === undefined ? wordsOf(block.text) : piecesOf(block.text, pieceLength);
    return pieces.map((text) => ({ type: 'text_delta', text }));
  }
  // Cuts the JSON every 40 characters, so a piece is seldom valid by itself and the client must
  // join them before parsing.
  if (block.type === 'tool_use')
    return piecesOf(JSON.stringify(block.input)).map((partial_json) => ({ type: 'input_json_delta', partial_json }));
  const thoughts = wordsOf(block.thinking).map((thinking) => ({ type: 'thinking_delta', thinking }));
  // The signature was blanked when the block was opened, so it has to follow here, after the last
  // thought.
  return [...thoughts, { type: 'signature_delta', signature: block.signature }];
}
