import { expect, test } from 'vitest';
import { resolveManagedCliInvocation } from './managed-cli-invocation.ts';
import { fullCliCapabilities, ManagedCliRegistry } from './managed-cli-registry.ts';

test('readers learn of every new registration and can change none', () => {
  const registry = new ManagedCliRegistry({ capabilitiesForVendor: () => fullCliCapabilities, platform: 'win32' });
  const reader = registry.asReader();
  const unavailable = { ok: false, error: { code: 'vendor_unavailable', vendorType: 'codex' } };
  expect(reader.getLaunchTarget('codex')).toEqual(unavailable);
  expect(reader.getCapabilities('codex')).toMatchObject({
    availability: 'unavailable',
    rename: false,
    probeError: { code: 'managed_cli_not_registered', retryable: true },
  });

  registry.register('codex', 'C:\\agents\\codex.cmd', '1.0.0');
  expect(reader.getLaunchTarget('codex')).toMatchObject({ ok: true, registrationId: 'codex:1' });
  registry.register('codex', 'C:\\agents\\codex.cmd', '1.0.0');
  expect(reader.getLaunchTarget('codex')).toMatchObject({ ok: true, registrationId: 'codex:2' });
  reader.getCapabilities('codex').rename = false;
  expect(reader.getCapabilities('codex')).toMatchObject({ rename: true, version: '1.0.0' });

  expect(() => registry.register('codex', 'codex.cmd', '1.0.0')).toThrow('managed_path_invalid');
  expect(reader.getLaunchTarget('codex')).toEqual(unavailable);
});

const onWindows = { platform: 'win32', pathExists: async () => true } as const;
const modules = 'D:\\a\\node_modules';

test.each([
  ['claude_code', 'D:\\a\\CLAUDE.cmd', onWindows, [`${modules}\\@anthropic-ai\\claude-code\\bin\\claude.exe`]],
  ['codex', 'D:\\a\\codex.cmd', onWindows, ['D:\\a\\node.exe', `${modules}\\@openai\\codex\\bin\\codex.js`]],
  ['codex', '/a/codex', { platform: 'linux', pathExists: async () => true }, ['/a/codex']],
] as const)('%s at %s is started without a shell', async (vendorType, entry, options, command) => {
  const { file, args } = await resolveManagedCliInvocation(vendorType, entry, ['--version'], options);
  expect([file, ...args]).toEqual([...command, '--version']);
});

test.each([
  ['claude.cmd', 'Managed CLI invocation path must be absolute'],
  ['D:\\a\\claude.exe', 'Managed CLI invocation shim is invalid'],
])('%s is refused', async (entry, message) => {
  await expect(resolveManagedCliInvocation('claude_code', entry, [], onWindows)).rejects.toThrow(message);
});
