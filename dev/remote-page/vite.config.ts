import { fileURLToPath } from 'node:url';
import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vite';

/** The online service shows this page behind the pairing link, below "/remote/". */
export default defineConfig({
  root: fileURLToPath(new URL('.', import.meta.url)),
  base: './',
  plugins: [vue()],
  build: {
    outDir: fileURLToPath(new URL('../../dist/remote-page', import.meta.url)),
    emptyOutDir: true,
    assetsDir: '',
    target: 'es2024',
  },
});
