import { fileURLToPath } from 'node:url';
import vue from '@vitejs/plugin-vue';
import { defineConfig, type Plugin } from 'vite';
import { finishedSkins } from './dev/look/finished-skins.ts';

/** What the first screen needs, in the order in which it is needed. With other letters it would be laid out twice. */
const FIRST = [
  {
    files: /harmonyos-sans-sc-(regular|medium)-0-[^/]+\.woff2$/,
    attrs: { rel: 'preload', as: 'font', type: 'font/woff2' },
  },
  { files: /start-[^/]+\.css$/, attrs: { rel: 'stylesheet' } },
  { files: /(rolldown-runtime|libraries|texts|stores|start)-[^/]+\.js$/, attrs: { rel: 'modulepreload' } },
];
const firstScreen: Plugin = {
  name: 'first-screen',
  transformIndexHtml: {
    order: 'post',
    handler: (_, { bundle = {} }) =>
      FIRST.flatMap(({ files, attrs }) =>
        Object.keys(bundle)
          .filter((file) => files.test(file))
          .map((file) => ({
            tag: 'link',
            injectTo: 'head',
            attrs: { ...attrs, crossorigin: true, href: `/${file}` },
          })),
      ),
  },
};

export default defineConfig({
  root: fileURLToPath(new URL('src/pages', import.meta.url)),
  // With the options API, which nobody uses, the router would keep the last view of each address in memory.
  plugins: [vue({ features: { optionsAPI: false } }), finishedSkins(), firstScreen],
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
            {
              name: 'first',
              test: /preload-helper|src.pages.(first-composer|kit.(page-storage|input-method))\.ts/,
              priority: 2,
            },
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
            { name: 'start', test: /src.pages.(start\.ts|views.local-cli.LocalCli\w+View\.vue)$/ },
          ],
        },
      },
    },
  },
});
