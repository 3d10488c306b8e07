import { fileURLToPath } from 'node:url';
import vue from '@vitejs/plugin-vue';
import { defineConfig, type Plugin } from 'vite';
import { finishedSkins } from './dev/look/finished-skins.ts';

/** The letters of the first screen come with its scripts: else it is laid out in another font first. */
const firstLetters: Plugin = {
  name: 'first-letters',
  transformIndexHtml: {
    order: 'post',
    handler: (_, { bundle = {} }) =>
      Object.keys(bundle)
        .filter((file) => /harmonyos-sans-sc-(regular|medium)-0-[^/]+\.woff2$/.test(file))
        .map((file) => ({
          tag: 'link',
          injectTo: 'head',
          attrs: { rel: 'preload', as: 'font', type: 'font/woff2', crossorigin: true, href: `/${file}` },
        })),
  },
};

export default defineConfig({
  root: fileURLToPath(new URL('src/pages', import.meta.url)),
  plugins: [vue(), finishedSkins(), firstLetters],
  build: {
    outDir: fileURLToPath(new URL('dist/pages', import.meta.url)),
    emptyOutDir: false,
    target: 'es2024',
    chunkSizeWarningLimit: 4096,
    rolldownOptions: {
      output: {
        // What the first screen needs comes in few pieces: each request takes its turn in the host, which is busy then.
        codeSplitting: {
          groups: [
            // Apart, as the browser compiles each piece in a thread of its own.
            {
              name: 'libraries',
              test: /node_modules.(@vue|vue-router|pinia|@microsoft)\b/,
              priority: 1,
            },
            // Apart, as Chinese makes the browser keep every letter of a script in twice the room.
            { name: 'texts', test: /app-shared.src.messages.[\w-]+\.json/, priority: 1 },
            // Apart from the screens, for the same reason as the libraries.
            {
              name: 'stores',
              test: /src.pages.(assets.(icons.index|builtin-assets)|local-cli-chat.index|stores.billing.billing-session)\.ts/,
              priority: 1,
            },
            { name: 'start', test: /src.pages.(main\.ts|views.local-cli.LocalCli\w+View\.vue)$/ },
          ],
        },
      },
    },
  },
});
