import type { PermissionMode } from '#shared-types/local-cli-chat/session.ts';

/**
 * The modes in the words of the agents. Under "on-request" Codex asks only when it has to leave its sandbox, so the
 * middle mode needs one.
 */
const modes = {
  ask: {
    claude: 'default',
    approvalPolicy: 'untrusted',
    threadSandbox: 'danger-full-access',
    turnSandbox: 'dangerFullAccess',
  },
  auto_safe: {
    claude: 'acceptEdits',
    approvalPolicy: 'on-request',
    threadSandbox: 'workspace-write',
    turnSandbox: 'workspaceWrite',
  },
  full_access: {
    claude: 'bypassPermissions',
    approvalPolicy: 'never',
    threadSandbox: 'danger-full-access',
    turnSandbox: 'dangerFullAccess',
  },
} as const satisfies Record<PermissionMode, object>;

export type ClaudePermissionMode = (typeof modes)[PermissionMode]['claude'];

export const claudePermissionMode = (mode: PermissionMode): ClaudePermissionMode => modes[mode].claude;

/** For the start or resume of a thread. */
export function codexApprovalPolicy(mode: PermissionMode) {
  const { approvalPolicy, threadSandbox } = modes[mode];
  return { approvalPolicy, sandboxPolicy: threadSandbox };
}

/** For a turn in another mode than the one before. */
export function codexTurnPermissionSettings(mode: PermissionMode) {
  const { approvalPolicy, turnSandbox } = modes[mode];
  return { approvalPolicy, sandboxPolicy: { type: turnSandbox } };
}

interface PermissionModeListeners {
  onSelected?: (mode: PermissionMode) => void;
  onApplied?: (mode: PermissionMode) => void;
}

/** Keeps apart the mode that the user wants for the next turn and the one that the agent has confirmed. */
export class PermissionModeState {
  readonly #listeners: PermissionModeListeners;
  #applied: PermissionMode;
  #selected: PermissionMode;
  #applying: PermissionMode | undefined;

  constructor(initial: PermissionMode = 'ask', listeners: PermissionModeListeners = {}) {
    this.#applied = initial;
    this.#selected = initial;
    this.#listeners = listeners;
  }

  requestForNextTurn(mode: PermissionMode): void {
    if (mode === this.#selected) return;
    this.#selected = mode;
    this.#listeners.onSelected?.(mode);
  }

  getAppliedMode(): PermissionMode {
    return this.#applied;
  }

  getModeForNextTurn(): PermissionMode {
    return this.#selected;
  }

  /** The mode to send with the next message. */
  beginNextTurnMode(): PermissionMode {
    this.#applying = this.#selected === this.#applied ? undefined : this.#selected;
    return this.#selected;
  }

  confirmNextTurnMode(mode: PermissionMode): void {
    if (mode !== (this.#applying ?? this.#selected)) throw new Error('permission_mode_confirmation_mismatch');
    this.#applying = undefined;
    if (mode === this.#applied) return;
    this.#applied = mode;
    this.#listeners.onApplied?.(mode);
  }

  /** The message was not sent; the user's choice stands. */
  rejectNextTurnMode(mode: PermissionMode): void {
    if (mode === this.#applying) this.#applying = undefined;
  }
}

/**
 * The mode that a running agent is in, as far as the host can be sure. It is unknown from the moment a change is sent
 * until the agent confirms it: a late or lost answer must not leave the agent freer than the user believes.
 */
export class AgentPermissionMode {
  #confirmed: PermissionMode | undefined;

  constructor(launchedIn: PermissionMode) {
    this.#confirmed = launchedIn;
  }

  /** Whether the next message can go out without sending this mode first. */
  isIn(mode: PermissionMode): boolean {
    return mode === this.#confirmed;
  }

  /** Also for a new choice of the user, after the agent may have changed its mode by itself. */
  doubt(): void {
    this.#confirmed = undefined;
  }

  confirm(mode: PermissionMode): void {
    this.#confirmed = mode;
  }
}
