/*
 * Translates between requests of the Responses API and the question and answer that the rest of
 * the program works with. It keeps nothing between requests: read works out from the items sent
 * along what was typed last and how many answers came since. An answer goes out either whole,
 * through wholeResponse, or as events that build up the same response piece by piece, and breakOff
 * gives the event for a scripted failure in such a stream.
 */
import { randomUUID } from 'node:crypto';
import {
  type Answer,
  type Content,
  countTokens,
  newId,
  type OfferedTool,
  type OfferedTools,
  type Part,
  plainText,
  type Question,
  type StreamEvent,
  type Wire,
  withoutReminders,
  wordsOf,
} from './conversation.ts';

interface Tool {
  type: string;
  name?: string;
  tools?: Tool[];
}

interface Item {
  type?: string;
  role?: string;
  content?: string | { text?: string }[];
  call_id?: string;
  output?: Content;
  tools?: Tool[];
}

interface ResponsesRequest {
  model: string;
  instructions?: string;
  input: string | Item[];
  tools?: Tool[];
}

export const responsesApi: Wire = {
  read(body) {
    const { model, instructions = '', input, tools = [] } = body as ResponsesRequest;
    const items: Item[] = typeof input === 'string' ? [{ role: 'user', content: input }] : input;
    const typed = items.map(typedText);
    // Only what comes after the last typed text belongs to the present script. If nothing was
    // typed, last is -1: the slices then take all items, and typed becomes empty.
    const last = typed.findLastIndex((text) => text !== undefined);
    // Outputs end in _call_output and so are not counted here. Calls call_1a2b3c4d_0 and
    // call_1a2b3c4d_1 both become call_1a2b3c4d in the set below, which makes one step.
    const calls = items.slice(last + 1).filter(({ type }) => type?.endsWith('_call'));
    return {
      model,
      typed: typed[last] ?? '',
      step: new Set(calls.map(({ call_id }) => answerOfCall(call_id))).size,
      results: items
        .slice(last + 1)
        .filter(({ type }) => type?.endsWith('_call_output'))
        .map(({ output }) => plainText(output).replace(/^[^]*?\nOutput:\n/, '')),
      system: instructions,
      tools: offeredTools([...tools, ...items.flatMap((item) => item.tools ?? [])]),
      inputTokens: countTokens(input),
    };
  },

  *events(question, answer) {
    // Built once, since each call draws new ids, and the ids in the deltas have to be those of the
    // completed response.
    const response = wholeResponse(question, answer);
    let sequence_number = 0;
    // The number is taken when an event is made, so events have to be yielded in the order they
    // are made.
    const event = (type: string, content: object): StreamEvent => ({
      name: type,
      data: { type, sequence_number: sequence_number++, ...content },
    });
    yield event('response.created', { response: { ...response, status: 'in_progress', output: [], usage: null } });
    // There is one output item for each part, in the same order, so output_index also finds the
    // part whose words are streamed. A tool call has no words and gets only its added and done
    // events.
    for (const [output_index, item] of response.output.entries()) {
      yield event('response.output_item.added', { output_index, item: emptied(item) });
      const thinking = item.type === 'reasoning';
      const place = { item_id: item.id, output_index, ...(thinking ? { summary_index: 0 } : { content_index: 0 }) };
      if (thinking)
        yield event('response.reasoning_summary_part.added', { ...place, part: { type: 'summary_text', text: '' } });
      const type = thinking ? 'response.reasoning_summary_text.delta' : 'response.output_text.delta';
      for (const delta of textWordsOf(answer.parts[output_index]))
        yield { ...event(type, { ...place, delta }), word: true };
      yield event('response.output_item.done', { output_index, item });
    }
    yield event('response.completed', { response });
  },

  breakOff(question) {
    const error = { code: 'server_error', message: 'Scripted failure in the stream' };
    const response = { ...wholeResponse(question, { parts: [] }), status: 'failed', error };
    return { name: 'response.failed', data: { type: 'response.failed', response } };
  },
  whole: wholeResponse,
  failure: openAiFailure,
};

