/*
 * Decides whether a link leads to a payment page and opens it through the platform adapter only
 * then. A link is parsed first and then matched against the gateway's host, the service's own
 * origin or a local address; the last two must also lead to one of the upgrade paths.
 */
import { serverOrigin } from '#pages/kit/service-origin.ts';
import { getPlatformAdapter } from '#pages/platform/index.ts';

export interface PaymentHosts {
  readonly serverOrigin: string;
  /** Of the payment gateway's own pages. */
  readonly checkoutHost: string;
}
const knownHosts: PaymentHosts = {
  serverOrigin,
  checkoutHost: import.meta.env?.VITE_CHECKOUT_HOST ?? 'checkout.stripe.com',
};

export type HostedPaymentResult =
  { readonly accepted: true } | { readonly accepted: false; readonly error: 'hosted_url_invalid' };

/** Opens a page on which the user pays, in the browser, when the link leads to one. */
export function openHostedPaymentAction(link: string, hosts = knownHosts): HostedPaymentResult {
  if (!isPaymentLink(link, hosts)) return { accepted: false, error: 'hosted_url_invalid' };
  getPlatformAdapter().openExternal(new URL(link).href);
  return { accepted: true };
}

export function isPaymentLink(link: string, hosts = knownHosts): boolean {
  // Gives null for text that is no absolute URL, where the constructor would throw.
  const url = URL.parse(link);
  return url !== null && isPaymentPage(url, hosts);
}

function isPaymentPage(url: URL, hosts: PaymentHosts): boolean {
  if (url.username || url.password) return false;
  // On the gateway's host every path will do. `host` includes a port unless it is the default one.
  if (url.protocol === 'https:' && url.host === hosts.checkoutHost) return true;
  const isOfService = url.protocol === 'https:' && url.origin === hosts.serverOrigin;
  const isNear = /^https?:$/.test(url.protocol) && isLocalPaymentHost(url.hostname);
  // Looks for the sign in the whole address, since `hash` is empty for a link that merely ends in
  // '#'.
  return (isOfService || isNear) && !url.href.includes('#') && isActionPath(url);
}

const privateAddress = /^(10\.\d+|172\.(1[6-9]|2\d|3[01])|192\.168)\.\d+\.\d+$/;

/** The URL parser has brought every way to write an address to the plain one. */
const isLocalPaymentHost = (host: string): boolean =>
  ['localhost', '127.0.0.1', '[::1]', globalThis.location?.hostname].includes(host) || privateAddress.test(host);

const uuid = /^[\da-f]{8}-[\da-f]{4}-[1-5][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i;

function isActionPath({ pathname, searchParams }: URL): boolean {
  // A return link without an orderId fails the pattern and is refused.
  if (pathname === '/payment/subscription-upgrade/return') return uuid.test(searchParams.get('orderId') ?? '');
  return /^\/payment\/subscription-upgrade\/action\/[\w-]+\/?$/.test(pathname);
}
