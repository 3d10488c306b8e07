import { createReadStream } from 'node:fs';
import { readAllLines } from '../../../kit/lines.ts';
import { jsonIn, type JsonObject, objectIn, textIn } from '../../../kit/json.ts';

/**
 * The whole outputs of tool calls, by call id, from the log of a thread. Codex shortens them in what it tells. Reads no
 * further than it has to.
 */
export async function readCodexRolloutToolOutputs(
  path: string,
  callIds: ReadonlySet<string>,
): Promise<Map<string, unknown>> {
  const outputs = new Map<string, unknown>();
  if (callIds.size === 0) return outputs;
  const file = createReadStream(path);
  /** The output of an MCP tool that a script called follows its end, under the id of the script. */
  let mcpCallId: string | undefined;

  const record = (callId: string | undefined, item: JsonObject): void => {
    if (callId && callIds.has(callId) && 'output' in item && !outputs.has(callId)) outputs.set(callId, item.output);
    if (outputs.size === callIds.size) file.destroy();
  };
  const read = (line: string): void => {
    if (file.destroyed || !INTERESTING.test(line)) return;
    const entry = objectIn(jsonIn(line));
    const payload = objectIn(entry.payload);
    if (entry.type === 'event_msg') {
      mcpCallId = endedMcpCall(payload) ?? mcpCallId;
      return;
    }
    const item = entry.type === 'response_item' ? payload : responseItemWithin(payload);
    if (item.type === 'function_call_output') {
      mcpCallId = undefined;
      record(textIn(item.call_id), item);
    } else if (item.type === 'custom_tool_call_output') {
      record(mcpCallId, item);
      mcpCallId = undefined;
    }
  };
  await readAllLines(file, read);
  return outputs;
}

const INTERESTING = /function_call_output|custom_tool_call_output|mcp_tool_call_end|McpToolCall/;

/** Older threads tell it in a way of their own. */
function endedMcpCall({ type, call_id: callId, item }: JsonObject): string | undefined {
  if (type === 'mcp_tool_call_end') return textIn(callId);
  const { type: itemType, id } = objectIn(item);
  return type === 'item_completed' && itemType === 'McpToolCall' ? textIn(id) : undefined;
}

const responseItemWithin = (payload: JsonObject): JsonObject =>
  payload.type === 'response_item' ? objectIn(payload.payload) : {};