export function openAiFailure(status: number, message: string) {
  return { error: { message, type: status < 500 ? 'invalid_request_error' : 'server_error', code: null } };
}

/** What the user wrote; Codex itself sends its own matters as a user too. */
function typedText({ role, content = [] }: Item): string | undefined {
  if (role !== 'user') return undefined;
  const text = typeof content === 'string' ? content : content.map((part) => part.text ?? '').join('\n\n');
  const typed = withoutReminders(text);
  // Empty texts, and those that begin with "# AGENTS.md" or with an angle bracket other than that
  // of a system-reminder, do not count as typed and so do not start the script anew.
  return typed && !/^(<(?!system-reminder>)|# AGENTS\.md)/.test(typed) ? typed : undefined;
}

function offeredTools(tools: Tool[], namespace?: string): Map<string, OfferedTool> {
  // Namespaces are flattened: a tool inside is found by its own name and remembers its namespace.
  // A tool without a name goes by its type.
  return new Map(
    tools.flatMap((tool): [string, OfferedTool][] =>
      tool.type === 'namespace'
        ? [...offeredTools(tool.tools ?? [], tool.name)]
        : [[tool.name ?? tool.type, { namespace, freeform: tool.type === 'custom' }]],
    ),
  );
}

/** Calls of one answer differ only in their last number, in whatever order their results come. */
const answerOfCall = (callId = ''): string => callId.replace(/_\d+$/, '');

function wholeResponse({ model, tools, inputTokens }: Question, answer: Answer) {
  // Shared by all calls of this answer; answerOfCall relies on the part's index being the last
  // number of the id.
  const answerId = randomUUID().slice(0, 8);
  const input_tokens = answer.inputTokens ?? inputTokens;
  const output_tokens = countTokens(answer.parts);
  return {
    id: newId('resp'),
    object: 'response',
    model,
    status: 'completed',
    output: answer.parts.map((part, index) => itemOf(part, `call_${answerId}_${index}`, tools)),
    usage: {
      input_tokens,
      input_tokens_details: { cached_tokens: 0 },
      output_tokens,
      output_tokens_details: { reasoning_tokens: 0 },
      total_tokens: input_tokens + output_tokens,
    },
  };
}

type OutputItem = ReturnType<typeof itemOf>;

function itemOf(part: Part, call_id: string, tools: OfferedTools) {
  if (part.type === 'text')
    return {
      type: 'message' as const,
      id: newId('msg'),
      role: 'assistant',
      status: 'completed',
      content: [{ type: 'output_text', text: part.text, annotations: [] }],
    };
  if (part.type === 'thinking')
    return {
      type: 'reasoning' as const,
      id: newId('rs'),
      summary: [{ type: 'summary_text', text: part.text }],
      encrypted_content: 'ZmFrZQ==',
    };
  // For a tool that was not offered, mcp__files__read_file gives the namespace mcp__files and the
  // name read_file. An offered tool keeps its name and takes the namespace it was listed under.
  const { input } = part;
  // Codex does not list the tools of MCP servers before it is asked for them, and wants the server apart.
  const [, namespace = tools.get(part.name)?.namespace, name = part.name] =
    (tools.has(part.name) ? null : /^(mcp__.+?)__(.+)$/.exec(part.name)) ?? [];
  const common = { call_id, name, namespace, status: 'completed' };
  return typeof input === 'string'
    ? { type: 'custom_tool_call' as const, id: newId('ctc'), ...common, input }
    : { type: 'function_call' as const, id: newId('fc'), ...common, arguments: JSON.stringify(input) };
}

const textWordsOf = (part?: Part): string[] => (part && part.type !== 'tool' ? wordsOf(part.text) : []);

function emptied(item: OutputItem): object {
  if (item.type === 'message') return { ...item, status: 'in_progress', content: [] };
  return item.type === 'reasoning' ? { ...item, summary: [] } : item;
}
