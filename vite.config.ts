import { fileURLToPath } from 'node:url';
import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vite';
import { skinTargets } from './dev/look/skin-targets.ts';

export default defineConfig({
  root: fileURLToPath(new URL('src/pages', import.meta.url)),
  plugins: [vue(), skinTargets()],
  build: {
    outDir: fileURLToPath(new URL('dist/pages', import.meta.url)),
    emptyOutDir: true,
    target: 'es2024',
    chunkSizeWarningLimit: 4096,
  },
});
