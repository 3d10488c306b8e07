// The host, the pages and what else the program is made of, each made anew when one of its sources is younger than it.
import { existsSync, readdirSync, rmSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { root, runQuietly } from './prepare.mjs';

const SHARED_SOURCES = ['app-shared', 'shared-types', 'package.json', 'package-lock.json'];
const BUILDS = [
  {
    config: 'vite.host.config.ts',
    result: 'dist/host/program.js',
    sources: ['src/main', 'src/desktop', 'dev', 'scripts/program.ts'],
  },
  { config: 'vite.config.ts', result: 'dist/pages/index.html', sources: ['src/pages', 'dev/look'] },
  { config: 'vite.preload.config.ts', result: 'dist/preload/index.js', sources: ['src/preload'] },
  {
    config: 'programs/daemon/vite.config.ts',
    result: 'dist/daemon/index.js',
    sources: ['programs/daemon', 'programs/kit'],
  },
  {
    config: 'dev/remote-page/vite.config.ts',
    result: 'dist/remote-page/index.html',
    sources: ['dev/remote-page', 'dev/remote-browser'],
  },
];

/** So long a program that runs may still load pieces of the build that it was started from. */
const KEPT_MS = 14 * 24 * 60 * 60 * 1000;

/** Answers {ok, output}: what the failed builds said. */
export async function buildProgram() {
  const youngestShared = newestOf(SHARED_SOURCES);
  const stale = BUILDS.filter((one) => isStale(one, youngestShared));
  if (stale.length > 0) console.error('Building the program (up to half a minute) …');
  const results = await Promise.all(stale.map(build));
  return { ok: results.every(({ ok }) => ok), output: results.flatMap(({ output }) => output || []).join('\n') };
}

function isStale({ config, result, sources }, youngestShared) {
  const built = join(root, result);
  return !existsSync(built) || Math.max(youngestShared, newestOf([config, ...sources])) > statSync(built).mtimeMs;
}

const newestOf = (names) => Math.max(...names.map((name) => newestIn(join(root, name))));

/** A folder counts as well: it is younger than what has gone from it. */
function newestIn(path) {
  const own = statSync(path);
  const names = own.isDirectory() ? readdirSync(path) : [];
  return Math.max(own.mtimeMs, ...names.map((name) => newestIn(`${path}/${name}`)));
}

async function build({ config, result }) {
  const answer = await runQuietly('vite/bin/vite.js', ['build', '--logLevel=warn', `--config=${config}`]);
  if (answer.ok) removeOld(join(root, dirname(result)));
  return answer;
}

function removeOld(folder) {
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name);
    if (entry.isFile() && statSync(path).mtimeMs < Date.now() - KEPT_MS) rmSync(path);
  }
}

if (import.meta.url === pathToFileURL(process.argv[1]).href) {
  const { ok, output } = await buildProgram();
  if (output) console.error(output);
  process.exitCode = ok ? 0 : 1;
}
