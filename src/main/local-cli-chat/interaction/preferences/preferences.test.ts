import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import { sha256Hex } from '../../../kit/hash.ts';
import { PermissionPreferencesStorage } from './permission-preferences-storage.ts';
import { SessionMcpPreferencesStorage } from './session-mcp-preferences-storage.ts';
import { SessionMcpPreferences } from './session-mcp-preferences.ts';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'preferences-'));
});
afterAll(() => rm(folder, { recursive: true }));

const claude = (nativeSessionId: string): SessionRef => ({ vendorType: 'claude_code', nativeSessionId });

test('the permission mode of an account survives; a damaged file is set aside', async () => {
  const admission = { check: () => {}, commit: () => {} };
  const preferences = () => new PermissionPreferencesStorage(folder, admission);
  expect(await preferences().read('ada')).toEqual({ version: 1, revision: 0, defaultPermissionMode: 'ask' });
  await preferences().setDefaultPermissionMode('ada', 'full_access');
  expect(await preferences().read('ada')).toMatchObject({ revision: 1, defaultPermissionMode: 'full_access' });

  const stored = join(folder, 'local-cli', 'preferences');
  const [name] = await readdir(stored);
  await writeFile(join(stored, name!), '{"version":2}');
  expect(await preferences().read('ada')).toMatchObject({ revision: 0, defaultPermissionMode: 'ask' });
  expect(await readdir(stored)).toEqual([expect.stringContaining(`${name}.corrupt-`)]);

  admission.check = () => {
    throw new Error('remote_authorization_revoked');
  };
  await expect(preferences().setDefaultPermissionMode('ada', 'full_access')).rejects.toThrow('revoked');
  expect(await preferences().read('ada')).toMatchObject({ defaultPermissionMode: 'ask' });
});

test('servers are switched off for single sessions, and for temporary ones only in memory', async () => {
  const storage = new SessionMcpPreferencesStorage(folder);
  const preferences = new SessionMcpPreferences(storage, () => 'ada');
  await preferences.setEnabled(claude('a'), 'persistent', 'files', false);
  await preferences.setEnabled(claude('b'), 'persistent', 'files', false);
  expect(await preferences.setEnabled(claude('a'), 'persistent', 'browser', false)).toEqual(['browser', 'files']);
  expect(await preferences.setEnabled(claude('t'), 'ephemeral', 'mail', false)).toEqual(['mail']);
  expect(await preferences.readDisabled(claude('t'), 'ephemeral')).toEqual(['mail']);
  await expect(preferences.setEnabled(claude('a'), 'persistent', ' ', true)).rejects.toMatchObject({
    code: 'invalid_session_mcp_preferences_document',
  });
  await preferences.setEnabled(claude('b'), 'persistent', 'files', true);
  await preferences.deleteSession(claude('unknown'));

  const stored = join(folder, 'local-cli', 'session-mcp-preferences');
  const [name] = await readdir(stored);
  expect(JSON.parse(await readFile(join(stored, name!), 'utf8'))).toEqual({
    version: 1,
    revision: 4,
    sessions: [{ session: claude('a'), disabledServerNames: ['browser', 'files'] }],
  });
  preferences.clear();
  expect(await preferences.readDisabled(claude('t'), 'ephemeral')).toEqual([]);
  expect(await preferences.readDisabled(claude('a'), 'persistent')).toEqual(['browser', 'files']);
});

test.each(['x'.repeat(257), '  ', 'two\nlines'])('a server cannot be called %j', async (name) => {
  const storage = new SessionMcpPreferencesStorage(folder);
  await expect(storage.setEnabled('eve', claude('a'), name, false)).rejects.toThrow();
  expect(await storage.readDisabled('eve', claude('a'))).toEqual([]);
});

test('one session cannot switch off more than 256 servers', async () => {
  const disabledServerNames = Array.from({ length: 256 }, (_, index) => `server-${index}`);
  const document = { version: 1, revision: 1, sessions: [{ session: claude('a'), disabledServerNames }] };
  const path = join(folder, 'local-cli', 'session-mcp-preferences', `${sha256Hex('bob')}.json`);
  await writeFile(path, JSON.stringify(document));
  const storage = new SessionMcpPreferencesStorage(folder);
  await expect(storage.setEnabled('bob', claude('a'), 'another', false)).rejects.toThrow('too_many');
  expect(await storage.readDisabled('bob', claude('a'))).toHaveLength(256);
});
