import { OutdatedError } from '#app-shared/base/scope.ts';
import { wordsOf } from '#pages/auth/index.ts';
import { uiToast } from '#pages/kit/ui-feedback.ts';

/** In the service's own words where it has some. Nobody hears of what an account that has left was doing. */
export function tellFailure(error: unknown, otherwise: string): void {
  if (error instanceof OutdatedError) return;
  uiToast.error(wordsOf(error) || otherwise);
}
