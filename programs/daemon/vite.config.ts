import { createHash } from 'node:crypto';
import { fileURLToPath } from 'node:url';
import { defineConfig, type Plugin } from 'vite';
import project from '../../package.json' with { type: 'json' };

const path = (name: string): string => fileURLToPath(new URL(name, import.meta.url));

/** The host installs a release anew when its build id changes. */
const manifest: Plugin = {
  name: 'daemon-manifest',
  generateBundle(_options, bundle) {
    const hash = createHash('sha256').update(project.version);
    for (const file of Object.values(bundle)) if (file.type === 'chunk') hash.update(file.code);
    const buildId = hash.digest('hex').slice(0, 16);
    const source = JSON.stringify(
      { name: 'varlune-daemon', version: project.version, buildId, type: 'module' },
      null,
      2,
    );
    this.emitFile({ type: 'asset', fileName: 'package.json', source: `${source}\n` });
  },
};

/** The daemon as a release folder: one script that needs nothing but the runtime, and its manifest. */
export default defineConfig({
  root: path('.'),
  publicDir: false,
  plugins: [manifest],
  ssr: { noExternal: true },
  build: {
    ssr: path('main.ts'),
    outDir: path('../../dist/daemon'),
    emptyOutDir: true,
    target: 'node24',
    rollupOptions: { output: { entryFileNames: 'index.js' } },
  },
});
