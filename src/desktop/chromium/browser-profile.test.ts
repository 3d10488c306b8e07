import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { prepareProfile } from './browser-profile.ts';

test('the browser keeps no passwords and offers nothing, and what else it noted stays', () => {
  const folder = mkdtempSync(join(tmpdir(), 'browser-profile-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const [preferences, passwords] = ['Preferences', 'Login Data'].map((name) => join(folder, 'Default', name)) as [
    string,
    string,
  ];
  const read = (): unknown => JSON.parse(readFileSync(preferences, 'utf8'));

  prepareProfile(folder);
  expect(read()).toMatchObject({ credentials_enable_service: false, translate: { enabled: false } });
  const noted = { credentials_enable_service: true, profile: { name: 'One', password_manager_enabled: true }, zoom: 2 };
  writeFileSync(preferences, JSON.stringify(noted));
  writeFileSync(passwords, 'a key');
  prepareProfile(folder);
  expect(read()).toMatchObject({
    ...noted,
    credentials_enable_service: false,
    profile: { name: 'One', password_manager_enabled: false },
  });
  expect(existsSync(passwords)).toBe(false);

  writeFileSync(preferences, '{"broken');
  prepareProfile(folder);
  expect(read()).toMatchObject({ credentials_enable_service: false });
});
