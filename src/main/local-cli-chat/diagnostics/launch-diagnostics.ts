/*
 * Turns runtime inputs and Codex process traffic into diagnostic records and hands them to the
 * sink that the caller passes in. A turn gives one record when its first item shows up and another
 * when it completes; a Codex process gives one for a stderr payload and one for an RPC error on
 * stdout. Nothing is kept here between calls: the caller holds the set of turns already seen and
 * must pass the same one again.
 */
import type { VendorType } from '#shared-types/local-cli-chat/session.ts';
import { cutUnits } from '#app-shared/base/text.ts';
import { sha256Hex } from '../../kit/hash.ts';
import type { RuntimeInput } from '../adapters/unified/runtime-inputs.ts';
import type { LocalCliDiagnostics } from './local-cli-diagnostics.ts';

/** Stands for a session in diagnostics. */
export const computeSessionHash = (nativeSessionId: string): string => sha256Hex(nativeSessionId).slice(0, 16);

interface RuntimeContext {
  vendorType: VendorType;
  runtimeInstanceId: string;
  sessionHash: string;
}

/** Tells when a turn first shows something and when it ends. `turnsSeen` belongs to one runtime. */
export function emitTurnOutputDiagnostics(
  diagnostics: LocalCliDiagnostics,
  inputs: readonly RuntimeInput[],
  context: RuntimeContext,
  turnsSeen: Set<string>,
): void {
  for (const input of inputs) {
    if (input.type === 'turn.completed') {
      const { turnId, status, error } = input;
      const level = status === 'failed' ? 'error' : 'info';
      diagnostics.emit({ level, event: input.type, ...context, turnId, status, error });
    } else if (input.type === 'item.started' || input.type === 'item.delta' || input.type === 'item.completed') {
      const { turnId } = input;
      // A turn with one start and forty deltas gives one record, for whichever input came first.
      // Completion does not take the turn out of the set.
      if (turnsSeen.has(turnId)) continue;
      turnsSeen.add(turnId);
      const itemId = input.type === 'item.delta' ? input.itemId : input.item.itemId;
      diagnostics.emit({ level: 'info', event: 'turn.first_output', ...context, turnId, itemId });
    }
  }
}

/** Reports what goes wrong between the host and a Codex process. */
export function emitCodexProtocolDiagnostics(
  diagnostics: LocalCliDiagnostics,
  { direction, payload }: { direction: 'stdin' | 'stdout' | 'stderr'; payload: unknown },
  context: Omit<RuntimeContext, 'vendorType'>,
): void {
  const runtime = { vendorType: 'codex', ...context } as const;
  if (direction === 'stderr') {
    diagnostics.emit({ level: 'warn', event: 'codex.stderr', ...runtime, stderr: shortened(String(payload)) });
    return;
  }
  // Object() makes an empty object of null or undefined, so such a payload is dropped below
  // instead of throwing here.
  const { id, error } = Object(payload) as { id?: unknown; error?: { code?: unknown; message?: unknown } | null };
  if (direction !== 'stdout' || typeof error?.code !== 'number' || typeof error.message !== 'string') return;
  diagnostics.emit({
    level: 'error',
    event: 'codex.rpc_error',
    ...runtime,
    requestId: id,
    errorCode: error.code,
    errorMessage: shortened(error.message),
    ...('data' in error && { errorDataType: kindOf(error.data) }),
  });
}

const EXCERPT_LENGTH = 2000;
/**
 * The marker comes on top of the limit, so a shortened text can be longer than EXCERPT_LENGTH.
 */
const shortened = (text: string): string =>
  text.length > EXCERPT_LENGTH ? `${cutUnits(text, EXCERPT_LENGTH)}...<truncated>` : text;

/**
 * typeof says "object" for arrays and null alike, so both are told apart first.
 */
const kindOf = (value: unknown): string => (Array.isArray(value) ? 'array' : value === null ? 'null' : typeof value);
