/* oxlint-disable no-restricted-imports -- this page shows the program's own controls */
import { createApp } from 'vue';
import '#pages/styles/index.css';
import { applyInitialSkin, install } from '#pages/skins/index.ts';
import ControlSheet from './ControlSheet.vue';

await applyInitialSkin();
const app = createApp(ControlSheet);
install(app);
app.mount('#app');
