/*
 * Keeps, for each account, the record of browsers that may act on this computer, and hands out
 * short-lived exchanges through which new ones get in. A browser redeems an exchange once, then
 * authenticates with its credential and receives a lease whose assertCurrent asks live state again
 * each time it is called. Changes to the document go through #save, which also strips revocations
 * the file has not taken in yet. Switching off and revoking change memory and notify listeners
 * before they write, so a failing disk cannot keep a door open. Since sign-in and state can change
 * during a wait, methods check them again after awaiting.
 */
import { randomUUID, timingSafeEqual } from 'node:crypto';
import { Emitter } from '#app-shared/base/emitter.ts';
import { SerialQueue } from '#app-shared/base/queues.ts';
import {
  exchangeRedeemPayloadCodec,
  type ExchangeRedemption,
  type HomeScreenTicket,
  isRemoteAccessSecret,
  isRemoteAccessUuid,
  type RemoteAccessPairingLink,
  type RemoteAccessState,
} from '#shared-types/local-cli-chat/remote-access.ts';
import { errorCode, errorMessage } from '../kit/errors.ts';
import { type Clocks, Exchange } from './exchange.ts';
import type {
  Admission,
  Invalidation,
  RelayAccount,
  RemoteAdmissionLease,
  RemoteAuthorizations,
  RoutingIdentity,
} from './ports.ts';
import { codeForUser, RemoteAccessError } from './remote-access-error.ts';
import {
  hashBrowserCredential,
  type RemoteAccessStateDocument,
  type RemoteAuthorizationRecord,
} from './state-document.ts';
import type { RemoteAccessStateRepository } from './state-repository.ts';

export interface AuthorizationManagerOptions {
  /** Nothing when the online service has no relay that is safe to use. */
  readonly relayOrigin: string | undefined;
  /** The user may change it at any time. */
  computerName(): string;
  /**
   * Called once for an account id; #accessOf then keeps the result for the life of the manager.
   */
  createRepository(accountId: string): RemoteAccessStateRepository;
  /** The sign-in of the main window. */
  getAccountContext(): Admission['account'] | undefined;
  isAuthorizationConnected(authorizationId: string): boolean;
  /**
   * createExchange takes this function and computerName out of the options object and calls them
   * bare, so neither implementation may rely on "this".
   */
  onStateChanged(): void;
  readonly clocks?: Clocks;
}

/** What is known of one account beside its file, for as long as the program runs. */
interface AccountAccess {
  /**
   * The same object serves reads, writes and the leases' synchronous isAuthorizationPresent check.
   * A second repository for the same account would leave leases looking at another one than the
   * writes go to.
   */
  readonly repository: RemoteAccessStateRepository;
  /** Lets nobody in: the user has turned it off, or what he has decided could not be stored. */
  isPaused: boolean;
  /** Lets these in no more, whatever the file says. */
  readonly revoked: Set<string>;
  /** What the file does not know yet. */
  readonly unsavedRevocations: Set<string>;
  /**
   * Set together with isPaused when the user switches access off, but cleared only after a
   * successful write. Until then prepareExit knows that the file may still say "enabled".
   */
  isTurnedOffUnsaved: boolean;
}

/**
 * The whole account is kept, not just its id, because #exchangeFor also compares authEpoch: a
 * ticket made under one sign-in is refused under the next, even for the same account.
 */
interface HomeScreenExchange {
  readonly exchange: Exchange;
  readonly account: Admission['account'];
  readonly sourceAuthorizationId: string;
}

/**
 * A change to a document that must already exist. #change refuses with authorization_failed when
 * there is none, so implementations need not handle undefined.
 */
type Change = (document: RemoteAccessStateDocument) => RemoteAccessStateDocument;

/**
 * Three minutes for a pairing link, against fifteen for a home screen ticket below.
 */
const LINK_MS = 180_000;
const HOME_SCREEN_MS = 900_000;
/**
 * Bounds the map in memory. It is compared after finished tickets and the asking browser's own
 * earlier ticket have been removed, so a browser renewing its ticket does not count twice.
 */
const MOST_HOME_SCREEN_EXCHANGES = 64;

/**
 * now gives wall time, which can be set back while the program runs; monotonicNow never runs
 * backwards but says nothing about the date. Timestamps in the records come from now.
 */
