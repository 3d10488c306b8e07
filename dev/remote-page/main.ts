/*
 * Mounts the page's root component on the element "#app".
 */
import { createApp } from 'vue';
import RemotePage from './RemotePage.vue';

createApp(RemotePage).mount('#app');
