/*
 * Rebuilds items from the tool calls and outputs in a Codex log. itemOfCall picks the kind of item
 * from the namespace and name of a call and starts it as cancelled; withResult later lays the
 * outcome read from the output over that item. Either may give undefined, which means that there
 * is no item to show.
 */
import { isObject, isText, isTextList, jsonIn, type JsonObject, objectIn, textIn } from '../../../kit/json.ts';

const commandTools: ReadonlySet<unknown> = new Set(['exec_command', 'shell_command', 'shell']);

const agentTools: ReadonlyMap<unknown, string> = new Map([
  ['spawn_agent', 'spawnAgent'],
  ['send_input', 'sendInput'],
  ['resume_agent', 'resumeAgent'],
  ['wait_agent', 'wait'],
  ['close_agent', 'closeAgent'],
]);

/** What the model has called, in the form in which Codex tells it live. It counts as cut off until it has a result. */
export function itemOfCall(
  { name, namespace, call_id: id, arguments: given }: JsonObject,
  workingDirectory: string,
): JsonObject | undefined {
  const call = objectIn(jsonIn(textIn(given) ?? ''));
  const cutOff = { id, status: 'cancelled' };
  // The namespace is looked at before the names, so a tool of an MCP server that happens to be
  // called view_image or shell still becomes an MCP call.
  const [, server] = /^mcp__(.+)$/.exec(textIn(namespace) ?? '') ?? [];
  if (server) return { ...cutOff, type: 'mcpToolCall', server, tool: name, arguments: call };
  if (name === 'view_image') return { ...cutOff, type: 'imageView', path: call.path };
  if (name === 'request_user_input') return { ...cutOff, type: 'requestUserInput', questions: call.questions };
  const tool = agentTools.get(name);
  if (tool) return { ...cutOff, type: 'collabAgentToolCall', tool, prompt: call.message };
  if (!commandTools.has(name)) return undefined;
  const cwd = call.workdir ?? workingDirectory;
  return { ...cutOff, type: 'commandExecution', command: commandIn(call.cmd ?? call.command), cwd };
}

/**
 * ['bash', '-lc', 'ls -a'] gives "ls -a", and ['git', 'status'] gives "git status". Anything but a
 * list of texts passes through unchanged.
 */
const commandIn = (command: unknown): unknown =>
  isTextList(command) ? (command[1] === '-lc' ? command[2] : command.join(' ')) : command;

/** Nothing when nothing came of it: a hook has refused it, or the model has called it wrongly. */
export function withResult(item: JsonObject, output: unknown): JsonObject | undefined {
  // Text in place of an image means that nothing was viewed, so the item is dropped.
  if (item.type === 'imageView') return isText(output) ? undefined : { ...item, status: 'completed' };
  const words = textIn(output) ?? '';
  // The item goes back as it is and so keeps the status cancelled from itemOfCall.
  if (/rejected by user|^aborted by user/m.test(words)) return item;
  const result = item.type === 'commandExecution' ? endOfCommand(words) : answerOfAgents(jsonIn(words));
  return result && { ...item, ...result };
}

function endOfCommand(words: string): JsonObject | undefined {
  // Only what stands before the "Output:" line is searched, so that a command printing "Exit code:
  // 1" cannot pass for its own result.
  const [head = ''] = words.split(/^Output:$/m, 1);
  if (/^Process running with session ID /m.test(head)) return { status: 'completed' };
  const [, code] = /^(?:Process exited with code|Exit code:) (-?\d+)$/m.exec(head) ?? [];
  const [, seconds] = /^Wall time: ([\d.]+) seconds$/m.exec(head) ?? [];
  // Output that is JSON carries these values in its metadata, which win over those from the text.
  // "Process exited with code 1" with "Wall time: 0.25 seconds" gives failed, 1 and 250 ms.
  const { exit_code: exitCode = code, duration_seconds: duration = seconds } = objectIn(
    objectIn(jsonIn(words)).metadata,
  );
  if (exitCode === undefined) return undefined;
  const status = Number(exitCode) === 0 ? 'completed' : 'failed';
  return { status, exitCode: Number(exitCode), durationMs: Math.trunc(Number(duration) * 1000) };
}

/** What each of them has said last, by the way in which it has ended. */
function answerOfAgents(answer: unknown): JsonObject | undefined {
  if (!isObject(answer)) return undefined;
  const ends = Object.entries(objectIn(answer.status)).map(([id, end]) => [id, objectIn(end)] as const);
  // A single agent with an error is enough to make the whole call failed.
  const hasFailed = ends.some(([, { errored }]) => errored !== undefined);
  const agentsStates = ends.map(([id, { completed, errored }]) => [id, { message: completed ?? errored }] as const);
  return { status: hasFailed ? 'failed' : 'completed', agentsStates: Object.fromEntries(agentsStates) };
}
