/*
 * Creates the router and puts two guards before its navigations. The sign-in guard runs first, and
 * only what it admits reaches the question whether the page may be left. A redirect it returns
 * starts a new navigation, which passes both guards again.
 */
import { createRouter, createWebHistory, START_LOCATION, type NavigationGuard } from 'vue-router';
import { useAuthStore } from '#pages/auth/index.ts';
import { setLoginNavigation } from '#pages/auth/force-logout.ts';
import { mayLeavePage } from '#pages/kit/controls/index.ts';
import { useLoginDialogStore } from '#pages/stores/account/login-dialog.ts';
import { hasLocalCliChatBridge, routes } from './routes.ts';

export const appRouter = createRouter({ history: createWebHistory(), routes });

appRouter.beforeEach(admitSignedIn);
// A change of query or hash alone keeps the path, so `mayLeavePage` is not asked.
appRouter.beforeEach((to, from) => to.path === from.path || mayLeavePage(to.matched));
setLoginNavigation(() => appRouter.replace({ name: 'login' }));

async function admitSignedIn(...[to, from]: Parameters<NavigationGuard>) {
  if (!to.meta.requiresAuth) return true;
  const auth = useAuthStore();
  await auth.restore();
  if (auth.isAuthenticated) return true;
  if (auth.refreshToken !== null) {
    const result = await auth.getValidAccessToken();
    // Without an answer of the service the user stays where he is, if he is anywhere yet.
    if (!result.success && result.error === 'temporary') return from === START_LOCATION ? '/local-cli-chat' : false;
    if (auth.isAuthenticated) return true;
  }
  // The route `login` redirects to the chat itself, so only the skills page brings up the dialog.
  if (!hasLocalCliChatBridge || !to.meta.localCliSkills) return { name: 'login' };
  useLoginDialogStore().open(to.fullPath);
  return { name: 'local-cli-chat' };
}
