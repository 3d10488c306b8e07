import './styles/index.css';
import { createPinia } from 'pinia';
import { createApp, watch } from 'vue';
import { boundedWait } from '#app-shared/base/clock.ts';
import App from './App.vue';
import { useAuthStore } from './auth/index.ts';
import { coverFirstComposer, isFirstComposerShown } from './first-composer.ts';
import { catchLinks } from './kit/links.ts';
import { useLocalCliChatStore } from './local-cli-chat/index.ts';
import { appRouter } from './router/index.ts';
import { applyInitialSkin, install as installSkins } from './skins/index.ts';
import { synchronizeOfficialModelCatalog } from './stores/models/official-models.ts';
import { useStartupStore } from './stores/startup.ts';

const LONGEST_BLANK_MS = 250;
/** With something to write in. */
const LONGEST_BARE_MS = 2000;

catchLinks(window);
const application = createApp(App).use(createPinia()).use(appRouter);

// Mostly the host has the answers ready, and what is drawn first is what the user gets to see.
const answers = prepareChat();
await applyInitialSkin();
await boundedWait(answers, isFirstComposerShown() ? LONGEST_BARE_MS : LONGEST_BLANK_MS).catch(() => {});

application.use({ install: installSkins }).mount('#app');
coverFirstComposer();

/** For whoever is signed in already: a new message can be written as soon as there is a composer. */
async function prepareChat(): Promise<void> {
  const [auth, startup] = [useAuthStore(), useStartupStore()];
  const signIn = auth.restore().then(async () => {
    const isKnown = auth.canBootstrapAuthenticatedData && (await auth.initializeLocalCliAuthentication());
    if (!isKnown || !auth.userId) return false;
    // It takes longest.
    void synchronizeOfficialModelCatalog(auth.userId, auth.localCliAuthenticationGeneration);
    return true;
  });
  const [isSignedIn] = await Promise.all([signIn, startup.runPreflight()]);
  if (!isSignedIn || !startup.completed) return;
  const chat = useLocalCliChatStore();
  void chat.initialize();
  const isReady = (): boolean => chat.status === 'ready' && chat.executionSelectionOptions.status === 'ready';
  await new Promise<void>((resolve) => void watch(isReady, () => resolve(), { once: true, flush: 'sync' }));
}
