/*
 * Finds the skills installed for Claude Code and Codex and tells what an installation would
 * replace. Both scan and targets start from #findCopies, which walks the three root folders and
 * groups the copies by normalized name, with Claude Code's first. From these groups scan builds
 * the list, compares each skill with its recorded origin and sums up the state in a revision. For
 * a given skill, targets instead returns the copies with a snapshot that can be compared later.
 * Scanning is not purely reading: origins that no longer fit are given up on the way.
 */
import { createHmac, randomBytes } from 'node:crypto';
import { type Dirent } from 'node:fs';
import { lstat, readdir, realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { compareTexts } from '#app-shared/base/text.ts';
import type { SkillInventoryItem, SkillSource } from '#shared-types/skills.ts';
import { localPathRules } from '../../kit/safe-files.ts';
import { readSkillIcon, type SkillIconFile } from './skill-icons.ts';
import { MANIFEST, parseSkillManifest, type SkillManifest, type ValidSkill } from './skill-manifest.ts';
import type { SkillSourceEntry, SkillSourceMetadataStore } from './skill-source-metadata.ts';
import { directoryFingerprint, type SkillCopy } from './skill-transactions.ts';

type SkillRoot = 'claude' | 'codex_agents' | 'codex_home';
type SkillVendor = keyof SkillSourceEntry['copies'];

export interface InstalledSkillCopy extends SkillManifest, SkillCopy {
  readonly vendor: SkillVendor;
  readonly root: SkillRoot;
  /** From the folder of all skills. */
  readonly relativeDirectory: string;
  /**
   * Decides which of several Codex copies counts as the newest.
   */
  readonly manifestMtimeMs: number;
}

export interface ListedSkill extends Omit<SkillInventoryItem, 'icon'> {
  readonly normalizedName: string;
  readonly icon: SkillIconFile | undefined;
  readonly copies: readonly InstalledSkillCopy[];
}

export interface SkillScan {
  /** Claude Code's, in the order of their names. */
  readonly skills: readonly ListedSkill[];
  /**
   * Comparable only between scans of the same SkillInventory, as each one makes its own key.
   */
  readonly revision: string;
}

/** What stands where a skill is to be installed, and wherever else one of its name is. */
export interface SkillTarget {
  readonly copies: readonly SkillCopy[];
  /** Equal as long as nobody has changed any of it. */
  readonly snapshot: string;
  /** Others would go with what stands in the skill's place. */
  readonly holdsOtherSkills: boolean;
}

export interface SkillInventoryOptions {
  readonly homeDirectory: string;
  readonly codexHomeDirectory: string;
  readonly sources: SkillSourceMetadataStore;
}

type CopiesByName = ReadonlyMap<string, readonly InstalledSkillCopy[]>;

/** Codex keeps skills of its own there. */
const CODEX_SYSTEM_FOLDER = '.system';

export class SkillInventory {
  readonly #sources: SkillSourceMetadataStore;
  /**
   * The order matters: a folder reached through two roots belongs to the earlier one, and
   * #occupantOf takes the first entry as the place of installation.
   */
  readonly #folders: readonly { root: SkillRoot; vendor: SkillVendor; path: string }[];
  readonly #key = randomBytes(32);

  constructor({ homeDirectory, codexHomeDirectory, sources }: SkillInventoryOptions) {
    this.#sources = sources;
    this.#folders = [
      { root: 'claude', vendor: 'claude', path: join(homeDirectory, '.claude/skills') },
      { root: 'codex_agents', vendor: 'codex', path: join(homeDirectory, '.agents/skills') },
      { root: 'codex_home', vendor: 'codex', path: join(codexHomeDirectory, 'skills') },
    ];
  }

  async scan(): Promise<SkillScan> {
    const copiesByName = await this.#findCopies();
    const entries = new Map((await this.#readSources()).map((entry) => [entry.normalizedName, entry]));
    const skills: ListedSkill[] = [];
    for (const [normalizedName, copies] of [...copiesByName].sort(([a], [b]) => compareTexts(a, b))) {
      const [first] = copies;
      // Claude Code's copies are sorted to the front, so another root here means that it has none.
      // Such a skill is not listed, but its copies still count for the revision.
      if (first?.root !== 'claude') continue;
      const entry = entries.get(normalizedName);
      const isFromThere = entry !== undefined && matches(entry, copies);
      // The origin is given up once the copies differ from what was recorded, and the skill is
      // then listed as native_existing.
      if (entry && !isFromThere) await this.#forgetSource(normalizedName);
      skills.push({
        normalizedName,
        skillId: this.#opaque('skill', normalizedName),
        name: first.name,
        description: first.description,
        source: isFromThere ? skillSourceOf(entry) : { kind: 'native_existing' },
        icon: await readSkillIcon(first.rootPath),
        copies,
      });
    }
    const listed = skills.map(({ skillId, name, description, source }) => [skillId, name, description, source]);
    // Holds the skills that only Codex has as well, so that adding or changing one gives a new
    // revision although the list stays the same.
    const installed = Array.from(copiesByName, ([name, copies]) => [name, copies.map(factsOf)]);
    return { skills, revision: this.#opaque('revision', JSON.stringify([listed, installed])) };
  }

  /** For several names, as they are now. */
  async targets(): Promise<(skill: Pick<ValidSkill, 'normalizedName' | 'safeDirectoryName'>) => Promise<SkillTarget>> {
    // One walk through the folders serves all calls of the returned function. Only the occupant of
    // the place is looked up anew in each call, so a caller that needs fresh copies must call
    // targets again.
    const copiesByName = await this.#findCopies();
    return async ({ normalizedName, safeDirectoryName }) => {
      const copies = copiesByName.get(normalizedName) ?? [];
      const place = await this.#occupantOf(safeDirectoryName);
      // What stands in the place is often one of the copies already found. The equal fingerprint
      // shows it, and it is then not counted twice.
      const isListed = copies.some(({ directoryFingerprint: known }) => known === place?.directoryFingerprint);
      const occupant = place && !isListed ? [place] : [];
      // Matters when the place is a mere folder around other skills. If "tools" is to be installed
      // and .claude/skills/tools has no manifest but holds tools/lint, the folder is the occupant
      // and the lint copy lies within it, so holdsOtherSkills is true.
      const others = [...copiesByName.values()].flat().filter((copy) => copy.normalizedName !== normalizedName);
      return {
        copies: [...copies, ...occupant],
        snapshot: JSON.stringify([copies.map(factsOf), occupant]),
        holdsOtherSkills: occupant.some(({ rootPath }) =>
          others.some((copy) => localPathRules.contains(rootPath, copy.rootPath)),
        ),
      };
    };
  }

  /**
   * A folder that is missing or gives no fingerprint counts as no occupant.
   */
  async #occupantOf(name: string): Promise<SkillCopy | undefined> {
    const rootPath = join(this.#folders[0]!.path, name);
    const fingerprint = await directoryFingerprint(rootPath).catch(() => undefined);
    return fingerprint === undefined ? undefined : { rootPath, directoryFingerprint: fingerprint };
  }

  /** A folder that two roots lead to counts for the first. */
  async #findCopies(): Promise<CopiesByName> {
    const scanned = new Set<string>();
    const byName = new Map<string, InstalledSkillCopy[]>();
    for (const { path, ...folder } of this.#folders) {
      const real = await realpath(path).catch(() => undefined);
      // Compared by real path, so a root that links to an earlier one is skipped and its skills do
      // not appear twice. A root that does not exist is passed over.
      if (real === undefined || scanned.has(localPathRules.key(real))) continue;
      scanned.add(localPathRules.key(real));
      for await (const copy of copiesIn(path, folder)) {
        const copies = byName.get(copy.normalizedName);
        if (copies) copies.push(copy);
        else byName.set(copy.normalizedName, [copy]);
      }
    }
    // The callers rely on this order: scan takes name, description and icon from the first copy.
    for (const copies of byName.values()) copies.sort(compareSkillCopies);
    return byName;
  }

  /** Without them every skill counts as the user's own. */
  #readSources(): Promise<SkillSourceEntry[]> {
    // With an empty list scan finds no entry to compare, so a failed reading does not lead to any
    // origin being forgotten.
    return this.#sources.read().catch((error: unknown) => {
      console.warn('[Skills] Nobody knows where they came from', error);
      return [];
    });
  }

  /**
   * A failure is only logged, so the scan still gives its result. The entry is compared again in
   * the next scan.
   */
  async #forgetSource(normalizedName: string): Promise<void> {
    await this.#sources.patch(normalizedName).catch((error: unknown) => {
      console.warn('[Skills] An outdated origin stays on record', error);
    });
  }

  /** Means something in this run only. */
  #opaque(kind: string, text: string): string {
    // The kind is only a prefix and does not enter the hash. Equal texts give equal results as
    // long as this object lives.
    return `${kind}_${createHmac('sha256', this.#key).update(text).digest('base64url')}`;
  }
}

