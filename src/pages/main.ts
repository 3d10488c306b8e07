import { createApp, h } from 'vue';
import { applyInitialSkin, install as installSkins } from './skins/index.ts';
import './styles/index.css';

applyInitialSkin();
createApp({ render: () => h('h1', 'Varlune') })
  .use({ install: installSkins })
  .mount('#app');
