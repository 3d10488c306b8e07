import type { StagedInputFile } from './verified-copy.ts';

const FILE_COUNT = 8;
const FILE_BYTES = 20 * 1024 * 1024;
const TOTAL_BYTES = 50 * 1024 * 1024;
const LONGEST_NAME = 255;

/** What a paired browser may send at once. */
export const isWithinLimits = (files: readonly StagedInputFile[]): boolean =>
  files.length > 0 &&
  files.length <= FILE_COUNT &&
  files.every(isAcceptable) &&
  files.reduce((total, { sizeBytes }) => total + sizeBytes, 0) <= TOTAL_BYTES;

const isAcceptable = ({ name, sizeBytes, sha256 }: StagedInputFile): boolean =>
  Number.isSafeInteger(sizeBytes) &&
  sizeBytes >= 0 &&
  sizeBytes <= FILE_BYTES &&
  /^[\da-f]{64}$/.test(sha256) &&
  name !== '' &&
  name.length <= LONGEST_NAME &&
  !/[/\\\u0000-\u001f\u007f]/.test(name);
