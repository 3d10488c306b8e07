import { join } from 'node:path';
import { installPackages, installSystemPackages, root, run, runtime, runtimeEnvironment } from './prepare.mjs';

await Promise.all([installSystemPackages({ forTests: true }), installPackages()]);
await run(runtime, ['--expose-gc', join(root, 'test/bench/main.ts'), ...process.argv.slice(2)], {
  env: runtimeEnvironment,
});
