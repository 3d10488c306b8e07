/*
 * Lists, imports and removes the skills of this computer on behalf of a signed-in window. An
 * import has two halves: an inspection brings the source into a temporary folder and keeps it with
 * its candidates as a session, and a commit later consumes that session and installs what was
 * chosen. Whatever reads or changes the installed skills passes through one gate, and unfinished
 * transactions are recovered there before the skills are read or changed. The last scan is kept
 * for listings until it is too old or a change has happened. Its revision ties a later replacement
 * or removal to what the user was shown.
 */
import { randomUUID } from 'node:crypto';
import { lstat } from 'node:fs/promises';
import { basename, dirname, extname, join } from 'node:path';
import { type Clock, systemClock } from '#app-shared/base/clock.ts';
import { SingleFlight } from '#app-shared/base/queues.ts';
import { cutUnits } from '#app-shared/base/text.ts';
import type {
  ImportableSkillSource,
  PublicSkillInventory,
  SkillErrorCode,
  SkillImportFailure,
  SkillImportOutcome,
  SkillImportSession,
  SkillReplacementTarget,
} from '#shared-types/skills.ts';
import { FolderTakenError, UnfinishedChangeError } from '../../kit/folder-changes.ts';
import { removeTree, treeIdentity } from '../../kit/folder-tree.ts';
import type { AuthorizationLease } from '../authentication/index.ts';
import { fetchGitHubSkillSource } from './github-skill-source.ts';
import { type ImportCandidate, SkillImportSessionStore, type InspectedSkill } from './import-sessions.ts';
import type { RecommendedSkill, RecommendedSkillApiClient } from './recommended-skill-client.ts';
import { SkillOperationError } from './skill-error.ts';
import { type SkillContext, SkillIconRegistry } from './skill-icons.ts';
import { type ListedSkill, SkillInventory, type SkillScan } from './skill-inventory.ts';
import { findSkillCandidates, MANIFEST, normalizedSkillName } from './skill-manifest.ts';
import { SkillOperationDeduplicator } from './skill-operation-deduplicator.ts';
import { SkillOperationGate } from './skill-operation-gate.ts';
import { LONGEST_ORIGIN, SkillSourceMetadataStore } from './skill-source-metadata.ts';
import {
  archiveKindOf,
  copySelectedSkillFolders,
  extractSkillArchive,
  inOwnFolder,
  type MaterialisedSource,
  MOST_PACKAGE_BYTES,
  unpackSelectedArchive,
} from './skill-sources.ts';
import { type SkillOrigin, SkillTransactionManager } from './skill-transactions.ts';

export interface SkillManagementOptions {
  readonly homeDirectory: string;
  readonly codexHomeDirectory: string;
  readonly userDataDirectory: string;
  readonly temporaryDirectory: string;
  readonly recommended: Pick<RecommendedSkillApiClient, 'getDownload' | 'downloadPackage'>;
  isContextAuthorized(context: SkillContext): boolean;
  /** The agents have other skills now. */
  invalidateDiscovery(): void;
  readonly clock?: Clock;
}

/** The sign-in for which something is done. */
export interface SkillRequest extends SkillContext {
  /**
   * Its signal stops fetching and unpacking, and it is asked once more just before an import
   * session is created.
   */
  readonly lease: AuthorizationLease;
}

export interface SkillCommit {
  readonly operationId: string;
  readonly importSessionId: string;
  readonly candidateIds: readonly string[];
  /**
   * Has to be a part of candidateIds, otherwise the whole commit is refused.
   */
  readonly replaceCandidateIds: readonly string[];
}

interface Inspection {
  /**
   * When set, the session offers only the skill with this one's normalized name and leaves the
   * others out.
   */
  readonly replacement?: SkillReplacementTarget;
  /** For a source whose skills all have other names than the one to be replaced. */
  readonly mismatch?: SkillErrorCode;
}

/**
 * Five minutes. A scan of exactly this age is already too old, since the comparison is strict.
 */
const FRESH_MS = 300_000;

