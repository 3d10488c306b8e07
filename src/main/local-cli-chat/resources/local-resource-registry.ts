import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, relative, resolve } from 'node:path';
import {
  errorResult,
  type FailedResult,
  LocalCliOperationError,
  type ResultEnvelope,
  succeeded,
  type VoidResult,
} from '#shared-types/local-cli-chat/errors.ts';
import type { RegisterInputFilesPayload } from '#shared-types/local-cli-chat/internal-codecs.ts';
import { type ResourceDescriptor, resourceDescriptorCodec } from '#shared-types/local-cli-chat/messages.ts';
import type { RegisteredInputFile } from '#shared-types/local-cli-chat/results.ts';
import { isSameSession, type SessionRef } from '#shared-types/local-cli-chat/session.ts';
import { noteFailedWrite } from '../../kit/disk-space.ts';
import { sha256Base64Url } from '../../kit/hash.ts';
import { realPathOf } from '../../kit/real-path.ts';
import type { InlineMediaRequest, ResolveInlineMedia, ResolveResource } from '../adapters/unified/local-resources.ts';
import type { ResolvedInputResource } from '../adapters/unified/native-input-mapper.ts';
import { type CurrentLease, requireCurrent } from './current-lease.ts';
import { projectResources } from './renderer-projection.ts';
import {
  buildInlineMediaDescriptor,
  buildResourceDescriptor,
  inspectLocalFile,
  inspectLocalPath,
  inspectLocalPathSync,
  type PathSighting,
  revalidateResource,
  type StateReason,
  stateReason,
} from './resource-files.ts';
import { inlineMediaFileName, isImageType, mimeTypeOfPath } from './resource-names.ts';
import { type RemoteOwner, type ResourceOwner, resourceOwnerKey } from '../authentication/resource-owner.ts';
import {
  asImage,
  describe,
  identityOf,
  mayEnter,
  refresh,
  standsFor,
  type UsableResource,
} from './resource-records.ts';
import { type LocalResourceRecord, ResourceTable } from './resource-table.ts';
import { isWithinLimits } from './staged-files.ts';
import {
  copyStagedFile,
  type FileToRegister,
  keepPicture,
  privateFolder,
  removeFolders,
  storeSentFile,
} from './stored-copies.ts';
import type { StagedInputFile } from './verified-copy.ts';

