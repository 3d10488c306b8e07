import type { InteractionRequest } from '#shared-types/local-cli-chat/messages.ts';
import { type JsonObject, objectIn, textIn } from '../../kit/json.ts';
import {
  sessionPermissionSuggestions,
  toClaudeInteractionRequest,
} from '../adapters/unified/claude/claude-interactions.ts';
import type { NativeInteraction } from '../contract/native-runtime.ts';
import { type ClaudePrompt, refuseClaudeRequest, toClaudeControlResponse, wantsForm } from './native-interactions.ts';

export interface ClaudePromptOptions {
  runtimeInstanceId: string;
  ask: (interaction: NativeInteraction) => Promise<InteractionRequest>;
  /** Claude Code does not wait for the answer any more. */
  cancel: (requestId: string) => void;
  /** Writes the answer to Claude Code. */
  answer: (response: JsonObject) => Promise<void>;
  /** Shows the prompt in the conversation, or closes it there. */
  show: (request: InteractionRequest, opened: boolean) => void;
  mayLeavePlans: () => boolean;
  /** Whether the user has handed this file over. */
  isAttached: (path: string) => boolean;
  onAnswerFailed: (error: unknown) => void;
}

/** What Claude Code asks while it works. Every question gets an answer: without one it would wait for ever. */
export class ClaudePrompts {
  readonly #options: ClaudePromptOptions;
  readonly #open = new Map<string, { ofSubagent: boolean; isAwaited: boolean }>();

  constructor(options: ClaudePromptOptions) {
    this.#options = options;
  }

  take(requestId: string, line: JsonObject): void {
    const native = objectIn(line.request);
    const request = wantsForm(native.requested_schema) ? undefined : toClaudeInteractionRequest(requestId, line);
    if (!request) return this.#refuse(requestId, native);
    const permissionSuggestions = sessionPermissionSuggestions(native.permission_suggestions);
    const prompt = { requestId, native, request, permissionSuggestions };
    const isPlan = request.kind === 'confirmation' && request.subject === 'plan_exit';
    if (isPlan && this.#options.mayLeavePlans()) {
      return this.#write(toClaudeControlResponse(prompt, { kind: 'confirmation', confirmed: true }));
    }
    const path = native.tool_name === 'Read' ? textIn(objectIn(native.input).file_path) : undefined;
    if (request.kind === 'permission' && path && this.#options.isAttached(path)) {
      return this.#write(toClaudeControlResponse(prompt, { kind: 'permission', decision: 'allow_once' }));
    }
    this.#ask(prompt);
  }

  /** Claude Code takes a question back. */
  withdraw(requestId: string): void {
    const entry = this.#open.get(requestId);
    if (!entry) return;
    entry.isAwaited = false;
    this.#options.cancel(requestId);
  }

  /** Subagents in the background go on when the turn has ended. */
  endTurn(): void {
    for (const [requestId, { ofSubagent }] of this.#open) if (!ofSubagent) this.withdraw(requestId);
  }

  endAll(): void {
    for (const requestId of this.#open.keys()) this.withdraw(requestId);
  }

  #ask(prompt: ClaudePrompt): void {
    const { runtimeInstanceId, ask, answer, show } = this.#options;
    const { requestId, native, request } = prompt;
    const entry = { ofSubagent: textIn(native.agent_id) !== undefined, isAwaited: true };
    let published: InteractionRequest | undefined;
    this.#open.set(requestId, entry);
    const close = (): void => {
      if (this.#open.delete(requestId) && published) show(published, false);
    };
    const giveUp = (): void => {
      close();
      if (entry.isAwaited) this.#refuse(requestId, native);
    };
    const shown = ask({
      runtimeInstanceId,
      nativeRequestId: requestId,
      request,
      async respond(response) {
        await answer(toClaudeControlResponse(prompt, response));
        close();
      },
      expire: giveUp,
    });
    shown.then((registered) => {
      if (!this.#open.has(requestId)) return;
      published = registered;
      show(registered, true);
    }, giveUp);
  }

  #refuse(requestId: string, native: JsonObject): void {
    const response = refuseClaudeRequest(requestId, native);
    if (response) this.#write(response);
  }

  #write(response: JsonObject): void {
    this.#options.answer(response).catch(this.#options.onAnswerFailed);
  }
}
