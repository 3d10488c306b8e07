import type { PermissionMode } from '#shared-types/local-cli-chat/session.ts';
import type { NativeInput, NativeInputMapper } from '../adapters/unified/native-input-mapper.ts';
import type { DispatchError, DispatchOutcome } from '../contract/native-runtime.ts';
import type { ComposerCommandCall, MessageOwner } from '../contract/ports.ts';
import { NoAnswer, ProcessGone } from '../runtime/agent-link.ts';
import type { SessionRuntimeRecord } from './runtime-record.ts';
import { NotTaken, type QueuedMessage } from './session-input-queue.ts';

/** What a message needs when its turn comes. */
export interface DispatchContext {
  owner: MessageOwner;
  draftId?: string;
  presentation?: 'internal_control';
  command?: ComposerCommandCall;
}

export interface MessageDispatchOptions {
  nativeInputMapper: Pick<NativeInputMapper<MessageOwner>, 'map'>;
  resolveDefaultPermissionMode(): Promise<PermissionMode>;
}

/** What becomes of a message when its turn has come. */
export class MessageDispatch {
  readonly #options: MessageDispatchOptions;

  constructor(options: MessageDispatchOptions) {
    this.#options = options;
  }

  /** Answers how to hand the message over, or how it is refused. */
  async prepare(
    record: SessionRuntimeRecord,
    { operationId, parts, context }: QueuedMessage<DispatchContext>,
  ): Promise<() => Promise<DispatchOutcome | undefined>> {
    const { owner, draftId, presentation, command } = context;
    const { vendorType, session } = record;
    if (command && !(await command.isAvailable())) return refused({ category: 'protocol', code: EXPIRED_COMMAND });
    const input = await this.#options.nativeInputMapper.map({
      vendorType,
      session,
      operationId,
      owner,
      parts,
      ...(draftId !== undefined && { draftId }),
      ...(command?.claudeSkill && { claudeSkill: command.claudeSkill }),
      ...(command?.codexSkill && { codexSkill: command.codexSkill }),
    });
    if (!input.ok) {
      const { category, code = 'unsupported_capability', retryable, details } = input.error;
      return refused({ category, code, retryable, ...(details && { details }) });
    }
    return () => handOver(record, { ...input.data, ...(presentation && { presentation }) });
  }

  async followAccountMode(record: SessionRuntimeRecord): Promise<void> {
    const accountMode = await this.#options.resolveDefaultPermissionMode();
    if (accountMode === record.accountModeAtStart) return;
    delete record.accountModeAtStart;
    record.permission.requestForNextTurn(accountMode);
  }
}

const EXPIRED_COMMAND = 'composer_command_expired';

async function handOver(
  record: SessionRuntimeRecord,
  input: NativeInput & { presentation?: 'internal_control' },
): Promise<DispatchOutcome | undefined> {
  const mode = record.permission.beginNextTurnMode();
  try {
    const outcome = await record.ask((runtime) => runtime.sendNative(input, mode, () => record.turnRuns));
    if (!outcome) record.permission.rejectNextTurnMode(mode);
    if (outcome?.status === 'acceptance_unknown') record.doubtProcess();
    return outcome;
  } catch (failure) {
    record.permission.rejectNextTurnMode(mode);
    // The end of the process settles its messages, and may still wait behind what it said last.
    if (failure instanceof ProcessGone) await record.inputsApplied();
    const mayHaveIt = failure instanceof ProcessGone || failure instanceof NoAnswer;
    throw !mayHaveIt && record.doubtProcess() ? new NotTaken() : failure;
  }
}

const refused =
  (error: Omit<DispatchError, 'retryable'> & { retryable?: boolean }) => async (): Promise<DispatchOutcome> => ({
    status: 'rejected',
    error: { retryable: false, ...error },
  });
