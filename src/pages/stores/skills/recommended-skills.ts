/*
 * Joins the service's catalog with the skills installed on this computer into one list of cards.
 * Fetching and joining are separate: the catalog is read and validated once, while the join works
 * only on its two arguments and can run again whenever either changes. The two sides meet on the
 * recommended skill's id.
 */
import {
  type RecommendedSkill,
  recommendedSkillCatalogCodec,
  type SkillInventoryItem,
  type SkillSource,
} from '#shared-types/skills.ts';
import { apiClient } from '#pages/client/index.ts';

interface InstalledRecommendation extends SkillInventoryItem {
  readonly source: Extract<SkillSource, { kind: 'recommended' }>;
}

export interface RecommendedSkillCard extends Pick<RecommendedSkill, 'id' | 'name' | 'description' | 'iconUrl'> {
  readonly packageRevision: number;
  /** What this computer has of the package. */
  readonly installed: readonly SkillInventoryItem[];
  /** Of an older package. */
  readonly outdated?: SkillInventoryItem;
}

export async function fetchRecommendedSkillCatalog(): Promise<readonly RecommendedSkill[]> {
  return recommendedSkillCatalogCodec.parse(await apiClient.get('/recommended-skill-catalog')).items;
}

/** What the service recommends, and after it what it has ceased to recommend and is still installed. */
export function recommendedSkillCards(
  catalog: readonly RecommendedSkill[],
  inventory: readonly SkillInventoryItem[],
): RecommendedSkillCard[] {
  const installed = Map.groupBy(inventory.filter(isRecommended), ({ source }) => source.recommendedSkillId);
  const offered = catalog.map(({ id, name, description, iconUrl, packageRevision }) => {
    const skills = installed.get(id) ?? [];
    // If the catalog offers revision 5 and the copies here have 5 and 3, the one with 3 is
    // outdated. With several older copies the first one counts, and with none the key is left out.
    const outdated = skills.find(({ source }) => source.installedPackageRevision < packageRevision);
    return { id, name, description, iconUrl, packageRevision, installed: skills, ...(outdated && { outdated }) };
  });
  const offeredIds = new Set(catalog.map(({ id }) => id));
  const withdrawn = [...installed]
    .filter(([id]) => !offeredIds.has(id))
    .map(([id, skills]) => {
      // A group exists only because a skill was put into it, so there is a first one. Without a
      // catalog entry its display name serves, and "notes.zip" becomes "notes".
      const { description, source } = skills[0]!;
      const name = source.displayName.replace(/\.(?:zip|skill|rar|7z)$/i, '');
      return { id, name, description, packageRevision: source.installedPackageRevision, installed: skills };
    });
  return [...offered, ...withdrawn];
}

const isRecommended = (skill: SkillInventoryItem): skill is InstalledRecommendation =>
  skill.source.kind === 'recommended';
