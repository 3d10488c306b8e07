/*
 * Hashes data with SHA-256 in one go and returns the digest as text.
 */
import { createHash, type BinaryLike } from 'node:crypto';

export const sha256Hex = (data: BinaryLike): string => createHash('sha256').update(data).digest('hex');

export const sha256Base64Url = (data: BinaryLike): string => createHash('sha256').update(data).digest('base64url');
