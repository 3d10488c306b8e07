import type { CertificateTrust } from '#desktop/certificate-trust.ts';
import type { PrivateHost } from '#desktop/index.ts';
import { webAddress } from '#shared-types/extension-values.ts';
import type { OnlineServiceAccess } from './desktop.ts';
import { trustingAgent } from './kit/trusting-agent.ts';

/** The way to the online service, whose certificate the internal authority may have signed. */
export function accessOnlineService(address: string, trust: CertificateTrust): OnlineServiceAccess {
  const url = webAddress(address);
  if (!url || url.username || url.password || url.search || url.hash) {
    throw new Error(`The address of the online service is no plain web address: ${address}`);
  }
  const origin = url.href.replace(/\/+$/, '');
  const certificateAuthority = trust.loadInternalCaCertificate()?.toString();
  return { origin, apiBase: `${origin}/api/app`, fetch: fetchTrusting(certificateAuthority), certificateAuthority };
}

/** The same trust for the pages, which make their own requests. */
export function privateHostOf({ origin }: OnlineServiceAccess, trust: CertificateTrust): PrivateHost | undefined {
  const { protocol, hostname, port } = new URL(origin);
  if (protocol !== 'https:') return undefined;
  return { name: hostname, port: Number(port || 443), trusts: trust.allowsUnknownCertificate };
}

/** Such a service is a stand-in, which nobody outside knows. */
export const isOnThisComputer = ({ origin }: Pick<OnlineServiceAccess, 'origin'>): boolean =>
  ['127.0.0.1', '[::1]', 'localhost'].includes(new URL(origin).hostname);

function fetchTrusting(authority: string | undefined): typeof fetch {
  if (!authority) return fetch;
  const agent = trustingAgent(authority);
  return async (input, init) => {
    const options = { ...init, dispatcher: await agent() };
    return fetch(input, options);
  };
}
