import type { Codec } from '#shared-types/codec.ts';
import { CodedError } from '../../../kit/errors.ts';

export class PreferencesError extends CodedError<string> {
  override readonly name = 'PreferencesError';
}

/** Whoever asked for what does not fit is told so by a code. */
export const parserFor =
  <T>(codec: Codec<T>, code: string) =>
  (value: unknown): T => {
    const parsed = codec.safeParse(value);
    if (parsed.success) return parsed.data;
    throw new PreferencesError(code, { cause: parsed.error });
  };
