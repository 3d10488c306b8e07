/** The system's word for what went wrong ("ENOENT"), or an empty text. */
export function errorCode(error: unknown): string {
  const code = (error as { code?: unknown } | null | undefined)?.code;
  return typeof code === 'string' ? code : '';
}

export const errorMessage = (error: unknown): string => (error instanceof Error ? error.message : String(error));

export const isMissingFile = (error: unknown): boolean => ['ENOENT', 'ENOTDIR'].includes(errorCode(error));
