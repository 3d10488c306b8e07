// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest';
import { useAuthStore } from '#pages/auth/index.ts';
import { grantFor, reply, startTestPage, tokenFor } from '#pages/auth/testing.ts';
import { useLoginDialogStore } from '#pages/stores/account/login-dialog.ts';

const token = 'POST /api/auth/token';

it('admits to what needs a sign-in whoever has one, be it a stored one that has to be renewed', async () => {
  const { service } = startTestPage();
  // `routes.ts` reads the bridge once while it loads, so the stub has to stand before the import
  // below.
  vi.stubGlobal('varlune', { ...window.varlune, localCliChat: {} });
  // An expiry of 1 is long past, which leaves only the refresh token to sign in with.
  const expired = { accessToken: tokenFor('mara'), refreshToken: 'r', expiresAt: 1 };
  localStorage.setItem('varlune_auth', btoa(JSON.stringify(expired)));
  const { appRouter } = await import('./index.ts');
  const component = { render: () => null };
  // A route added under a name that is taken replaces the former one, here by an empty screen.
  appRouter.addRoute({ path: '/local-cli-chat', name: 'local-cli-chat', component });
  appRouter.addRoute({ path: '/private', component, meta: { requiresAuth: true } });
  appRouter.addRoute({ path: '/skills', component, meta: { requiresAuth: true, localCliSkills: true } });
  const goTo = async (path: string) => {
    await appRouter.push(path);
    return appRouter.currentRoute.value.path;
  };

  // Out of reach of the service the last sign-in counts.
  expect(await goTo('/private')).toBe('/private');
  // Moves on to the chat, since a push to the path already shown would not run the guards.
  await appRouter.replace('/login');

  service[token] = () => grantFor('mara');
  expect(await goTo('/private')).toBe('/private');
  // The token renewed a step earlier still holds, so this failure is not met.
  service[token] = () => reply(503);
  expect(await goTo('/skills?tab=1')).toBe('/skills');

  void useAuthStore().logout();
  expect(await goTo('/private')).toBe('/local-cli-chat');
  const login = useLoginDialogStore();
  expect(login.isOpen).toBe(false);
  // The dialog keeps the full path with its query.
  expect(await goTo('/skills?tab=1')).toBe('/local-cli-chat');
  expect([login.isOpen, login.takeRedirectAfterLogin()]).toEqual([true, '/skills?tab=1']);
});
