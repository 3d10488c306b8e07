import './styles/index.css';
import { createPinia } from 'pinia';
import { createApp } from 'vue';
import { boundedWait } from '#app-shared/base/clock.ts';
import App from './App.vue';
import { useAuthStore } from './auth/index.ts';
import { catchLinks } from './kit/links.ts';
import { appRouter } from './router/index.ts';
import { applyInitialSkin, install as installSkins } from './skins/index.ts';
import { synchronizeOfficialModelCatalog } from './stores/models/official-models.ts';
import { useStartupStore } from './stores/startup.ts';

const LONGEST_BLANK_MS = 150;

catchLinks(window);
// The first view is on its way while the rest gets ready.
const application = createApp(App).use(createPinia()).use(appRouter);

// Mostly the host has the answers ready, and what is drawn first is what the user gets to see.
const auth = useAuthStore();
const signIn = auth.restore().then(async () => {
  const isKnown = auth.canBootstrapAuthenticatedData && (await auth.initializeLocalCliAuthentication());
  // The composer waits for the service's models.
  if (isKnown && auth.userId) void synchronizeOfficialModelCatalog(auth.userId, auth.localCliAuthenticationGeneration);
});
const answers = Promise.all([useStartupStore().runPreflight(), signIn]);
await applyInitialSkin();
await boundedWait(answers, LONGEST_BLANK_MS).catch(() => {});

application.use({ install: installSkins }).mount('#app');
