/*
 * Joins the stored document of an account with the official models held in memory and gives both
 * out as one snapshot. Edits of the document go through #change, which runs a function on the
 * draft inside the repository's update, raises the revision and announces the new snapshot to
 * subscribers. replaceOfficial announces in the same way but stores nothing. Keys are sealed
 * before an edit begins and opened again whenever they are needed. The official models belong to
 * the sign-in, not to an account id, so clearAccountScope must run before another account uses the
 * object.
 */
import { isDeepStrictEqual } from 'node:util';
import { type Clock, systemClock } from '#app-shared/base/clock.ts';
import { Emitter } from '#app-shared/base/emitter.ts';
import { compareTexts } from '#app-shared/base/text.ts';
import { type SessionRef, sessionHostKey, type VendorType } from '#shared-types/local-cli-chat/session.ts';
import type { SelectionChoice } from '#shared-types/local-cli-chat/snapshots.ts';
import type {
  CatalogSupplier,
  DiscoveredModel,
  ModelCatalogSnapshot,
  ModelDeletionTarget,
  ModelSpecification,
  OfficialModel,
  ProviderModelInput,
} from '#shared-types/model-catalog.ts';
import type { SecretBox } from '../../kit/secret-box.ts';
import type { AuthorizationLease, RendererAuthorization } from '../authentication/index.ts';
import type { LaunchConnection } from '../credential-resolution/index.ts';
import type { CustomProvider, ModelCatalogDocument, SessionSelection, StoredChoice } from './catalog-document.ts';
import * as edits from './catalog-edits.ts';
import { customSupplier } from './custom-supplier.ts';
import { ModelCatalogError } from './model-catalog-error.ts';
import type { ModelCatalogRepository } from './model-catalog-repository.ts';
import {
  compareModels,
  indexSpecifications,
  limitsOf,
  noOfficialCatalog,
  type OfficialCatalog,
  officialSuppliers,
} from './official-models.ts';
import type { ProviderConnection } from './provider-connection.ts';

/** On whose behalf the catalog changes; nothing is stored for a request whose lease has ended. */
export interface CatalogCaller extends RendererAuthorization {
  /**
   * Without a lease there is nothing that could have ended, and the change goes ahead.
   */
  readonly lease?: Pick<AuthorizationLease, 'assertCurrent'>;
}

/**
 * Carries the authorization of the caller, so that a listener can tell whose catalog has changed.
 */
export interface CatalogChange {
  readonly authorization: RendererAuthorization;
  readonly snapshot: ModelCatalogSnapshot;
}

export interface ModelCatalogCoordinatorOptions {
  readonly repository: ModelCatalogRepository;
  readonly secrets: SecretBox;
  readonly clock?: Clock;
}

/** All models that an account can use: the service's own, held while the account is signed in, and the user's. */
export class ModelCatalogCoordinator {
  readonly #repository: ModelCatalogRepository;
  readonly #secrets: SecretBox;
  readonly #clock: Clock;
  readonly #changes = new Emitter<CatalogChange>();
  #official: OfficialCatalog = noOfficialCatalog;
  #officialArrival = Promise.withResolvers<void>();
  /** How often the service's models have changed for an account: no revision is ever given out twice. */
  readonly #officialChanges = new Map<string, number>();

  constructor({ repository, secrets, clock = systemClock }: ModelCatalogCoordinatorOptions) {
    this.#repository = repository;
    this.#secrets = secrets;
    this.#clock = clock;
  }

  subscribe(listener: (change: CatalogChange) => void): () => void {
    return this.#changes.on(listener);
  }

  /** To be called when the sign-in ends. */
  clearAccountScope(): void {
    // #officialChanges is left as it is: starting again from 0 would let the revision fall back to
    // numbers already given out.
    this.#official = noOfficialCatalog;
    // A settled promise cannot become pending again, so the next sign-in needs a new one to wait
    // for.
    this.#officialArrival = Promise.withResolvers();
  }

  async getCatalog(accountId: string): Promise<ModelCatalogSnapshot> {
    return this.#snapshotOf(accountId, await this.#repository.read(accountId));
  }

  // ---- The service's models ----

  /** The page tells the models of the online service some time after the sign-in. */
  officialArrived(): Promise<void> {
    return this.#officialArrival.promise;
  }

