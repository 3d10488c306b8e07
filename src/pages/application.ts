import './styles/index.css';
import { createPinia } from 'pinia';
import { createApp } from 'vue';
import App from './App.vue';
import { catchLinks } from './kit/links.ts';
import { appRouter } from './router/index.ts';
import { applyInitialSkin, install as installSkins } from './skins/index.ts';

catchLinks(window);
await applyInitialSkin();
createApp(App).use(createPinia()).use(appRouter).use({ install: installSkins }).mount('#app');
