import { fetchInTime } from '#pages/kit/fetch-in-time.ts';
import { parseJson } from '#pages/kit/page-storage.ts';
import { serverOrigin } from '#pages/kit/service-origin.ts';
import { useLocale } from '#pages/messages/locale.ts';
import { apiErrorOf } from './api-error.ts';
import { isTokenResponse, type TokenResponse } from './tokens.ts';

export interface Refusal {
  readonly status: number;
  readonly error?: string;
  readonly description?: string;
}
export type GrantAnswer = { readonly reply: TokenResponse } | { readonly refused: Refusal };

/** Asks for tokens. Fails only when no answer came; an answer that is none counts as refused. */
export const requestTokens = (grantType: string, fields: Record<string, string>): Promise<GrantAnswer> =>
  answerOf(post('/api/auth/token', new URLSearchParams({ grant_type: grantType, ...fields })));

export const exchangeWechatCode = (authCode: string): Promise<GrantAnswer> =>
  answerOf(post('/api/wechat/auth/exchange', { auth_code: authCode }));

export async function sendEmailOtp(request: { email: string }): Promise<unknown> {
  const response = await post('/api/auth/email-otp/send', request);
  if (!response.ok) throw await apiErrorOf(response, `Send OTP failed (${response.status})`);
  return parseJson(await response.text());
}

/** Every call of the page waits for a refresh under way, so one that is never answered has to end. */
const answerLimit = 30_000;

function post(path: string, body: URLSearchParams | object): Promise<Response> {
  const content: RequestInit =
    body instanceof URLSearchParams
      ? // What is refused is told to the user in the words of the service.
        { headers: { 'Accept-Language': useLocale().locale.value }, body }
      : { headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) };
  return fetchInTime(serverOrigin + path, { method: 'POST', ...content }, answerLimit);
}

async function answerOf(request: Promise<Response>): Promise<GrantAnswer> {
  const response = await request;
  const reply = parseJson(await response.text());
  if (response.ok && isTokenResponse(reply)) return { reply };
  const { error, error_description: description } = Object(reply) as { error?: string; error_description?: string };
  return { refused: { status: response.status, error, description } };
}
