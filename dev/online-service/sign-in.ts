import { createHash, randomBytes, randomInt } from 'node:crypto';
import { jsonReply, redirectReply, type Reply } from '../kit/reply.ts';
import type { Routes, ServiceCall } from './routes.ts';
import type { Tokens } from './tokens.ts';

export interface SignInCode {
  email: string;
  code: string;
}

/** What a grant may carry; the type tells which of them. */
interface Grant {
  grant_type: string;
  email?: string;
  code?: string;
  code_verifier?: string;
  refresh_token?: string;
}

const WRONG_CODE = { en: 'The code is not right.', 'zh-Hans': '验证码不正确。' };
const GOOGLE_USER = 'google.user@example.com';

/** `onCode` is the mailbox of everybody who signs in. */
export function signInRoutes(tokens: Tokens, onCode: (sent: SignInCode) => void): Routes<ServiceCall> {
  const sentCodes = new Map<string, string>();
  /** Code of the Google sign-in to the challenge that its verifier has to meet. */
  const challenges = new Map<string, string>();

  const grants: Record<string, (grant: Grant, language: keyof typeof WRONG_CODE) => Reply> = {
    'urn:varlune:email_otp'({ email = '', code }, language) {
      if (!code || sentCodes.get(email) !== code) return refuse('invalid_grant', WRONG_CODE[language]);
      sentCodes.delete(email);
      return jsonReply(200, tokens.signIn(email));
    },
    'urn:varlune:google'({ code = '', code_verifier = '' }) {
      const challenge = createHash('sha256').update(code_verifier).digest('base64url');
      if (challenges.get(code) !== challenge) return refuse('invalid_grant', 'The sign-in is not known.');
      challenges.delete(code);
      return jsonReply(200, tokens.signIn(GOOGLE_USER));
    },
    refresh_token({ refresh_token = '' }) {
      const reply = tokens.refresh(refresh_token);
      return reply ? jsonReply(200, reply) : refuse('invalid_grant', 'The sign-in has ended.');
    },
  };

  return {
    'POST /api/auth/email-otp/send'(_, { email }: { email: string }) {
      const code = String(randomInt(1_000_000)).padStart(6, '0');
      sentCodes.set(email, code);
      onCode({ email, code });
      return {};
    },
    'POST /api/auth/token': ({ headers }, grant: Grant) =>
      grants[grant.grant_type]?.(grant, headers['accept-language'] === 'zh-Hans' ? 'zh-Hans' : 'en') ??
      refuse('unsupported_grant_type', 'This way to sign in is not known.'),
    'POST /api/wechat/auth/exchange': (_, { auth_code }: { auth_code: string }) =>
      tokens.signIn(`${auth_code}@wechat.example.com`),

    'GET /api/app/auth/oauth-config/google': () => ({ enabled: true, clientId: 'stand-in', prompt: 'select_account' }),
    /** Google's own page, with a user who agrees at once. */
    'GET /o/oauth2/v2/auth'({ query }) {
      const code = randomBytes(12).toString('hex');
      challenges.set(code, query.get('code_challenge') ?? '');
      const target = new URL(query.get('redirect_uri') ?? '');
      target.searchParams.set('code', code);
      target.searchParams.set('state', query.get('state') ?? '');
      return redirectReply(target.href);
    },
  };
}

const refuse = (error: string, error_description: string): Reply => jsonReply(400, { error, error_description });
