import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { launchProgram } from '#desktop/services/programs.ts';
import { defineCodec, identifierMatching, integerValue, record } from '#shared-types/codec.ts';
import { readBody, saveBody } from '../kit/download.ts';
import { releaseTarget } from './client-version.ts';
import type { DownloadProgress } from './update-coordinator.ts';

const MOST_MANIFEST_BYTES = 64 * 1024;
const LONGEST_MANIFEST_MS = 30_000;
const QUICK_END_MS = 1000;

/** "{platform}-{arch}.json" in the feed; the file lies beside it. */
const manifestCodec = defineCodec(
  record({
    version: identifierMatching(64, /^\d[\w.+-]*$/, 'expected version'),
    file: identifierMatching(255, /^\w[\w.-]*$/, 'expected file name'),
    size: integerValue(1),
    sha512: identifierMatching(128, /^[\da-f]{128}$/i, 'expected SHA-512'),
  }),
);

export interface FeedUpdaterOptions {
  /** The address of the folder in which the releases of this program are published. */
  readonly feed: string;
  readonly fetch: typeof fetch;
  /** Emptied for each download. */
  readonly folder: string;
}

/** Loads the installer of the newest release, checks it and runs it. */
export class FeedUpdater {
  readonly #options: FeedUpdaterOptions;
  #installer: string | undefined;

  constructor(options: FeedUpdaterOptions) {
    this.#options = options;
  }

  /** Loads this version and no other: the service has allowed that one. */
  async download(version: string, onProgress: (progress: DownloadProgress) => void): Promise<void> {
    const { folder } = this.#options;
    const manifest = await this.#readManifest();
    if (manifest.version !== version) {
      throw new Error('Published updater version does not match the authorized update');
    }
    const { file, size: total, sha512 } = manifest;
    this.#installer = undefined;
    await rm(folder, { recursive: true, force: true });
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const path = join(folder, file);
    await saveBody(await this.#get(file), path, {
      maximumBytes: total,
      expected: { size: total, sha512 },
      mode: 0o700,
      onProgress: (transferred) => onProgress({ percent: (transferred / total) * 100, transferred, total }),
    });
    this.#installer = path;
  }

  /**
   * The installer runs beside this program, which is about to end, and has to wait for that. Its arguments are the
   * command that it shall start afterwards, if any.
   */
  async install(startCommand: readonly string[]): Promise<void> {
    if (!this.#installer) throw new Error('No update has been downloaded');
    const exitCode = await launchProgram(this.#installer, startCommand, {
      environment: process.env,
      graceMs: QUICK_END_MS,
    });
    if (exitCode) throw new Error(`The update installer ended with code ${exitCode}`);
  }

  async #readManifest() {
    const name = `${releaseTarget.platform}-${releaseTarget.arch}.json`;
    const response = await this.#get(name, AbortSignal.timeout(LONGEST_MANIFEST_MS));
    return manifestCodec.parse(JSON.parse((await readBody(response, MOST_MANIFEST_BYTES)).toString('utf8')));
  }

  async #get(file: string, signal?: AbortSignal): Promise<Response> {
    const { feed, fetch: request } = this.#options;
    const response = await request(`${feed.replace(/\/+$/, '')}/${file}`, { signal });
    if (response.ok) return response;
    await response.body?.cancel();
    throw new Error(`The update feed answers with status ${response.status}`);
  }
}
