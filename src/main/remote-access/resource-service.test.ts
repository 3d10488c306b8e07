/*
 * Runs the resource service against a registry and files in a temporary folder, with a clock that
 * is moved by hand. The setup offers a browser's side of a connection and a way to show it a file,
 * and it records what the service publishes. The tests follow reads from capability to bytes, the
 * displacement of old capabilities, and uploads through their different endings.
 */
import { createHash, randomBytes, randomUUID } from 'node:crypto';
import { appendFile, mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ManualClock } from '#app-shared/base/manual-clock.ts';
import type {
  RelayPayload,
  RelayRequest,
  RelayRequestType,
  RelayResult,
} from '#shared-types/local-cli-chat/remote-relay.ts';
import { LocalResourceRegistry } from '../local-cli-chat/resources/index.ts';
import type { RemoteBusinessContext } from './ports.ts';
import { RemoteResourceService } from './resource-service.ts';

const sha256 = (data: Uint8Array): string => createHash('sha256').update(data).digest('hex');

async function start() {
  const folder = await mkdtemp(join(tmpdir(), 'remote-files-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const stagingDirectory = join(folder, 'staging');
  // Stands for what an earlier run has left. The upload test later expects its own upload alone in
  // this folder, so the service must have cleared it.
  await mkdir(join(stagingDirectory, 'left over'), { recursive: true });
  const registry = new LocalResourceRegistry({ storageDirectory: join(folder, 'resources') });
  await registry.initialize();
  const clock = new ManualClock();
  const sent: Uint8Array[] = [];
  const failed: string[] = [];
  const onCommitted = vi.fn(async () => {});
  const service = new RemoteResourceService({
    registry,
    stagingDirectory,
    clock,
    validateTarget: async () => {},
    onCommitted,
    // Bytes are gathered in the order of publishing, so several reads can be joined and compared
    // with the file.
    publishRead: async (_, { data }) => void sent.push(data),
    publishReadFailure: async (_, _read, code) => void failed.push(code),
  });
  // Calls with the same tunnel id share one connection in the service, although the contexts are
  // different objects.
  const visit = (tunnelId = 'one') => {
    // Kept as an object so that a test can take access away later and the context notices.
    const access = { isCurrent: true };
    const principal = { computerId: 'pc', authorizationId: 'phone' };
    const context = { tunnelId, principal, assertCurrent: () => access.isCurrent } as unknown as RemoteBusinessContext;
    const ask = async <Type extends RelayRequestType>(type: Type, payload: RelayPayload<Type>) => {
      const request = { type, payload, requestId: randomUUID() } as RelayRequest;
      // The request is returned too, because resultDelivered finds the waiting bytes by its
      // requestId.
      return [(await service.invoke(request, context)) as RelayResult<Type>, request] as const;
    };
    const begin = (contents: Uint8Array[], draftId = randomUUID()) =>
      ask('resources.begin', {
        draftId,
        files: contents.map((data, index) => ({
          clientFileId: randomUUID(),
          name: `${index}.txt`,
          mime: 'application/octet-stream' as const,
          size: data.length,
          sha256: sha256(data),
        })),
      }).then(([upload]) => upload);
    const send = (streamId: string, chunkIndex: number, data: Uint8Array) =>
      service.acceptBinary({ streamId, chunkIndex, data }, context);
    return { access, context, ask, begin, send };
  };
  // The service removes the folder itself when it starts, so a missing folder counts as empty.
  const staged = () => readdir(stagingDirectory).catch(() => []);
  // The default context uses tunnel "one", so what is shown here can be read by a browser from
  // visit().
  const show = async (name: string, data: Uint8Array, { context } = visit()) => {
    const path = join(folder, name);
    await writeFile(path, data);
    const found = await registry.registerTrustedPath({ path, owner: 1 });
    if (!found.ok) throw new Error(found.error.code);
    return { path, shown: service.projectResource(found.data, context) };
  };
  return { service, registry, clock, sent, failed, onCommitted, visit, staged, show };
}

test('a file is read by the name that its connection was shown, as long as it stays the same', async () => {
  const { service, clock, sent, failed, visit, show } = await start();
  const browser = visit();
  const data = randomBytes(70_000);
  const { path, shown } = await show('notes.txt', data);
  expect(shown).toMatchObject({ name: 'notes.txt', mimeType: 'text/plain', availability: 'available' });
  expect(JSON.stringify(shown)).not.toContain(path);
  // The contents are the same, but the file has been written anew, which is enough for a new
  // capability.
  expect((await show('notes.txt', data)).shown.capability).not.toBe(shown.capability); // another file by now

  const { shown: again } = await show('other.txt', data);
  const read = (offset: number, length = 65_536, who = browser) =>
    who.ask('resources.read', { capability: again.capability!, offset, length });
  // These reads give 65,536 bytes, then the remaining 4,464, then none: an offset equal to the
  // size is still allowed, and one byte further is not.
  for (const offset of [0, 65_536, 70_000]) {
    const [answer, request] = await read(offset);
    expect(answer).toMatchObject({ totalSize: 70_000, mime: 'application/octet-stream' });
    await service.resultDelivered('one', request);
  }
  expect(Buffer.concat(sent)).toEqual(data);
  await expect(read(70_001)).rejects.toThrow('resource_unavailable');
  // Capabilities belong to a connection, so in another tunnel this one is unknown and is reported
  // as expired.
  await expect(read(0, 1, visit('another'))).rejects.toThrow('resource_expired');

  // Two reads whose answers have not been delivered occupy the streams, so the third is turned
  // away.
  const [, first] = await read(0);
  await read(0);
  await expect(read(0)).rejects.toThrow('busy');
  // Changed between the answer and its delivery. The bytes already read are then not sent, and the
  // failure is published in their place.
  await appendFile(join(path, '../other.txt'), '!');
  await service.resultDelivered('one', first);
  expect(failed).toEqual(['resource_changed']);
  // The failed delivery has freed a stream, so this read gets as far as the file and finds it
  // changed.
  await expect(read(0)).rejects.toThrow('resource_changed');
  // Exactly the lifetime of a capability, which is no longer good at the moment of its expiry.
  await clock.advance(300_000);
  await expect(read(0)).rejects.toThrow('resource_expired');
});

test('everything that a browser has just been shown can be read', async () => {
  const { registry, service, clock, visit, show } = await start();
  const browser = visit();
  const { shown, path } = await show('old.txt', Buffer.from('old'));
  // The old capability would still have 100,000 ms to live, so its later refusal comes from being
  // displaced and not from its age.
  await clock.advance(200_000);
  const folder = join(path, '..');
  const fresh: string[] = [];
  // More than the 256 that are normally kept. The first of the new ones must be readable all the
  // same, because it was just shown.
  for (let index = 0; index < 300; index++) {
    await writeFile(join(folder, `${index}`), 'new');
    const found = await registry.registerTrustedPath({ path: join(folder, `${index}`), owner: 1 });
    if (found.ok) fresh.push(service.projectResource(found.data, browser.context).capability!);
  }
  const read = (capability: string) => browser.ask('resources.read', { capability, offset: 0, length: 1 });
  expect((await read(fresh[0]!))[0].totalSize).toBe(3);
  await expect(read(shown.capability!)).rejects.toThrow('resource_expired');
});

test('files arrive whole and in order, or leave nothing behind', async () => {
  const { registry, clock, visit, staged, onCommitted } = await start();
  const { access, ask, begin, send } = visit();
  const [large, empty] = [randomBytes(100_000), Buffer.alloc(0)];
  const upload = await begin([large, empty, empty]);
  expect(await staged()).toEqual([upload.uploadId]);
  const [first, second] = upload.streams.map(({ streamId }) => streamId);
  // A wrong chunk number is refused but does not end the upload: chunk 0 is accepted right after
  // it.
  await expect(send(first!, 1, large.subarray(0, 10))).rejects.toThrow('upload_interrupted');
  await send(first!, 0, large.subarray(0, 65_536));
  // Streams may be interleaved. The third file, also empty, gets no frame at all, and the commit
  // still succeeds.
  await send(second!, 0, empty);
  // With this the stream would hold 165,536 bytes where 100,000 were announced. The right
  // remainder of 34,464 bytes is still taken afterwards.
  await expect(send(first!, 1, large)).rejects.toThrow('upload_interrupted');
  await send(first!, 1, large.subarray(65_536));
  const [{ registeredResourceIds }] = await ask('resources.commit', { uploadId: upload.uploadId });
  expect(registeredResourceIds).toHaveLength(3);
  expect(await registry.resolveForRemoteRead(registeredResourceIds[0]!)).toMatchObject({
    data: { sizeBytes: 100_000 },
  });
  expect(onCommitted).toHaveBeenCalledOnce();
  // A committed upload is forgotten, unlike an aborted one, which can be aborted again with the
  // same answer.
  await expect(ask('resources.abort', { uploadId: upload.uploadId })).rejects.toThrow('upload_interrupted');

  // Ways for an upload to end early: given up, committed too soon, left alone for too long, or cut
  // off by lost access. The last one must stay last, since it takes access away for good.
  const ends: ((uploadId: string, streamId: string) => unknown)[] = [
    async (uploadId) => {
      await ask('resources.abort', { uploadId });
      expect((await ask('resources.abort', { uploadId }))[0]).toEqual({ aborted: true });
    },
    (uploadId) => expect(ask('resources.commit', { uploadId })).rejects.toThrow('upload_interrupted'),
    () => clock.advance(300_000),
    (_, streamId) => {
      access.isCurrent = false;
      return expect(send(streamId, 0, large.subarray(0, 5))).rejects.toThrow('remote_authorization_revoked');
    },
  ];
  // Makes seven uploads on one connection, more than the four that may be under way, so those that
  // are over must not count.
  for (const end of [...ends.slice(0, 3), ...ends]) {
    const { uploadId, streams } = await begin([large]);
    await end(uploadId, streams[0]!.streamId);
    // Waited for, because the folder may be emptied a little after the upload has ended.
    if (access.isCurrent) await vi.waitFor(async () => expect(await staged()).toEqual([]));
  }
});
