/** Which files a message takes, and which of them an agent can read. */
export const mostAttachments = 10;
/**
 * 52,428,800 bytes.
 */
export const largestFile = 50 * 1024 * 1024;

/**
 * The order matters: everything from "json" on is treated as plain text for agents. An ending for
 * a source or text format belongs after it, one for a binary format before it.
 */
const endings = (
  'jpg jpeg png gif webp pdf docx pptx xlsx xls csv tsv txt md html htm rtf epub odt zip gz gzip json xml yaml yml ' +
  'toml py js jsx ts tsx java c h cpp hpp rs go rb php sh bash sql swift kt scala r css log'
).split(' ');
/** Text to every agent, whatever the system takes it for: ".ts" is a video to some, ".sh" a program. */
const sources = new Set(endings.slice(endings.indexOf('json')));

const office = 'application/vnd.openxmlformats-officedocument';
const types = new Set([
  ...['jpeg', 'png', 'gif', 'webp'].map((type) => `image/${type}`),
  ...['csv', 'tab-separated-values', 'plain', 'markdown', 'html', 'css', 'javascript', 'xml'].map(
    (type) => `text/${type}`,
  ),
  ...'python java c c++ typescript rustsrc go ruby php shellscript yaml sql swift kotlin scala r'
    .split(' ')
    .map((language) => `text/x-${language}`),
  'text/jsx',
  'application/pdf',
  `${office}.wordprocessingml.document`,
  `${office}.spreadsheetml.sheet`,
  `${office}.presentationml.presentation`,
  'application/vnd.ms-excel',
  'application/vnd.oasis.opendocument.text',
  'application/json',
  'application/xml',
  'application/x-yaml',
  'application/toml',
  'application/rtf',
  'application/epub+zip',
  'application/zip',
  'application/x-zip-compressed',
  'application/gzip',
  'application/x-gzip',
]);

/** For the file picker. */
export const acceptedFiles = endings.map((ending) => `.${ending}`).join(',');

/**
 * "a.tar.GZ" gives "gz". A name without a dot gives the whole name, so a file called "Log" counts
 * as having the ending "log".
 */
const endingOf = ({ name }: File): string => name.split('.').at(-1)!.toLowerCase();
/**
 * Either is enough, as a browser may leave the type empty and a name may lack a known ending.
 */
export const isFileAllowed = (file: File): boolean => endings.includes(endingOf(file)) || types.has(file.type);

/** As what the agents get the file to read. */
export const typeForAgents = (file: File): string =>
  sources.has(endingOf(file)) ? 'text/plain' : file.type || 'application/octet-stream';

/**
 * Presentations are missing here though a message accepts them. The last type lets through files
 * whose type is unknown, as typeForAgents gives them that one.
 */
const readByAll = [
  'image/*',
  'application/pdf',
  'text/*',
  'application/msword',
  'application/vnd.ms-excel',
  `${office}.wordprocessingml.*`,
  `${office}.spreadsheetml.*`,
  'application/rtf',
  'application/epub+zip',
  'application/vnd.oasis.opendocument.*',
  'application/json',
  'application/xml',
  'application/x-yaml',
  'application/toml',
  'application/zip',
  'application/x-zip-compressed',
  'application/gzip',
  'application/x-gzip',
  'application/octet-stream',
];
const readByCodex = [...readByAll, `${office}.presentationml.*`, 'application/vnd.ms-powerpoint'];

export const attachmentMimeAllowList = (vendorType: string): readonly string[] =>
  vendorType.toLowerCase() === 'codex' ? readByCodex : readByAll;

/** A "*" stands for any characters. */
export function isAttachmentTypeSupported(mimeType: string, patterns: readonly string[]): boolean {
  const type = mimeType.toLowerCase();
  return patterns.some((pattern) => {
    const [start = '', end, ...more] = pattern.toLowerCase().split('*');
    // An empty type matches nothing, and a pattern with two or more stars is not supported and
    // matches nothing either.
    if (type === '' || more.length > 0) return false;
    return end === undefined ? type === start : type.startsWith(start) && type.endsWith(end);
  });
}
