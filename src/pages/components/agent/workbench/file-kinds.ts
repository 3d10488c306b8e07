/*
 * Sorts files by the ending of their name, and picks the icon and the highlighting language that
 * go with it. The kind comes from one table of extensions, turned round into a map for lookup, and
 * the icon follows from the kind unless the descriptor says the file is an image. The language has
 * a separate, narrower table, so a known kind does not imply a known language.
 */
import type { ResourceDescriptor } from '#shared-types/local-cli-chat/codecs.ts';
import { glyphs, skinIconAssets, type SkinIconAsset } from '#pages/assets/icons/index.ts';

const extensions = {
  office: 'doc docx xls xlsx xlsm ppt pptx csv tsv dotm xlt xltm dot xlam dotx xla pages pptm',
  image: 'apng avif bmp gif jpg jpeg png svg webp ico',
  markdown: 'md markdown mdx',
  web: 'html htm xhtml',
  pdf: 'pdf',
  text: 'txt log',
  audio: 'mp3 wav aac flac m4a ogg opus wma',
  video: 'mp4 mov m4v avi mkv webm wmv mpeg mpg',
  code: 'ts tsx js jsx py json css scss less sh cs java go rs xml yaml yml',
} as const;
export type FileKind = keyof typeof extensions | 'other';

/**
 * An extension belongs in one list: if it stood in two, the later kind would win.
 */
const kindOfExtension = new Map(
  Object.entries(extensions).flatMap(([kind, list]) =>
    list.split(' ').map((extension) => [extension, kind as FileKind]),
  ),
);

/** By what stands behind the last dot; a name without one is taken whole. */
export const fileKindOf = (name: string): FileKind =>
  kindOfExtension.get(name.slice(name.lastIndexOf('.') + 1).toLowerCase()) ?? 'other';

/** With its dot; nothing for a name without one. */
export const extensionOf = (name: string): string => /\.[^./\\]*$/.exec(name)?.[0].toLowerCase() ?? '';

/**
 * Typed over every `FileKind`, so a kind added to `extensions` does not compile until it has an
 * icon here.
 */
const icons: Readonly<Record<FileKind, SkinIconAsset>> = {
  office: glyphs.fileSheet,
  image: glyphs.fileImage,
  markdown: glyphs.fileText,
  web: glyphs.fileCode,
  pdf: glyphs.fileText,
  text: glyphs.fileText,
  audio: glyphs.fileMusic,
  video: glyphs.filePlay,
  code: glyphs.fileCode,
  other: skinIconAssets.fileGeneric,
};

export function fileIconFor({ name, kind, preview }: ResourceDescriptor): SkinIconAsset {
  const byName = fileKindOf(name);
  // The descriptor can make a file an image whose name says nothing, such as "photo.bin" with an
  // image preview, but an office file keeps its own icon.
  return icons[byName !== 'office' && (kind === 'image' || preview === 'image') ? 'image' : byName];
}

/**
 * Keys are in lower case with their dot, as `extensionOf` returns them. "main.go" is of kind
 * `code` yet has no entry, so its language is undefined.
 */
const languages: Readonly<Record<string, string>> = {
  '.py': 'python',
  '.ts': 'typescript',
  '.tsx': 'typescript',
  '.js': 'javascript',
  '.jsx': 'javascript',
  '.mjs': 'javascript',
  '.cjs': 'javascript',
  '.json': 'json',
  '.md': 'markdown',
  '.markdown': 'markdown',
  '.html': 'html',
  '.htm': 'html',
  '.css': 'css',
  '.cs': 'csharp',
  '.sh': 'shell',
  '.bash': 'shell',
  '.zsh': 'shell',
};

/** In whose colours the text is shown. */
export const previewLanguageFor = (name: string): string | undefined => languages[extensionOf(name.trim())];
