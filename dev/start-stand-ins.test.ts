import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Agent, fetch, type RequestInit } from 'undici';
import { expect, test } from 'vitest';
import type { SignInCode } from './online-service/sign-in.ts';
import type { TokenReply } from './online-service/tokens.ts';
import { type StandIns, startStandIns } from './start-stand-ins.ts';

test('a sign-in lasts over the next start and leads to a model', async () => {
  const profile = await mkdtemp(join(tmpdir(), 'stand-ins-'));
  const mails: SignInCode[] = [];
  // Mails end up in the array, where the test picks the code from.
  const start = (): Promise<StandIns> => startStandIns({ profile, onSignInCode: (mail) => mails.push(mail) });
  const ask = async (standIns: StandIns, path: string, request: RequestInit = {}): Promise<unknown> => {
    const dispatcher = new Agent({ connect: { ca: standIns.certificateAuthority } });
    const response = await fetch(standIns.serviceOrigin + path, { ...request, dispatcher });
    const answer = await response.json();
    await dispatcher.close();
    return answer;
  };
  const signIn = (standIns: StandIns, grant: Record<string, string>): Promise<TokenReply> =>
    ask(standIns, '/api/auth/token', { method: 'POST', body: new URLSearchParams(grant) }) as Promise<TokenReply>;

  const first = await start();
  const email = 'ann@example.com';
  const headers = { 'content-type': 'application/json' };
  await ask(first, '/api/auth/email-otp/send', { method: 'POST', headers, body: JSON.stringify({ email }) });
  const tokens = await signIn(first, { grant_type: 'urn:varlune:email_otp', email, code: mails[0]!.code });
  // Stopped first, because the second start tries the same ports again.
  await first.stop();

  const second = await start();
  const { access_token } = await signIn(second, { grant_type: 'refresh_token', refresh_token: tokens.refresh_token });
  const authorization = `Bearer ${access_token}`;
  const credential = await ask(second, '/api/app/subscription/current-user-credential', { headers: { authorization } });
  expect(credential).toMatchObject({ claude: { baseUrl: second.modelsUrl } });
  await second.stop();
  await rm(profile, { recursive: true });
});
