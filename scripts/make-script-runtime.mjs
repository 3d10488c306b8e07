// The archive of the private script runtime, from which the program installs it on the user's computer: the pinned Node
// together with an npm. Made anew only when one of the two changes.
import { createHash } from 'node:crypto';
import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { basename, join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { giveUp, root, run, runtime, tar } from './prepare.mjs';

const NPM = {
  version: '11.19.1',
  sha512: 'ztsxKxt/kkIaAs+2i0GU6I+DRmUdrNasxTZKJe9TCdSjKxlhah/4r/hl5ygMD6XAg1qZ9c2TNomR4qgOydp10g==',
};
const PLATFORM_WORDS = { win32: 'win', darwin: 'darwin', linux: 'linux' };
const isWindows = process.platform === 'win32';

const scriptRuntimeFolder = join(root, 'dist/script-runtime');

/** Answers the path of the archive. */
export async function makeScriptRuntime() {
  const node = JSON.parse(readFileSync(join(root, 'node_modules/node/package.json'), 'utf8')).version;
  const name = `node-v${node}-${PLATFORM_WORDS[process.platform]}-${process.arch}-npm-${NPM.version}`;
  const archive = join(scriptRuntimeFolder, `${name}${isWindows ? '.zip' : '.tar.gz'}`);
  if (existsSync(archive)) return archive;

  console.error('Packing the runtime of the agents …');
  mkdirSync(join(root, 'dist'), { recursive: true });
  const workshop = mkdtempSync(join(root, 'dist/script-runtime-'));
  try {
    await collect(workshop, join(workshop, name));
    const result = join(workshop, 'result');
    mkdirSync(result);
    await pack(workshop, name, join(result, basename(archive)));
    // The program takes the first archive that fits its system, so an older one must not stay beside the new one.
    rmSync(scriptRuntimeFolder, { recursive: true, force: true });
    await move(result, scriptRuntimeFolder);
  } finally {
    rmSync(workshop, { recursive: true, force: true, maxRetries: 10 });
  }
  return archive;
}

/** On Windows a scanner holds a new file for a moment. */
async function move(from, to) {
  for (let retries = isWindows ? 20 : 0; ; retries--) {
    try {
      return renameSync(from, to);
    } catch (error) {
      if (retries === 0) throw error;
      await setTimeout(250);
    }
  }
}

/** Lays the files out as the makers of Node do. */
async function collect(workshop, folder) {
  const programs = isWindows ? folder : join(folder, 'bin');
  const packages = isWindows ? join(folder, 'node_modules') : join(folder, 'lib/node_modules');
  mkdirSync(programs, { recursive: true });
  mkdirSync(join(packages, 'npm'), { recursive: true });
  cpSync(runtime, join(programs, basename(runtime)));

  await run('npm', ['pack', `npm@${NPM.version}`, '--silent', '--pack-destination', workshop], { stdio: 'ignore' });
  const tarball = join(workshop, `npm-${NPM.version}.tgz`);
  const digest = createHash('sha512').update(readFileSync(tarball)).digest('base64');
  if (digest !== NPM.sha512) giveUp(`npm ${NPM.version} is not the package that was expected.`);
  await run(tar, ['-xzf', tarball, '-C', join(packages, 'npm'), '--strip-components=1']);

  for (const command of ['npm', 'npx']) {
    if (isWindows) cpSync(join(packages, 'npm/bin', `${command}.cmd`), join(programs, `${command}.cmd`));
    else symlinkSync(`../lib/node_modules/npm/bin/${command}-cli.js`, join(programs, command));
  }
}

function pack(workshop, name, archive) {
  // It is unpacked once, on this computer: packing it well would take longer than all the rest.
  const how = isWindows ? ['--format=zip', '--options=zip:compression=store'] : ['--use-compress-program=gzip -1'];
  return run(tar, [...how, '-cf', archive, '-C', workshop, name]);
}

if (import.meta.url === pathToFileURL(process.argv[1]).href) console.log(await makeScriptRuntime());
