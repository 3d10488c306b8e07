/*
 * Lends browsers the files they have been shown and takes in the files they send. Showing a
 * resource creates a capability for that connection; a read exchanges it for a description of some
 * bytes, which are held until the answer is reported as delivered and then published. An upload
 * goes from begin through binary frames to commit, which registers the staged files, or it is
 * given up. Capabilities, uploads and waiting reads are kept per tunnel and dropped with it.
 * Access is tested again after awaited steps, because it can end during them.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import type { Clock } from '#app-shared/base/clock.ts';
import type { ResourceDescriptor } from '#shared-types/local-cli-chat/messages.ts';
import {
  type BinaryFrame,
  type RelayPayload,
  type RelayRequest,
  type RelayResult,
  type RemoteRelayErrorCode,
  remoteRelayLimits,
  RemoteRelayProtocolError,
} from '#shared-types/local-cli-chat/remote-relay.ts';
import type { RemoteResource } from '#shared-types/local-cli-chat/remote-runtime.ts';
import type { RegisteredInputFile } from '#shared-types/local-cli-chat/results.ts';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import { errorCode, isMissingFile } from '../kit/errors.ts';
import { sha256Hex } from '../kit/hash.ts';
import { openWithoutLink } from '../kit/safe-files.ts';
import { safeBaseName } from '../local-cli-chat/remote-projection/index.ts';
import type { LocalResourceRegistry } from '../local-cli-chat/resources/index.ts';
import type { RemoteBusinessContext } from './ports.ts';
import { StagedUpload } from './staged-upload.ts';

/** Where a browser wants its files: in a session, or in a new chat. */
export type UploadTarget = { session?: SessionRef; draftId?: string };

export interface ResourceServiceOptions {
  readonly registry: Pick<
    LocalResourceRegistry,
    'getRemoteResourceFingerprint' | 'resolveForRemoteRead' | 'registerStagedInputFiles'
  >;
  /**
   * Removed with all its contents when the service is constructed, so nothing else may be kept
   * here.
   */
  readonly stagingDirectory: string;
  readonly clock: Clock;
  /** Fails unless the browser sees the target. */
  validateTarget(target: UploadTarget, context: RemoteBusinessContext): Promise<void>;
  /**
   * Runs after the files are registered and before the browser is answered. If it fails, the
   * commit fails as well.
   */
  onCommitted(
    target: UploadTarget,
    files: readonly RegisteredInputFile[],
    context: RemoteBusinessContext,
  ): Promise<void>;
  /**
   * The function isWanted gives the state of access at the time it is called, so it can be asked
   * again while sending.
   */
  publishRead(tunnelId: string, read: ReadBytes, isWanted: () => boolean): Promise<void>;
  publishReadFailure(tunnelId: string, read: ReadBytes, code: RemoteRelayErrorCode): Promise<void>;
}

export interface ReadBytes {
  readonly requestId: string;
  readonly streamId: string;
  readonly data: Uint8Array;
  readonly sha256: string;
}

interface Capability {
  readonly resourceId: string;
  /**
   * Undefined means that there was nothing to compare with when the file was shown, and #resolve
   * then accepts the file as it finds it.
   */
  readonly fingerprint: string | undefined;
  expiresAt: number;
}

/**
 * The bytes stay in memory between the answer and its delivery. The resource and fingerprint are
 * kept along with them, so the file can be tested once more before they are sent.
 */
interface PendingRead extends ReadBytes, Pick<Capability, 'resourceId' | 'fingerprint'> {
  readonly context: RemoteBusinessContext;
}

/** The files of one connection of a browser. */
interface Connection {
  /** The one that was shown last stands last. */
  readonly capabilities: Map<string, Capability>;
  /**
   * Leads from a file, as resourceId and fingerprint, to its capability. It has to change together
   * with capabilities, since #capabilityFor relies on finding there what is named here.
   */
  readonly capabilityOf: Map<string, string>;
  /** Also those that were given up: whoever does so twice is told the same. */
  readonly uploads: Map<string, { upload: StagedUpload; target: UploadTarget }>;
  /**
   * Keyed by the id of the request. Its size counts towards the streams in use.
   */
  readonly reads: Map<string, PendingRead>;
}

