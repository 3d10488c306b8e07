/* oxlint-disable no-restricted-imports -- this page shows the program's own controls */
import { createApp } from 'vue';
import '#pages/styles/index.css';
import { applyInitialSkin, install } from '#pages/skins/index.ts';
import ControlSheet from './ControlSheet.vue';
import { allowForcedStates } from './forced-states.ts';

await applyInitialSkin();
const app = createApp(ControlSheet);
install(app);
app.mount('#app');
allowForcedStates(document);
