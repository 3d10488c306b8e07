import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { boundedWait } from '#app-shared/base/clock.ts';
import { DownloadError, saveBody } from '../../kit/download.ts';
import { errorCode, errorMessage } from '../../kit/errors.ts';
import { type ArchiveKind, unpackArchive } from '../../kit/unpack-archive.ts';
import type { DiagnosticRecord, LocalCliDiagnostics } from '../diagnostics/index.ts';
import { LocalPluginError } from './local-plugin-error.ts';
import type { PluginPackage } from './plugin-catalog-client.ts';

export interface PackageFetcherOptions {
  readonly fetch: typeof fetch;
  readonly diagnostics: Pick<LocalCliDiagnostics, 'emit'>;
  /** How long the other side may keep silent. */
  readonly idleMs?: number;
}

type Report = (step: string, fields?: Record<string, unknown>, level?: DiagnosticRecord['level']) => void;

/** Brings the packages of plugins onto the disk. */
export class PackageFetcher {
  readonly #options: PackageFetcherOptions;

  constructor(options: PackageFetcherOptions) {
    this.#options = options;
  }

  /** Answers the path of the archive, whose bytes are those that the service has published. */
  async download(offered: PluginPackage, folder: string, signal: AbortSignal): Promise<string> {
    const { fileName, fileSize, downloadUrl } = offered;
    const report = this.#reporter('download', {
      ...packageFields(offered),
      expectedFileSize: fileSize,
      downloadUrl: withoutQuery(downloadUrl),
    });
    await mkdir(folder, { recursive: true });
    report('started');
    const response = await this.#request(downloadUrl, signal).catch((cause: unknown) => {
      report('fetch_failed', { error: describe(cause) }, 'error');
      throw new LocalPluginError('local_plugin_download_failed', { cause });
    });
    if (!response.ok) {
      const { status, statusText } = response;
      report('http_failed', { status, statusText }, 'error');
      await response.body?.cancel().catch(() => {});
      throw new LocalPluginError('local_plugin_download_failed');
    }

    const archivePath = join(folder, savedName(fileName));
    const { idleMs } = this.#options;
    const saved = await saveBody(response, archivePath, { maximumBytes: fileSize, idleMs, signal }).catch((cause) => {
      const isOfDisk = errorCode(cause) !== '' && !(cause instanceof DownloadError);
      const error = describe(cause);
      if (isOfDisk) report('write_failed', { archivePath, error }, 'error');
      else report('read_failed', { error }, 'error');
      throw new LocalPluginError('local_plugin_download_failed', { cause });
    });
    const { sha256, size: bytes } = saved;
    const expectedSha256 = offered.sha256.toLowerCase();
    if (sha256 !== expectedSha256) {
      report('hash_mismatch', { expectedSha256, actualSha256: sha256, bytes }, 'error');
      throw new LocalPluginError('local_plugin_hash_mismatch');
    }
    report('completed', { archivePath, sha256, bytes });
    return archivePath;
  }

  /** The time limit is that of the answer's beginning; a long download may take longer. */
  #request(address: string, signal: AbortSignal): Promise<Response> {
    const { fetch, idleMs = 30_000 } = this.#options;
    const late = new AbortController();
    const request = fetch(address, { redirect: 'error', signal: AbortSignal.any([signal, late.signal]) });
    return boundedWait(request, idleMs, { onLate: () => late.abort() });
  }

  async unpack(archivePath: string, destinationDirectory: string, signal: AbortSignal): Promise<void> {
    const report = this.#reporter('extract', { archivePath, destinationDirectory, platform: process.platform });
    await mkdir(destinationDirectory, { recursive: true });
    report('started');
    try {
      await unpackArchive(archivePath, destinationDirectory, kindOf(archivePath), { allowLinks: true, signal });
    } catch (cause) {
      report('invalid_archive', { error: describe(cause) }, 'error');
      throw new LocalPluginError('local_plugin_package_invalid', { cause });
    }
    report('completed');
  }

  #reporter(subject: string, common: Record<string, unknown>): Report {
    return (step, fields, level = 'info') =>
      this.#options.diagnostics.emit({ level, event: `local_plugin.${subject}.${step}`, ...common, ...fields });
  }
}

export const packageFields = ({ version, platform, arch, fileName }: PluginPackage) => ({
  packageVersion: version,
  packagePlatform: platform,
  packageArch: arch,
  packageFileName: fileName,
});

const savedName = (fileName: string): string =>
  fileName.replaceAll(/[^A-Za-z0-9._-]+/g, '_').slice(-128) || 'package.zip';

function kindOf(archivePath: string, platform = process.platform): ArchiveKind {
  const path = archivePath.toLowerCase();
  if (path.endsWith('.zip')) return 'zip';
  if (/\.(?:tar\.gz|tgz)$/.test(path) && platform !== 'win32') return 'tar.gz';
  throw new LocalPluginError('local_plugin_package_invalid');
}

/** The query of a download address often holds a key. */
function withoutQuery(address: string): string {
  const url = URL.parse(address);
  return url ? url.origin + url.pathname : '[invalid-url]';
}

function describe(failure: unknown): object {
  const { name, cause } = Object(failure) as Error;
  const code = errorCode(failure);
  return {
    name,
    message: errorMessage(failure),
    ...(code && { code }),
    ...(cause != null && { cause: describe(cause) }),
  };
}
