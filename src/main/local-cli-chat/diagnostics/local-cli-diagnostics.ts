import type { PersistenceMode, VendorType } from '#shared-types/local-cli-chat/session.ts';

export interface DiagnosticRecord {
  level: 'debug' | 'info' | 'warn' | 'error';
  /** Dotted and in lower case: "process.launch.started". */
  event: string;
  vendorType?: VendorType;
  status?: string;
  durationMs?: number;
  exitCode?: number | null;
  signal?: string | null;
  expected?: boolean;
  error?: unknown;
  [field: string]: unknown;
}

interface RuntimeRecord {
  vendorType: VendorType;
  runtimeInstanceId: string;
  sessionHash: string;
  operationId?: string;
}

/** One step of a message on its way from the agent to the published events. */
export interface TraceRecord extends RuntimeRecord {
  layer: 'native' | 'adapter' | 'unified';
  direction?: 'stdin' | 'stdout' | 'stderr';
  payload: unknown;
}

/** One native event and what became of it. */
export interface ConversionRecord extends RuntimeRecord {
  sequence: number;
  source: unknown;
  events: readonly unknown[];
}

/** Where the local chat tells what happens inside it. A sink must not throw: nothing may fail for being reported. */
export interface LocalCliDiagnostics {
  emit(record: DiagnosticRecord): void;
  trace(record: TraceRecord): void;
  conversion(record: ConversionRecord): void;
  /** Puts the sink's logs into a folder of a support bundle and names them. */
  snapshotSupportLogs(directory: string): Promise<string[]>;
  close?(): void;
}

export const noopLocalCliDiagnostics: LocalCliDiagnostics = {
  emit: () => {},
  trace: () => {},
  conversion: () => {},
  snapshotSupportLogs: async () => [],
};

/** Traces hold what users and agents say, so only a sink for lasting sessions gets them. */
export const isTraced = (sink: LocalCliDiagnostics, mode: PersistenceMode): boolean =>
  sink !== noopLocalCliDiagnostics && mode === 'persistent';

/** The sink for a launch. Of temporary sessions it hears nothing by which they could be told. */
export function diagnosticsForPersistence(sink: LocalCliDiagnostics, mode: PersistenceMode): LocalCliDiagnostics {
  if (sink === noopLocalCliDiagnostics || mode === 'persistent') return sink;
  return redacted(sink, (error) => shortErrorCode(error) ?? 'operation_failed');
}

/** The sink for the execution of a temporary session, whose failures may quote the user. */
export const redactingDiagnostics = (sink: LocalCliDiagnostics): LocalCliDiagnostics =>
  redacted(sink, () => 'operation_failed');

function redacted(sink: LocalCliDiagnostics, errorCodeOf: (error: unknown) => string): LocalCliDiagnostics {
  return {
    ...noopLocalCliDiagnostics,
    emit({ level, event, vendorType, status, durationMs, exitCode, signal, expected, error }) {
      sink.emit({
        level,
        event,
        ...(vendorType && { vendorType }),
        ...(typeof status === 'string' && { status }),
        ...(typeof durationMs === 'number' && { durationMs }),
        ...(typeof exitCode === 'number' && { exitCode }),
        ...(typeof signal === 'string' && { signal }),
        ...(typeof expected === 'boolean' && { expected }),
        ...(error !== undefined && { errorCode: errorCodeOf(error) }),
      });
    },
  };
}

/** The word by which a failure can be told without quoting it: its code, else a message that is a single word. */
export function shortErrorCode(failure: unknown): string | undefined {
  const { code, message } = Object(failure) as { code?: unknown; message?: unknown };
  const text = typeof code === 'string' ? code : failure instanceof Error ? message : undefined;
  return typeof text === 'string' && /^[\w.:-]{1,100}$/.test(text) ? text : undefined;
}
