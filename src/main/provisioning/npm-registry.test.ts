import { expect, test, vi } from 'vitest';
import { classifyCliInstallFailure } from './cli-install.ts';
import { resolveCliPackageSpec } from './cli-install-package-spec.ts';
import {
  runNpm,
  classifyNpmFailure,
  npmEnvironment,
  NpmRegistryExecutor,
  type NpmFailureCategory,
} from './npm-registry.ts';

const LOG_LINE = 'npm error A complete log of this run can be found in: /home/tarek/archive/.npm/_logs/debug-0.log';

test.each<[NpmFailureCategory, string]>([
  ['registry', `npm error code ETARGET\nnpm error notarget No matching version found for thing@1.0.0.\n${LOG_LINE}`],
  [
    'registry',
    'npm error code E404\nnpm error 404 Note that you can also install from a\nnpm error 404 tarball, folder',
  ],
  ['network', 'npm warn deprecated tar@6\nnpm error code EIDLETIMEOUT\nnpm error Idle timeout reached for host'],
  ['network', 'npm error code EINTEGRITY\nnpm error sha512-… integrity checksum failed'],
  ['network', 'NETWORK_UNREACHABLE: npm registry 检查超时'],
  ['permission', "EACCES: permission denied, mkdir '/x'\nETIMEDOUT"],
  ['disk', 'npm error code ENOSPC\nnpm error network'],
  ['extract', 'tar: Unexpected EOF'],
  ['script', 'npm error code 1\nnpm error command sh -c node postinstall.js'],
  ['platform_package', '平台依赖不可用: thing-linux-x64@1.0.0'],
  ['local', `something else\n${LOG_LINE}`],
])('a failure counts as "%s"', (category, text) => {
  expect(classifyNpmFailure(text)).toBe(category);
});

test.each([
  ['npm error code EBUSY\nnpm error EBUSY: resource busy or locked', { code: 'cli_in_use' }],
  ['npm error EACCES: no', { code: 'permission_denied', params: { prefix: '/prefix' } }],
  [
    'npm warn old\nnpm error code ETARGET\nnpm error notarget No version',
    { code: 'npm_error', params: { code: 'ETARGET' }, detail: 'ETARGET: notarget No version' },
  ],
  ['x'.repeat(400), { code: 'unknown', detail: `${'x'.repeat(297)}...` }],
  ['', { code: 'process_exit', params: { exitCode: 1 } }],
])('what npm wrote becomes an error for the user', (text, error) => {
  expect(classifyCliInstallFailure(text, '/prefix', 1)).toMatchObject(error);
});

test('later operations begin at the registry that answered last', async () => {
  const tried: string[] = [];
  const registries = new NpmRegistryExecutor({ mirrorRegistry: 'first', fallbackRegistry: 'second' });
  const attempt = async (registry: string): Promise<string> => {
    tried.push(registry);
    if (registry === 'first') throw new Error('ECONNREFUSED');
    return registry;
  };
  await registries.execute('view', attempt);
  await registries.execute('view', attempt);
  expect(tried).toEqual(['first', 'second', 'second']);
  const fail = registries.execute('view', () => Promise.reject(new Error('ENOSPC')));
  await expect(fail).rejects.toMatchObject({ category: 'disk' });

  const explicit = new NpmRegistryExecutor({ explicitRegistry: ' first ', mirrorRegistry: 'second' });
  await expect(explicit.execute('view', attempt)).rejects.toMatchObject({ category: 'network' });
});

test('the stable version stands in while the latest lacks its program for this system', async () => {
  const program = `thing-${process.platform}-${process.arch}`;
  const known: Record<string, unknown> = {
    'thing@latest version': '2.0.0',
    'thing@2.0.0 optionalDependencies': { [program]: '2.0.0' },
    'thing dist-tags.stable': '1.0.0',
    'thing@1.0.0 version': '1.0.0',
    'thing@1.0.0 optionalDependencies': { [program]: 'npm:other@1.0.0-x' },
  };
  const view = async (subject: string, field: string): Promise<string> => {
    const value = known[`${subject} ${field}`];
    if (value === undefined) throw new Error(`E404 ${subject}`);
    return JSON.stringify(value);
  };
  await expect(resolveCliPackageSpec('thing', view)).rejects.toMatchObject({ category: 'platform_package' });
  known['other@1.0.0-x version'] = '1.0.0-x';
  expect(await resolveCliPackageSpec('thing', view)).toMatchObject({ packageSpec: 'thing@1.0.0', source: 'stable' });
  known[`${program}@2.0.0 version`] = '2.0.0';
  expect(await resolveCliPackageSpec('thing', view)).toMatchObject({ packageSpec: 'thing', version: '2.0.0' });
});

test('npm gets the private runtime first and no settings of other package managers', () => {
  const env = npmEnvironment({ PATH: '/usr/bin', 'npm_config_verify-deps-before-run': 'x', A: 'b' }, '/node/bin/node');
  expect(env).toEqual({ PATH: '/node/bin:/usr/bin', A: 'b' });
});

test('the password of a registry is in no argument', async () => {
  const run = vi.fn();
  const registry = 'http://ann:secret@127.0.0.1:9/';
  const npm = { programs: { run } as never, nodePath: 'node', npmPath: 'npm', env: {} };
  await runNpm(npm, ['view'], { registry });
  expect(run).toHaveBeenCalledWith({ file: 'node', args: ['npm', 'view'], env: { npm_config_registry: registry } });
});