/** What cannot be read is left out. Links are not followed. The folder of all skills is none itself, whatever it holds. */
async function* copiesIn(
  top: string,
  { root, vendor }: Pick<InstalledSkillCopy, 'root' | 'vendor'>,
  relativeDirectory = '',
): AsyncGenerator<InstalledSkillCopy> {
  const rootPath = join(top, relativeDirectory);
  const entries: Dirent[] = await readdir(rootPath, { withFileTypes: true }).catch(() => []);
  if (relativeDirectory !== '' && entries.some(({ name }) => name === MANIFEST)) {
    const path = join(rootPath, MANIFEST);
    try {
      const manifest = await parseSkillManifest(path);
      const fingerprint = await directoryFingerprint(rootPath);
      const { mtimeMs: manifestMtimeMs } = await lstat(path);
      yield {
        ...manifest,
        vendor,
        root,
        rootPath,
        relativeDirectory,
        directoryFingerprint: fingerprint,
        manifestMtimeMs,
      };
    } catch {
      // The agents leave it out as well.
    }
    // Reached even when the manifest could not be read: a folder with a manifest is never searched
    // for skills further down.
    return;
  }
  // Sorted because the order of the walk ends up in the text behind the revision, while readdir
  // promises no order.
  for (const entry of entries.sort((a, b) => compareTexts(a.name, b.name))) {
    // Only directly below the Codex home root. A ".system" folder deeper down or in another root
    // is searched like any other.
    const isOwnOfCodex = root === 'codex_home' && relativeDirectory === '' && entry.name === CODEX_SYSTEM_FOLDER;
    if (entry.isDirectory() && !isOwnOfCodex) {
      yield* copiesIn(top, { root, vendor }, join(relativeDirectory, entry.name));
    }
  }
}

