/** What Claude Code sends and reads of the Messages protocol. */
export interface MessagesRequest {
  model: string;
  messages: Message[];
  system?: string | Block[];
  tools?: Tool[];
  /**
   * The name counts only with 'tool'; functionToolsOf fails the request when no offered tool bears
   * it.
   */
  tool_choice?: { type: 'auto' | 'any' | 'none' | 'tool'; name?: string };
  max_tokens?: number;
  temperature?: number;
  stop_sequences?: string[];
  thinking?: { type: 'adaptive' | 'enabled' | 'disabled' };
  /**
   * effortOf sends 'max' as 'xhigh', and turns whatever effort is set into 'low' when thinking is
   * missing or disabled.
   */
  output_config?: { effort?: string; format?: { type: 'json_schema'; schema: Record<string, unknown> } };
  stream?: boolean;
}

export interface Message {
  /** "system" stands in the middle of a conversation: reminders, the environment, budgets. */
  role: 'user' | 'assistant' | 'system';
  /**
   * A plain string means the same as a single text block.
   */
  content: string | Block[];
}

/** Tools without a schema are run by the service of the Messages protocol itself; no other provider has them. */
export interface Tool {
  /**
   * May be longer than the 64 characters that providers get: shortToolName then keeps 55, adds an
   * underscore and 8 digits of a hash, and toolNameReader needs the request's tools to undo that.
   */
  name: string;
  description?: string;
  input_schema?: Record<string, unknown>;
}

/**
 * partsOf turns only some of these into content. Thinking, tool calls and tool results yield
 * nothing there, so code that needs them must read the blocks itself.
 */
export type Block =
  | { type: 'text'; text: string }
  | { type: 'image'; source: Source }
  | { type: 'document'; source: Source; title?: string | null }
  | { type: 'search_result'; title: string; source: string; content: Block[] }
  | { type: 'thinking'; thinking: string; signature: string }
  | { type: 'redacted_thinking'; data: string }
  | { type: 'tool_use'; id: string; name: string; input: unknown }
  | { type: 'tool_result'; tool_use_id: string; content?: string | Block[] }
  | { type: 'tool_reference'; tool_name: string }
  | { type: 'tool_addition' | 'tool_removal'; tool: { name?: string } };

/**
 * A 'base64' source becomes a data URL and 'url' passes as it is, while 'text' and 'content'
 * dissolve into parts of their own; 'file' fails the conversion.
 */
export type Source =
  | { type: 'base64'; media_type: string; data: string }
  | { type: 'url'; url: string }
  | { type: 'text'; data: string }
  | { type: 'content'; content: string | Block[] }
  | { type: 'file'; file_id: string };

export interface Usage {
  input_tokens: number;
  cache_read_input_tokens: number;
  cache_creation_input_tokens: number;
  output_tokens: number;
}

export type StopReason = 'end_turn' | 'max_tokens' | 'stop_sequence' | 'tool_use' | 'refusal';

export interface AnswerMessage {
  id: string;
  type: 'message';
  role: 'assistant';
  model: string;
  content: AnswerBlock[];
  stop_reason: StopReason | null;
  stop_sequence: null;
  usage: Usage;
}

export type AnswerBlock = Extract<Block, { type: 'text' | 'thinking' | 'redacted_thinking' | 'tool_use' }>;

export type BlockDelta =
  | { type: 'text_delta'; text: string }
  | { type: 'thinking_delta'; thinking: string }
  | { type: 'signature_delta'; signature: string }
  | { type: 'input_json_delta'; partial_json: string };

/**
 * The index ties the start, the deltas and the stop of one block together. The final stop reason
 * and usage arrive in message_delta, after the blocks.
 */
export type AnswerEvent =
  | { type: 'message_start'; message: AnswerMessage }
  | { type: 'content_block_start'; index: number; content_block: AnswerBlock }
  | { type: 'content_block_delta'; index: number; delta: BlockDelta }
  | { type: 'content_block_stop'; index: number }
  | { type: 'message_delta'; delta: { stop_reason: StopReason; stop_sequence: null }; usage: Usage }
  | { type: 'message_stop' };
