// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest';
import { startTestPage } from '#pages/auth/testing.ts';
import { desktopAdapter } from './desktop-adapter.ts';

it('opens no browser for a sign-in that was given up while the service was still asked how', async () => {
  const { service } = startTestPage();
  const oauth = { start: vi.fn(), cancel: vi.fn() };
  vi.stubGlobal('varlune', { oauth });
  // Left pending so that the cancel falls between the request for the settings and the opening of
  // the browser.
  const settings = Promise.withResolvers<object>();
  service['GET /api/app/auth/oauth-config/google'] = () => settings.promise;
  const signIn = desktopAdapter.startGoogleOAuth();
  await desktopAdapter.cancelGoogleOAuth();
  // The settings are valid, so the rejection can only come from the cancel and not from the
  // configuration check.
  settings.resolve({ enabled: true, clientId: 'client', prompt: '' });
  await expect(signIn).rejects.toThrow('user_cancelled');
  expect(oauth.start).not.toHaveBeenCalled();
});