/** The skills of this computer: what is there, what comes from where, and what goes. */
export class LocalSkillManagementService {
  readonly icons: SkillIconRegistry;
  readonly #options: SkillManagementOptions;
  readonly #clock: Clock;
  readonly #inventory: SkillInventory;
  readonly #transactions: SkillTransactionManager;
  readonly #imports: SkillImportSessionStore;
  readonly #gate: SkillOperationGate;
  readonly #operations: SkillOperationDeduplicator;
  /**
   * The key is the reload flag, so a forced scan is never answered by a listing that was allowed
   * to use the kept one.
   */
  readonly #listings = new SingleFlight<boolean, SkillScan>();
  /**
   * Replaced by every scan, also by those made for an inspection or a removal, and dropped after a
   * change.
   */
  #known: { scan: SkillScan; at: number } | undefined;

  constructor(options: SkillManagementOptions) {
    const { userDataDirectory, clock = systemClock } = options;
    // The inventory and the transactions share this one store, so both work with the same recorded
    // origins.
    const sources = new SkillSourceMetadataStore(userDataDirectory);
    this.#options = options;
    this.#clock = clock;
    this.icons = new SkillIconRegistry(options.isContextAuthorized);
    this.#inventory = new SkillInventory({ ...options, sources });
    this.#transactions = new SkillTransactionManager({ ...options, metadataStore: sources });
    this.#imports = new SkillImportSessionStore(clock);
    this.#gate = new SkillOperationGate(clock);
    this.#operations = new SkillOperationDeduplicator(clock);
  }

  // ---- What is installed ----

