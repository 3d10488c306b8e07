/** What Claude Code asks the user, as the user sees it. */
import { defineCodec, mended } from '#shared-types/codec.ts';
import {
  type InteractionQuestion,
  type InteractionRequest,
  interactionRequest,
  type InteractionSubject,
  type PermissionScope,
} from '#shared-types/local-cli-chat/messages.ts';
import { isObject, isText, type JsonObject, listIn, objectIn, textIn } from '../../../../kit/json.ts';
import { claudeToolPath, isClaudeCommandTool, isClaudeFileTool } from './claude-content.ts';
import { present, toolInputText } from '../../native-values.ts';
import { claudeProposedDiff } from '../proposed-changes.ts';

const requestCodec = defineCodec(interactionRequest);

/** Nothing for a request that cannot be shown, which has to be refused. */
export function toClaudeInteractionRequest(interactionId: string, line: JsonObject): InteractionRequest | undefined {
  const request = objectIn(line.request);
  // The subtype inside the request wins over that of the line. With neither, the empty string
  // falls through to the default case of convertRequest, so the result is undefined.
  const converted = convertRequest(interactionId, textIn(request.subtype) ?? textIn(line.subtype) ?? '', request);
  return converted && mended(requestCodec, present(converted));
}

/**
 * The subtype picks the kind of prompt, and a subtype not listed gives undefined. Where a
 * permission request names no tool, the subtype stands in as the tool name, since
 * permissionRequest needs one.
 */
function convertRequest(interactionId: string, subtype: string, request: JsonObject): InteractionRequest | undefined {
  const toolName = textIn(request.tool_name) ?? textIn(request.toolName);
  const title = textIn(request.title);
  const message = textIn(request.message);
  switch (subtype) {
    case 'can_use_tool':
      if (toolName === 'AskUserQuestion') return questionRequest(interactionId, request);
      return permissionRequest(interactionId, toolName ?? subtype, request);
    case 'permission':
      return permissionRequest(interactionId, toolName ?? subtype, request);
    case 'request_user_input':
    case 'question':
      return questionRequest(interactionId, request);
    case 'elicitation': {
      const names = [request.server_name, request.serverName, request.mcp_server_name, request.mcpServerName];
      // The first name with text in it wins, in the order of the list above: a request with just
      // mcp_server_name 'files' gives 'files'.
      const serverName = names.map(textIn).find(Boolean);
      return { interactionId, kind: 'mcp_elicitation', serverName, prompt: message ?? textIn(request.prompt) ?? '' };
    }
    case 'confirmation': {
      const prompt = message ?? textIn(request.prompt) ?? 'confirmation';
      return { interactionId, kind: 'confirmation', title: title ?? 'confirmation', prompt };
    }
    default:
      return undefined;
  }
}

function questionRequest(interactionId: string, request: JsonObject): InteractionRequest | undefined {
  // An array in the tool input is taken even when it is empty; request.questions is read when
  // there is no array there.
  const native = objectIn(request.input).questions;
  const questions = claudeQuestions(Array.isArray(native) ? native : request.questions);
  const [first] = questions;
  // Entries without text are already gone, so a list such as [{}] ends here as well.
  if (!first) return undefined;
  const prompt = textIn(request.message) ?? first.prompt;
  return { interactionId, kind: 'question', title: textIn(request.title), prompt, questions };
}

/** Their ids are ours: Claude Code tells questions apart by their text, which may be long or the same twice. */
export const claudeQuestions = (questions: unknown): InteractionQuestion[] =>
  listIn(questions).flatMap((entry, index): InteractionQuestion[] => {
    // The text may come under either name, and question wins over prompt. A secret has to be
    // literally true: the string 'true' does not count.
    const { question, prompt = question, header, isSecret, secret, options } = objectIn(entry);
    const text = textIn(question) ?? textIn(prompt);
    // Dropping an entry does not renumber the rest, because the id comes from the place in the
    // native list: [{ question: 'A' }, {}, { question: 'B' }] gives q1 and q3. An id can therefore
    // be traced back to its entry, and the same list gives the same ids again.
    if (!text) return [];
    return [
      present({
        questionId: `q${index + 1}`,
        header: textIn(header),
        prompt: text,
        secret: isSecret === true || secret === true,
        options: Array.isArray(options) ? claudeQuestionOptions(options) : undefined,
      }),
    ];
  });

/**
 * Value and label fill in for each other: { label: 'Blue' } has 'Blue' as both, and { value: 'b' }
 * is labelled 'b'. An option with neither is left out, since there would be nothing to show or to
 * send back.
 */
export const claudeQuestionOptions = (options: readonly unknown[]): NonNullable<InteractionQuestion['options']> =>
  options.flatMap((option) => {
    if (isText(option)) return option ? { value: option, label: option } : [];
    const { value, label, description } = objectIn(option);
    const text = textIn(value) ?? textIn(label);
    return text ? present({ value: text, label: textIn(label) ?? text, description: textIn(description) }) : [];
  });

function permissionRequest(interactionId: string, toolName: string, request: JsonObject): InteractionRequest {
  const input = objectIn(request.input);
  const reason = textIn(request.message) ?? textIn(request.reason);
  // Has to come before the subject is worked out: leaving plan mode is a confirmation, which
  // carries no scopes and so cannot be granted for the session.
  if (toolName === 'ExitPlanMode') {
    const title = textIn(request.title) ?? '';
    // The user agrees to the plan, so has to read it.
    return {
      interactionId,
      kind: 'confirmation',
      subject: 'plan_exit',
      title,
      prompt: reason ?? textIn(input.plan) ?? '',
    };
  }
  // The session scope is offered when Claude Code itself has suggested a rule with that
  // destination. Suggestions for other places, such as 'localSettings', do not count, so those
  // alone leave ['once'].
  const mayLast = sessionPermissionSuggestions(request.permission_suggestions).length > 0;
  const scopes: PermissionScope[] = mayLast ? ['once', 'session'] : ['once'];
  const common = { interactionId, kind: 'permission', reason, scopes } as const;
  // The subject decides which parts of the input are shown: the command and its directory, the
  // path and the proposed diff, or the whole input as text for other tools.
  const subject = claudePermissionSubject(toolName);
  switch (subject) {
    case 'command_execution':
      return { ...common, subject, command: textIn(input.command), workingDirectory: textIn(input.cwd) };
    case 'file_change':
      return {
        ...common,
        subject,
        targetPath: claudeToolPath(input),
        diff: claudeProposedDiff(input),
      };
    default:
      return { ...common, subject, toolName, input: toolInputText(input) };
  }
}

/**
 * Command tools are tested first, then file tools; whatever is neither, such as 'mcp__a__b', is a
 * plain 'tool'.
 */
export function claudePermissionSubject(
  toolName: string,
): Extract<InteractionSubject, 'command_execution' | 'file_change' | 'tool'> {
  if (isClaudeCommandTool(toolName)) return 'command_execution';
  return isClaudeFileTool(toolName) ? 'file_change' : 'tool';
}

/** What Claude Code would remember for the rest of the session. */
export const sessionPermissionSuggestions = (suggestions: unknown): JsonObject[] =>
  listIn(suggestions)
    .filter(isObject)
    .filter(({ destination }) => destination === 'session');
