/*
 * Exercises the authorization manager together with its real repository on a temporary folder,
 * through the whole life of a browser's access: link, pairing, lease, revocation, exit and
 * restart. `start` builds one manager plus the handles that a test turns: two clocks, the account,
 * a disk that can refuse renames and the list of invalidations. A test enables access, makes a
 * link, pairs with it and enters to get a lease, whose assertCurrent is then asked again after
 * each change. A second `start` on the same folder plays a restart of the program.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { chmod, mkdtemp, readdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { remoteAccessExchangeCodec, remoteAccessStateCodec } from '#shared-types/local-cli-chat/remote-access.ts';
import { SecretBox } from '../kit/secret-box.ts';
import { RemoteAccessAuthorizationManager } from './authorization-manager.ts';
import type { Invalidation } from './ports.ts';
import { codeForUser } from './remote-access-error.ts';
import { RemoteAccessStateRepository } from './state-repository.ts';

/**
 * Works on a copy, since reverse changes the buffer in place. Reversing twice gives the input
 * back, so one function serves both directions while the stored bytes differ from the plain text.
 */
const reversed = (data: Uint8Array): Buffer => Buffer.from(data).reverse();
/**
 * Shared by all tests of the file; whoever closes it must open it again.
 */
const ring = { isOpen: true };
const secrets = new SecretBox({
  isAvailable: () => ring.isOpen,
  backend: () => 'ring',
  encrypt: (text) => reversed(Buffer.from(text)),
  decrypt: (data) => reversed(data).toString(),
});
const secret = () => randomBytes(32).toString('base64url');

/**
 * Given a folder, it starts over what an earlier manager left there, and the removal stays with
 * the call that created the folder.
 */
async function start(userData?: string) {
  const folder = userData ?? (await mkdtemp(join(tmpdir(), 'remote-state-')));
  if (!userData) onTestFinished(() => rm(folder, { recursive: true, force: true }));
  // Both clocks stand still until a test moves one, so expiry needs no waiting.
  const time = { now: 1_800_000_000_000, monotonic: 0 };
  const account = { accountId: 'ann', authEpoch: 'first' };
  // While true, the last step of storing a file, the rename, is rejected.
  const disk = { isBroken: false };
  const told: Invalidation[] = [];
  const manager = new RemoteAccessAuthorizationManager({
    relayOrigin: 'https://relay.example',
    // Outer spaces and a control character, which must be gone from the name in the link: "Ann’s
    // laptop".
    computerName: () => ' Ann’s\u0007 laptop ',
    createRepository: (accountId) =>
      new RemoteAccessStateRepository({
        userData: folder,
        accountId,
        secrets,
        rename: (...paths) => (disk.isBroken ? Promise.reject(new Error('held')) : rename(...paths)),
      }),
    // Hands out a copy, so a change to `account` shows at the next call and not in what was handed
    // out before.
    getAccountContext: () => ({ ...account }),
    isAuthorizationConnected: () => false,
    onStateChanged() {},
    clocks: { now: () => time.now, monotonicNow: () => time.monotonic },
  });
  manager.subscribeInvalidations((news) => told.push(news));
  // Fixed to the account as it is now; when a test changes the epoch later, this admission still
  // carries the old one.
  const admission = { account: { ...account }, assertCurrent: () => true };

  const link = async () => {
    const { url } = remoteAccessExchangeCodec.parse(await manager.createExchange(admission));
    // The parameters travel in the link's fragment; slice drops the leading "#".
    const parameters = Object.fromEntries(new URLSearchParams(new URL(url).hash.slice(1)));
    return { ...parameters, exchangeId: parameters.exchangeId!, secret: parameters.secret! };
  };
  const computerId = async () => (await manager.getState()).computerId!;
  const pair = async (exchange: { exchangeId: string; secret: string }, deviceId?: string) => {
    // The browser's side picks its own id and credential. They are returned because they are
    // needed to enter later. Without a device the property is left out entirely.
    const claim = { authorizationId: randomUUID(), credential: secret(), ...(deviceId && { deviceId }) };
    const { exchangeId, secret: key } = exchange;
    await manager.redeem(await computerId(), { exchangeId, secret: key, browserName: 'Phone', ...claim }, admission);
    return claim;
  };
  const enter = async (claim: { authorizationId: string; credential: string; deviceId?: string }) =>
    (await manager.authenticate(await computerId(), claim, admission)).lease;
  return { folder, time, account, disk, told, manager, admission, link, pair, enter };
}

