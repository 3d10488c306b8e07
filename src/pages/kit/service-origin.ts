/** The host writes the origin of the online service into the page. */
const named = globalThis.document?.querySelector<HTMLMetaElement>('meta[name="service-origin"]')?.content ?? '';

export const serverOrigin = URL.parse(named)?.origin ?? '';
/** Such a service is the program's own, which sends no mail. */
export const isServiceOnThisComputer = /^https?:\/\/(127\.0\.0\.1|localhost)(:|$)/.test(serverOrigin);
/** Of every REST call; the sign-in lies outside it. */
export const apiBaseUrl = `${serverOrigin}/api/app`;

/** The address of a picture or file that the service names, absolute or by its path. Nothing for other schemes. */
export function serverContentUrl(
  value: string | null | undefined,
  settings = { serverOrigin, apiBaseUrl },
): string | undefined {
  const address = value?.trim();
  if (!address) return undefined;
  const absolute = URL.parse(address);
  if (absolute) return webAddress(absolute);
  const base = [settings.serverOrigin, settings.apiBaseUrl].map((origin) => URL.parse(origin)).find(webAddress);
  if (!base) return address;
  return webAddress(URL.parse(address, `${base.origin}/`));
}

const webAddress = (url: URL | null): string | undefined =>
  url?.protocol === 'http:' || url?.protocol === 'https:' ? url.href : undefined;