const systemClocks: Clocks = { now: () => Date.now(), monotonicNow: () => performance.now() };

/** Decides which browsers may drive this computer. What it takes away is gone before anything is written. */
export class RemoteAccessAuthorizationManager implements RemoteAuthorizations {
  readonly #options: AuthorizationManagerOptions;
  readonly #clocks: Clocks;
  /** Leases of another run of the program are worth nothing. */
  readonly #generation = randomUUID();
  /**
   * Entries stay after a sign-out, so a revocation that could not be saved is still refused when
   * the account returns, and prepareExit can still write it.
   */
  readonly #accounts = new Map<string, AccountAccess>();
  readonly #invalidations = new Emitter<Invalidation>();
  /**
   * Redemptions run one at a time across all accounts. Without the queue two requests could both
   * find the same exchange pending before either marked it consumed.
   */
  readonly #redemptions = new SerialQueue();
  readonly #homeScreenExchanges = new Map<string, HomeScreenExchange>();
  /**
   * A single slot: storing a new link forgets the former one, whose id #exchangeFor then no longer
   * finds.
   */
  #link: { exchange: Exchange; accountId: string } | undefined;
  /**
   * Lets accountAuthorized tell a first sign-in from a change of account; undefined after
   * accountClosed.
   */
  #lastAccountId: string | undefined;
  #isExiting = false;

  constructor(options: AuthorizationManagerOptions) {
    this.#options = options;
    this.#clocks = options.clocks ?? systemClocks;
  }

  // ---- What the user sees and decides ----