test('a link lets one browser in, once and for three minutes by either clock', async () => {
  const { manager, admission, time, link, pair } = await start();
  await expect(link()).rejects.toThrow('remote_access_disabled');
  await manager.setEnabled(true, admission);
  const first = await link();
  expect(first).toMatchObject({ v: '1', computerName: 'Ann’s laptop' });
  const second = await link();
  // Making the second link has voided the first.
  await expect(pair(first)).rejects.toThrow('authorization_failed');
  // A wrong secret does not use the link up: the right one still works in the next step.
  await expect(pair({ ...second, secret: secret() })).rejects.toThrow('authorization_failed');
  // Both attempts start before either has finished, so this shows that a link cannot be spent
  // twice in a race.
  const [one, other] = await Promise.allSettled([pair(second), pair(second)]);
  expect([one.status, other.status]).toEqual(['fulfilled', 'rejected']);
  await expect(pair(second)).rejects.toThrow('authorization_exchange_consumed');
  expect((await manager.getState()).currentExchange?.status).toBe('consumed');
  for (const clock of ['now', 'monotonic'] as const) {
    const late = await link();
    // Exactly 180,000 ms, three minutes, is already too late. One clock moves per round, so each
    // must be enough on its own.
    time[clock] += 180_000;
    await expect(pair(late)).rejects.toThrow('authorization_exchange_expired');
  }
});

test('a paired browser comes back after a restart, and the disk knows no secret', async () => {
  const before = await start();
  await before.manager.setEnabled(true, before.admission);
  const claim = await before.pair(await before.link());
  const after = await start(before.folder);
  expect((await after.enter(claim)).assertCurrent()).toBe(true);
  // A wrong credential, an unknown id and a malformed credential get the same answer, which does
  // not reveal what was wrong.
  for (const wrong of [{ credential: secret() }, { authorizationId: randomUUID() }, { credential: 'short' }]) {
    await expect(after.enter({ ...claim, ...wrong })).rejects.toThrow('authorization_failed');
  }
  const identity = await after.manager.readRoutingIdentity({ ...after.account, accessToken: '', expiresAtMs: 0 });
  const [file] = await readdir(join(before.folder, 'remote-access'));
  const text = await readFile(join(before.folder, 'remote-access', file!), 'utf8');
  expect(text).toContain(claim.authorizationId);
  // The id may be read in the file, but neither the browser's credential nor the routing secret.
  for (const kept of [claim.credential, identity!.routingSecret]) expect(text).not.toContain(kept);
});

test('whoever loses access has lost it before anything is written', async () => {
  const { manager, admission, told, account, disk, link, pair, enter } = await start();
  await manager.setEnabled(true, admission);
  const deviceId = randomUUID();
  const phone = await enter(await pair(await link(), deviceId));
  const tablet = await enter(await pair(await link()));

  // The same device pairs again
  const again = await enter(await pair(await link(), deviceId.toUpperCase()));
  // The device id in capitals counts as the same device, so the new pairing ended the phone's
  // lease. The tablet gave no device id and is unaffected.
  expect([phone, again, tablet].map((lease) => lease.assertCurrent())).toEqual([false, true, true]);
  // splice empties the list while reading it, so the next comparison sees only new entries.
  expect(told.splice(0)).toEqual([{ reason: 'revoked', authorizationId: phone.authorizationId }]);

  // Not awaited on purpose: the invalidation and the dead lease are observed first, the stored
  // result after that.
  const revoked = manager.revokeAuthorization(again.authorizationId, admission);
  await vi.waitFor(() => expect(told).toEqual([{ reason: 'revoked', authorizationId: again.authorizationId }]));
  expect(again.assertCurrent()).toBe(false);
  expect((await revoked).authorizations).toHaveLength(1);
  await expect(manager.revokeAuthorization(again.authorizationId, admission)).rejects.toThrow(
    'authorization_not_found',
  );
  await expect(manager.revokeAuthorization('me', admission)).rejects.toThrow('invalid_request');

  disk.isBroken = true;
  const off = manager.setEnabled(false, admission);
  // Asked in the same turn as the call, before the write has had a chance to fail.
  expect(tablet.assertCurrent()).toBe(false);
  await expect(off).rejects.toThrow('storage_unavailable');
  disk.isBroken = false;
  expect(remoteAccessStateCodec.parse(await manager.setEnabled(true, admission))).toMatchObject({ accepting: true });
  // Switching off only suspends: the same lease is current again once access is back on, unlike
  // after a revocation.
  expect(tablet.assertCurrent()).toBe(true);
  // A new sign-in epoch ends the lease and also makes the old admission useless, though the
  // account id is the same.
  account.authEpoch = 'second';
  expect(tablet.assertCurrent()).toBe(false);
  await expect(manager.setEnabled(true, admission)).rejects.toThrow('authentication_required');
});