const CAPABILITY_MS = 300_000;
/**
 * Not a hard limit: capabilities that are still fresh stay beyond it.
 */
const MOST_CAPABILITIES = 256;
/** What a browser has just been shown it can read, however much that is. */
const FRESH_MS = 120_000;
/**
 * Counts uploads under way; those that are over remain in the map but take no place.
 */
const MOST_UPLOADS = 4;
/**
 * Types that are named when a file is shown. Fewer are named when its bytes are sent: a text file
 * is shown as text/plain but read as application/octet-stream.
 */
const shownTypes = new Set(['image/jpeg', 'image/png', 'image/gif', 'image/webp', 'text/plain', 'application/pdf']);
const sentTypes = ['image/jpeg', 'image/png', 'image/gif', 'image/webp'] as const;
const OTHER_TYPE = 'application/octet-stream';

/** Carries files between browsers and this computer. A browser reads what it was shown, by a name that only it can use. */
export class RemoteResourceService {
  readonly #options: ResourceServiceOptions;
  readonly #connections = new Map<string, Connection>();
  /**
   * Awaited before an upload begins, so that the clearing cannot remove files which have just
   * arrived.
   */
  readonly #ready: Promise<unknown>;

  /** What an earlier run of the program has left in the staging folder goes. */
  constructor(options: ResourceServiceOptions) {
    this.#options = options;
    // A failure is swallowed here, so uploads can begin even if the folder could not be cleared.
    this.#ready = rm(options.stagingDirectory, { recursive: true, force: true }).catch(() => {});
  }

