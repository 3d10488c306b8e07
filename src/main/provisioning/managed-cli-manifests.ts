import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import {
  defineCodec,
  exactly,
  identifierMatching,
  identifierValue,
  oneOf,
  optional,
  record,
  refined,
  refuse,
  textValue,
} from '#shared-types/codec.ts';
import type { Codec, Infer } from '#shared-types/codec.ts';
import type { ManagedCliTool } from '#shared-types/desktop-records.ts';
import { writeFileAtomically } from '../kit/atomic-write.ts';
import { CodedError, isMissingFile } from '../kit/errors.ts';

/** Its message is its code. */
export class ManagedCliStorageError extends CodedError<string> {
  override readonly name = 'ManagedCliStorageError';
}

export const isVersionText = (text: string): boolean => /^\d+\.\d+\.\d+(-[a-z\d.-]+)?$/i.test(text);

export const isSafeRelativePath = (path: string): boolean =>
  path !== '' &&
  path === path.trim() &&
  !/^([a-z]:|[\\/])/i.test(path) &&
  !path.includes('\0') &&
  path.split(/[\\/]/).every((part) => part !== '' && part !== '..');

const versionText = refined(identifierValue(), (text) => {
  if (!isVersionText(text)) refuse('expected version');
});
const relativePath = refined(textValue(), (path) => {
  if (!isSafeRelativePath(path)) refuse('expected relative path');
});

export interface ManifestPlace {
  tool: ManagedCliTool;
  platform: NodeJS.Platform;
  arch: string;
}

/** A manifest counts only on the kind of machine that it was written on: a home folder may move to another. */
function codecsFor({ tool, platform, arch }: ManifestPlace) {
  const installed = {
    schemaVersion: exactly(1, 'unsupported schema version'),
    tool: exactly(tool, 'other tool'),
    version: versionText,
    relativeExecutablePath: relativePath,
    platform: exactly(platform, 'other platform'),
    arch: exactly(arch, 'other processor'),
  };
  const active = record({ ...installed, activatedAt: textValue(), previousVersion: optional(versionText) });
  const pending = record({
    ...installed,
    preparedAt: textValue(),
    state: oneOf('ready', 'rejected'),
    rejectionCode: optional(identifierMatching(512, /^[\w-]+$/, 'expected code')),
  });
  return {
    active: defineCodec(active),
    pending: defineCodec(
      refined(pending, ({ state, rejectionCode }) => {
        if (state === 'ready' && rejectionCode !== undefined) refuse('only for a rejected version', '.rejectionCode');
      }),
    ),
  };
}

export interface ManagedCliActiveManifest extends Infer<ReturnType<typeof codecsFor>['active']> {}
export interface ManagedCliPendingManifest extends Infer<ReturnType<typeof codecsFor>['pending']> {}

export interface Manifests {
  active: ManifestFile<ManagedCliActiveManifest>;
  pending: ManifestFile<ManagedCliPendingManifest>;
}

/** The two files beside a tool's versions: which of them is in use, and which waits to be or was refused. */
export function manifestsIn(directory: string, place: ManifestPlace): Manifests {
  const codecs = codecsFor(place);
  return {
    active: new ManifestFile(join(directory, 'active.json'), codecs.active, 'managed_cli_active_manifest_invalid'),
    pending: new ManifestFile(join(directory, 'pending.json'), codecs.pending, 'managed_cli_pending_manifest_invalid'),
  };
}

class ManifestFile<T> {
  readonly #path: string;
  readonly #codec: Codec<T>;
  readonly #invalid: string;

  constructor(path: string, codec: Codec<T>, invalid: string) {
    this.#path = path;
    this.#codec = codec;
    this.#invalid = invalid;
  }

  /** Nothing when there is no such file. */
  async read(): Promise<T | undefined> {
    let value: unknown;
    try {
      value = JSON.parse(await readFile(this.#path, 'utf8'));
    } catch (error) {
      if (isMissingFile(error)) return undefined;
      throw new ManagedCliStorageError('managed_cli_manifest_corrupt');
    }
    return this.#checked(value);
  }

  /** A manifest that cannot be used counts as none. */
  readUsable(): Promise<T | undefined> {
    return this.read().catch(() => undefined);
  }

  async write(manifest: T): Promise<T> {
    await writeFileAtomically(this.#path, `${JSON.stringify(this.#checked(manifest), null, 2)}\n`);
    return manifest;
  }

  async clear(): Promise<void> {
    await rm(this.#path, { force: true });
  }

  #checked(value: unknown): T {
    const result = this.#codec.safeParse(value);
    if (!result.success) throw new ManagedCliStorageError(this.#invalid);
    return result.data;
  }
}