  /** Never fails. */
  async getState(): Promise<RemoteAccessState> {
    // The context is taken before the read and compared after it. If the user signs out or changes
    // account in between, the answer is the empty state and not the former account's browsers.
    const account = this.#options.getAccountContext();
    const nobody: RemoteAccessState = { enabled: false, accepting: false, authorizations: [] };
    if (!account) return nobody;
    const access = this.#accessOf(account.accountId);
    let document: RemoteAccessStateDocument | undefined;
    try {
      document = await access.repository.read();
    } catch (failure) {
      console.warn('[RemoteAccess]', errorCode(failure));
      // A key that cannot be had is reported on its own; every other read failure is shown as
      // storage trouble. Both leave enabled and accepting false.
      const isKeyMissing = codeForUser(failure) === 'key_ring_unavailable';
      return { ...nobody, issue: isKeyMissing ? 'key_ring_unavailable' : 'storage_unavailable' };
    }
    if (!this.#isSignedIn(account)) return nobody;

    const { relayOrigin, isAuthorizationConnected } = this.#options;
    const enabled = document?.enabled ?? false;
    const isOpen = enabled && this.#isOpen(access);
    // The first matching reason wins. With access paused and no relay configured, the user sees
    // storage_unavailable; once the pause is lifted, relay_unavailable appears, provided access is
    // enabled.
    const issue = access.isPaused
      ? 'storage_unavailable'
      : access.repository.hasInvalidDocument
        ? 'invalid_remote_state'
        : enabled && !relayOrigin
          ? 'relay_unavailable'
          : undefined;
    // The link is shown only to the account that made it, and not while access is off, paused or
    // the program is exiting.
    const link = isOpen && this.#link?.accountId === account.accountId ? this.#link.exchange : undefined;
    return {
      enabled,
      accepting: isOpen && relayOrigin !== undefined,
      authorizations: (document?.authorizations ?? []).map((entry) => ({
        ...withoutHash(entry),
        connected: isAuthorizationConnected(entry.authorizationId),
      })),
      ...(document && { computerId: document.computerId }),
      ...(issue && { issue }),
      ...(link && { currentExchange: { exchangeId: link.id, status: link.status } }),
    };
  }

  async setEnabled(enabled: boolean, admission: Admission): Promise<RemoteAccessState> {
    const access = this.#admit(admission);
    // Enabling is refused while a revocation is unsaved. Switching off stays possible, and its
    // write takes the revocations along, after which enabling works again.
    if (enabled && access.unsavedRevocations.size > 0) throw new RemoteAccessError('storage_unavailable');
    if (!enabled) {
      // These flags come before the write on purpose: isPaused makes every lease of the account
      // fail at once, and if the write fails both flags stay, so access remains closed and
      // prepareExit tries again.
      access.isPaused = true;
      access.isTurnedOffUnsaved = true;
      this.#dropExchanges();
      this.#publish({ reason: 'disabled' });
    }
    // The admission is checked inside the update too, since the write may have waited behind
    // others. Without a document a new installation is created, even when the user is switching
    // off.
    await this.#save(access, async (document) => {
      this.#admit(admission);
      return { ...(document ?? (await access.repository.createInstallation())), enabled };
    });
    access.isTurnedOffUnsaved = false;
    // Reached only after a successful write. A revocation made while that write was running is
    // still unsaved and keeps access paused.
    access.isPaused = access.unsavedRevocations.size > 0;
    this.#admit(admission);
    return this.getState();
  }

  /** A link made earlier stops working at once. */
  async createExchange(admission: Admission): Promise<RemoteAccessPairingLink> {
    // Checked before and after the read: the second call stops a link from being made for an
    // account that signed out during the wait.
    const access = this.#admit(admission);
    const document = await access.repository.read();
    this.#admit(admission);
    const { relayOrigin, computerName, onStateChanged } = this.#options;
    if (!document?.enabled || !this.#isOpen(access)) throw new RemoteAccessError('remote_access_disabled');
    if (!relayOrigin) throw new RemoteAccessError('relay_unavailable');
    const { exchange, secret } = Exchange.create(LINK_MS, this.#clocks);
    this.#link = { exchange, accountId: admission.account.accountId };
    // An empty name leaves the parameter out altogether. URLSearchParams escapes the rest, so a
    // name such as "A & B" cannot break the fragment into extra parameters.
    const name = shownName(computerName());
    const parameters = new URLSearchParams({
      v: '1',
      computerId: document.computerId,
      exchangeId: exchange.id,
      secret,
      ...(name && { computerName: name }),
    });
    onStateChanged();
    // What stands behind the "#" no server gets to see.
    return { url: `${relayOrigin}/remote/#${parameters}`, expiresAt: timestamp(exchange.expiresAt) };
  }

  async revokeAuthorization(authorizationId: string, admission: Admission): Promise<RemoteAccessState> {
    const access = this.#admit(admission);
    if (!isRemoteAccessUuid(authorizationId)) throw new RemoteAccessError('invalid_request');
    const document = await access.repository.read();
    this.#admit(admission);
    if (!findIn(document, authorizationId)) throw new RemoteAccessError('remote_authorization_not_found');
    // Memory first, then listeners, then the file. The lease must already fail when listeners hear
    // of the revocation, and both sets must be filled before #save runs, because the removal from
    // the document is done there.
    access.revoked.add(authorizationId);
    access.unsavedRevocations.add(authorizationId);
    this.#publish({ reason: 'revoked', authorizationId });
    // Returns the stored document unchanged; #save filters the revoked entry out of it. If the
    // write fails, the id stays in unsavedRevocations and the whole account is paused.
    await this.#save(access, (stored) => stored ?? fail('remote_authorization_not_found'));
    this.#options.onStateChanged();
    this.#admit(admission);
    return this.getState();
  }

  // ---- Browsers ----

  /** For the same device's other browser, as the one on its home screen. */
  async createHomeScreenTicket(lease: RemoteAdmissionLease): Promise<HomeScreenTicket> {
    const account = this.#options.getAccountContext();
    if (!account || !this.#isOurs(lease)) throw new RemoteAccessError('authorization_failed');
    // The result is not used, but a failing read stops the ticket here, and the lease is asked
    // again afterwards because it may have ended during the wait.
    await this.#accessOf(account.accountId).repository.read();
    if (!this.#isSignedIn(account) || !this.#isOurs(lease)) throw new RemoteAccessError('authorization_failed');

    const { authorizationId: sourceAuthorizationId } = lease;
    // Deleting from a Map while iterating over it is allowed. One source keeps at most one ticket:
    // a second request from the same browser drops the first, pending or not.
    for (const [id, held] of this.#homeScreenExchanges) {
      const isOver = held.exchange.status !== 'pending' || held.sourceAuthorizationId === sourceAuthorizationId;
      if (isOver) this.#homeScreenExchanges.delete(id);
    }
    if (this.#homeScreenExchanges.size >= MOST_HOME_SCREEN_EXCHANGES) throw new RemoteAccessError('busy');
    const { exchange, secret } = Exchange.create(HOME_SCREEN_MS, this.#clocks);
    this.#homeScreenExchanges.set(exchange.id, { exchange, account, sourceAuthorizationId });
    return { exchangeId: exchange.id, secret, expiresAt: timestamp(exchange.expiresAt) };
  }

  /** Lets a browser in for good. One after another: nothing opens twice. */
  redeem(computerId: string, payload: ExchangeRedemption, admission: Admission): Promise<RemoteAuthorizationRecord> {
    // Everything, including the admission check, happens inside the queue, so a request that
    // waited is judged by the state at its turn and not at its arrival.
    return this.#redemptions.run(async () => {
      const access = this.#admit(admission);
      const redemption = exchangeRedeemPayloadCodec.parse(payload);
      const { authorizationId, credential, browserName, deviceId } = redemption;
      const now = timestamp(this.#clocks.now());
      const added: RemoteAuthorizationRecord = {
        authorizationId,
        credentialHash: hashBrowserCredential(credential),
        browserName,
        ...(deviceId && { deviceId }),
        authorizedAt: now,
        lastActiveAt: now,
      };
      let exchange: Exchange | undefined;
      let replaced: RemoteAuthorizationRecord[] = [];
      // All conditions are tested against the document that is about to be written. Throwing here
      // leaves the file as it was and the exchange unconsumed.
      await this.#change(access, (document) => {
        this.#admit(admission);
        const isForThis = document.enabled && document.computerId === computerId && this.#isOpen(access);
        exchange = isForThis ? this.#exchangeFor(redemption, admission, document, access) : undefined;
        // An id revoked during this run counts as known although the file no longer has it.
        // Otherwise the new entry would be saved and then refused by authenticate, since revoked
        // ids are not forgotten.
        const isKnown = findIn(document, authorizationId) ?? access.revoked.has(authorizationId);
        if (!exchange || isKnown) throw new RemoteAccessError('authorization_failed');
        // A device that pairs again gives up what it had.
        replaced = document.authorizations.filter((entry) => deviceId !== undefined && entry.deviceId === deviceId);
        // The deviceId test in the filter above matters: without it, a browser that names no
        // device would match every entry that has none and push them all out.
        const others = document.authorizations.filter((entry) => !replaced.includes(entry));
        return { ...document, authorizations: [...others, added] };
      });
      // Marked only after the write succeeded, so a storage failure does not use up the user's
      // link. The serial queue keeps a second redemption from slipping in before this line.
      exchange!.isConsumed = true;
      for (const { authorizationId: old } of replaced) {
        // These ids go into revoked but not into unsavedRevocations: the document just saved
        // already lacks them, while their open leases still have to end.
        access.revoked.add(old);
        this.#publish({ reason: 'revoked', authorizationId: old });
      }
      this.#options.onStateChanged();
      return added;
    });
  }

  async authenticate(
    computerId: string,
    { authorizationId, credential, deviceId }: { authorizationId: string; credential: string; deviceId?: string },
    admission: Admission,
  ): Promise<{ grant: Omit<RemoteAuthorizationRecord, 'credentialHash'>; lease: RemoteAdmissionLease }> {
    // Malformed input gets the same code as a wrong credential, so the answer does not tell the
    // two apart.
    const isFormed =
      isRemoteAccessUuid(authorizationId) &&
      isRemoteAccessSecret(credential) &&
      (deviceId === undefined || isRemoteAccessUuid(deviceId));
    if (!isFormed) throw new RemoteAccessError('authorization_failed');
    const access = this.#admit(admission);
    const device = deviceId?.toLowerCase();
    const credentialHash = hashBrowserCredential(credential);
    // Used on the document read, on the one about to be changed and on the one saved, because a
    // revocation or sign-out may fall into either wait. Wrong computer, unknown id, wrong
    // credential and wrong device all end in authorization_failed.
    const check = (document: RemoteAccessStateDocument | undefined): RemoteAuthorizationRecord => {
      this.#admit(admission);
      const isOpen = document?.enabled && document.computerId === computerId && this.#isOpen(access);
      const found = isOpen && !access.revoked.has(authorizationId) ? findIn(document, authorizationId) : undefined;
      // Compared only when both sides name a device. An entry bound to D1 refuses a request naming
      // D2, while an entry without a device accepts D2 and is then bound to it below.
      const isSameDevice = !device || !found?.deviceId || found.deviceId === device;
      // timingSafeEqual throws when the buffers differ in length, so both sides must be hashes of
      // the same form. Changing the hash format would turn a refusal into an exception for old
      // entries.
      const isProved = found && timingSafeEqual(Buffer.from(found.credentialHash), Buffer.from(credentialHash));
      return isProved && isSameDevice ? found : fail('authorization_failed');
    };
    let found = check(await access.repository.read());
    // Binds an entry without a device to the first one presented. The id is stored in lower case,
    // so a later request spelling it in capitals still matches.
    if (device && !found.deviceId) {
      const bound = await this.#change(access, (document) =>
        withEntry(document, { ...check(document), deviceId: device }),
      );
      found = check(bound);
      this.#options.onStateChanged();
    }
    const lease: RemoteAdmissionLease = {
      computerId,
      authorizationId,
      authorizationGeneration: this.#generation,
      // Must stay synchronous and read live state: a lease has no expiry of its own, it simply
      // stops holding once access is paused, revoked, missing from the repository or no longer
      // admitted.
      assertCurrent: () =>
        this.#isOpen(access) &&
        !access.revoked.has(authorizationId) &&
        access.repository.isAuthorizationPresent(computerId, authorizationId) &&
        this.#isCurrent(admission),
    };
    return { grant: withoutHash(found), lease };
  }

  /** A note that cannot be written is worth no more than a line in the log. */
  createActivityRecorder(lease: RemoteAdmissionLease): () => Promise<void> {
    const account = this.#isOurs(lease) ? this.#options.getAccountContext() : undefined;
    // Each recorder writes at most once. The flag is lowered before the first await, so a second
    // call made during the write does nothing.
    let isArmed = account !== undefined;
    return async () => {
      if (!account || !isArmed) return;
      isArmed = false;
      try {
        await this.#change(this.#accessOf(account.accountId), (document) => {
          const entry = lease.assertCurrent() ? findIn(document, lease.authorizationId) : undefined;
          if (!entry) throw new RemoteAccessError('authorization_failed');
          const now = timestamp(this.#clocks.now());
          const { lastActiveAt = now } = entry;
          // The time never moves back: with 10:00 stored and a clock set back to 09:58, 10:00
          // stays. Comparing the strings works because toISOString gives UTC in a fixed width. An
          // entry without a time gets the present one.
          return withEntry(document, { ...entry, lastActiveAt: lastActiveAt > now ? lastActiveAt : now });
        });
      } catch (failure) {
        // authorization_failed only means that access ended before the note was written, so it is
        // not logged. No failure reaches the caller.
        if (errorCode(failure) !== 'authorization_failed') console.warn('[RemoteAccess]', errorCode(failure));
      }
    };
  }

  subscribeInvalidations(listener: (invalidation: Invalidation) => void): () => void {
    return this.#invalidations.on(listener);
  }

  async readRoutingIdentity(account: RelayAccount): Promise<RoutingIdentity | undefined> {
    const access = this.#accessOf(account.accountId);
    // Asked before the read and again after it, so an identity read for one sign-in is not handed
    // out once another has taken its place.
    const isCurrent = (): boolean => this.#isSignedIn(account) && this.#isOpen(access);
    const identity = isCurrent() ? await access.repository.readRoutingIdentity() : undefined;
    return isCurrent() ? identity : undefined;
  }

  // ---- The sign-in and the program ----

  accountAuthorized(accountId: string): void {
    // A repeated report of the same account changes nothing. From no account to A only the state
    // is announced; from A to B exchanges are dropped and listeners hear account_unavailable
    // first.
    if (accountId === this.#lastAccountId) return;
    const isAnother = this.#lastAccountId !== undefined;
    this.#lastAccountId = accountId;
    if (isAnother) this.#endAccount();
    this.#options.onStateChanged();
  }

  accountClosed(): void {
    this.#lastAccountId = undefined;
    this.#endAccount();
  }

  /** Fails when something that the user has taken away would be back after a restart. */
  async prepareExit(): Promise<void> {
    // Closes #isOpen for every account at once. Redemptions that are still queued therefore fail,
    // and the wait for idle below ends without new browsers getting in.
    this.#isExiting = true;
    this.#dropExchanges();
    this.#publish({ reason: 'exit' });
    await this.#redemptions.idle();
    for (const access of this.#accounts.values()) {
      const { isTurnedOffUnsaved, unsavedRevocations, repository } = access;
      const isUnsaved = isTurnedOffUnsaved || unsavedRevocations.size > 0;
      // Asks for a document first, since #change would fail with authorization_failed where there
      // is none, and then nothing could come back after a restart anyway.
      if (isUnsaved && (await repository.read())) {
        // With only a revocation unsaved, enabled keeps its value and #save removes the entry;
        // with a switch-off unsaved, enabled becomes false. A failing write rejects prepareExit.
        await this.#change(access, (document) => ({ ...document, enabled: document.enabled && !isTurnedOffUnsaved }));
        access.isTurnedOffUnsaved = false;
      }
      await repository.idle();
    }
  }

  recoverAfterExitFailure(): void {
    // Opens access again except where an account is paused. Links and tickets dropped by
    // prepareExit do not come back and have to be made anew.
    this.#isExiting = false;
    this.#options.onStateChanged();
  }

  // ---- Inside ----

  #accessOf(accountId: string): AccountAccess {
    let access = this.#accounts.get(accountId);
    if (!access) {
      const repository = this.#options.createRepository(accountId);
      access = {
        repository,
        isPaused: false,
        revoked: new Set(),
        unsavedRevocations: new Set(),
        isTurnedOffUnsaved: false,
      };
      this.#accounts.set(accountId, access);
    }
    return access;
  }

  /**
   * Both id and epoch must match, so signing out and in again under the same account ends what was
   * admitted before. With nobody signed in the answer is false.
   */
  #isSignedIn({ accountId, authEpoch }: Admission['account']): boolean {
    const present = this.#options.getAccountContext();
    return present?.accountId === accountId && present.authEpoch === authEpoch;
  }

  #isCurrent(admission: Admission): boolean {
    return this.#isSignedIn(admission.account) && admission.assertCurrent();
  }

  /** Asked again after every wait. */
  #admit(admission: Admission): AccountAccess {
    if (!this.#isCurrent(admission)) throw new RemoteAccessError('authentication_required');
    return this.#accessOf(admission.account.accountId);
  }

  #isOpen({ isPaused }: AccountAccess): boolean {
    return !isPaused && !this.#isExiting;
  }

  #isOurs(lease: RemoteAdmissionLease): boolean {
    return lease.authorizationGeneration === this.#generation && lease.assertCurrent();
  }

  /** Whatever is written takes the revocations along that the file has missed. */
  async #save(
    access: AccountAccess,
    change: (
      document: RemoteAccessStateDocument | undefined,
    ) => RemoteAccessStateDocument | Promise<RemoteAccessStateDocument>,
  ): Promise<RemoteAccessStateDocument> {
    let revoked: string[] = [];
    try {
      const saved = await access.repository.update(async (document) => {
        const changed = await change(document);
        // Collected inside the update, after the change has finished, to catch revocations made
        // while it waited. If "a" is taken here and "b" is revoked during the write, only "a" is
        // struck off below and access stays paused until "b" is written too.
        revoked = [...access.unsavedRevocations];
        const isLeft = ({ authorizationId }: RemoteAuthorizationRecord): boolean => !revoked.includes(authorizationId);
        return { ...changed, authorizations: changed.authorizations.filter(isLeft) };
      });
      for (const id of revoked) access.unsavedRevocations.delete(id);
      if (revoked.length > 0) access.isPaused = access.unsavedRevocations.size > 0 || access.isTurnedOffUnsaved;
      return saved;
    } catch (failure) {
      const isUnsaved = access.unsavedRevocations.size > 0 || access.isTurnedOffUnsaved;
      // A failed write closes the account only if it leaves a user's decision unsaved; a lost
      // activity note does not. When access is already paused, listeners have been told and are
      // not told again.
      if (isUnsaved && !access.isPaused) {
        access.isPaused = true;
        console.warn('[RemoteAccess]', errorMessage(failure));
        this.#dropExchanges();
        this.#publish({ reason: 'storage_unavailable' });
      }
      throw failure;
    }
  }

  #change(access: AccountAccess, change: Change): Promise<RemoteAccessStateDocument> {
    return this.#save(access, (document) => change(document ?? fail('authorization_failed')));
  }

  #exchangeFor(
    { exchangeId, secret, deviceId }: ExchangeRedemption,
    { account }: Admission,
    document: RemoteAccessStateDocument,
    { revoked }: AccountAccess,
  ): Exchange | undefined {
    const ticket = this.#homeScreenExchanges.get(exchangeId);
    // With neither ticket nor link both values are undefined, and the id comparison below ends in
    // a plain refusal.
    const { exchange, accountId } = ticket ? { ...ticket, accountId: ticket.account.accountId } : (this.#link ?? {});
    if (exchange?.id !== exchangeId || accountId !== account.accountId || !exchange.isOpenedBy(secret))
      return undefined;
    // Comes after the secret has been checked, so only someone holding the secret learns that an
    // exchange is over and why.
    if (exchange.status !== 'pending') throw new RemoteAccessError(`authorization_exchange_${exchange.status}`);
    if (!ticket) return exchange;
    const source = findIn(document, ticket.sourceAuthorizationId);
    const isOfSameDevice =
      source !== undefined &&
      !revoked.has(source.authorizationId) &&
      ticket.account.authEpoch === account.authEpoch &&
      deviceId !== undefined &&
      source.deviceId !== deviceId;
    return isOfSameDevice ? exchange : undefined;
  }

  #endAccount(): void {
    this.#dropExchanges();
    this.#publish({ reason: 'account_unavailable' });
  }

  #dropExchanges(): void {
    // Tickets vanish silently because getState does not show them; onStateChanged is called only
    // when a link was there to disappear.
    this.#homeScreenExchanges.clear();
    if (!this.#link) return;
    this.#link = undefined;
    this.#options.onStateChanged();
  }

  /** No lease holds any more when this is called, whether or not everybody hears of it. */
  #publish(invalidation: Invalidation): void {
    // A listener that throws must not stop the caller: revokeAuthorization and setEnabled publish
    // before they write, and an escaping error would keep the decision out of the file.
    try {
      this.#invalidations.emit(invalidation);
    } catch (failure) {
      console.error('[RemoteAccess]', errorMessage(failure));
    }
  }
}

