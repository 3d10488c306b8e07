import { X509Certificate } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createTestCertificates } from '#dev/online-service/certificates.ts';
import { createCertificateTrust } from './certificate-trust.ts';

const { authority, certificate } = createTestCertificates('service.internal');
const { validFromDate, validToDate } = new X509Certificate(certificate);
const now = Date.now();

let folder: string;

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'certificate-trust-'));
  for (const [name, content] of Object.entries({ good: authority, broken: 'no certificate' })) {
    mkdirSync(join(folder, name, 'resources', 'certs'), { recursive: true });
    writeFileSync(join(folder, name, 'resources', 'certs', 'ca.crt'), content);
    writeFileSync(join(folder, name, 'package.json'), '{ "name": "the-app" }');
  }
  mkdirSync(join(folder, 'good', 'src', 'main'), { recursive: true });
  writeFileSync(join(folder, 'good', 'src', 'package.json'), 'not json');
});

afterAll(() => rmSync(folder, { recursive: true, force: true }));

function trustIn(scriptDirectory: string, time = now) {
  const log: unknown[] = [];
  const trust = createCertificateTrust({
    scriptDirectory: join(folder, scriptDirectory),
    packageName: 'the-app',
    logToConsole: (_, [text]) => void log.push(text),
    clock: { now: () => time, after: () => () => {} },
  });
  return { ...trust, log };
}

test.each([
  ['its own name', 'service.internal', now, certificate, true],
  ['its own address', '127.0.0.1', now, certificate, true],
  ['another name', 'other.internal', now, certificate, false],
  ['the first moment', 'service.internal', validFromDate.getTime(), certificate, true],
  ['a moment too early', 'service.internal', validFromDate.getTime() - 1, certificate, false],
  ['the last moment', 'service.internal', validToDate.getTime(), certificate, true],
  ['a second too late', 'service.internal', validToDate.getTime() + 1000, certificate, false],
  ['another authority', 'service.internal', now, createTestCertificates('service.internal').certificate, false],
  ['no certificate', 'service.internal', now, 'nonsense', false],
])('the internal authority vouches for a certificate with %s: %#', (_, host, time, text, isTrusted) => {
  expect(trustIn('good/src/main', time).trustsInternalCertificate(text, host)).toBe(isTrusted);
});

test('the authority is read once, and without one nothing is trusted', () => {
  const broken = trustIn('broken');
  expect(broken.allowsUnknownCertificate(certificate, 'service.internal')).toBe(false);
  writeFileSync(join(folder, 'broken', 'resources', 'certs', 'ca.crt'), authority);
  expect(broken.allowsUnknownCertificate(certificate, 'service.internal')).toBe(false);
  expect(broken.log.map(String)).toEqual([
    '[TLS] 内置 CA 加载失败，渲染进程将不信任内部 CA:',
    '[TLS] 证书未被信任（非内置 CA 签发/无内置 CA/SAN 不匹配），拒绝: ',
    '[TLS] 证书未被信任（非内置 CA 签发/无内置 CA/SAN 不匹配），拒绝: ',
  ]);
  expect(trustIn('').findInternalCaCertificate()).toBe('');
});
