/*
 * Finds the icon of a skill on disk and serves it to pages under addresses that cannot be guessed.
 * readSkillIcon checks the file and notes its identity; SkillIconRegistry.issue ties that record
 * to a window and sign-in under a token, and handle looks the token up again. Each request checks
 * the sign-in and the identity anew before the file is read. The picture itself is not kept in
 * memory between requests.
 */
import { createHmac, randomBytes } from 'node:crypto';
import { lstat, readFile } from 'node:fs/promises';
import { isAbsolute, join, resolve } from 'node:path';
import type { PageRequest, PageResponse } from '#desktop/index.ts';
import type { SkillIcon } from '#shared-types/skills.ts';
import { sha256Hex } from '../../kit/hash.ts';
import { isText, objectIn } from '../../kit/json.ts';
import { realPathWithin } from '../../kit/safe-files.ts';
import { RESOURCE_SCHEME } from '../../page-server.ts';
import type { RendererAuthorization } from '../authentication/index.ts';
import { mimeTypeOfPath } from '../resources/resource-names.ts';
import { decoded, parseYamlObject, readSmallFile } from './skill-manifest.ts';

/** A page under one sign-in. */
export type SkillContext = Pick<RendererAuthorization, 'windowId' | 'authEpoch'>;

export interface SkillIconFile {
  readonly path: string;
  readonly mimeType: string;
  readonly sizeBytes: number;
  /** Another one as soon as the file is changed. */
  readonly identity: string;
}

const MOST_ICON_BYTES = 2 * 1024 * 1024;
const MOST_SETTINGS_BYTES = 256 * 1024;

/** The icon that a skill's "agents/openai.yaml" names. Nothing when anything about it is odd. */
export async function readSkillIcon(directory: string): Promise<SkillIconFile | undefined> {
  try {
    const settings = parseYamlObject(
      decoded(await readSmallFile(join(directory, 'agents/openai.yaml'), MOST_SETTINGS_BYTES)),
    );
    const { icon_small, icon_large } = objectIn(settings.interface);
    // The small icon wins, and the large one is used only when the small one is no usable text.
    const named = [icon_small, icon_large].find(isText);
    if (!named || isAbsolute(named)) return undefined;
    // A link to a picture is none.
    const path = resolve(directory, named);
    if (!(await realPathWithin(directory, path))) return undefined;
    const content = await readSmallFile(path, MOST_ICON_BYTES);
    const mimeType = mimeTypeOfPath(path);
    // The type told by the path and the one told by the first bytes must agree. A file that begins
    // with "BM" is image/bmp, so under a path that stands for image/png it gives no icon.
    if (mimeType !== sniffImageMimeType(content)) return undefined;
    return { path, mimeType, sizeBytes: content.length, identity: await identityOf(path) };
  } catch {
    return undefined;
  }
}

/**
 * Built from the file's metadata, so a check needs no reading of the content. A replaced file
 * usually differs in its inode, an edited one in its time or size.
 */
async function identityOf(path: string): Promise<string> {
  const { dev, ino, size, mtimeMs } = await lstat(path);
  return sha256Hex(`${dev}:${ino}:${size}:${mtimeMs}`);
}

function sniffImageMimeType(content: Uint8Array): string | undefined {
  // Latin-1 turns each byte into one character of the same number, so the patterns can name bytes
  // such as \x89 directly. Twelve bytes are enough for the longest signatures: "RIFF", four bytes
  // of any value, "WEBP".
  const beginning = Buffer.from(content.subarray(0, 12)).toString('latin1');
  return SIGNATURES.find(([pattern]) => pattern.test(beginning))?.[1];
}

const SIGNATURES: readonly [RegExp, string][] = [
  [/^\x89PNG\r\n\x1a\n/, 'image/png'],
  [/^\xff\xd8\xff/, 'image/jpeg'],
  [/^BM/, 'image/bmp'],
  [/^GIF8[79]a/, 'image/gif'],
  [/^RIFF[^]{4}WEBP/, 'image/webp'],
  [/^[^]{4}ftypavi[fs]/, 'image/avif'],
];

interface IssuedIcon extends SkillContext {
  readonly icon: SkillIconFile;
}

const HOST = 'skill-icon';
const headersOf = ({ mimeType }: SkillIconFile) => ({
  'content-type': mimeType,
  'cache-control': 'no-store',
  'x-content-type-options': 'nosniff',
});
const refused = (status: number): PageResponse => ({ status, headers: {}, body: '' });

/** Gives the pages addresses for icons. They hold until the sign-in ends or the icon changes. */
export class SkillIconRegistry {
  readonly #isAuthorized: (context: SkillContext) => boolean;
  /**
   * By token. An entry goes when its window is cleared, or when a request finds its sign-in ended
   * or its file changed.
   */
  readonly #issued = new Map<string, IssuedIcon>();
  readonly #key = randomBytes(32);

  constructor(isAuthorized: (context: SkillContext) => boolean) {
    this.#isAuthorized = isAuthorized;
  }

  /** The same icon keeps its address. */
  issue({ windowId, authEpoch }: SkillContext, icon: SkillIconFile | undefined): SkillIcon {
    if (!icon) return { kind: 'default' };
    // As JSON the four parts cannot run into each other. Equal parts give the same token under
    // this key, and a changed identity gives a new one.
    const subject = JSON.stringify([windowId, authEpoch, icon.path, icon.identity]);
    const token = createHmac('sha256', this.#key).update(subject).digest('base64url');
    this.#issued.set(token, { windowId, authEpoch, icon });
    return { kind: 'custom', url: `${RESOURCE_SCHEME}://${HOST}/${token}` };
  }

  /** Nothing for an address that is not of an icon. */
  async handle({ url }: Pick<PageRequest, 'url'>): Promise<PageResponse | undefined> {
    if (url.protocol !== `${RESOURCE_SCHEME}:` || url.hostname !== HOST) return undefined;
    const token = url.pathname.slice(1);
    const issued = this.#issued.get(token);
    if (!issued) return refused(404);
    // Forgets the token as well, so the next request for the same address gets 404.
    const drop = (status: number): PageResponse => {
      this.#issued.delete(token);
      return refused(status);
    };
    if (!this.#isAuthorized(issued)) return drop(403);
    const { icon } = issued;
    try {
      if ((await identityOf(icon.path)) !== icon.identity) return drop(410);
      const body = await readFile(icon.path);
      // The file can change between the check of its identity and the reading. A length other than
      // the recorded one shows that, and the address is dropped.
      return body.length === icon.sizeBytes ? { status: 200, headers: headersOf(icon), body } : drop(410);
    } catch {
      // The token stays here: a file that could not be read for a moment is served again once its
      // identity can be confirmed.
      return refused(404);
    }
  }

  /**
   * Takes the addresses of all sign-ins of this window, whatever their authEpoch.
   */
  clearContext({ windowId }: Pick<SkillContext, 'windowId'>): void {
    for (const [token, issued] of this.#issued) if (issued.windowId === windowId) this.#issued.delete(token);
  }
}
