import type { Codec } from '#shared-types/codec.ts';

export class PreferencesError extends Error {
  override readonly name = 'PreferencesError';
  readonly code: string;

  constructor(code: string, options?: ErrorOptions) {
    super(code, options);
    this.code = code;
  }
}

/** Whoever asked for what does not fit is told so by a code. */
export const parserFor =
  <T>(codec: Codec<T>, code: string) =>
  (value: unknown): T => {
    const parsed = codec.safeParse(value);
    if (parsed.success) return parsed.data;
    throw new PreferencesError(code, { cause: parsed.error });
  };