  async listSkills(
    context: SkillContext,
    { query = '', reload = false }: { query?: string; reload?: boolean },
  ): Promise<PublicSkillInventory> {
    // Runs as a mere look: it is refused at once while a change is under way, but waits for
    // another look.
    const { skills, revision } = await this.#listings.run(reload, () =>
      this.#gate.run(async () => {
        // Judged only once the gate is open, because the operation waited for may have scanned or
        // dropped the scan in the meantime.
        const isFresh = this.#known && this.#clock.now() - this.#known.at < FRESH_MS;
        return isFresh && !reload ? this.#known!.scan : this.#scan();
      }),
    );
    // Query and text go through the same normalization, so "DOES" finds a skill described as "Does
    // pdf".
    const sought = normalizedSkillName(query);
    const found = skills.filter(({ name, description }) =>
      normalizedSkillName(`${name}\n${description}`).includes(sought),
    );
    // Icons are issued per call, for the asking context. The kept scan is shared by all contexts
    // and must not hold them.
    const items = found.map(({ skillId, name, description, source, icon }) => ({
      skillId,
      name,
      description,
      source,
      icon: this.icons.issue(context, icon),
    }));
    return { items, inventoryRevision: revision };
  }

  /** To be called when no other operation is under way. */
  async #scan(): Promise<SkillScan> {
    // Comes first, so that the scan does not take a half-finished change for the state of the
    // skills.
    await this.#transactions.recoverAll();
    const scan = await this.#inventory.scan();
    this.#known = { scan, at: this.#clock.now() };
    return scan;
  }

  // ---- What could be installed ----

  async inspectFolders(request: SkillRequest, paths: readonly string[], inspection: Inspection) {
    const { temporaryDirectory } = this.#options;
    return this.#inspect(request, await copySelectedSkillFolders(paths, temporaryDirectory), inspection);
  }

  /** A dropped folder or "SKILL.md" is taken as well. */
  async inspectFile(request: SkillRequest, path: string, inspection: Inspection): Promise<SkillImportSession> {
    // Links are not followed here. A link to a folder is neither folder nor file and gets no
    // further than the checks for archives.
    const status = await lstat(path);
    if (status.isDirectory()) return this.inspectFolders(request, [path], inspection);
    if (status.isFile() && basename(path) === MANIFEST) {
      return this.inspectFolders(request, [dirname(path)], inspection);
    }
    // Narrower than archiveKindOf, which also knows other endings: "A.ZIP" passes, "a.7z" does
    // not.
    if (extname(path).toLowerCase() !== '.zip') throw new SkillOperationError('skill_archive_unsupported');
    const { temporaryDirectory } = this.#options;
    const content = await unpackSelectedArchive(path, temporaryDirectory, request.lease.signal);
    return this.#inspect(request, content, inspection);
  }

  async inspectRepository(request: SkillRequest, address: string, inspection: Inspection): Promise<SkillImportSession> {
    const { temporaryDirectory } = this.#options;
    const content = await fetchGitHubSkillSource(address, temporaryDirectory, request.lease.signal);
    return this.#inspect(request, content, inspection);
  }

  async inspectRecommended(
    request: SkillRequest,
    skill: RecommendedSkill,
    { replacement }: Inspection,
  ): Promise<SkillImportSession> {
    const content = await this.#downloadRecommended(request, skill);
    // Takes only the replacement from the caller and sets its own mismatch code, for a package
    // whose skills no longer include the installed name.
    return this.#inspect(request, content, { replacement, mismatch: 'recommended_skill_upgrade_name_changed' });
  }

  #downloadRecommended({ lease }: SkillRequest, skill: RecommendedSkill): Promise<MaterialisedSource> {
    const { recommended, temporaryDirectory } = this.#options;
    return inOwnFolder(temporaryDirectory, 'recommended', async (folder) => {
      const offered = await recommended.getDownload(skill, lease);
      const { packageFileName, packageFileSize } = offered;
      const kind = archiveKindOf(packageFileName);
      // Judged by what the service says, before anything is downloaded. The size of the real file
      // is checked again when it is extracted.
      if (!kind || packageFileSize > MOST_PACKAGE_BYTES) throw new SkillOperationError('skill_archive_unsupported');
      const archive = join(folder, 'package');
      await recommended.downloadPackage(offered, archive, lease).catch(async (failure: unknown) => {
        // Only a failed download is tried again, and only once. Anything else, such as a stale
        // revision, reaches the caller as it is.
        const isWorthARetry =
          failure instanceof SkillOperationError && failure.code === 'recommended_skill_download_failed';
        if (!isWorthARetry) throw failure;
        // Removes what the first attempt may have left, then asks for a new download offer instead
        // of using the first one twice.
        await removeTree(archive);
        await recommended.downloadPackage(await recommended.getDownload(skill, lease), archive, lease);
      });
      const content = join(folder, 'content');
      // The kind has to be passed on, because the file is called just "package" and its name has
      // no ending to tell it from.
      await extractSkillArchive(archive, content, { kind, signal: lease.signal });
      // The session may wait long for a decision, so the folder keeps only the unpacked content.
      await removeTree(archive);
      const { recommendedSkillId, packageRevision: installedPackageRevision } = skill;
      const source = {
        kind: 'recommended',
        displayName: packageFileName,
        recommendedSkillId,
        installedPackageRevision,
      } as const;
      return { folder, starts: [{ path: content, source }], source };
    });
  }

  /**
   * Takes over the folder: it ends up in the session or is deleted here. Finding and identifying
   * the skills touches only the copy and happens outside the gate; just the comparison with what
   * is installed needs it.
   */
  async #inspect(
    request: SkillRequest,
    { folder, starts, source }: MaterialisedSource,
    { replacement, mismatch }: Inspection,
  ): Promise<SkillImportSession> {
    try {
      const { valid, invalid } = await findSkillCandidates(starts);
      // Broken skills count too. A source with none valid and one broken still gives a session,
      // which shows the reason.
      if (valid.length + invalid.length === 0) throw new SkillOperationError('skill_no_candidates');
      const skills: InspectedSkill[] = [];
      for (const skill of valid) skills.push({ ...skill, identity: await treeIdentity(skill.rootPath) });
      const compare = async (): Promise<SkillImportSession> => {
        // Scans anew instead of using the kept scan, so a replacement chosen from an outdated
        // listing fails here.
        const replaced = replacement && resolveSkill(await this.#scan(), replacement);
        const wanted = replaced ? skills.filter((skill) => skill.normalizedName === replaced.normalizedName) : skills;
        if (replaced && wanted.length === 0) {
          // With two valid skills of other names the mismatch code is thrown, if there is one.
          // With broken skills only, it is always "skill_no_candidates".
          throw new SkillOperationError((valid.length > 0 && mismatch) || 'skill_no_candidates');
        }
        const candidates = await this.#compare(wanted);
        // Broken skills are shown for an import only; a replacement concerns a single skill.
        for (const { displayName, source: origin, reason } of replaced ? [] : invalid) {
          candidates.push({ shown: failedCandidate(displayName, origin, reason) });
        }
        // Asked after all the waiting, with no await before the session is created, so a sign-in
        // that ended meanwhile gets none.
        if (!request.lease.assertCurrent()) throw new SkillOperationError('authentication_required');
        return this.#imports.create(request, { mode: replaced ? 'replace' : 'import', source, candidates, folder });
      };
      // Changes nothing, but unlike a listing it waits for a running change. Without the await, a
      // failure would slip past the catch and the folder would stay.
      return await this.#gate.run(compare, { mayWait: true });
    } catch (error) {
      // A failing removal is swallowed, so that the caller learns of the first error.
      await removeTree(folder).catch(() => {});
      throw error;
    }
  }

  /** With what is installed under the same names. */
  async #compare(skills: readonly InspectedSkill[]): Promise<ImportCandidate[]> {
    // A plain import has not scanned before, so recovery is asked for here as well.
    await this.#transactions.recoverAll();
    const targetOf = await this.#inventory.targets();
    const byName = Map.groupBy(skills, ({ normalizedName }) => normalizedName);
    const candidates: ImportCandidate[] = [];
    for (const skill of skills) {
      const { name, description, source, normalizedName } = skill;
      // All skills of a shared name fail, not just the later ones: two called "same" give two
      // "duplicate_name" candidates.
      if (byName.get(normalizedName)!.length > 1) {
        candidates.push({ shown: failedCandidate(name, source, 'duplicate_name') });
        continue;
      }
      // The snapshot records what stood there when the user was asked. The installation compares
      // it with the state at that time.
      const { copies, snapshot } = await targetOf(skill);
      const status = copies.length > 0 ? 'conflict' : 'ready';
      const shown = { candidateId: randomUUID(), displayName: name, name, description, source, status } as const;
      candidates.push({ shown, skill, snapshot });
    }
    return candidates;
  }

  async cancelSkillImport(context: SkillContext, importSessionId: string): Promise<undefined> {
    await this.#imports.cancel(importSessionId, context);
    return undefined;
  }

  // ---- What changes ----

  commitSkillImport(context: SkillContext, commit: SkillCommit): Promise<SkillImportOutcome> {
    // A repeat with the same operation id gets the first outcome, although the session has been
    // consumed by then.
    return this.#operations.run(context, 'commit', commit, async () => {
      const { importSessionId, candidateIds, replaceCandidateIds } = commit;
      const { candidates } = this.#imports.get(importSessionId, context);
      const known = candidates.map(({ shown }) => shown.candidateId);
      // Checked before anything is installed: with candidates a and b, committing a while
      // replacing b is refused as a whole.
      const areKnown =
        candidateIds.every((id) => known.includes(id)) && replaceCandidateIds.every((id) => candidateIds.includes(id));
      if (!areKnown) throw new SkillOperationError('skill_import_session_invalid');
      return this.#change((tell) =>
        this.#imports.consume(importSessionId, context, async () => {
          const failures: SkillImportFailure[] = [];
          // One after another, in the order of the session. A returned reason does not stop the
          // rest, while a thrown error ends the commit.
          for (const candidate of candidates.filter(({ shown }) => candidateIds.includes(shown.candidateId))) {
            const { displayName, candidateId } = candidate.shown;
            const reason = await this.#install(candidate, replaceCandidateIds.includes(candidateId));
            if (reason) failures.push({ name: displayName, reason });
            else tell();
          }
          // Three chosen with one failure give 2 succeeded and 1 failed.
          return { succeeded: candidateIds.length - failures.length, failed: failures.length, failures };
        }),
      );
    });
  }

  removeSkill(
    context: SkillContext,
    request: SkillReplacementTarget & { operationId: string },
  ): Promise<SkillImportOutcome> {
    return this.#operations.run(context, 'remove', request, () =>
      this.#change(async (tell) => {
        // Scanned within the gate, so the revision is compared with what is there now and not with
        // the kept scan.
        const { name, normalizedName, copies } = resolveSkill(await this.#scan(), request);
        const failure = await failureOf(() => this.#transactions.remove(normalizedName, copies), 'remove_failed');
        // The result has one reason for all of this, so even "target_changed" is reported as
        // "remove_failed".
        if (failure) return { succeeded: 0, failed: 1, failures: [{ name, reason: 'remove_failed' }] };
        tell();
        return { succeeded: 1, failed: 0, failures: [] };
      }),
    );
  }

  /** Nothing when it is installed. */
  async #install(
    { shown, skill, snapshot }: ImportCandidate,
    mayReplace: boolean,
  ): Promise<SkillImportFailure['reason'] | undefined> {
    // Has to come first, as failed candidates carry no skill; the code below relies on it being
    // there.
    if (shown.status === 'failed') return shown.reason;
    if (shown.status === 'conflict' && !mayReplace) return 'name_conflict_skipped';
    // Read anew for each candidate, because the one before it may just have changed the folders.
    const targetOf = await this.#inventory.targets();
    const target = await targetOf(skill!);
    // Holds even when replacing was allowed: the permission was given for what the user saw, not
    // for what has appeared since.
    if (target.snapshot !== snapshot) return 'target_changed';
    // The user was asked about this one's name only.
    if (target.holdsOtherSkills) return 'install_failed';
    const install = () => this.#transactions.install(skill!, target.copies, originOf(skill!.source));
    return failureOf(install, 'install_failed');
  }

  /** Everybody learns of a change that has happened, whatever fails after it. */
  #change<T>(work: (tell: () => void) => Promise<T>): Promise<T> {
    // As a change it waits up to ten seconds for its turn, and listings are refused while it runs.
    return this.#gate.run(
      async () => {
        let hasChanged = false;
        await this.#transactions.recoverAll();
        try {
          // The await keeps the finally from running before the work is over.
          return await work(() => (hasChanged = true));
        } finally {
          if (hasChanged) {
            // The next listing has to scan again, however fresh the kept scan was.
            this.#known = undefined;
            this.#options.invalidateDiscovery();
          }
        }
      },
      { isChange: true },
    );
  }

  /** Forgets what belonged to the window's sign-in. */
  async clearContext(context: Pick<SkillContext, 'windowId'>): Promise<void> {
    this.icons.clearContext(context);
    this.#operations.clearContext(context);
    // Awaited, since sessions own folders on disk.
    await this.#imports.clearContext(context);
  }
}

