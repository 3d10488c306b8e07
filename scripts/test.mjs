// Everything that has to hold before a change lands: formatting, lint, types, unit tests, then the real window.
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { buildProgram } from './build.mjs';
import { makeScriptRuntime } from './make-script-runtime.mjs';
import { installPackages, installSystemPackages, root, runQuietly } from './prepare.mjs';

const resultsFolder = join(root, 'dist/test-results');

await Promise.all([installSystemPackages({ forTests: true }), installPackages()]);
await makeScriptRuntime();
rmSync(resultsFolder, { recursive: true, force: true });
mkdirSync(resultsFolder, { recursive: true });

const results = await Promise.all([
  check('formatting', 'prettier/bin/prettier.cjs', ['--check', '--log-level=warn', '.']),
  check('lint', 'oxlint/bin/oxlint', ['--type-aware']),
  check('types', 'vue-tsc/bin/vue-tsc.js', ['--noEmit']),
  check('build', buildProgram),
  tests('unit'),
]);
if (process.platform === 'linux') results.push(await tests('e2e'));
else console.log('left out: the tests in the real window, which need Linux');

const passed = results.reduce((sum, result) => sum + result.passed, 0);
const failed = results.reduce((sum, result) => sum + result.failed, 0);
console.log(`\n${passed} passed, ${failed} failed`);
process.exitCode = failed === 0 ? 0 : 1;

/** A check counts as one test; its output is shown when it fails. */
async function check(name, script, args) {
  const { ok, output } = typeof script === 'function' ? await script() : await runQuietly(script, args);
  console.log(`${ok ? 'ok    ' : 'FAILED'} ${name}`);
  if (!ok) console.log(output);
  return { passed: ok ? 1 : 0, failed: ok ? 0 : 1 };
}

async function tests(project) {
  const report = join(resultsFolder, `${project}.json`);
  const { ok, output } = await runQuietly('vitest/vitest.mjs', [
    'run',
    `--project=${project}`,
    '--reporter=dot',
    '--reporter=json',
    `--outputFile.json=${report}`,
  ]);
  const { passed, failed } = countsIn(report);
  console.log(`${ok ? 'ok    ' : 'FAILED'} ${project} tests: ${passed}`);
  if (!ok) console.log(output);
  return { passed, failed: ok ? 0 : Math.max(failed, 1) };
}

function countsIn(report) {
  try {
    const { numPassedTests, numFailedTests } = JSON.parse(readFileSync(report, 'utf8'));
    return { passed: numPassedTests, failed: numFailedTests };
  } catch {
    return { passed: 0, failed: 1 };
  }
}