  /**
   * More than a conversion: for a readable file it also creates or renews the capability in the
   * connection, so showing a file again prolongs its use.
   */
  projectResource(resource: ResourceDescriptor, context: RemoteBusinessContext): RemoteResource {
    const { resourceId, kind, name, availability, mimeType, sizeBytes, preview } = resource;
    const isReadable = availability === 'available' && kind !== 'directory';
    return {
      resourceId,
      kind,
      name: safeBaseName(name).slice(0, 255),
      availability,
      ...(mimeType !== undefined && { mimeType: shownTypes.has(mimeType) ? mimeType : OTHER_TYPE }),
      ...(sizeBytes !== undefined && { sizeBytes }),
      preview,
      ...(isReadable && { capability: this.#capabilityFor(resourceId, context) }),
    };
  }

  async invoke(request: RelayRequest, context: RemoteBusinessContext): Promise<unknown> {
    const connection = this.#connectionOf(context);
    switch (request.type) {
      case 'resources.begin':
        return this.#begin(request.payload, connection, context);
      case 'resources.commit':
        return this.#commit(request.payload.uploadId, connection, context);
      case 'resources.abort':
        // The upload stays in the map, so a repeated abort finds it and gets the same answer.
        await uploadIn(connection, request.payload.uploadId).upload.abort();
        return { aborted: true };
      case 'resources.read':
        return this.#read(request, connection, context);
      default:
        throw new RemoteRelayProtocolError('type_denied');
    }
  }

  async acceptBinary(frame: BinaryFrame, context: RemoteBusinessContext): Promise<void> {
    const connection = this.#connectionOf(context);
    const uploads = [...connection.uploads.values()];
    // A frame names just its stream, so the upload is looked for among those of this connection.
    // Streams of other tunnels are not found.
    const found = uploads.find(({ upload }) => upload.streams.some(({ streamId }) => streamId === frame.streamId));
    if (!found) throw new RemoteRelayProtocolError('upload_interrupted');
    const { upload } = found;
    // Tested at the first frame of a stream. Later frames belong to a stream that is already
    // counted.
    if (upload.isNew(frame.streamId)) this.#assertFreeStream(connection);
    try {
      // The test is passed along because access can end while the frame is being taken in.
      await upload.accept(frame, () => check(context));
    } catch (failure) {
      // After upload_interrupted, for instance for a chunk out of turn, the upload stays open and
      // the browser can go on. Other failures end it.
      throw errorCode(failure) === 'upload_interrupted' ? failure : await giveUp(upload, failure);
    }
  }

  /** The browser knows now what the bytes are that follow. */
  async resultDelivered(tunnelId: string, { requestId }: RelayRequest): Promise<void> {
    const connection = this.#connections.get(tunnelId);
    const read = connection?.reads.get(requestId);
    // Nothing waits if the tunnel has closed or the read had failed.
    if (!connection || !read) return;
    const { context } = read;
    const { publishRead, publishReadFailure } = this.#options;
    try {
      // The file may have changed since its bytes were read. In that case the failure is published
      // and the bytes are not.
      await this.#resolve(read);
      await publishRead(tunnelId, read, () => context.assertCurrent());
    } catch (failure) {
      if (context.assertCurrent()) await publishReadFailure(tunnelId, read, fileFailure(failure).code);
    } finally {
      // Happens after success and failure alike; otherwise the read would go on occupying a
      // stream.
      connection.reads.delete(requestId);
    }
  }

  closeTunnel(tunnelId: string): void {
    const connection = this.#connections.get(tunnelId);
    // Waiting reads and capabilities go with the connection. Uploads need an abort of their own,
    // which is not awaited, and its failure is ignored.
    this.#connections.delete(tunnelId);
    for (const { upload } of connection?.uploads.values() ?? []) upload.abort().catch(() => {});
  }

  #connectionOf(context: RemoteBusinessContext): Connection {
    // Tested first, so that no connection is set up for a browser whose access has ended.
    check(context);
    const { tunnelId } = context;
    let connection = this.#connections.get(tunnelId);
    if (!connection) {
      connection = { capabilities: new Map(), capabilityOf: new Map(), uploads: new Map(), reads: new Map() };
      this.#connections.set(tunnelId, connection);
    }
    return connection;
  }

  #assertFreeStream({ reads, uploads }: Connection): void {
    // Reads and uploads share one limit: a waiting read and an upload stream in progress make two.
    const active = [...uploads.values()].reduce((sum, { upload }) => sum + upload.activeStreams, reads.size);
    if (active >= remoteRelayLimits.concurrentStreams) throw new RemoteRelayProtocolError('busy');
  }

  // ---- From this computer ----

