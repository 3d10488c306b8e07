import { fileURLToPath } from 'node:url';
import { defineConfig } from 'vite';

/** One script that defines `preload`; the desktop shell runs it in every page and calls `preload.start`. */
export default defineConfig({
  publicDir: false,
  build: {
    outDir: fileURLToPath(new URL('dist/preload', import.meta.url)),
    emptyOutDir: true,
    target: 'es2024',
    lib: {
      entry: fileURLToPath(new URL('src/preload/index.ts', import.meta.url)),
      name: 'preload',
      formats: ['iife'],
      fileName: () => 'index.js',
    },
  },
});
