/** The system's word for what went wrong ("ENOENT"), or an empty text. */
export function errorCode(error: unknown): string {
  const code = (error as { code?: unknown } | null | undefined)?.code;
  return typeof code === 'string' ? code : '';
}

export const errorMessage = (error: unknown): string => (error instanceof Error ? error.message : String(error));

export const isMissingFile = (error: unknown): boolean => ['ENOENT', 'ENOTDIR'].includes(errorCode(error));

/** Callers tell its kinds apart by the code. */
export class CodedError<Code extends string> extends Error {
  readonly code: Code;

  constructor(code: Code, options?: ErrorOptions) {
    super(code, options);
    this.code = code;
  }
}
