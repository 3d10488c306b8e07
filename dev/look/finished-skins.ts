import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { createServer, normalizePath, type Plugin } from 'vite';
import { readSkinTargets, skinTargetListPath } from './skin-targets.ts';

const pages = fileURLToPath(new URL('../../src/pages/', import.meta.url));
interface Skin {
  readonly identity: { readonly id: string };
}
interface Compiler {
  compileSkin(skin: Skin): {
    readonly compiled?: { readonly css: string };
    readonly errors: readonly object[];
    readonly warnings: readonly object[];
  };
}

const isTargetList = (file: string): boolean => file === normalizePath(skinTargetListPath);

/**
 * For a build of the pages: they get the built-in skins as finished style documents, without the compiler and what only
 * it reads. A skin that does not fit the markup as it is now stops the build, as it would leave the window unstyled.
 */
export const finishedSkins = (): Plugin => ({
  name: 'finished-skins',
  apply: 'build',
  async config() {
    return {
      define: { FINISHED_SKINS: JSON.stringify(await compileBuiltinSkins()) },
      resolve: { alias: [{ find: /^\.\/compile-skin\.ts$/, replacement: join(pages, 'skins/finished-skins.ts') }] },
    };
  },
  load(file) {
    if (isTargetList(file)) return '{}';
    if (!/\/skins\/\w+-skin\.json$/.test(file)) return undefined;
    return JSON.stringify({ ...(JSON.parse(readFileSync(file, 'utf8')) as object), recipes: {}, targets: {} });
  },
});

async function compileBuiltinSkins(): Promise<Record<string, string>> {
  const server = await createServer({
    configFile: false,
    root: pages,
    logLevel: 'error',
    appType: 'custom',
    server: { middlewareMode: true, ws: false, watch: null },
    optimizeDeps: { noDiscovery: true },
    plugins: [
      { name: 'targets', load: (file) => (isTargetList(file) ? JSON.stringify(readSkinTargets()) : undefined) },
    ],
  });
  try {
    const load = <Module>(file: string) => server.ssrLoadModule(`/skins/${file}`) as Promise<Module>;
    const { compileSkin } = await load<Compiler>('compile-skin.ts');
    const skins = await load<Record<'defaultSkinDefinition' | 'darkSkinDefinition', Skin>>('builtin-skins.ts');
    return Object.fromEntries(
      [skins.defaultSkinDefinition, skins.darkSkinDefinition].map((skin) => {
        const { compiled, errors, warnings } = compileSkin(skin);
        const [finding] = [...errors, ...warnings];
        if (!compiled || finding) throw new Error(`The skin "${skin.identity.id}": ${JSON.stringify(finding)}`);
        return [skin.identity.id, compiled.css];
      }),
    );
  } finally {
    await server.close();
  }
}