  officialSuppliers(): CatalogSupplier[] {
    return officialSuppliers(this.#official);
  }

  async replaceOfficial(
    caller: CatalogCaller,
    models: readonly OfficialModel[],
    specifications: readonly ModelSpecification[],
  ): Promise<ModelCatalogSnapshot> {
    // Comes first, so that a caller whose sign-in has ended neither wakes those who wait nor
    // replaces the models.
    assertCurrent(caller);
    this.#officialArrival.resolve();
    const { accountId } = caller;
    const index = indexSpecifications(specifications);
    // Nothing to go by means that something went wrong: with smaller windows every running session would restart.
    const official = { models, specifications: index.size > 0 ? index : this.#official.specifications };
    // The same models told again raise no revision and reach no listener. The comparison goes by
    // content, since the index is built anew on each call.
    if (isDeepStrictEqual(official, this.#official)) return this.getCatalog(accountId);
    // The models and the count must both be set before getCatalog, which reads them for the
    // snapshot.
    this.#official = official;
    this.#officialChanges.set(accountId, (this.#officialChanges.get(accountId) ?? 0) + 1);
    return this.#announced(caller, await this.getCatalog(accountId));
  }

  projectDiscoveredModels(models: readonly Pick<DiscoveredModel, 'modelId' | 'displayName'>[]): DiscoveredModel[] {
    return models.map((model) => ({ ...model, ...limitsOf(this.#official, model.modelId) })).toSorted(compareModels);
  }

  // ---- The user's providers ----

  async createProvider(
    caller: CatalogCaller,
    { apiKey, ...provider }: edits.ProviderChange & { apiKey: string },
    connection: ProviderConnection,
  ): Promise<ModelCatalogSnapshot> {
    // Sealed before the edit, which is synchronous and could not wait for it. If sealing fails,
    // #change is never called.
    const encryptedApiKey = await this.#encrypt(apiKey);
    return this.#change(caller, (draft, now) =>
      edits.addProvider(draft, this.#withOwnLimits(provider), connection, encryptedApiKey, now),
    );
  }

  /** Without a connection the stored one stays, whatever the base URL says. */
  async updateProvider(
    caller: CatalogCaller,
    { apiKey, ...provider }: edits.ProviderChange & { providerId: string; apiKey?: string },
    connection?: ProviderConnection,
  ): Promise<ModelCatalogSnapshot> {
    // Undefined means that the user gave no new key; changeProvider then keeps the stored one.
    const encryptedApiKey = apiKey === undefined ? undefined : await this.#encrypt(apiKey);
    return this.#change(caller, (draft, now) =>
      edits.changeProvider(draft, this.#withOwnLimits(provider), connection, encryptedApiKey, now),
    );
  }

  /**
   * The limits go into the draft as given, without passing through #withOwnLimits.
   */
  addModel(caller: CatalogCaller, model: ProviderModelInput & { providerId: string }): Promise<ModelCatalogSnapshot> {
    return this.#change(caller, (draft, now) => edits.addModel(draft, model, now));
  }

  updateModel(
    caller: CatalogCaller,
    model: ProviderModelInput & { providerId: string; modelConfigId: string },
  ): Promise<ModelCatalogSnapshot> {
    return this.#change(caller, (draft, now) => edits.changeModel(draft, model, now));
  }

  /**
   * findBindingImpacts and resolveRuntimeTarget look the target up in the stored document, so they
   * have to be asked before this. Afterwards they refuse with provider_not_found or
   * model_not_found.
   */
  deleteTarget(caller: CatalogCaller, target: ModelDeletionTarget): Promise<ModelCatalogSnapshot> {
    return this.#change(caller, (draft, now) => edits.remove(draft, target, now));
  }

  /** The stored sessions that lose their model with the target. */
  async findBindingImpacts(accountId: string, target: ModelDeletionTarget): Promise<SessionSelection[]> {
    return edits.selectionsOf(await this.#repository.read(accountId), target);
  }

  /** The target as the running sessions know it. */
  async resolveRuntimeTarget(
    accountId: string,
    target: ModelDeletionTarget,
  ): Promise<{ supplierId: string; modelId?: string }> {
    const provider = await this.#provider(accountId, target.providerId);
    const { supplierId } = provider;
    // A target without a modelId stands for the whole supplier.
    if (target.type === 'provider') return { supplierId };
    return { supplierId, modelId: edits.findModel(provider, target.modelConfigId).modelId };
  }

  // ---- Keys ----

  async reveal(accountId: string, providerId: string): Promise<string> {
    return this.#keyOf(await this.#provider(accountId, providerId));
  }

  async revealLaunchConnection(accountId: string, providerId: string): Promise<LaunchConnection> {
    const provider = await this.#provider(accountId, providerId);
    // The connection fields below are there only for a provider that is ready.
    if (provider.migrationState !== 'ready') throw new ModelCatalogError('credential_reentry_required');
    const { wireProtocol, inferenceEndpoint, claudeBaseUrl } = provider;
    return {
      apiKey: await this.#keyOf(provider),
      wireProtocol,
      inferenceEndpoint,
      ...(claudeBaseUrl && { claudeBaseUrl }),
    };
  }

  /** The stored key for another address of the same server. Nobody else gets to see it. */
  async revealForAddress(accountId: string, providerId: string, baseUrl: string): Promise<string> {
    const provider = await this.#provider(accountId, providerId);
    // The origin is scheme, host and port: another path on the same host passes, another port or
    // http instead of https does not. An address that cannot be parsed makes `new URL` throw a
    // TypeError.
    const isSameServer =
      provider.migrationState === 'ready' && new URL(provider.baseUrl).origin === new URL(baseUrl).origin;
    if (!isSameServer) throw new ModelCatalogError('credential_reentry_required');
    return this.#keyOf(provider);
  }

  /** The stored key for a search that begins while the user still types: only for the very address. */
  async resolveDiscoveryApiKey(accountId: string, providerId: string, baseUrl: string): Promise<string> {
    const provider = await this.#provider(accountId, providerId);
    // Compared as text, so even an added slash at the end counts as another address.
    const isSameAddress = provider.migrationState === 'ready' && provider.baseUrl === baseUrl;
    if (!isSameAddress) throw new ModelCatalogError('model_discovery_credentials_required');
    return this.#keyOf(provider);
  }

  // ---- What was chosen last ----

  async findSessionSelection(accountId: string, session: SessionRef): Promise<SessionSelection | undefined> {
    const { sessionSelections } = await this.#repository.read(accountId);
    return sessionSelections.find(({ sessionKey }) => sessionKey === sessionHostKey(session));
  }

  async recordCommittedSelection(caller: CatalogCaller, session: SessionRef, choice: SelectionChoice): Promise<void> {
    const sessionKey = sessionHostKey(session);
    await this.#change(caller, (draft, now) => {
      // Throws before the selections are touched if the agent cannot use the model, so a refused
      // choice does not displace the former one.
      const stored = edits.choiceToStore(draft, this.#official, session.vendorType, choice, now);
      // The former entry of the session is taken out and the new one appended, which leaves one
      // entry for this key.
      const others = draft.sessionSelections.filter((selection) => selection.sessionKey !== sessionKey);
      draft.sessionSelections = [...others, { sessionKey, ...stored }];
    });
  }

  async inheritSessionSelection(caller: CatalogCaller, source: SessionRef, target: SessionRef): Promise<void> {
    const selection = await this.findSessionSelection(caller.accountId, source);
    // Nothing to inherit: the target keeps what it has, and no revision is used up.
    if (!selection) return;
    const sessionKey = sessionHostKey(target);
    await this.#change(caller, (draft) => {
      const others = draft.sessionSelections.filter((other) => other.sessionKey !== sessionKey);
      // sessionKey has to follow the spread, or the key of the source would win. The updatedAt of
      // the source is taken over as well.
      draft.sessionSelections = [...others, { ...selection, sessionKey }];
    });
  }

  async forgetSessionSelection(caller: CatalogCaller, session: SessionRef): Promise<void> {
    const selection = await this.findSessionSelection(caller.accountId, session);
    // Without this, forgetting an unknown session would raise the revision and announce a catalog
    // that has not changed.
    if (!selection) return;
    await this.#change(caller, (draft) => {
      draft.sessionSelections = draft.sessionSelections.filter(({ sessionKey }) => sessionKey !== selection.sessionKey);
    });
  }

  async findNewSessionSelection(accountId: string): Promise<StoredChoice | undefined> {
    return (await this.#repository.read(accountId)).newSessionSelection;
  }

  /** New chats begin with Claude Code only. */
  async recordNewSessionSelection(
    caller: CatalogCaller,
    vendorType: VendorType,
    choice: SelectionChoice,
  ): Promise<void> {
    // Refused before #change, so the document is not touched.
    if (vendorType !== 'claude_code') throw new ModelCatalogError('provider_unavailable');
    await this.#change(caller, (draft, now) => {
      draft.newSessionSelection = edits.choiceToStore(draft, this.#official, vendorType, choice, now);
    });
  }

  // ---- Helpers ----

  /** A form sends back the limits that it has shown. What the service knows anyway follows the service. */
  #withOwnLimits<Provider extends edits.ProviderChange>(provider: Provider): Provider {
    const models = provider.models.map(({ maximumOutputTokens, ...model }) => {
      // If the service says 8192 and the form sends 8192, the field is dropped and customSupplier
      // shows whatever the service says later. A sent 4096 is stored as the user's own limit. If
      // both are undefined, they are equal too, and the field is left out.
      const isKnown = maximumOutputTokens === limitsOf(this.#official, model.modelId).maximumOutputTokens;
      return isKnown ? model : { ...model, maximumOutputTokens };
    });
    return { ...provider, models };
  }

  async #change(
    caller: CatalogCaller,
    edit: (draft: ModelCatalogDocument, now: string) => void,
  ): Promise<ModelCatalogSnapshot> {
    const { accountId } = caller;
    // The lease is checked by a callback handed to the update, not at the start: sealing a key and
    // waiting for the repository take time in which the sign-in can end.
    const document = await this.#repository.update(
      accountId,
      (draft) => {
        edit(draft, new Date(this.#clock.now()).toISOString());
        // One step for each edit, whatever it altered. If the edit throws, this line is not
        // reached.
        draft.revision++;
        return draft;
      },
      () => assertCurrent(caller),
    );
    // Comes after the update has succeeded, so listeners do not hear of a refused edit.
    return this.#announced(caller, await this.#snapshotOf(accountId, document));
  }

  #announced({ accountId, authEpoch, windowId }: CatalogCaller, snapshot: ModelCatalogSnapshot): ModelCatalogSnapshot {
    // Picks the three fields one by one, so that the lease of the caller does not travel on to the
    // listeners.
    this.#changes.emit({ authorization: { accountId, authEpoch, windowId }, snapshot });
    return snapshot;
  }

  async #snapshotOf(accountId: string, { revision, providers }: ModelCatalogDocument): Promise<ModelCatalogSnapshot> {
    // Opened only to learn which keys are readable; none of them enters the snapshot. #decrypt
    // turns a rejection into undefined, so one unreadable key does not cost the user the whole
    // catalog.
    const readable = await Promise.all(providers.map((provider) => this.#decrypt(provider)));
    // Read after the wait. From here on nothing is awaited, so the official models and their count
    // below belong together.
    const official = this.#official;
    // `readable` follows the stored order, so each result is joined to its provider by place
    // before the sorting. createdAt is an ISO text in UTC, whose order as text is the order in
    // time.
    const custom = providers
      .map((provider, place) => ({ provider, isReadable: readable[place] !== undefined }))
      .toSorted((a, b) => compareTexts(a.provider.createdAt, b.provider.createdAt))
      .map(({ provider, isReadable }) => customSupplier(provider, isReadable, official));
    // The revision is the sum of both counts: a document at 5 after 2 changes of the official
    // models gives 7. Either kind of change thus raises it.
    return {
      schemaVersion: 1,
      catalogRevision: revision + (this.#officialChanges.get(accountId) ?? 0),
      suppliers: [...officialSuppliers(official), ...custom],
    };
  }

  async #provider(accountId: string, providerId: string): Promise<CustomProvider> {
    return edits.findProvider(await this.#repository.read(accountId), providerId);
  }

  /**
   * For callers that cannot go on without the key: what #decrypt reports as undefined becomes a
   * request to enter it again.
   */
  async #keyOf(provider: CustomProvider): Promise<string> {
    const apiKey = await this.#decrypt(provider);
    if (apiKey === undefined) throw new ModelCatalogError('credential_reentry_required');
    return apiKey;
  }

  #decrypt({ encryptedApiKey }: CustomProvider): Promise<string | undefined> {
    return this.#secrets.open(encryptedApiKey).catch(() => undefined);
  }

  #encrypt(apiKey: string): Promise<string> {
    // The original error stays available as the cause, while callers get a code that they can act
    // on.
    return this.#secrets.seal(apiKey).catch((cause: unknown) => {
      throw new ModelCatalogError('credential_storage_unavailable', { cause });
    });
  }
}

/**
 * Compares with false on purpose: a missing lease yields undefined and passes.
 */
function assertCurrent({ lease }: CatalogCaller): void {
  if (lease?.assertCurrent() === false) throw new ModelCatalogError('authentication_required');
}
