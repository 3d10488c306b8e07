// The pages, the bridge script and the daemon's release, made anew when one of their sources is younger than the last build.
import { existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { root, runQuietly } from './prepare.mjs';

const BUILDS = [
  { config: 'vite.config.ts', result: 'dist/pages/index.html' },
  { config: 'vite.preload.config.ts', result: 'dist/preload/index.js' },
  { config: 'programs/daemon/vite.config.ts', result: 'dist/daemon/index.js' },
  { config: 'dev/remote-page/vite.config.ts', result: 'dist/remote-page/index.html' },
];
const SOURCES = [
  'app-shared',
  'shared-types',
  'src/pages',
  'src/preload',
  'programs/daemon',
  'programs/kit',
  'dev/remote-browser',
  'dev/remote-page',
  'package-lock.json',
];

/** Answers {ok, output}: what the failed builds said. */
export async function buildProgram() {
  const youngest = Math.max(...SOURCES.map(newestIn));
  const stale = BUILDS.filter((one) => isStale(one, youngest));
  if (stale.length > 0) console.error('Building the pages (half a minute) …');
  const results = await Promise.all(stale.map(build));
  return { ok: results.every(({ ok }) => ok), output: results.map(({ output }) => output).join('\n') };
}

function isStale({ config, result }, youngestSource) {
  const built = join(root, result);
  return !existsSync(built) || Math.max(newestIn(config), youngestSource) > statSync(built).mtimeMs;
}

function newestIn(name) {
  const path = join(root, name);
  const own = statSync(path);
  const entries = own.isDirectory() ? readdirSync(path, { recursive: true }) : [];
  return entries.reduce((newest, entry) => Math.max(newest, statSync(join(path, entry)).mtimeMs), own.mtimeMs);
}

const build = ({ config }) => runQuietly('vite/bin/vite.js', ['build', '--logLevel=warn', `--config=${config}`]);

if (import.meta.url === pathToFileURL(process.argv[1]).href) {
  const { ok, output } = await buildProgram();
  if (output) console.error(output);
  process.exitCode = ok ? 0 : 1;
}
