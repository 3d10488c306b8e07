import { parseJson } from '#pages/kit/page-storage.ts';

/** Every failure of a call to the online service. */
export class ApiError extends Error {
  override readonly name = 'ApiError';
  /** 0 when no reply arrived. */
  readonly status: number;
  readonly code: string | null;
  /** The parsed reply, its text, or the failure of the transport. */
  readonly body: unknown;
  /** What the user may read of it. Empty when the message is only for developers. */
  readonly words: string;

  constructor(status: number, code: string | null, message: string, body: unknown, words = status > 0 ? message : '') {
    super(message);
    this.words = words;
    this.status = status;
    this.code = code?.replace(/^Tessimor:/, 'App:') ?? null;
    this.body = body;
  }

  /** What the service adds to some codes, as the seconds to wait. */
  get data(): Readonly<Record<string, unknown>> {
    return envelopeOf(this.body).data ?? {};
  }
}

interface ServiceError {
  readonly code?: string;
  readonly message?: string;
  readonly data?: Record<string, unknown>;
}

export async function apiErrorOf(response: Response, fallbackMessage: string): Promise<ApiError> {
  const text = await response.text().catch(() => '');
  const json = parseJson(text);
  const { code, message } = envelopeOf(json);
  // Some failures are named by their code alone.
  const words = message && message !== code ? message : '';
  return new ApiError(response.status, code ?? null, message || fallbackMessage, json ?? text, words);
}

/** What a failure tells the user, or nothing. */
export function wordsOf(error: unknown): string {
  if (error instanceof ApiError) return error.words;
  return error instanceof Error ? error.message : '';
}

const envelopeOf = (body: unknown): ServiceError => (Object(body) as { error?: ServiceError }).error ?? {};
