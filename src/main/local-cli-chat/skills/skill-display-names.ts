/** Former versions kept skills under names that nobody chose. Their manifests tell the true ones. */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { isManagedSkillId, type ResolveSkillDisplayName } from '../adapters/claude/claude-skill-identity.ts';
import { MANIFEST, parseSkillManifest } from './skill-manifest.ts';

export class ClaudeSkillDisplayNames {
  readonly #folder: string;

  constructor(homeDirectory: string) {
    this.#folder = join(homeDirectory, '.claude/skills');
  }

  /** Of the skills that are there now. */
  readonly load = async (): Promise<ResolveSkillDisplayName> => {
    const ids = (await readdir(this.#folder).catch(() => [])).filter(isManagedSkillId);
    const names = new Map(await Promise.all(ids.map(async (id) => [id, await this.resolve(id)] as const)));
    return (id) => names.get(id);
  };

  readonly resolve = async (id: string): Promise<string | undefined> => {
    if (!isManagedSkillId(id)) return undefined;
    const manifest = await parseSkillManifest(join(this.#folder, id, MANIFEST)).catch(() => undefined);
    return manifest?.name;
  };
}