/** Claude Code's come first. Of the others the newest. */
function compareSkillCopies(a: InstalledSkillCopy, b: InstalledSkillCopy): number {
  const byRoot = Number(b.root === 'claude') - Number(a.root === 'claude');
  const byTime = a.root === 'claude' ? 0 : b.manifestMtimeMs - a.manifestMtimeMs;
  // The names of the roots are in their order.
  return byRoot || byTime || compareTexts(a.root, b.root) || compareTexts(a.relativeDirectory, b.relativeDirectory);
}

/**
 * What counts as a change in the revision and the snapshot. The manifest's time is not among it,
 * but can still matter through the order of Codex copies.
 */
const factsOf = ({ root, relativeDirectory, directoryFingerprint: folder, manifestSha256 }: InstalledSkillCopy) => [
  root,
  relativeDirectory,
  folder,
  manifestSha256,
];

/**
 * Whether the skill is still the one that was installed from there. The recorded folder says nothing: a volume can have
 * another number after each start of the computer.
 */
function matches({ copies: recorded }: SkillSourceEntry, copies: readonly InstalledSkillCopy[]): boolean {
  const places: readonly [SkillVendor, SkillRoot][] = [
    ['claude', 'claude'],
    ['codex', 'codex_agents'],
  ];
  // A vendor without a copy fits, so removing one side keeps the origin. A second copy for the
  // same vendor does not fit, nor does one in codex_home, in another folder or with another
  // manifest. With no record for the vendor, known is undefined and the comparison of folders
  // fails.
  return places.every(([vendor, root]) => {
    const [copy, another] = copies.filter((one) => one.vendor === vendor);
    const known = recorded[vendor];
    return (
      !copy ||
      (!another &&
        copy.root === root &&
        copy.relativeDirectory === known?.relativeDirectory &&
        copy.manifestSha256 === known.manifestSha256)
    );
  });
}

function skillSourceOf({
  kind,
  displayName,
  recommendedSkillId,
  installedPackageRevision,
}: SkillSourceEntry): SkillSource {
  // Past this line the entry is of the recommended kind, which is relied on to carry both the id
  // and the revision.
  if (kind !== 'recommended') return { kind, displayName };
  return {
    kind,
    displayName,
    recommendedSkillId: recommendedSkillId!,
    installedPackageRevision: installedPackageRevision!,
  };
}