/**
 * The revision is checked first. An unknown id under the right revision cannot come from a change,
 * so it counts as a bad request.
 */
function resolveSkill({ skills, revision }: SkillScan, wanted: SkillReplacementTarget): ListedSkill {
  if (wanted.inventoryRevision !== revision) throw new SkillOperationError('skill_inventory_changed');
  const skill = skills.find(({ skillId }) => skillId === wanted.skillId);
  if (!skill) throw new SkillOperationError('invalid_request');
  return skill;
}

/**
 * Gets an id as well, so that it can be committed along with the others and its reason appears in
 * the outcome.
 */
const failedCandidate = (
  displayName: string,
  source: ImportableSkillSource,
  reason: 'invalid_skill' | 'invalid_manifest_frontmatter' | 'duplicate_name',
) => ({ candidateId: randomUUID(), displayName, source, status: 'failed', reason }) as const;

function originOf({ displayName, ...source }: ImportableSkillSource): SkillOrigin {
  return { ...source, displayName: cutUnits(displayName, LONGEST_ORIGIN) };
}

async function failureOf<Reason extends SkillImportFailure['reason']>(
  work: () => Promise<void>,
  reason: Reason,
): Promise<Reason | 'target_changed' | undefined> {
  try {
    await work();
    return undefined;
  } catch (cause) {
    // Thrown instead of returned, so it ends the whole commit: no further skill is installed after
    // a change that was left half done.
    if (cause instanceof UnfinishedChangeError) throw new SkillOperationError('skill_recovery_failed', { cause });
    if (cause instanceof FolderTakenError) return 'target_changed';
    // The caller gets only the short reason, so the cause is written down here.
    console.error('[Skills] A change has failed', cause);
    return reason;
  }
}
