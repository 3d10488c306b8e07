/** The packages of the skills that the online service recommends. */
import { systemClock } from '#app-shared/base/clock.ts';
import {
  type RecommendedSkillPackage,
  recommendedSkillPackageCodec,
  type SkillErrorCode,
} from '#shared-types/skills.ts';
import type { OnlineServiceAccess } from '../../desktop.ts';
import { saveBody } from '../../kit/download.ts';
import { objectIn } from '../../kit/json.ts';
import { isOnThisComputer } from '../../online-service.ts';
import type { AuthorizationLease, CredentialContext } from '../authentication/index.ts';
import { SkillOperationError, toSkillError } from './skill-error.ts';

export interface RecommendedSkill {
  readonly recommendedSkillId: string;
  readonly packageRevision: number;
}

export interface RecommendedSkillApiClientOptions extends Pick<OnlineServiceAccess, 'apiBase' | 'fetch'> {
  /** Of the page that the main window shows. */
  currentAccountContext(): CredentialContext | undefined;
}

const TIME_LIMIT_MS = 30_000;

const FAILURES: readonly [RegExp, SkillErrorCode][] = [
  [/:StalePackageRevision$/, 'recommended_skill_revision_stale'],
  [/:(?:NotVisible|MissingPackage)$/, 'recommended_skill_unavailable'],
];

export class RecommendedSkillApiClient {
  readonly #options: RecommendedSkillApiClientOptions;

  constructor(options: RecommendedSkillApiClientOptions) {
    this.#options = options;
  }

  async getDownload(
    { recommendedSkillId, packageRevision }: RecommendedSkill,
    lease: AuthorizationLease,
  ): Promise<RecommendedSkillPackage> {
    const { apiBase, currentAccountContext } = this.#options;
    const signedIn = currentAccountContext();
    if (signedIn?.authEpoch !== lease.authEpoch) throw new SkillOperationError('authentication_required');
    const path = `recommended-skill-catalog/${encodeURIComponent(recommendedSkillId)}/download`;
    const response = await this.#get(`${apiBase}/${path}?packageRevision=${packageRevision}`, lease, {
      headers: { authorization: `Bearer ${signedIn.accessToken}`, 'content-type': 'application/json' },
      signal: AbortSignal.timeout(TIME_LIMIT_MS),
    });
    const answer: unknown = await response.json().catch(() => undefined);
    if (response.status === 401) throw new SkillOperationError('authentication_required');
    if (!response.ok) throw new SkillOperationError(failureIn(answer));
    const offered = recommendedSkillPackageCodec.safeParse(answer);
    if (!offered.success) throw new SkillOperationError('recommended_skill_download_failed', { cause: offered.error });
    const { id, packageRevision: revision } = offered.data;
    if (id === recommendedSkillId && revision === packageRevision) return offered.data;
    throw new SkillOperationError('recommended_skill_revision_stale');
  }

  /** Into a new file. */
  async downloadPackage(
    { downloadUrl, packageFileSize: size }: RecommendedSkillPackage,
    path: string,
    lease: AuthorizationLease,
  ): Promise<void> {
    const url = URL.parse(downloadUrl);
    const isSafe = url?.protocol === 'https:' || (url?.protocol === 'http:' && isOnThisComputer(url));
    if (!isSafe) throw new SkillOperationError('recommended_skill_download_failed');
    const late = new AbortController();
    const stopTimer = systemClock.after(TIME_LIMIT_MS, () => late.abort());
    const response = await this.#get(url.href, lease, { signal: late.signal }).finally(stopTimer);
    if (!response.ok) {
      await response.body?.cancel();
      throw new SkillOperationError('recommended_skill_download_failed');
    }
    const { signal } = lease;
    await saveBody(response, path, { maximumBytes: size, expected: { size }, signal }).catch(this.#failure(lease));
  }

  async #get(
    url: string,
    lease: AuthorizationLease,
    { headers, signal }: { headers?: HeadersInit; signal: AbortSignal },
  ): Promise<Response> {
    const request = { headers, redirect: 'error', signal: AbortSignal.any([lease.signal, signal]) } as const;
    const response = await this.#options.fetch(url, request).catch(this.#failure(lease));
    if (lease.assertCurrent()) return response;
    throw new SkillOperationError('authentication_required');
  }

  readonly #failure =
    (lease: AuthorizationLease) =>
    (cause: unknown): never => {
      throw toSkillError(
        cause,
        lease.assertCurrent() ? 'recommended_skill_download_failed' : 'authentication_required',
      );
    };
}

function failureIn(answer: unknown): SkillErrorCode {
  const code = String(objectIn(objectIn(answer).error).code);
  return FAILURES.find(([pattern]) => pattern.test(code))?.[1] ?? 'recommended_skill_download_failed';
}
