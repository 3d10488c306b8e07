import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { createCertificateTrust } from '#desktop/certificate-trust.ts';
import { startOnlineService } from '#dev/online-service/index.ts';
import { accessOnlineService, privateHostOf } from './online-service.ts';

const trustIn = (resourcesDirectory: string) =>
  createCertificateTrust({ resourcesDirectory, scriptDirectory: '/', packageName: 'varlune', logToConsole() {} });

test('the internal authority vouches for the service, and no other one', async () => {
  const [service, stranger] = await Promise.all([startOnlineService(), startOnlineService()]);
  const folder = mkdtempSync(join(tmpdir(), 'online-service-'));
  onTestFinished(async () => {
    await Promise.all([service.stop(), stranger.stop()]);
    rmSync(folder, { recursive: true, force: true });
  });
  const withoutAuthority = accessOnlineService(service.origin, trustIn(folder));
  mkdirSync(join(folder, 'certs'));
  writeFileSync(join(folder, 'certs/ca.crt'), service.certificateAuthority);
  const trust = trustIn(folder);
  const access = accessOnlineService(`${service.origin}/`, trust);

  const path = '/api/app/client-version/check?current_version=1';
  expect((await access.fetch(service.origin + path)).status).toBe(200);
  await expect(access.fetch(stranger.origin + path)).rejects.toThrow();
  await expect(withoutAuthority.fetch(service.origin + path)).rejects.toThrow();
  expect(access).toMatchObject({ origin: service.origin, apiBase: `${service.origin}/api/app` });
  expect(privateHostOf(access, trust)).toMatchObject({ port: Number(new URL(service.origin).port) });
});

test('only a plain web address names a service', () => {
  for (const address of ['nowhere', 'ftp://service.example', 'https://user@service.example', 'https://a.example/?b']) {
    expect(() => accessOnlineService(address, trustIn('/missing'))).toThrow('no plain web address');
  }
});
