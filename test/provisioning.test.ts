import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { startRegistry } from '#dev/registry/index.ts';
import { createProvisioning, type ProvisioningOptions } from '#main/provisioning/index.ts';
import { managedClis } from '#main/provisioning/managed-clis.ts';

const archiveDirectory = 'dist/script-runtime';
let home: string;

beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'provisioning-'));
  return () => rm(home, { recursive: true, force: true });
});

function startProvisioning(registries: ProvisioningOptions['registries'], env: NodeJS.ProcessEnv) {
  const progress: string[] = [];
  const provisioning = createProvisioning({
    homeDirectory: home,
    productDirectory: join(home, '.varlune'),
    archiveDirectory,
    registries,
    env,
    installDaemon: async () => {},
    hasMainWindow: () => true,
    publish: (stream, payload) => void progress.push(`${stream} ${Object.values(payload).join(' ')}`),
    log: { info() {}, warn() {}, error() {} },
  });
  return { ...provisioning, progress };
}

test('npm gets over a registry without the version, a lost download and a program that it left out', async () => {
  const { packageName: name, pinnedVersion: version } = managedClis.codex;
  const programName = `${name}-${process.platform}-${process.arch}`;
  const [outdated, broken, sound] = await Promise.all([startRegistry(), startRegistry(), startRegistry()]);
  for (const registry of [outdated, broken, sound]) onTestFinished(() => registry.stop());
  outdated.publish({ name, version: '0.1.0' });
  const agent = {
    name,
    version,
    bin: { codex: 'codex' },
    scripts: { postinstall: `cp node_modules/${programName}/program codex || true` },
    optionalDependencies: { [programName]: version },
  };
  for (const registry of [broken, sound]) {
    registry.publish(agent, { codex: '#!/bin/sh\nexit 1\n' });
    registry.publish({ name: programName, version }, { program: `#!/bin/sh\necho codex-cli ${version}\n` });
  }
  broken.faults.set('GET *.tgz', { half: true });
  sound.faults.set(`GET /${programName}/-/*`, { half: true, times: 1 });

  const { operations, progress } = startProvisioning(
    { mirrorRegistry: outdated.url, fallbackRegistry: broken.url, officialRegistry: sound.url },
    { ...process.env, VARLUNE_NPM_REGISTRY: '', npm_config_cache: join(home, 'npm-cache') },
  );
  await operations.installNodeRuntime();
  expect(await operations.installCodexCli()).toEqual({ success: true });
  expect(await operations.checkCodexCli()).toEqual({ installed: true, version: `codex-cli ${version}` });
  expect(progress.at(-1)).toContain('Codex CLI 安装完成');
  expect(sound.requests.filter(({ path }) => path.endsWith('.tgz'))).toHaveLength(3);
});
