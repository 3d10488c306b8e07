/*
 * Asks the online service whether a newer version exists, and names the platform and architecture
 * for that request and for the feed's manifest. Redirects are followed by hand, one request each.
 * A failure on the way, an unexpected status or an answer of the wrong shape ends as undefined, so
 * callers need not catch.
 */
import type { UpdateInfo } from '#shared-types/updates.ts';
import { readText } from '../kit/download.ts';

const TIME_LIMIT_MS = 10_000;
/**
 * Counted down to 0, which allows six requests in all: the first and five redirects.
 */
const MOST_REDIRECTS = 5;

const PLATFORM_NAMES: Partial<Record<NodeJS.Platform, string>> = { win32: 'windows', darwin: 'macos' };

/** What this program runs on, as the online service and the release feed name it. */
export const releaseTarget = {
  platform: PLATFORM_NAMES[process.platform] ?? 'linux',
  arch: process.arch === 'arm64' ? 'arm64' : 'x64',
};

/** Asks the online service for the newest version that this program may become. Nothing when it does not tell. */
export async function checkClientVersion(
  service: { origin: string; fetch: typeof fetch },
  currentVersion: string,
): Promise<UpdateInfo | undefined> {
  const query = new URLSearchParams({ ...releaseTarget, channel: 'stable', current_version: currentVersion });
  const answer = await fetchJson(service.fetch, `${service.origin}/api/app/client-version/check?${query}`);
  // Object() turns undefined or null into an empty object, which keeps the destructuring from
  // throwing.
  const { hasUpdate, latestVersion } = Object(answer) as Record<keyof UpdateInfo, unknown>;
  return typeof hasUpdate === 'boolean' && typeof latestVersion === 'string' ? (answer as UpdateInfo) : undefined;
}

async function fetchJson(request: typeof fetch, url: string, redirects = MOST_REDIRECTS): Promise<unknown> {
  try {
    // Each hop gets a time limit of its own, so a chain may take longer than ten seconds.
    const response = await request(url, { redirect: 'manual', signal: AbortSignal.timeout(TIME_LIMIT_MS) });
    const { status, headers } = response;
    if (status === 200) return JSON.parse(await readText(response));
    await response.body?.cancel();
    // The location may be relative and is resolved against the address just asked.
    const target = status >= 300 && status <= 399 && URL.parse(headers.get('location') ?? '', url);
    // A redirect may not lead from https down to http.
    const isLessSafe = target && target.protocol === 'http:' && url.startsWith('https:');
    if (!headers.has('location') || !target || isLessSafe || redirects === 0) return undefined;
    return await fetchJson(request, target.href, redirects - 1);
  } catch {
    return undefined;
  }
}
