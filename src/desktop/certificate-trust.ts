import { X509Certificate } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { systemClock, type Clock } from '#app-shared/base/clock.ts';

/** The internal certificate authority that is shipped with the program. */
export interface CertificateTrust {
  /** The path of its certificate file; empty when there is none. */
  findInternalCaCertificate(): string;
  /** Read once; a missing or broken file is not looked for again. */
  loadInternalCaCertificate(): X509Certificate | undefined;
  /** Whether the authority itself issued this certificate (PEM text or DER bytes), for this host and for today. */
  trustsInternalCertificate(certificate: string | Uint8Array, host: string): boolean;
  /** The last word on a certificate that no public authority vouches for. */
  allowsUnknownCertificate(certificate: string | Uint8Array, host: string): boolean;
}

export interface CertificateTrustOptions {
  /** Where a packaged program keeps its resources. */
  resourcesDirectory?: string;
  /** Where to look from when it is not packaged, and the name of the package whose resources count. */
  scriptDirectory: string;
  packageName: string;
  logToConsole(level: 'log' | 'warn', values: unknown[]): void;
  clock?: Clock;
}

const HIGHEST_DIRECTORY = 10;

export function createCertificateTrust(options: CertificateTrustOptions): CertificateTrust {
  const { resourcesDirectory, scriptDirectory, packageName, logToConsole, clock = systemClock } = options;
  let loaded: { certificate: X509Certificate | undefined } | undefined;

  const findInternalCaCertificate = (): string => {
    const resources = resourcesDirectory ?? findResources(scriptDirectory, packageName);
    const path = resources && join(resources, 'certs', 'ca.crt');
    return path && existsSync(path) ? path : '';
  };

  const readCertificate = (): X509Certificate | undefined => {
    const path = findInternalCaCertificate();
    if (!path) return undefined;
    try {
      const certificate = new X509Certificate(readFileSync(path, 'utf8'));
      logToConsole('log', ['[TLS] 已加载内置内部 CA:', path]);
      return certificate;
    } catch (error) {
      logToConsole('warn', ['[TLS] 内置 CA 加载失败，渲染进程将不信任内部 CA:', error]);
      return undefined;
    }
  };

  const loadInternalCaCertificate = (): X509Certificate | undefined =>
    (loaded ??= { certificate: readCertificate() }).certificate;

  const trustsInternalCertificate = (text: string | Uint8Array, host: string): boolean => {
    const authority = loadInternalCaCertificate();
    if (!authority) return false;
    try {
      const certificate = new X509Certificate(text);
      const now = clock.now();
      return (
        certificate.verify(authority.publicKey) &&
        (certificate.checkHost(host) ?? certificate.checkIP(host)) !== undefined &&
        certificate.validFromDate.getTime() <= now &&
        now <= certificate.validToDate.getTime()
      );
    } catch {
      return false;
    }
  };

  const allowsUnknownCertificate = (certificate: string | Uint8Array, host: string): boolean => {
    const isTrusted = trustsInternalCertificate(certificate, host);
    if (!isTrusted) logToConsole('warn', ['[TLS] 证书未被信任（非内置 CA 签发/无内置 CA/SAN 不匹配），拒绝: ', host]);
    return isTrusted;
  };

  return { findInternalCaCertificate, loadInternalCaCertificate, trustsInternalCertificate, allowsUnknownCertificate };
}

function findResources(from: string, packageName: string): string {
  let directory = from;
  for (let level = 0; level < HIGHEST_DIRECTORY; level++, directory = dirname(directory)) {
    if (packageNameIn(directory) === packageName) return join(directory, 'resources');
  }
  return '';
}

function packageNameIn(directory: string): unknown {
  try {
    return (JSON.parse(readFileSync(join(directory, 'package.json'), 'utf8')) as { name?: unknown }).name;
  } catch {
    return undefined;
  }
}
