import { dirname, relative } from 'node:path';
import { fileURLToPath } from 'node:url';
import { defineConfig, type Plugin } from 'vite';

const path = (name: string): string => fileURLToPath(new URL(name, import.meta.url));
const outDir = path('dist/host');

/** The programs, threads and pictures that a source names by its own place stay beside it. */
const sourcePlaces: Plugin = {
  name: 'source-places',
  transform(code, id) {
    if (!id.endsWith('.ts') || id.includes('node_modules')) return undefined;
    const way = (file: string): string => JSON.stringify(`/${relative(outDir, file).replaceAll('\\', '/')}`);
    const placed = code
      .replaceAll('import.meta.dirname', `(import.meta.dirname + ${way(dirname(id))})`)
      .replaceAll('import.meta.url', `new URL(${way(id)}.slice(1), import.meta.url)`);
    return { code: placed, map: null };
  },
};

/** The host in a few files, which are read in half the time of its thousand sources. */
export default defineConfig({
  publicDir: false,
  plugins: [sourcePlaces],
  ssr: { noExternal: true, external: ['x11'] },
  build: {
    ssr: path('scripts/program.ts'),
    outDir,
    emptyOutDir: false,
    target: 'node24',
    sourcemap: true,
    rolldownOptions: { output: { chunkFileNames: '[name]-[hash].js' } },
  },
});
