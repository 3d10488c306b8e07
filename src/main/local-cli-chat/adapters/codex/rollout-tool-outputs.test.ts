import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { readCodexRolloutToolOutputs } from './index.ts';

const event = (type: string, call_id: string) => ({ type: 'event_msg', payload: { type, call_id } });
const item = (type: string, call_id: string, output: unknown) => ({
  type: 'response_item',
  payload: { type, call_id, output },
});

it('finds the whole outputs of tools, also of those that a script called', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'rollout-'));
  const path = join(folder, 'rollout.jsonl');
  const lines = [
    item('function_call_output', 'plain', 'whole'),
    item('function_call_output', 'plain', 'later'),
    event('mcp_tool_call_end', 'scripted'),
    item('custom_tool_call_output', 'script', ['a picture']),
    { type: 'event_msg', payload: { type: 'item_completed', item: { type: 'McpToolCall', id: 'newer' } } },
    item('custom_tool_call_output', 'script', 'another'),
    event('mcp_tool_call_end', 'lost'),
    item('function_call_output', 'other', ''),
    item('custom_tool_call_output', 'script', 'of something else'),
  ];
  await writeFile(path, ['function_call_output {', ...lines.map((line) => JSON.stringify(line))].join('\n'));

  const read = async (...ids: string[]) => Object.fromEntries(await readCodexRolloutToolOutputs(path, new Set(ids)));
  expect(await read('plain', 'scripted', 'newer', 'lost')).toEqual({
    plain: 'whole',
    scripted: ['a picture'],
    newer: 'another',
  });
  expect(await read('plain')).toEqual({ plain: 'whole' });
  await rm(folder, { recursive: true });
  expect(await read()).toEqual({});
  await expect(read('plain')).rejects.toThrow('ENOENT');
});
