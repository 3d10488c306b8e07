/*
 * Reduces the control messages exchanged with Claude Code to what may be traced. Two tables keyed
 * by request subtype, one for requests and one for answers, choose the summary: counts, key names,
 * flags and fixed words in place of the values. The caller has to supply the subtype that an
 * answer belongs to, as it is not read from the answer. Subtypes without an entry pass through
 * whole, so a new one with sensitive content needs an entry in each table that concerns it.
 */
import { isObject, type JsonObject, listIn, objectIn } from '../../../kit/json.ts';

export interface ClaudeTraceRecord {
  direction: 'stdin' | 'stdout' | 'stderr';
  payload: unknown;
}

/**
 * What may be said of the answer to each kind of request. Settings hold the credential, titles and context usage the
 * user's words; kinds that are not listed hold nothing of that sort.
 */
const answerProjections: Record<string, (answer: JsonObject) => unknown> = {
  get_context_usage: () => 'context_usage_redacted',
  generate_session_title: () => 'native_title_redacted',
  initialize: ({ commands, agents, models }) => ({
    commandCount: listIn(commands).length,
    agentCount: listIn(agents).length,
    modelCount: listIn(models).length,
  }),
  apply_flag_settings: settingsResult,
  get_settings: settingsResult,
  mcp_set_servers: mcpResult,
  mcp_status: mcpResult,
  mcp_toggle: mcpResult,
  reload_plugins: mcpResult,
  stop_task: mcpResult,
};

/**
 * A line of Claude Code as everybody outside the session may see it. `request` is the subtype of our request that it
 * answers; an answer to nothing that is still open tells only that it came.
 */
export function projectClaudeLine(line: JsonObject, request: string | undefined): JsonObject {
  if (line.type !== 'control_response') return line;
  const { subtype, request_id, response } = objectIn(line.response);
  // Three cases: an unknown request gives an undefined result, a listed one gives its summary, and
  // an unlisted one leaves the line as it came.
  const project = request === undefined ? () => undefined : answerProjections[request];
  // The response is built anew from these three fields, so anything else in it, such as an error
  // text, is dropped.
  return project ? { type: line.type, response: { subtype, request_id, result: project(objectIn(response)) } } : line;
}

const requestProjections: Record<string, (request: JsonObject) => JsonObject> = {
  // The comparison with true turns a missing or odd value into false, so the trace holds a plain
  // boolean.
  initialize: ({ forwardSubagentText }) => ({ forwardSubagentText: forwardSubagentText === true }),
  apply_flag_settings: ({ settings }) => ({
    settingKeys: sortedKeys(settings),
    environmentKeys: sortedKeys(objectIn(settings).env),
  }),
  generate_session_title: () => ({ persist: true }),
  rename_session: () => ({}),
  get_settings: () => ({}),
  stop_task: () => ({}),
  mcp_status: () => ({}),
  mcp_toggle: ({ enabled }) => ({ enabled: enabled === true }),
  mcp_set_servers: ({ servers }) => ({
    serverCount: Object.keys(objectIn(servers)).length,
    serverMetadata: Object.entries(objectIn(servers)).map(([serverKey, server]) => {
      const { type } = objectIn(server);
      // The transport is copied only if it is one of the two known words; `sse`, for example, is
      // traced as `unknown`.
      return { serverKey, transport: type === 'http' || type === 'stdio' ? type : 'unknown' };
    }),
  }),
};

/** What the host writes, without credentials and without the user's words in settings requests. */
export function projectClaudeInput(message: JsonObject): JsonObject {
  const request = objectIn(message.request);
  const project = requestProjections[String(request.subtype)];
  if (message.type !== 'control_request' || !project) return message;
  // The other fields of the message stay, but the request is replaced by its subtype and summary,
  // not merged with them.
  return { ...message, request: { subtype: request.subtype, ...project(request) } };
}

/**
 * Sorting makes the traces of equal settings alike, whatever order their keys were set in.
 */
const sortedKeys = (value: unknown): string[] => Object.keys(objectIn(value)).sort();

function settingsResult({ effective }: JsonObject) {
  const { env, model, availableModels } = objectIn(effective);
  return {
    effectiveEnvironmentKeys: sortedKeys(env),
    modelPresent: typeof model === 'string',
    availableModelCount: listIn(availableModels).length,
  };
}

function mcpResult({ added, removed, errors, mcpServers }: JsonObject) {
  const failures = Object.entries(objectIn(errors));
  // Entries that are not objects are left out before counting, so `serverCount` can be lower than
  // the length of the list. Both server counts are missing, not zero, when the answer has no such
  // list.
  const servers = listIn(mcpServers).filter(isObject);
  return {
    addedCount: listIn(added).length,
    removedCount: listIn(removed).length,
    errorCount: failures.length,
    failedServers: failures.map(([serverKey, error]) => ({ serverKey, errorCategory: mcpErrorCategory(error) })),
    ...(Array.isArray(mcpServers) && {
      serverCount: servers.length,
      connectedCount: servers.filter(({ status }) => status === 'connected').length,
    }),
  };
}

/** The first that fits holds. */
const mcpErrorCategories: [category: string, pattern: RegExp][] = [
  ['authentication_failed', /\b(?:401|unauthori[sz]ed)\b|authentication failed|invalid api key/],
  ['authorization_failed', /\b(?:403|forbidden)\b/],
  ['command_not_found', /\b(?:enoent|command not found)\b|executable.*not found/],
  ['permission_denied', /\b(?:eacces|eperm)\b|permission denied/],
  ['timeout', /\b(?:etimedout|timeout)\b|timed out/],
  ['connection_refused', /\beconnrefused\b|connection refused/],
  ['dns_resolution_failed', /\b(?:enotfound|eai_again)\b|dns (?:lookup|resolution)/],
  ['tls_failed', /\b(?:tls|ssl)\b|certificate/],
  ['configuration_invalid', /invalid config|configuration invalid|malformed configuration/],
  ['process_exited', /process.*(?:exited|terminated)|exit code/],
];

/**
 * Bounds the text that the patterns have to search. A cause named only after this many characters
 * is not found.
 */
const TELLING_LENGTH = 4096;

/**
 * The text is lowercased because the patterns are written in lower case. Order decides between
 * several fits: "Process exited: ENOENT" becomes `command_not_found`, since that entry stands
 * before `process_exited`. Whatever fits none is `unknown`.
 */
export function mcpErrorCategory(error: unknown): string {
  const text = typeof error === 'string' ? error.slice(0, TELLING_LENGTH).toLowerCase() : '';
  return mcpErrorCategories.find(([, pattern]) => pattern.test(text))?.[0] ?? 'unknown';
}
