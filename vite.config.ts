import { fileURLToPath } from 'node:url';
import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vite';
import { finishedSkins } from './dev/look/finished-skins.ts';

export default defineConfig({
  root: fileURLToPath(new URL('src/pages', import.meta.url)),
  plugins: [vue(), finishedSkins()],
  build: {
    outDir: fileURLToPath(new URL('dist/pages', import.meta.url)),
    emptyOutDir: true,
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
