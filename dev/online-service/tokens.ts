import { createHmac, randomBytes, randomUUID, timingSafeEqual } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { stableId } from './records/ids.ts';

export interface TokenReply {
  access_token: string;
  refresh_token: string;
  expires_in: number;
}

export interface TokenOptions {
  accessTokenSeconds?: number;
  /** Keeps the sign-ins between two runs. */
  sessionsFile?: string;
}

interface Claims {
  sub: string;
  email: string;
  exp: number;
  /** Of the sign-in, which its refresh tokens begin with. */
  sid: string;
}

/** Gives out access and refresh tokens. A refresh token is good until its successor is used: a reply may be lost. */
export class Tokens {
  readonly #key = randomBytes(32);
  readonly #accessTokenSeconds: number;
  readonly #sessionsFile?: string;
  /** Refresh token to e-mail address. */
  readonly #sessions: Map<string, string>;
  readonly #predecessors = new Map<string, string>();

  constructor({ accessTokenSeconds = 3600, sessionsFile }: TokenOptions) {
    this.#accessTokenSeconds = accessTokenSeconds;
    this.#sessionsFile = sessionsFile;
    const stored = sessionsFile && existsSync(sessionsFile) ? readFileSync(sessionsFile, 'utf8') : '[]';
    this.#sessions = new Map(JSON.parse(stored) as [string, string][]);
  }

  signIn(email: string, sid: string = randomUUID()): TokenReply {
    const expires_in = this.#accessTokenSeconds;
    const exp = Date.now() / 1000 + expires_in;
    const claims: Claims & { jti: string } = { sub: accountIdOf(email), email, exp, sid, jti: randomUUID() };
    const content = `${encode({ alg: 'HS256', typ: 'JWT' })}.${encode(claims)}`;
    const refresh_token = `${sid}.${randomBytes(24).toString('base64url')}`;
    this.#sessions.set(refresh_token, email);
    this.#save();
    return { access_token: `${content}.${this.#sign(content)}`, refresh_token, expires_in };
  }

  /** Nothing when the refresh token is unknown, used up or revoked. */
  refresh(refreshToken: string): TokenReply | undefined {
    const email = this.#sessions.get(refreshToken);
    if (email === undefined) return undefined;
    this.#sessions.delete(this.#predecessors.get(refreshToken) ?? '');
    this.#predecessors.delete(refreshToken);
    const reply = this.signIn(email, refreshToken.split('.')[0]);
    this.#predecessors.set(reply.refresh_token, refreshToken);
    return reply;
  }

  /** The e-mail address behind an access token that is still good. */
  verify(accessToken: string): string | undefined {
    return this.#read(accessToken)?.email;
  }

  #read(accessToken: string): Claims | undefined {
    const [head, payload = '', signature = ''] = accessToken.split('.');
    const given = Buffer.from(signature);
    const expected = Buffer.from(this.#sign(`${head}.${payload}`));
    if (given.length !== expected.length || !timingSafeEqual(given, expected)) return undefined;
    const claims = JSON.parse(Buffer.from(payload, 'base64url').toString()) as Claims;
    return claims.exp * 1000 > Date.now() ? claims : undefined;
  }

  /** Ends the sign-in that the access token belongs to. Those on other devices go on. */
  signOut(accessToken: string): void {
    const sid = this.#read(accessToken)?.sid;
    for (const token of this.#sessions.keys()) if (token.startsWith(`${sid}.`)) this.#sessions.delete(token);
    this.#save();
  }

  /** Refuses every refresh token that the account holds. */
  revoke(email: string): void {
    for (const [token, owner] of this.#sessions) if (owner === email) this.#sessions.delete(token);
    this.#save();
  }

  #save(): void {
    if (this.#sessionsFile) writeFileSync(this.#sessionsFile, JSON.stringify([...this.#sessions]), { mode: 0o600 });
  }

  #sign(content: string): string {
    return createHmac('sha256', this.#key).update(content).digest('base64url');
  }
}

export const accountIdOf = (email: string): string => stableId('account', email);

const encode = (value: unknown): string => Buffer.from(JSON.stringify(value)).toString('base64url');