  /** The same for the same file, as long as that does not change. */
  #capabilityFor(resourceId: string, context: RemoteBusinessContext): string {
    const { capabilities, capabilityOf } = this.#connectionOf(context);
    const now = this.#options.clock.now();
    const fingerprint = this.#options.registry.getRemoteResourceFingerprint(resourceId);
    // The zero character keeps the two parts apart, so that "a1" with "2" is not taken for "a"
    // with "12".
    const file = `${resourceId}\0${fingerprint}`;
    const known = capabilityOf.get(file);
    const isGood = known !== undefined && capabilities.get(known)!.expiresAt > now;
    const capability = isGood ? known : randomBytes(32).toString('base64url');
    // Removed and then set again, because a Map leaves an existing key where it is. This moves the
    // capability to the end and keeps the map in order of expiry, which the loop below depends on.
    if (known) capabilities.delete(known);
    capabilities.set(capability, { resourceId, fingerprint, expiresAt: now + CAPABILITY_MS });
    capabilityOf.set(file, capability);
    // Goes from the oldest onwards and stops when enough are gone or at the first one shown less
    // than 120,000 ms ago. At 200,000 the border is 380,000: a capability shown at 0 expires at
    // 300,000 and can go, while one shown at 150,000 expires at 450,000 and stays.
    for (const [oldest, { expiresAt, ...old }] of capabilities) {
      if (capabilities.size <= MOST_CAPABILITIES || expiresAt > now + CAPABILITY_MS - FRESH_MS) break;
      capabilities.delete(oldest);
      // Has to be built like the key above, or the file would still lead to a capability that is
      // gone.
      capabilityOf.delete(`${old.resourceId}\0${old.fingerprint}`);
    }
    return capability;
  }

  async #read(
    { requestId, payload }: RelayRequest<'resources.read'>,
    connection: Connection,
    context: RemoteBusinessContext,
  ): Promise<RelayResult<'resources.read'>> {
    this.#assertFreeStream(connection);
    const capability = connection.capabilities.get(payload.capability);
    const isGood = capability && capability.expiresAt > this.#options.clock.now();
    // An unknown capability and one whose time is up are answered alike.
    if (!isGood) throw new RemoteRelayProtocolError('resource_expired');
    const { offset } = payload;
    try {
      const file = await this.#resolve(capability);
      check(context);
      // An offset equal to the size passes and yields no bytes.
      if (offset > file.sizeBytes) throw new RemoteRelayProtocolError('resource_unavailable');
      // Of 70,000 bytes, a request for 65,536 from offset 65,536 gets the last 4,464.
      const length = Math.min(payload.length, file.sizeBytes - offset);
      const data = await readRange(file.canonicalPath, file.sizeBytes, offset, length);
      // Compared with the fingerprint found just before reading, so a change during the read is
      // noticed even if the capability had none.
      await this.#resolve(file);
      check(context);
      const streamId = randomUUID();
      const sha256 = sha256Hex(data);
      const { resourceId, fingerprint } = file;
      // Just kept for now. The browser first needs the answer with the streamId, and
      // resultDelivered sends the bytes after it.
      connection.reads.set(requestId, { context, requestId, streamId, data, sha256, resourceId, fingerprint });
      const mime = sentTypes.find((type) => type === file.mimeType) ?? OTHER_TYPE;
      return { streamId, offset, length, totalSize: file.sizeBytes, mime, sha256 };
    } catch (failure) {
      throw fileFailure(failure);
    }
  }

  /** Fails when the file is no longer the one that was meant. */
  async #resolve({ resourceId, fingerprint }: Pick<Capability, 'resourceId' | 'fingerprint'>) {
    const found = await this.#options.registry.resolveForRemoteRead(resourceId);
    if (!found.ok) throw new RemoteRelayProtocolError(stateCodes[found.error.code ?? ''] ?? 'resource_unavailable');
    const isSame = fingerprint === undefined || found.data.fingerprint === fingerprint;
    return isSame ? found.data : changed();
  }

  // ---- To this computer ----

  async #begin(
    { files, ...target }: RelayPayload<'resources.begin'>,
    connection: Connection,
    context: RemoteBusinessContext,
  ): Promise<RelayResult<'resources.begin'>> {
    const { validateTarget, stagingDirectory, clock } = this.#options;
    // Uploads that were given up are still in the map and must not block new ones.
    const underWay = [...connection.uploads.values()].filter(({ upload }) => !upload.isOver);
    if (underWay.length >= MOST_UPLOADS) throw new RemoteRelayProtocolError('busy');
    await validateTarget(target, context);
    await this.#ready;
    // Validation and clearing both take time, so access is tested again before anything is staged.
    check(context);
    const upload = new StagedUpload(files, stagingDirectory, clock);
    // Entered before it begins, so that closing the tunnel in the meantime finds the upload and
    // aborts it.
    connection.uploads.set(upload.id, { upload, target });
    try {
      await upload.begin();
      check(context);
    } catch (failure) {
      throw await giveUp(upload, failure);
    }
    return { uploadId: upload.id, streams: upload.streams };
  }

  async #commit(
    uploadId: string,
    connection: Connection,
    context: RemoteBusinessContext,
  ): Promise<RelayResult<'resources.commit'>> {
    const { validateTarget, registry, onCommitted } = this.#options;
    const { upload, target } = uploadIn(connection, uploadId);
    try {
      const files = await upload.complete();
      // Validated at the beginning too, but the target may have gone out of the browser's sight
      // while the files were arriving.
      await validateTarget(target, context);
      check(context);
      const { computerId, authorizationId } = context.principal;
      const registered = await registry.registerStagedInputFiles(
        { ...target, files },
        { kind: 'remote', computerId, authorizationId },
        { assertCurrent: () => context.assertCurrent() },
      );
      if (!registered.ok) {
        const isRevoked = registered.error.code === 'authentication_required';
        throw new RemoteRelayProtocolError(isRevoked ? 'remote_authorization_revoked' : 'storage_unavailable');
      }
      await onCommitted(target, registered.data, context);
      // Forgotten after success, so a second commit gets upload_interrupted. After a failure the
      // entry stays, with its upload ended.
      connection.uploads.delete(uploadId);
      await upload.end();
      return { registeredResourceIds: registered.data.map(({ resource }) => resource.resourceId) };
    } catch (failure) {
      throw await giveUp(upload, failure);
    }
  }
}

