/*
 * Speaks the Chat Completions form: a request becomes the common Question, and an Answer becomes
 * one record or a stream of chunks. The stream is cut from the same completion that would be sent
 * whole, so its id, tool calls and usage come from one place. Words go first, then tool calls, the
 * finish reason, the usage and an end mark. The shape of failures is borrowed from the Responses
 * form.
 */
import {
  type Answer,
  type Content,
  countTokens,
  newId,
  piecesOf,
  plainText,
  type Question,
  type StreamEvent,
  type Wire,
  withoutReminders,
  wordsOf,
} from './conversation.ts';
import { openAiFailure } from './responses-api.ts';

/**
 * Names only the fields that are read here; the body is cast to it and not checked.
 */
interface ChatRequest {
  model: string;
  messages: { role: string; content?: Content }[];
  tools?: { function: { name: string } }[];
}

export const chatCompletionsApi: Wire = {
  read(body) {
    const { model, messages, tools = [] } = body as ChatRequest;
    // The present turn starts at the last user message; what follows are the model's answers and
    // the tool results. Without a user message this is -1, so the typed text is empty and the
    // whole conversation is counted.
    const last = messages.findLastIndex(({ role }) => role === 'user');
    const systems = messages.filter(({ role }) => role === 'system' || role === 'developer');
    return {
      model,
      typed: withoutReminders(plainText(messages[last]?.content)),
      step: messages.slice(last + 1).filter(({ role }) => role === 'assistant').length,
      results: messages.slice(last + 1).flatMap(({ role, content }) => (role === 'tool' ? [plainText(content)] : [])),
      system: systems.map(({ content }) => plainText(content)).join('\n'),
      tools: new Map(tools.map((tool) => [tool.function.name, {}])),
      inputTokens: countTokens(messages),
    };
  },

  *events(question, answer) {
    // What remains in `completion` (id, time and model) is repeated in each chunk, so the client
    // sees one completion.
    const { choices, usage, ...completion } = wholeCompletion(question, answer);
    const chunk = (delta: object, finish_reason: string | null = null): StreamEvent => ({
      data: { ...completion, object: 'chat.completion.chunk', choices: [{ index: 0, delta, finish_reason }] },
    });
    yield chunk({ role: 'assistant', content: '' });
    for (const part of answer.parts) {
      // Tool calls wait until all texts are out, whatever their place among the parts.
      if (part.type === 'tool') continue;
      const field = part.type === 'text' ? 'content' : 'reasoning_content';
      for (const word of wordsOf(part.text)) yield { ...chunk({ [field]: word }), word: true };
    }
    // Calls are taken from the finished message because their ids were made there.
    const { message, finish_reason } = choices[0];
    // Only the first chunk of a call has its id and name; the later ones are matched by `index`.
    // Arguments of 100 characters follow in pieces of 40, 40 and 20.
    for (const [index, { id, type, function: called }] of (message.tool_calls ?? []).entries()) {
      yield chunk({ tool_calls: [{ index, id, type, function: { name: called.name, arguments: '' } }] });
      for (const piece of piecesOf(called.arguments))
        yield chunk({ tool_calls: [{ index, function: { arguments: piece } }] });
    }
    yield chunk({}, finish_reason);
    // The usage has a chunk of its own with no choices, after the one with the finish reason.
    yield { data: { ...completion, object: 'chat.completion.chunk', choices: [], usage } };
    // A bare string, which the server writes without JSON quotes.
    yield { data: '[DONE]' };
  },

  breakOff: () => ({ data: openAiFailure(500, 'Scripted failure in the stream') }),
  whole: wholeCompletion,
  failure: openAiFailure,
};

function wholeCompletion({ model, inputTokens }: Question, answer: Answer) {
  // Joins all parts of one type with a blank line between them. Nothing to join gives undefined,
  // which becomes null for the content and leaves the reasoning out of the JSON.
  const joined = (type: 'text' | 'thinking'): string | undefined =>
    answer.parts.flatMap((part) => (part.type === type ? [part.text] : [])).join('\n\n') || undefined;
  const tool_calls = answer.parts.flatMap((part) =>
    part.type === 'tool'
      ? [{ id: newId('call'), type: 'function', function: { name: part.name, arguments: JSON.stringify(part.input) } }]
      : [],
  );
  // A count claimed by the answer wins over the estimate, even if it is 0.
  const prompt_tokens = answer.inputTokens ?? inputTokens;
  const completion_tokens = countTokens(answer.parts);
  return {
    id: newId('chatcmpl'),
    object: 'chat.completion',
    created: Math.floor(Date.now() / 1000),
    model,
    choices: [
      {
        index: 0,
        message: {
          role: 'assistant',
          content: joined('text') ?? null,
          reasoning_content: joined('thinking'),
          tool_calls: tool_calls.length > 0 ? tool_calls : undefined,
        },
        finish_reason: tool_calls.length > 0 ? 'tool_calls' : 'stop',
      },
    ] as const,
    usage: { prompt_tokens, completion_tokens, total_tokens: prompt_tokens + completion_tokens },
  };
}
