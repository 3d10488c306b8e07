/*
 * Builds and reads gzip-compressed tar archives in memory, in blocks of 512 bytes. Packing lays
 * down a header block, the content and zero padding for each file; reading walks the same layout
 * from header to header until the wanted name turns up. Both directions have to agree on the
 * "package/" prefix and the field offsets.
 */
import { gunzipSync, gzipSync } from 'node:zlib';

const BLOCK = 512;

/** A package as npm packs it: every file below "package/", each with the right to run. */
export function packTarball(files: Record<string, string>): Buffer {
  const entries = Object.entries(files).flatMap(([path, text]) => {
    const content = Buffer.from(text);
    // The outer remainder spares a full block its padding: 700 bytes get 324 more, 512 bytes get
    // none.
    const padding = Buffer.alloc((BLOCK - (content.length % BLOCK)) % BLOCK);
    return [header(`package/${path}`, content.length), content, padding];
  });
  // Two zero blocks end a tar archive; reading stops at their first byte.
  return gzipSync(Buffer.concat([...entries, Buffer.alloc(2 * BLOCK)]));
}

/** The text of one file of a packed package. */
export function readFromTarball(tarball: Buffer, path: string): string {
  const archive = gunzipSync(tarball);
  for (let at = 0; at < archive.length && archive[at] !== 0;) {
    const field = (start: number, length: number): string =>
      archive.toString('utf8', at + start, at + start + length).split('\0')[0] ?? '';
    const size = Number.parseInt(field(124, 12), 8);
    const start = at + BLOCK;
    if (field(0, 100) === `package/${path}`) return archive.toString('utf8', start, start + size);
    // Content fills whole blocks: 700 bytes move the walk on by 1024.
    at = start + Math.ceil(size / BLOCK) * BLOCK;
  }
  throw new Error(`The package holds no ${path}.`);
}

function header(name: string, size: number): Buffer {
  const block = Buffer.alloc(BLOCK);
  const octal = (value: number, length: number): string => value.toString(8).padStart(length - 1, '0');
  block.write(name, 0);
  block.write(octal(0o755, 8), 100);
  block.write(octal(0, 8), 108);
  block.write(octal(0, 8), 116);
  block.write(octal(size, 12), 124);
  block.write(octal(0, 12), 136);
  // The checksum is summed with its own field holding eight spaces, so they go in first.
  block.write(' '.repeat(8), 148);
  block.write('0', 156);
  block.write('ustar\x0000', 257);
  const checksum = block.reduce((sum, byte) => sum + byte, 0);
  block.write(`${octal(checksum, 7)}\0 `, 148);
  return block;
}
