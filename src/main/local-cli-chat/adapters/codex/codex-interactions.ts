import type {
  InteractionQuestion,
  InteractionRequest,
  InteractionResponse,
  PermissionScope,
} from '#shared-types/local-cli-chat/messages.ts';
import { type JsonObject, listIn, objectIn, textIn } from '../../../kit/json.ts';
import { commandInShell, toolInputText } from '../native-values.ts';
import type { CodexRequestId, CodexServerRequest } from './json-rpc-connection.ts';

/** Something that Codex asks the user in the middle of its work. */
export interface CodexInteraction {
  nativeRequestId: CodexRequestId;
  threadId: string;
  turnId?: string;
  /** The step that waits for the answer. */
  itemId?: string;
  request: InteractionRequest;
  /** The user's answer in the form that Codex expects. */
  toResult(response: InteractionResponse): JsonObject;
}

type Reading = Pick<CodexInteraction, 'request' | 'toResult'>;

const readers: Readonly<Record<string, (params: JsonObject, interactionId: string) => Reading>> = {
  'item/commandExecution/requestApproval': (params, interactionId) => ({
    request: {
      ...permission(params, interactionId),
      subject: 'command_execution',
      command: commandInShell(textIn(params.command)),
      workingDirectory: textIn(params.cwd),
    },
    toResult: (response) => ({ decision: DECISIONS[decisionOf(response)] }),
  }),
  'item/fileChange/requestApproval': (params, interactionId) => ({
    request: {
      ...permission(params, interactionId),
      subject: 'file_change',
      targetPath: textIn(params.grantRoot),
    },
    toResult: (response) => ({ decision: DECISIONS[decisionOf(response)] }),
  }),
  'item/permissions/requestApproval': (params, interactionId) => ({
    request: { ...permission(params, interactionId), subject: 'permission_profile' },
    toResult(response) {
      const decision = decisionOf(response);
      return {
        permissions: decision === 'deny' ? {} : objectIn(params.permissions),
        scope: decision === 'allow_session' ? 'session' : 'turn',
      };
    },
  }),
  'item/tool/requestUserInput'(params, interactionId) {
    required(textIn(params.turnId));
    const native = required(Array.isArray(params.questions) && params.questions).map(objectIn);
    const questions = native.map(toQuestion);
    return {
      request: { interactionId, kind: 'question', prompt: questions[0]?.prompt ?? '', questions },
      toResult(response) {
        if (response.kind !== 'question') throw mismatch();
        const answers = response.answers.map(({ questionId, values }) => {
          const at = questions.findIndex((question) => question.questionId === questionId);
          return [native[at]?.id, { answers: values }];
        });
        return { answers: Object.fromEntries(answers) as JsonObject };
      },
    };
  },
  'mcpServer/elicitation/request': (params, interactionId) => {
    const { codex_approval_kind: kind, tool_params: input } = objectIn(params._meta);
    return kind === 'mcp_tool_call'
      ? toolCall(params, interactionId, objectIn(input))
      : elicitation(params, interactionId);
  },
};

/** Codex asks in the name of the server whether it may call one of its tools. */
function toolCall({ serverName, message }: JsonObject, interactionId: string, input: JsonObject): Reading {
  const [, tool] = /tool "(.+)"/.exec(textIn(message) ?? '') ?? [];
  return {
    request: {
      interactionId,
      kind: 'permission',
      subject: 'tool',
      scopes: ['once'],
      toolName: [textIn(serverName), tool].filter(Boolean).join(' · '),
      input: toolInputText(input),
    },
    toResult: (response) => elicitationResult(decisionOf(response) === 'deny' ? 'decline' : 'accept'),
  };
}

function elicitation(params: JsonObject, interactionId: string): Reading {
  return {
    request: {
      interactionId,
      kind: 'mcp_elicitation',
      serverName: required(textIn(params.serverName)),
      prompt: required(textIn(params.message)),
    },
    toResult(response) {
      if (response.kind !== 'mcp_elicitation') throw mismatch();
      return elicitationResult(response.action);
    },
  };
}

export const isCodexInteraction = ({ method }: CodexServerRequest): boolean => Object.hasOwn(readers, method);

export function toCodexInteraction({ method, params, id }: CodexServerRequest): CodexInteraction {
  const read = required(readers[method]);
  const threadId = required(textIn(params.threadId));
  const about = { threadId, turnId: textIn(params.turnId), itemId: textIn(params.itemId) };
  return { nativeRequestId: id, ...about, ...read(params, String(id)) };
}

/** The files that a step is going to change, with the new name of one that is moved. */
export const changedPathsOf = ({ changes }: JsonObject): string[] =>
  listIn(changes).flatMap((change) => {
    const { path, kind } = objectIn(change);
    return [path, objectIn(kind).move_path].flatMap((name) => textIn(name) ?? []);
  });

/** An MCP server may want a form filled in. Nobody can do that here, so it need not be shown. */
export function resultWithoutUser({ method, params }: CodexServerRequest): JsonObject | undefined {
  const wantsInput = listIn(objectIn(params.requestedSchema).required).length > 0;
  return method === 'mcpServer/elicitation/request' && wantsInput ? elicitationResult('decline') : undefined;
}

const elicitationResult = (action: 'accept' | 'decline'): JsonObject => ({
  action,
  content: action === 'accept' ? {} : null,
  _meta: null,
});

const DECISIONS = { allow_once: 'accept', allow_session: 'acceptForSession', deny: 'decline' } as const;

function decisionOf(response: InteractionResponse): keyof typeof DECISIONS {
  if (response.kind !== 'permission') throw mismatch();
  return response.decision;
}

const permission = (params: JsonObject, interactionId: string) => ({
  interactionId,
  kind: 'permission' as const,
  reason: textIn(params.reason),
  scopes: decisionScopes(params.availableDecisions),
});

function decisionScopes(available: unknown): PermissionScope[] {
  if (!Array.isArray(available)) return ['once', 'session'];
  const scopes: PermissionScope[] = [];
  if (available.includes('accept')) scopes.push('once');
  if (available.includes('acceptForSession')) scopes.push('session');
  return scopes;
}

/** The host's own ids: those of Codex may be long or come twice. */
function toQuestion(native: JsonObject, index: number): InteractionQuestion {
  // Without it the answer would reach nobody.
  required(textIn(native.id));
  return {
    questionId: `question-${index + 1}`,
    header: textIn(native.header),
    prompt: required(textIn(native.question)),
    secret: native.isSecret === true,
    options: Array.isArray(native.options) ? native.options.map(toOption) : undefined,
  };
}

function toOption(native: unknown) {
  const { label: text, description } = objectIn(native);
  const label = required(textIn(text));
  return { value: label, label, description: textIn(description) };
}

function required<T>(value: T | undefined | false): T {
  if (!value) throw new Error('Invalid Codex interaction payload');
  return value;
}

const mismatch = (): Error => new Error('interaction_response_mismatch');
