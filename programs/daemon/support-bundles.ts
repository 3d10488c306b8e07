/*
 * Collects the logs the host has left for a request, adds that of the daemon, and uploads all of
 * it as one compressed JSON text. start() answers at once and the work goes on in the background,
 * leaving a list of events per request. progress() reads that list, so a caller learns the outcome
 * only by asking again.
 */
import { readdir, readFile, rm, stat } from 'node:fs/promises';
import { arch, platform, release } from 'node:os';
import { join, relative } from 'node:path';
import { promisify } from 'node:util';
import { gzip } from 'node:zlib';
import { BoundedMap } from '#app-shared/base/bounded-map.ts';
import { redactCredentialText } from '#app-shared/base/redaction.ts';
import type { SupportBundleRequest } from './requests.ts';
import type { Service } from './service.ts';

type ErrorCode = 'Busy' | 'QuotaExceeded' | 'DiagnosticsDisabled' | 'ValidationError' | 'UploadFailed';

interface ProgressEvent {
  requestId: string;
  status: 'queued' | 'packing' | 'uploading' | 'completed' | 'failed';
  progressPercent: number;
  bundleId?: string;
  errorCode?: ErrorCode;
  messageKey?: string;
}

interface SupportBundleOptions {
  /** Where the host leaves its logs, in a folder named after the request. */
  inputs: string;
  service: Service;
  isEnrolled: () => boolean;
  readLog: () => string;
  version: string;
}

const LOG_MAXIMUM_BYTES = 4 * 1024 * 1024;

export const refusal = (errorCode: ErrorCode) => ({
  errorCode,
  messageKey: `observability.supportBundle.errors.${errorCode}`,
});

/** Packs logs into one file and sends it to the service, one bundle at a time. */
export class SupportBundles {
  readonly #options: SupportBundleOptions;
  /**
   * Keeps the events of a limited number of requests, so a daemon that runs for long does not pile
   * them up. An entry may therefore be gone while its bundle is still under way.
   */
  readonly #events = new BoundedMap<string, ProgressEvent[]>({ entries: 20 });
  #isBusy = false;

  constructor(options: SupportBundleOptions) {
    this.#options = options;
  }

  /**
   * Nothing is awaited between the check of the busy flag and setting it, so two requests cannot
   * both pass. The run adds its first event before this returns, so progress() has something to
   * tell from the start. Using an id again begins its list anew.
   */
  start(request: SupportBundleRequest) {
    const { requestId } = request;
    if (!this.#options.isEnrolled()) return { accepted: false, requestId, ...refusal('DiagnosticsDisabled') };
    if (this.#isBusy) return { accepted: false, requestId, ...refusal('Busy') };
    this.#isBusy = true;
    this.#events.set(requestId, []);
    void this.#run(request).finally(() => (this.#isBusy = false));
    return { accepted: true, requestId };
  }

  /**
   * The cursor is the number of events the caller has already seen: with three events, cursor 2
   * gives the third and 3 as the next cursor. The result is undefined for an unknown id.
   */
  progress(requestId: string, cursor: number) {
    const events = this.#events.get(requestId);
    const status = events?.at(-1)?.status;
    return status && { requestId, status, events: events.slice(cursor), nextCursor: events.length };
  }

  /**
   * Errors while packing or uploading end as a "failed" event and are not thrown, so start() need
   * not wait for the promise.
   */
  async #run(request: SupportBundleRequest): Promise<void> {
    const { requestId } = request;
    const tell = (status: ProgressEvent['status'], progressPercent: number, more: Partial<ProgressEvent> = {}) =>
      this.#events.get(requestId)?.push({ requestId, status, progressPercent, ...more });
    try {
      tell('packing', 10);
      const bundle = await this.#pack(request);
      tell('uploading', 50);
      const response = await this.#options.service.uploadSupportBundle(requestId, bundle);
      if (!response.ok) {
        return void tell('failed', 100, refusal(response.status === 429 ? 'QuotaExceeded' : 'UploadFailed'));
      }
      const { bundleId } = (await response.json()) as { bundleId?: string };
      tell('completed', 100, { bundleId });
    } catch {
      tell('failed', 100, refusal('UploadFailed'));
    }
  }

  async #pack({ requestId, desktopAppVersion, locale }: SupportBundleRequest) {
    const { inputs, readLog, version } = this.#options;
    const system = { platform: platform(), release: release(), arch: arch() };
    const input = join(inputs, requestId);
    // The daemon's own log comes last, so it wins over a host file of the same name.
    const logs = { ...(await readLogs(input)), 'daemon.log': readLog() };
    // The input goes as soon as it has been read, before the upload. After a failed upload the
    // host must supply its logs again.
    await rm(input, { recursive: true, force: true });
    const content = {
      createdAt: new Date().toISOString(),
      desktopAppVersion,
      daemonVersion: version,
      locale,
      system,
      logs,
    };
    return promisify(gzip)(JSON.stringify(content));
  }
}

/** The end of each file below the folder, without credentials. */
async function readLogs(folder: string): Promise<Record<string, string>> {
  // A missing or unreadable folder counts as no logs, and the bundle is still sent with the log of
  // the daemon.
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []);
  const logs: Record<string, string> = {};
  for (const entry of entries) {
    if (!entry.isFile()) continue;
    const path = join(entry.parentPath, entry.name);
    // The size decides where the kept part begins: a file of 5 MiB is kept from 1 MiB on, and one
    // below 4 MiB from 0, as Math.max rules out a negative start, which subarray would count from
    // the end.
    const { size } = await stat(path);
    const content = await readFile(path);
    logs[relative(folder, path)] = redactCredentialText(
      content.subarray(Math.max(size - LOG_MAXIMUM_BYTES, 0)).toString(),
    );
  }
  return logs;
}
