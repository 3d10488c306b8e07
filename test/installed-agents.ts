import { execFileSync } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { createProvisioning } from '#main/provisioning/index.ts';

const HOME = join(import.meta.dirname, '../dist/home-with-agents');
const PRODUCT = join(HOME, '.varlune');

/** Builds the program and installs them, once for all tests. */
export default async function installAgents(): Promise<void> {
  for (const script of ['build', 'make-script-runtime']) execFileSync(process.execPath, [`scripts/${script}.mjs`]);
  const provisioning = createProvisioning({
    homeDirectory: HOME,
    productDirectory: PRODUCT,
    archiveDirectory: 'dist/script-runtime',
    installDaemon: async () => {},
    hasMainWindow: () => true,
    publish() {},
    log: { info() {}, warn: console.warn, error: console.error },
  });
  const result = await provisioning.operations.runStartupPreflight(undefined);
  await provisioning.close();
  if (!result.success) throw new Error(`The agents are not installed: ${JSON.stringify(result)}`);
}

/** Puts them into a home folder, from where the program takes them without asking npm. */
export function placeAgents(home: string): void {
  const product = join(home, '.varlune');
  mkdirSync(product, { recursive: true });
  for (const folder of ['node', 'managed-cli']) {
    const copy = (...how: string[]) => execFileSync('cp', ['-a', ...how, join(PRODUCT, folder), product]);
    try {
      copy('--link');
    } catch {
      copy(); // Another disk.
    }
  }
}
