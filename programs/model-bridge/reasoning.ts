import { createHash } from 'node:crypto';

/**
 * Reasoning travels through Claude Code's history in the signature of its block. It goes back to the provider that
 * gave it and to no other: that one could not read it and would refuse the whole request.
 */
export const sealReasoning = (endpoint: string, content: string): string => originOf(endpoint) + content;

export function openReasoning(endpoint: string, seal: string): string | undefined {
  const origin = originOf(endpoint);
  return seal.startsWith(origin) ? seal.slice(origin.length) : undefined;
}

const originOf = (endpoint: string): string =>
  `bridge.${createHash('sha256').update(endpoint).digest('hex').slice(0, 16)}.`;
