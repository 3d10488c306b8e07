import type katex from 'katex';

let loading: Promise<typeof katex> | undefined;

/** Loaded with the first formula. A load that fails is tried again with the next one. */
export function loadMathTypesetter(): Promise<typeof katex> {
  loading ??= Promise.all([import('katex'), import('katex/dist/katex.min.css')]).then(
    ([module]) => module.default,
    (error: unknown) => {
      loading = undefined;
      throw error;
    },
  );
  return loading;
}
