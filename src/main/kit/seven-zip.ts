import { fileURLToPath } from 'node:url';

/** Starts 7-Zip; its switches and the archive follow. */
export const sevenZipCommand: readonly [file: string, ...args: string[]] = [
  process.execPath,
  fileURLToPath(new URL('seven-zip-program.ts', import.meta.url)),
];