/** Of our copy of a file, below the storage directory: its first owner, and its handle. */
const COPY_PLACE = /^(?!\.)[^\\/]+[\\/][\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/;

/** Of a draft or of a session. */
export interface ChatOfFile {
  draftId?: string | undefined;
  session?: SessionRef | undefined;
}

interface LocalResourceRegistryOptions {
  storageDirectory: string;
  /** Whether the chat leaves nothing behind. */
  isTemporary?: (chat: ChatOfFile) => boolean;
}

interface TrustedPath {
  path: string;
  owner: ResourceOwner;
  ownerSession?: SessionRef;
  includeDisplayPath?: boolean;
  /** What the caller has just found there. */
  inspection?: PathSighting;
}

interface StagedInput {
  /** Exactly one of the two. */
  draftId?: string;
  session?: SessionRef;
  files: StagedInputFile[];
}

interface InputRequest {
  owner: ResourceOwner;
  resourceIds: readonly string[];
  draftId?: string;
  session?: SessionRef;
}

interface RemoteReadTarget extends ResolvedInputResource {
  fingerprint: string;
}

interface MaterializedMedia {
  descriptor: ResourceDescriptor;
  absolutePath: string;
}

/**
 * The handles under which pages and paired browsers know the files of this computer: they never name a path to act on.
 * Before every use the handle's owner and the file itself are checked again.
 */
export class LocalResourceRegistry {
  readonly #storageDirectory: string;
  /** For chats that leave nothing behind. */
  readonly #temporaryDirectory: string;
  readonly #isTemporary: (chat: ChatOfFile) => boolean;
  readonly #table = new ResourceTable();

  constructor({ storageDirectory, isTemporary = () => false }: LocalResourceRegistryOptions) {
    this.#storageDirectory = storageDirectory;
    this.#temporaryDirectory = join(storageDirectory, 'temporary');
    this.#isTemporary = isTemporary;
  }

  async initialize(): Promise<void> {
    await this.clearTemporary();
    await mkdir(this.#storageDirectory, privateFolder);
  }

  /** When all chats that leave nothing behind have ended, and at the start after one in which they could not. */
  clearTemporary(): Promise<boolean> {
    return removeFolders([this.#temporaryDirectory]);
  }

  // ---- Files for messages ----

  registerInputFiles(
    { draftId, files }: Pick<RegisterInputFilesPayload, 'draftId' | 'files'>,
    owner: ResourceOwner,
    session?: SessionRef,
    lease?: CurrentLease,
  ): Promise<ResultEnvelope<RegisteredInputFile[]>> {
    const target = draftId === undefined ? { session } : { draftId };
    return this.#registerFiles(owner, target, files, storeSentFile, lease);
  }

  async registerStagedInputFiles(
    { draftId, session, files }: StagedInput,
    owner: RemoteOwner,
    lease: CurrentLease,
  ): Promise<ResultEnvelope<RegisteredInputFile[]>> {
    if ((draftId === undefined) === (session === undefined) || !isWithinLimits(files)) return invalidResource();
    const store = (file: StagedInputFile, directory: string) => copyStagedFile(file, directory, lease);
    return this.#registerFiles(owner, { draftId, session }, files, store, lease);
  }

  /** All or none. */
  async #registerFiles<Source extends { path: string } | { name: string }>(
    owner: ResourceOwner,
    chat: ChatOfFile,
    sources: readonly Source[],
    store: (source: Source, directory: string) => Promise<FileToRegister>,
    lease?: CurrentLease,
  ): Promise<ResultEnvelope<RegisteredInputFile[]>> {
    const { draftId, session } = chat;
    const storage = this.#storageOf(chat);
    const batch = sources.map((source) => ({ source, resourceId: randomUUID() }));
    const directoryOf = (resourceId: string): string => join(storage, resourceOwnerKey(owner), resourceId);
    let reached: Source | undefined;
    try {
      const files: (FileToRegister & { resourceId: string })[] = [];
      for (const { source, resourceId } of batch) {
        reached = source;
        const stored = await store(source, directoryOf(resourceId));
        await inspectLocalFile(stored.path);
        files.push({ resourceId, ...stored });
      }
      reached = undefined;
      requireCurrent(lease);

      const records: LocalResourceRecord[] = [];
      for (const { resourceId, ...stored } of files) {
        // Others may hold the same picture: it is kept only when nothing speaks against the whole batch any more.
        const kept = session?.vendorType === 'codex' ? stored : await this.#withPictureKept(stored, storage);
        const { path, name, fileName, ownedStorageDirectory } = kept;
        const found = await inspectLocalFile(path);
        const includeDisplayPath = ownedStorageDirectory === undefined;
        records.push({
          resourceId,
          owner,
          ownerDraftId: draftId,
          ownerSession: session,
          selectedPath: path,
          pathKind: 'file',
          fileName,
          remoteFingerprint: found.fingerprint,
          descriptor: buildResourceDescriptor(resourceId, path, found, { includeDisplayPath, name: name ?? fileName }),
          ownedStorageDirectory,
        });
      }
      requireCurrent(lease);
      for (const record of records) this.#table.add(record);
      return succeeded(records.map(({ descriptor }) => ({ resource: descriptor })));
    } catch (failure) {
      const isDiskFull = noteFailedWrite(failure);
      await removeFolders(batch.map(({ resourceId }) => directoryOf(resourceId)));
      if (isDiskFull) return errorResult('local_resource_disk_full');
      return registrationFailure(failure, reached && nameOf(reached));
    }
  }

  /** A picture is kept by its content: the session's history brings it along again. That of Codex names its path only. */
  async #withPictureKept(stored: FileToRegister, storage: string): Promise<FileToRegister> {
    const { path, ownedStorageDirectory } = stored;
    if (!ownedStorageDirectory || !isImageType(mimeTypeOfPath(path))) return stored;
    const data = await readFile(path);
    const folder = pictureFolder(storage, sha256Base64Url(data));
    const fileName = basename(path);
    const kept = keepPicture(folder, fileName, data);
    await removeFolders([ownedStorageDirectory]);
    return { ...stored, path: kept, fileName, ownedStorageDirectory: folder };
  }

  async resolveForInput(request: InputRequest): Promise<ResultEnvelope<ResolvedInputResource[]>> {
    const admitted = await this.#admitForInput(request);
    if (!admitted.ok) return admitted;
    return succeeded(
      admitted.data.map(({ descriptor, canonicalPath, mimeType, sizeBytes }) => ({
        ...identityOf(descriptor),
        canonicalPath,
        mimeType,
        sizeBytes,
      })),
    );
  }

  async resolveDescriptorsForInput(request: InputRequest): Promise<ResultEnvelope<ResourceDescriptor[]>> {
    const admitted = await this.#admitForInput(request);
    return admitted.ok ? succeeded(admitted.data.map(({ descriptor }) => descriptor)) : admitted;
  }

  async #admitForInput({ owner, resourceIds, ...target }: InputRequest): Promise<ResultEnvelope<UsableResource[]>> {
    const admitted: UsableResource[] = [];
    for (const resourceId of resourceIds) {
      const record = this.#table.getOwned(owner, resourceId);
      if (!record || !mayEnter(record, target)) return invalidResource();
      const found = await refresh(record);
      if (typeof found === 'string') return stateFailure(found, { details: record.descriptor.name });
      admitted.push(found);
    }
    return succeeded(admitted);
  }

  /** The draft has become a session; so do the files of its first message. */
  async bindToSession(
    owner: ResourceOwner,
    draftId: string,
    session: SessionRef,
    resourceIds: readonly string[],
  ): Promise<VoidResult> {
    const records = resourceIds.flatMap((resourceId) => this.#table.getOwned(owner, resourceId) ?? []);
    const isBound = ({ boundDraftId, ownerSession }: LocalResourceRecord): boolean =>
      boundDraftId === draftId && ownerSession !== undefined && isSameSession(ownerSession, session);
    const areOfDraft = records.every((record) => record.ownerDraftId === draftId || isBound(record));
    if (!areOfDraft || records.length < resourceIds.length) return invalidResource();
    for (const record of records) {
      Object.assign(record, { ownerSession: session, ownerDraftId: undefined, boundDraftId: draftId });
    }
    return succeeded(undefined);
  }

  // ---- Files that the host itself names ----

  async registerTrustedPath(request: TrustedPath): Promise<ResultEnvelope<ResourceDescriptor>> {
    try {
      return succeeded(this.#trust(request, request.inspection ?? (await inspectLocalPath(request.path))).descriptor);
    } catch (failure) {
      return registrationFailure(failure);
    }
  }

  registerTrustedPathSync(request: TrustedPath): ResourceDescriptor | undefined {
    return this.#trustNow(request)?.descriptor;
  }

  #trustNow(request: TrustedPath): LocalResourceRecord | undefined {
    try {
      return this.#trust(request, request.inspection ?? inspectLocalPathSync(request.path));
    } catch {
      return undefined;
    }
  }

  /** One handle for one place, by whatever path it is reached. */
  #trust({ path, owner, ownerSession, includeDisplayPath }: TrustedPath, found: PathSighting): LocalResourceRecord {
    const names = found.canonicalPath === path ? [path] : [resolve(path), found.canonicalPath];
    const known = names
      .map((name) => this.#table.find(owner, ownerSession, name))
      .find((record) => record && standsFor(record, path, found));
    const { pathKind, fingerprint: remoteFingerprint } = found;
    const resourceId = known?.resourceId ?? randomUUID();
    const descriptor = describe(known ?? { resourceId, selectedPath: path }, found, includeDisplayPath);
    const record = known ?? {
      resourceId,
      owner,
      ownerSession,
      selectedPath: path,
      pathKind,
      descriptor,
      remoteFingerprint,
    };
    record.descriptor = descriptor;
    record.remoteFingerprint = remoteFingerprint ?? record.remoteFingerprint;
    this.#table.add(record, names);
    return record;
  }

  /** For the paths that an agent names while its output is converted. */
  createOutputResolver(owner: ResourceOwner, ownerSession?: SessionRef): ResolveResource {
    return (path, expected) => {
      const record = this.#trustNow({ path, owner, ownerSession });
      if (!record) return undefined;
      const { kind } = record.descriptor;
      const fits = expected === 'file' ? kind !== 'directory' : kind === expected;
      if (fits) return record.descriptor;
      this.#table.remove(record);
      return undefined;
    };
  }

  // ---- Pictures that an agent sends as bytes ----

  /** The same bytes give the same handle, also when the session's history is read after its live turn. */
  createInlineMediaMaterializer(owner: ResourceOwner, session?: SessionRef) {
    return (media: InlineMediaRequest): MaterializedMedia | undefined => {
      if (media.data.length === 0) return undefined;
      const digest = sha256Base64Url(media.data);
      const record = this.#knownMedia(owner, session, digest) ?? this.#storeMedia(owner, session, digest, media);
      return record && { descriptor: record.descriptor, absolutePath: record.selectedPath };
    };
  }

  createInlineMediaResolver(owner: ResourceOwner, session?: SessionRef): ResolveInlineMedia {
    const materialize = this.createInlineMediaMaterializer(owner, session);
    return (media) => materialize(media)?.descriptor;
  }

  #knownMedia(owner: ResourceOwner, session: SessionRef | undefined, digest: string): LocalResourceRecord | undefined {
    const find = (place: SessionRef | undefined): LocalResourceRecord | undefined => {
      const record = this.#table.find(owner, place, digest);
      return record && existsSync(record.selectedPath) ? record : undefined;
    };
    const known = find(session);
    if (known || !session) return known;
    const free = find(undefined);
    if (!free) return undefined;
    this.#table.remove(free);
    free.ownerSession = session;
    this.#table.add(free, [digest]);
    return free;
  }

  #storeMedia(
    owner: ResourceOwner,
    ownerSession: SessionRef | undefined,
    digest: string,
    { data, mimeType, name }: InlineMediaRequest,
  ): LocalResourceRecord | undefined {
    const resourceId = randomUUID();
    const ownedStorageDirectory = pictureFolder(this.#storageOf({ session: ownerSession }), digest);
    try {
      const selectedPath = keepPicture(ownedStorageDirectory, inlineMediaFileName(name, mimeType), data);
      // What is read back has lost its name.
      const fileName = basename(selectedPath);
      const record: LocalResourceRecord = {
        resourceId,
        owner,
        ownerSession,
        selectedPath,
        fileName,
        pathKind: 'file',
        mimeTypeOverride: mimeType,
        remoteFingerprint: inspectLocalPathSync(selectedPath).fingerprint,
        descriptor: buildInlineMediaDescriptor(resourceId, selectedPath, fileName, mimeType, data.length),
        ownedStorageDirectory,
      };
      this.#table.add(record, [digest]);
      return record;
    } catch {
      return undefined;
    }
  }

  // ---- Use ----

  /** For what a window does with a file; with a session only for files of that session. */
  async use(owner: ResourceOwner, resourceId: string, session?: SessionRef): Promise<UsableResource | StateReason> {
    const record = this.#table.getOwned(owner, resourceId);
    const isOfSession = !session || (record?.ownerSession && isSameSession(record.ownerSession, session));
    return record && isOfSession ? refresh(record) : 'missing';
  }

  async resolveForWorkingDirectoryTree(
    owner: ResourceOwner,
    session: SessionRef,
    resourceId: string,
  ): Promise<{ canonicalPath: string } | undefined> {
    const record = this.#table.getOwned(owner, resourceId);
    const found = record && mayEnter(record, { session }) ? await refresh(record) : 'missing';
    return typeof found === 'string' ? undefined : { canonicalPath: found.canonicalPath };
  }

  getRemoteResourceFingerprint(resourceId: string): string | undefined {
    return this.#table.get(resourceId)?.remoteFingerprint;
  }

  /** Who may read it is decided by what the paired browser was shown. */
  async resolveForRemoteRead(resourceId: string): Promise<ResultEnvelope<RemoteReadTarget>> {
    const record = this.#table.get(resourceId);
    if (!record) return invalidResource();
    const found = await revalidateResource(record);
    if (typeof found === 'string') return stateFailure(found);
    if (found.pathKind === 'directory') return invalidResource();
    if (found.fingerprint !== record.remoteFingerprint) return stateFailure('changed');
    const { canonicalPath, mimeType, sizeBytes, fingerprint } = found;
    return succeeded({ ...identityOf(record.descriptor), canonicalPath, mimeType, sizeBytes, fingerprint });
  }

  /** What a window gets to see holds handles of its own in place of those of a paired browser. */
  projectRendererResources<T>(value: T, windowId: number): T {
    if (!this.#table.hasBrowsers) return value;
    return projectResources(value, (found, session) => this.#handleForWindow(found, session, windowId)) as T;
  }

  #handleForWindow(
    found: { resourceId?: unknown },
    session: SessionRef,
    windowId: number,
  ): ResourceDescriptor | undefined {
    const record = this.#table.get(String(found.resourceId));
    const isShared = record && typeof record.owner !== 'number' && mayEnter(record, { session });
    if (!isShared || !resourceDescriptorCodec.safeParse(found).success) return undefined;
    const { selectedPath: path, mimeTypeOverride } = record;
    const own = this.#trustNow({ path, owner: windowId, ownerSession: session });
    if (own && mimeTypeOverride !== undefined) {
      own.mimeTypeOverride = mimeTypeOverride;
      own.descriptor = asImage(own.descriptor, mimeTypeOverride);
    }
    return own?.descriptor;
  }

  // ---- The end of handles ----

  /** What belongs to sessions stays, here and in `clear`. */
  revokeWindow(windowId: number): Promise<boolean> {
    return this.#revoke(({ owner, ownerSession }) => owner === windowId && !ownerSession);
  }

  clear(): Promise<boolean> {
    return this.#revoke(({ ownerSession }) => !ownerSession);
  }

  revokeDraft(draftId: string): Promise<boolean> {
    return this.#revoke(({ ownerDraftId }) => ownerDraftId === draftId);
  }

  /**
   * For a session that was deleted, with the digests of its pictures and the paths of its other files. Whoever else has
   * one of the pictures gets it back with his history.
   */
  async forgetSession(session: SessionRef, attachments: readonly string[]): Promise<void> {
    const storage = await realPathOf(this.#storageDirectory);
    const folderOf = (attachment: string): string[] => {
      if (!isAbsolute(attachment)) return [pictureFolder(this.#storageDirectory, attachment)];
      const place = relative(storage, dirname(attachment));
      return COPY_PLACE.test(place) ? [join(this.#storageDirectory, place)] : [];
    };
    const folders = new Set(attachments.flatMap(folderOf));
    for (const record of this.#table.values()) {
      const { ownerDraftId, ownerSession, ownedStorageDirectory = '' } = record;
      const isOfSession = ownerSession && isSameSession(ownerSession, session);
      if (isOfSession || (!ownerDraftId && !ownerSession && folders.has(ownedStorageDirectory))) {
        this.#table.remove(record);
      }
    }
    await this.#removeUnused([...folders]);
  }

  /** For a session that leaves nothing behind. */
  revokeSession(session: SessionRef): Promise<boolean> {
    return this.#revoke(({ ownerSession }) => ownerSession !== undefined && isSameSession(ownerSession, session));
  }

  /**
   * Answers whether the copies are gone as well; a handle whose copy is not stays for the next attempt. The copies of free
   * handles are kept: an agent may have been told their path and have written it into its history.
   */
  async #revoke(isConcerned: (record: LocalResourceRecord) => boolean): Promise<boolean> {
    const records = this.#table.values().filter(isConcerned);
    for (const record of records) this.#table.remove(record);
    const removals = records.map(async (record) => {
      const { ownerDraftId, ownerSession, ownedStorageDirectory } = record;
      if (!ownedStorageDirectory || !(ownerDraftId ?? ownerSession)) return true;
      const isGone = await this.#removeUnused([ownedStorageDirectory]);
      if (!isGone) this.#table.add(record);
      return isGone;
    });
    return (await Promise.all(removals)).every(Boolean);
  }

  /** Several messages may hold the same picture. */
  #removeUnused(folders: readonly string[]): Promise<boolean> {
    const inUse = new Set(this.#table.values().map(({ ownedStorageDirectory }) => ownedStorageDirectory));
    return removeFolders(folders.filter((folder) => !inUse.has(folder)));
  }

  #storageOf(chat: ChatOfFile): string {
    return this.#isTemporary(chat) ? this.#temporaryDirectory : this.#storageDirectory;
  }
}

const pictureFolder = (storage: string, digest: string): string => join(storage, 'pictures', digest);

// ---- Failures ----

const invalidResource = (): FailedResult => errorResult('invalid_local_resource');

const stateFailure = (reason: StateReason, extra?: { details: string }): FailedResult =>
  errorResult(`local_resource_${reason}`, undefined, reason === 'denied' ? 'permission' : 'protocol', false, extra);

const nameOf = (source: { path: string } | { name: string }): string =>
  'name' in source ? source.name : basename(source.path);

function registrationFailure(failure: unknown, details?: string): FailedResult {
  if (failure instanceof LocalCliOperationError) return { ok: false, error: failure.errorInfo };
  const { error } = stateReason(failure) === 'denied' ? stateFailure('denied') : invalidResource();
  return { ok: false, error: { ...error, ...(details && { details }) } };
}
