/** A skill is a folder with a "SKILL.md", whose head in YAML names and describes it. */
import { lstat, readdir, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { isCollection, Lexer, parseDocument, visit } from 'yaml';
import type { ImportableSkillSource } from '#shared-types/skills.ts';
import { checkTree, treeLimits } from '../../kit/folder-tree.ts';
import { sha256Hex } from '../../kit/hash.ts';
import { isObject, type JsonObject } from '../../kit/json.ts';
import { openWithoutLink, readBounded, realPathWithin } from '../../kit/safe-files.ts';
import { SkillOperationError } from './skill-error.ts';

export interface SkillManifest {
  readonly name: string;
  readonly description: string;
  /** Equal for names that mean the same skill. */
  readonly normalizedName: string;
  readonly manifestSha256: string;
}

/** The file begins with a byte order mark or has no head. */
export class SkillFrontmatterError extends SkillOperationError {
  constructor() {
    super('skill_source_unavailable');
  }
}

export const MANIFEST = 'SKILL.md';
const MOST_MANIFEST_BYTES = 1024 * 1024;
const LONGEST_NAME = 512;
const LONGEST_DESCRIPTION = 8192;
const MOST_ALIASES = 50;
/** The reader's time grows with the square of a text, and of the words and signs in it; a line has five. */
const LONGEST_YAML = 16 * 1024;
const MOST_YAML_PIECES = 2000;
const BYTE_ORDER_MARK = Buffer.of(0xef, 0xbb, 0xbf);
const HEAD = /^---[ \t]*\r?\n([^]*?)(?<=\n)---[ \t]*(?:\r?\n|$)/;

export async function parseSkillManifest(path: string): Promise<SkillManifest> {
  const content = await readSmallFile(path, MOST_MANIFEST_BYTES);
  const head = content.subarray(0, 3).equals(BYTE_ORDER_MARK) ? undefined : HEAD.exec(decoded(content))?.[1];
  if (head === undefined) throw new SkillFrontmatterError();
  const { name, description } = parseYamlObject(head);
  if (!isFilledText(name, LONGEST_NAME) || !isFilledText(description, LONGEST_DESCRIPTION)) {
    throw new SkillOperationError('skill_source_unavailable');
  }
  return { name, description, normalizedName: normalizedSkillName(name), manifestSha256: sha256Hex(content) };
}

export const normalizedSkillName = (name: string): string => name.normalize('NFKC').toLocaleLowerCase('en-US');

/** A regular file and no link. */
export async function readSmallFile(path: string, maximumBytes: number): Promise<Buffer> {
  const status = await lstat(path);
  if (!status.isFile() || status.size > maximumBytes) throw new SkillOperationError('skill_source_unavailable');
  await using file = await openWithoutLink(path);
  return await readBounded(file, maximumBytes);
}

export const decoded = (content: Uint8Array): string => new TextDecoder('utf-8', { fatal: true }).decode(content);

/** Fails on whatever a strict reader would at least warn about. */
export function parseYamlObject(text: string): JsonObject {
  const isShort = text.length <= LONGEST_YAML && Array.from(new Lexer().lex(text)).length <= MOST_YAML_PIECES;
  if (!isShort) throw new SkillOperationError('skill_source_unavailable');
  const document = parseDocument(text, { strict: true, uniqueKeys: true, prettyErrors: false });
  let isOdd = document.errors.length + document.warnings.length > 0;
  // A key that holds others is written out as text, and with each of them anew: a short text could take for ever.
  visit(document, {
    Pair(_, { key }) {
      isOdd ||= isCollection(key);
      return isOdd ? visit.BREAK : undefined;
    },
  });
  const value: unknown = isOdd ? undefined : document.toJS({ maxAliasCount: MOST_ALIASES });
  if (!isObject(value)) throw new SkillOperationError('skill_source_unavailable');
  return value;
}

const isFilledText = (value: unknown, maximum: number): value is string =>
  typeof value === 'string' && value.trim() !== '' && Array.from(value).length <= maximum;

// ---- Skills in foreign trees ----

export interface SkillStart {
  readonly path: string;
  readonly source: ImportableSkillSource;
}

export interface ValidSkill extends SkillManifest {
  readonly rootPath: string;
  /** Where it is installed. */
  readonly safeDirectoryName: string;
  readonly source: ImportableSkillSource;
}

export interface InvalidSkill {
  readonly displayName: string;
  readonly source: ImportableSkillSource;
  readonly reason: 'invalid_skill' | 'invalid_manifest_frontmatter';
}

const SAFE_NAME = /^(?=.{1,64}$)[a-z0-9]+(?:-[a-z0-9]+)*$/;

/** For trees that `checkTree` has accepted. */
export async function findSkillCandidates(
  starts: readonly SkillStart[],
): Promise<{ valid: ValidSkill[]; invalid: InvalidSkill[] }> {
  const valid: ValidSkill[] = [];
  const invalid: InvalidSkill[] = [];
  for (const { path, source } of starts) {
    for await (const rootPath of skillFoldersIn(path, path)) {
      try {
        const manifest = await parseSkillManifest(join(rootPath, MANIFEST));
        if (!SAFE_NAME.test(manifest.name)) throw new SkillOperationError('skill_source_unavailable');
        // It is installed alone: its links must not need what stands beside it.
        await checkTree(rootPath);
        valid.push({ ...manifest, rootPath, safeDirectoryName: manifest.name, source });
      } catch (error) {
        const isTop = rootPath === (await realPathWithin(path, path));
        const reason = error instanceof SkillFrontmatterError ? 'invalid_manifest_frontmatter' : 'invalid_skill';
        invalid.push({ displayName: isTop ? source.displayName : basename(rootPath), source, reason });
      }
    }
  }
  return { valid, invalid };
}

/** Nothing below a skill is another one. A folder that links lead to as well comes once. */
async function* skillFoldersIn(top: string, path: string, seen = new Set<string>(), depth = 0): AsyncGenerator<string> {
  if (depth > treeLimits.depth) throw new SkillOperationError('skill_resource_limit_exceeded');
  const folder = await realPathWithin(top, path);
  if (folder === undefined) throw new SkillOperationError('skill_source_unavailable');
  if (seen.has(folder)) return;
  seen.add(folder);
  const names = (await readdir(folder)).sort();
  if (names.includes(MANIFEST)) return yield folder;
  for (const name of names) {
    const below = join(folder, name);
    if ((await stat(below)).isDirectory()) yield* skillFoldersIn(top, below, seen, depth + 1);
  }
}