/**
 * Ends the upload and returns the error to be thrown, so callers write "throw await giveUp(...)".
 * A failure that is no protocol error is reduced to storage_unavailable, which keeps local details
 * from the browser.
 */
async function giveUp(upload: StagedUpload, failure: unknown): Promise<RemoteRelayProtocolError> {
  await upload.end();
  return failure instanceof RemoteRelayProtocolError ? failure : new RemoteRelayProtocolError('storage_unavailable');
}

function check(context: RemoteBusinessContext): void {
  if (!context.assertCurrent()) throw new RemoteRelayProtocolError('remote_authorization_revoked');
}

/**
 * Searches one connection, so the id of an upload in another tunnel is as unknown as one that was
 * made up.
 */
function uploadIn({ uploads }: Connection, uploadId: string): { upload: StagedUpload; target: UploadTarget } {
  const found = uploads.get(uploadId);
  if (!found) throw new RemoteRelayProtocolError('upload_interrupted');
  return found;
}

const changed = (): never => {
  throw new RemoteRelayProtocolError('resource_changed');
};

async function readRange(path: string, size: number, offset: number, length: number): Promise<Buffer> {
  const file = await openWithoutLink(path);
  try {
    const stats = await file.stat();
    // Tested on the opened file, so the answer concerns what is about to be read and not what the
    // path may lead to later.
    if (!stats.isFile() || stats.size !== size) changed();
    const data = Buffer.alloc(length);
    // A read may return fewer bytes than asked for, so it is repeated until the buffer is full.
    // With length 0 the loop is skipped and the buffer stays empty.
    for (let done = 0; done < length;) {
      const { bytesRead } = await file.read(data, done, length - done, offset + done);
      // No bytes before the buffer is full means that the file has become shorter. Without this
      // the loop would not end.
      if (bytesRead === 0) changed();
      done += bytesRead;
    }
    return data;
  } finally {
    await file.close();
  }
}

/**
 * Registry codes that have a counterpart for the browser. Others become resource_unavailable in
 * #resolve.
 */
const stateCodes: Readonly<Record<string, RemoteRelayErrorCode>> = {
  local_resource_missing: 'resource_missing',
  local_resource_changed: 'resource_changed',
  local_resource_denied: 'resource_denied',
};

function fileFailure(failure: unknown): RemoteRelayProtocolError {
  // Protocol errors already carry the right code, such as resource_changed, and pass through
  // unchanged.
  if (failure instanceof RemoteRelayProtocolError) return failure;
  if (isMissingFile(failure)) return new RemoteRelayProtocolError('resource_missing');
  const isDenied = ['EACCES', 'EPERM'].includes(errorCode(failure));
  return new RemoteRelayProtocolError(isDenied ? 'resource_denied' : 'resource_unavailable');
}
