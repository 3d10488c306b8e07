import { createSecureContext, getCACertificates } from 'node:tls';
import type { Agent } from 'undici';

/**
 * Connections that believe one more authority than the system does. Made at the first use: undici alone would take a
 * fifth of the time in which the host is loaded.
 */
export function trustingAgent(authority: string | undefined, options: Agent.Options = {}): () => Promise<Agent> {
  let agent: Promise<Agent> | undefined;
  const make = async (): Promise<Agent> => {
    const { Agent } = await import('undici');
    const ca = [...getCACertificates('default'), ...getCACertificates('system'), authority ?? []].flat();
    return new Agent({ ...options, connect: { secureContext: createSecureContext({ ca: [...new Set(ca)] }) } });
  };
  return () => (agent ??= make());
}
