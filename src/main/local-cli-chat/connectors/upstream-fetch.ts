import { trustingAgent } from '../../kit/trusting-agent.ts';

const MAXIMUM_REDIRECTS = 3;

/**
 * For MCP servers, whose tools may work for many minutes without a word. The user's keys stay with the server that they
 * are for: it may only send on to another path of its own.
 */
export function createUpstreamFetch(certificateAuthority: string | undefined): typeof fetch {
  const agent = trustingAgent(certificateAuthority, { headersTimeout: 0, bodyTimeout: 0 });

  const send = async (address: URL, request: RequestInit, redirects: number): Promise<Response> => {
    const options = { ...request, redirect: 'manual', dispatcher: await agent() } as const;
    const answer = await fetch(address, options);
    const location = [307, 308].includes(answer.status) ? answer.headers.get('location') : null;
    const target = location === null ? null : URL.parse(location, address);
    if (target?.origin !== address.origin || redirects === MAXIMUM_REDIRECTS) return answer;
    await answer.body?.cancel();
    return send(target, request, redirects + 1);
  };
  return (address, request = {}) => send(new URL(address as string | URL), request, 0);
}
