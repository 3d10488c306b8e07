import { defineCodec, oneOf, record, textValue, type Validator } from '#shared-types/codec.ts';
import type { AskDaemon, DaemonAddress, DaemonAnswer } from '../daemon/index.ts';

export interface DaemonLink {
  readonly ask: AskDaemon;
  /** Read for every request: daemon and token may be new ones. */
  address(): DaemonAddress;
}

/** The body of a successful answer when it has exactly this form. */
export const successOf =
  <T>(form: Validator<T>) =>
  (answer: DaemonAnswer): T | undefined => {
    if (answer.kind !== 'response' || answer.status !== 200) return undefined;
    const body = defineCodec(form).safeParse(answer.body);
    return body.success ? body.data : undefined;
  };

const refusalCodec = defineCodec(record({ ok: oneOf(false), error: record({ code: textValue() }) }));

/** Status and code of a refusal: "409 source_conflict". */
export function refusalOf(answer: DaemonAnswer): string | undefined {
  const refusal = refusalCodec.safeParse(answer.kind === 'response' ? answer.body : undefined);
  return answer.kind === 'response' && refusal.success ? `${answer.status} ${refusal.data.error.code}` : undefined;
}
