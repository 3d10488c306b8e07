import { parseJson } from '#pages/kit/page-storage.ts';

/** Times are epoch milliseconds. */
export interface AuthTokens {
  readonly accessToken: string | null;
  readonly refreshToken: string | null;
  readonly expiresAt: number | null;
  /** From when on the access token is renewed before it is used. */
  readonly refreshAt: number | null;
}
export const noTokens: AuthTokens = { accessToken: null, refreshToken: null, expiresAt: null, refreshAt: null };

export interface TokenResponse {
  readonly access_token: string;
  readonly refresh_token?: string;
  /** In seconds. */
  readonly expires_in: number;
}

export function isTokenResponse(value: unknown): value is TokenResponse {
  const { access_token: token, expires_in: lifetime } = Object(value) as Partial<TokenResponse>;
  return typeof token === 'string' && token !== '' && Number.isFinite(lifetime);
}

/** A reply without a refresh token means that the one it was asked with stays good. */
export function tokensOf(reply: TokenResponse, now: number, sentRefreshToken: string | null = null): AuthTokens {
  const lifetime = reply.expires_in * 1000;
  return {
    accessToken: reply.access_token,
    refreshToken: reply.refresh_token || sentRefreshToken,
    expiresAt: now + lifetime,
    refreshAt: now + Math.trunc(lifetime * 0.95),
  };
}

/** The account that a token was given to. */
export function jwtSubject(token: string | null | undefined): string | null {
  const payload = token?.split('.')[1];
  if (payload === undefined) return null;
  try {
    const bytes = Uint8Array.from(atob(payload.replaceAll('-', '+').replaceAll('_', '/')), (c) => c.charCodeAt(0));
    const { sub } = Object(parseJson(new TextDecoder().decode(bytes))) as { sub?: unknown };
    return typeof sub === 'string' ? sub : null;
  } catch {
    return null;
  }
}
