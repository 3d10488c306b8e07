/** The codes that the host reads out of a failed turn. */
export type FailureCode =
  | 'bridge_route_invalid'
  | 'bridge_upstream_unavailable'
  | 'bridge_conversion_failed'
  | 'bridge_response_too_large'
  | 'upstream_authentication_failed'
  | 'upstream_billing_error'
  | 'rate_limit_exceeded'
  | 'upstream_model_unavailable'
  | 'upstream_invalid_request'
  | 'upstream_service_unavailable';

interface FailureOptions {
  status?: number;
  headers?: Record<string, string>;
  /** Sent as it stands, for a failure that Claude Code itself knows by its wording. */
  unmarked?: boolean;
}

/** Claude Code would try for minutes, also where waiting mends nothing. */
export const NOT_AGAIN = { headers: { 'x-should-retry': 'false' } };

const SHORTEST_KEY = 8;
const DEFAULT_STATUS: Partial<Record<FailureCode, number>> = {
  bridge_upstream_unavailable: 502,
  bridge_response_too_large: 502,
  upstream_service_unavailable: 502,
};
const ERROR_TYPES: Record<number, string> = {
  400: 'invalid_request_error',
  401: 'authentication_error',
  402: 'billing_error',
  403: 'permission_error',
  404: 'not_found_error',
  413: 'request_too_large',
  429: 'rate_limit_error',
  503: 'overloaded_error',
  529: 'overloaded_error',
};

export class BridgeFailure extends Error {
  override readonly name = 'BridgeFailure';
  readonly code: FailureCode;
  readonly status: number;
  readonly headers: Record<string, string>;
  readonly #unmarked: boolean;

  constructor(code: FailureCode, message: string, { status, headers = {}, unmarked = false }: FailureOptions = {}) {
    super(message);
    this.code = code;
    this.status = status ?? DEFAULT_STATUS[code] ?? 400;
    this.headers = headers;
    this.#unmarked = unmarked;
  }

  /** Providers like to repeat the key that they refuse. Local ones take any short word for a key, which is no secret. */
  hide(key: string): this {
    if (key.length >= SHORTEST_KEY) this.message = this.message.replaceAll(key, '[redacted]');
    return this;
  }

  /** The answer of the Messages protocol, with the mark that tells the host what failed. */
  get body() {
    // Claude Code adds advice of its own behind the message; the line break keeps it out of the mark.
    const marked = `varlune_bridge:${this.code}: ${JSON.stringify({ upstream_message: this.message })}\n`;
    const type = ERROR_TYPES[this.status] ?? (this.status < 500 ? 'invalid_request_error' : 'api_error');
    return { type: 'error', error: { type, message: this.#unmarked ? this.message : marked } };
  }
}

/** What a provider said when it refused a request, in one of the many forms that providers use. */
export interface Refusal {
  message: string;
  code?: string;
  /** The member of the request that it objects to. */
  parameter?: string;
}

export function readRefusal(text: string): Refusal {
  const value = parseJson(text);
  const error = recordOf(recordOf(value)?.['error'] ?? (Array.isArray(value) ? recordOf(value[0])?.['error'] : value));
  const { message, detail, code, type, param } = error ?? {};
  const said = message ?? detail ?? recordOf(value)?.['error'];
  return {
    message: typeof said === 'string' ? said : said ? JSON.stringify(said) : plainText(text),
    code: [code, type].find((name) => typeof name === 'string'),
    parameter: typeof param === 'string' ? param : undefined,
  };
}

const CONTEXT_LIMIT =
  /context.?(length|window|limit)|maximum context|too many tokens|prompt is too long|input token count/i;

export function upstreamFailure(status: number, refusal: Refusal, headers: Record<string, string> = {}): BridgeFailure {
  const { message, code = '' } = refusal;
  if ((status === 400 || status === 413) && CONTEXT_LIMIT.test(`${code} ${message}`)) {
    // Claude Code compacts the conversation and goes on when it reads the first words.
    const text = `prompt is too long: context length exceeded. ${message}`;
    return new BridgeFailure('upstream_invalid_request', text, { status: 400, unmarked: true });
  }
  const failureCode = code === 'insufficient_quota' ? 'upstream_billing_error' : codeOfStatus(status);
  const isFinal = failureCode === 'upstream_authentication_failed' || failureCode === 'upstream_billing_error';
  return new BridgeFailure(failureCode, message, { status, ...(isFinal ? NOT_AGAIN : { headers }) });
}

const STATUS_OF_CODE: Record<string, number> = {
  rate_limit_exceeded: 429,
  insufficient_quota: 429,
  context_length_exceeded: 400,
  invalid_prompt: 400,
};

/** A failure in the middle of a stream comes without a status. */
export function failureInStream(event: string): BridgeFailure {
  const refusal = readRefusal(event);
  return upstreamFailure(STATUS_OF_CODE[refusal.code ?? ''] ?? 500, refusal);
}

function codeOfStatus(status: number): FailureCode {
  if (status === 402) return 'upstream_billing_error';
  if (status >= 401 && status <= 403) return 'upstream_authentication_failed';
  if (status === 404) return 'upstream_model_unavailable';
  if (status === 429) return 'rate_limit_exceeded';
  return status < 500 ? 'upstream_invalid_request' : 'upstream_service_unavailable';
}

export const recordOf = (value: unknown): Record<string, unknown> | undefined =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, unknown>) : undefined;

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Proxies in between answer with whole pages. */
function plainText(page: string): string {
  const [start = '', ...tags] = page.split('<');
  const texts = [start];
  let hiddenIn: string | undefined;
  for (const tag of tags) {
    const name = /^\/?\w{0,9}/.exec(tag)![0].toLowerCase();
    if (hiddenIn === undefined && /^(style|script)$/.test(name)) hiddenIn = name;
    else if (name === `/${hiddenIn}`) hiddenIn = undefined;
    if (hiddenIn === undefined) texts.push(tag.slice(tag.indexOf('>') + 1));
  }
  return texts.join(' ').replace(/\s+/g, ' ').trim();
}