test('a revocation that could not be stored keeps the program, a note on activity does not', async () => {
  const { folder, manager, admission, disk, link, pair, enter } = await start();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await manager.setEnabled(true, admission);
  // The entries are evaluated in order, so the phone has used its link before the tablet's is
  // made. Made together, the second link would void the first.
  const [phone, tablet] = [await enter(await pair(await link())), await enter(await pair(await link()))];
  disk.isBroken = true;
  // Resolves although the disk refuses the write; the phone keeps its access, and the exit below
  // is not held up.
  await manager.createActivityRecorder(phone)();
  expect(phone.assertCurrent()).toBe(true);
  await manager.prepareExit();
  // Takes the manager back out of its preparation for exit, so that the test can go on using it.
  manager.recoverAfterExitFailure();

  await expect(manager.revokeAuthorization(phone.authorizationId, admission)).rejects.toThrow('storage_unavailable');
  // A revocation that cannot be stored closes access for everyone, the tablet included, and
  // enabling is refused as well.
  expect(await manager.getState()).toMatchObject({ accepting: false, issue: 'storage_unavailable' });
  expect(tablet.assertCurrent()).toBe(false);
  await expect(manager.setEnabled(true, admission)).rejects.toThrow('storage_unavailable');
  // Leaving now would forget the revocation, and the phone would be let in after a restart.
  await expect(manager.prepareExit()).rejects.toThrow('storage_unavailable');
  manager.recoverAfterExitFailure();
  disk.isBroken = false;
  // With the disk working again, the preparation stores what was pending; the restart then finds
  // only the tablet.
  await manager.prepareExit();
  const after = await start(folder);
  expect((await after.manager.getState()).authorizations.map(({ authorizationId }) => authorizationId)).toEqual([
    tablet.authorizationId,
  ]);
});

test('a browser lets the one on the same device’s home screen in', async () => {
  const { manager, admission, link, pair, enter } = await start();
  await manager.setEnabled(true, admission);
  const deviceId = randomUUID();
  const phone = await enter(await pair(await link(), deviceId));
  const old = await manager.createHomeScreenTicket(phone);
  const ticket = await manager.createHomeScreenTicket(phone);
  // The newer ticket has replaced this one.
  await expect(pair(old, randomUUID())).rejects.toThrow('authorization_failed');
  // A ticket asks for a device id, and one that differs from the issuing browser's. Neither
  // refusal spends it, as the pairing with a new id still succeeds.
  await expect(pair(ticket)).rejects.toThrow('authorization_failed');
  await expect(pair(ticket, deviceId)).rejects.toThrow('authorization_failed');
  await pair(ticket, randomUUID());
  const last = await manager.createHomeScreenTicket(phone);
  await manager.revokeAuthorization(phone.authorizationId, admission);
  // The ticket was made before the revocation and falls with the authorization that issued it.
  await expect(pair(last, randomUUID())).rejects.toThrow('authorization_failed');
  await expect(manager.createHomeScreenTicket(phone)).rejects.toThrow('authorization_failed');
});

test('a file that is not ours is replaced, a folder that leads elsewhere is not used', async () => {
  const { folder, manager, admission } = await start();
  const { computerId } = await manager.setEnabled(true, admission);
  const path = join(folder, 'remote-access', (await readdir(join(folder, 'remote-access')))[0]!);
  const text = await readFile(path, 'utf8');
  // In turn: a byte order mark in front, another schema version, JSON that breaks off, and a valid
  // text padded with spaces to one past the size that is accepted below.
  const broken = [`\ufeff${text}`, text.replace('"schemaVersion": 1', '"schemaVersion": 2'), '{', text.padEnd(1048577)];
  // The last variant is still well-formed JSON with just two characters exchanged, and it is
  // refused all the same.
  for (const content of [...broken, text.replace(/rc1_../, 'rc1_zz')]) {
    await writeFile(path, content);
    expect((await (await start(folder)).manager.getState()).issue).toBe('invalid_remote_state');
  }
  // Exactly 1,048,576 characters still pass, and so does a file that others may read.
  await writeFile(path, text.padEnd(1048576));
  await chmod(path, 0o644);
  expect((await (await start(folder)).manager.getState()).computerId).toBe(computerId);

  // The content is intact and reachable through the link, yet both reading and enabling are
  // refused, because the folder itself is a link.
  await rename(join(folder, 'remote-access'), join(folder, 'elsewhere'));
  await symlink(join(folder, 'elsewhere'), join(folder, 'remote-access'));
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const moved = await start(folder);
  expect((await moved.manager.getState()).issue).toBe('storage_unavailable');
  await expect(moved.manager.setEnabled(true, admission)).rejects.toThrow('storage_unavailable');
});

test('who has no key ring is told so', async () => {
  const { folder, manager, admission } = await start();
  ring.isOpen = false;
  // Registered at once, so the ring opens again even when an expectation fails; other tests share
  // it.
  onTestFinished(() => void (ring.isOpen = true));
  // The catch hands the failure on as a value, so that the code shown to the user can be compared.
  expect(codeForUser(await manager.setEnabled(true, admission).catch((failure) => failure))).toBe(
    'key_ring_unavailable',
  );
  ring.isOpen = true;
  await manager.setEnabled(true, admission);
  ring.isOpen = false;
  // The file is fine but cannot be decrypted now. It must be told apart from an invalid one, which
  // would be replaced.
  expect((await (await start(folder)).manager.getState()).issue).toBe('key_ring_unavailable');
});