const timestamp = (time: number): string => new Date(time).toISOString();

/**
 * Typed as never so that it can stand in an expression, behind "??" or in a conditional, without
 * widening the result's type.
 */
const fail = (code: RemoteAccessError['code']): never => {
  throw new RemoteAccessError(code);
};

/**
 * Takes the credential hash out before an entry leaves the manager, both for the displayed state
 * and for the grant.
 */
const withoutHash = ({ credentialHash: _, ...shown }: RemoteAuthorizationRecord) => shown;

const findIn = (
  document: RemoteAccessStateDocument | undefined,
  authorizationId: string,
): RemoteAuthorizationRecord | undefined =>
  document?.authorizations.find((entry) => entry.authorizationId === authorizationId);

/**
 * Replaces the entry in place and keeps the order. If its id is no longer there, the list stays as
 * it is and nothing is added.
 */
const withEntry = (
  document: RemoteAccessStateDocument,
  changed: RemoteAuthorizationRecord,
): RemoteAccessStateDocument => ({
  ...document,
  authorizations: document.authorizations.map((entry) =>
    entry.authorizationId === changed.authorizationId ? changed : entry,
  ),
});

/**
 * Removes control characters and keeps at most 64 code points; Array.from keeps surrogate pairs
 * whole, where a plain slice could cut an emoji in half. The second trim is for the cut itself: 63
 * letters, a space and another word would end in that space, and come out as the 63 letters.
 */
function shownName(computerName: string): string {
  const name = computerName.replace(/[\u0000-\u001f\u007f-\u009f]/g, '').trim();
  return Array.from(name).slice(0, 64).join('').trim();
}
