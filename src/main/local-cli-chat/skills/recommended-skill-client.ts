/** The packages of the skills that the online service recommends. */
import { systemClock } from '#app-shared/base/clock.ts';
import {
  type RecommendedSkillPackage,
  recommendedSkillPackageCodec,
  type SkillErrorCode,
} from '#shared-types/skills.ts';
import { saveBody } from '../../kit/download.ts';
import { objectIn } from '../../kit/json.ts';
import { isOnThisComputer } from '../../online-service.ts';
import { askService, type AuthorizationLease, type SignedInService } from '../authentication/index.ts';
import { SkillOperationError, toSkillError } from './skill-error.ts';

/**
 * These two values go into the request, and getDownload later holds the service's answer against
 * both.
 */
export interface RecommendedSkill {
  readonly recommendedSkillId: string;
  readonly packageRevision: number;
}

const TIME_LIMIT_MS = 30_000;

/**
 * Tried in order against the end of the service's error code, so whatever stands before the last
 * colon does not matter. A code that ends in ":NotVisible" gives recommended_skill_unavailable.
 */
const FAILURES: readonly [RegExp, SkillErrorCode][] = [
  [/:StalePackageRevision$/, 'recommended_skill_revision_stale'],
  [/:(?:NotVisible|MissingPackage)$/, 'recommended_skill_unavailable'],
];

export class RecommendedSkillApiClient {
  readonly #service: SignedInService;

  constructor(service: SignedInService) {
    this.#service = service;
  }

  async getDownload(
    { recommendedSkillId, packageRevision }: RecommendedSkill,
    lease: AuthorizationLease,
  ): Promise<RecommendedSkillPackage> {
    const path = `recommended-skill-catalog/${encodeURIComponent(recommendedSkillId)}/download`;
    const query = `packageRevision=${packageRevision}`;
    const { authEpoch, signal } = lease;
    const asked = askService(this.#service, authEpoch, `${path}?${query}`, { signal });
    const reply = await asked.catch(this.#failure(lease));
    // An empty reply is told apart from a refusal: it counts as a lost sign-in, while a refusal is
    // sorted by its error code in failureIn.
    if (!reply) throw new SkillOperationError('authentication_required');
    if (!reply.ok) throw new SkillOperationError(failureIn(reply.answer));
    const offered = recommendedSkillPackageCodec.safeParse(reply.answer);
    if (!offered.success) throw new SkillOperationError('recommended_skill_download_failed', { cause: offered.error });
    const { id, packageRevision: revision } = offered.data;
    // A well-formed answer can still be about something else. When revision 3 was asked for and
    // the package says 4, the caller hears that its revision is stale and gets no package.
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
    // URL.parse gives null for text that is no address, and both comparisons then fail. Plain http
    // passes only for a host that isOnThisComputer accepts.
    const isSafe = url?.protocol === 'https:' || (url?.protocol === 'http:' && isOnThisComputer(url));
    if (!isSafe) throw new SkillOperationError('recommended_skill_download_failed');
    const { signal } = lease;
    const late = new AbortController();
    // The 30 seconds cover the wait for the response itself: stopTimer runs as soon as fetch
    // settles, and saveBody gets the signal of the lease but not that of the timer.
    const stopTimer = systemClock.after(TIME_LIMIT_MS, () => late.abort());
    const response = await this.#service
      .fetch(url.href, { redirect: 'error', signal: AbortSignal.any([signal, late.signal]) })
      .catch(this.#failure(lease))
      .finally(stopTimer);
    // The sign-in can end while the request is under way, so the lease is asked again before
    // anything is written.
    if (!lease.assertCurrent()) throw new SkillOperationError('authentication_required');
    if (!response.ok) {
      await response.body?.cancel();
      throw new SkillOperationError('recommended_skill_download_failed');
    }
    // The size that the service announced is both the upper bound and the exact size expected.
    await saveBody(response, path, { maximumBytes: size, expected: { size }, signal }).catch(this.#failure(lease));
  }

  /**
   * The lease is asked when the failure arrives, not when the handler is made, so a sign-in that
   * ended meanwhile is reported as such. As the handler only throws, a promise keeps its own type
   * after the catch.
   */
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
  // A missing code becomes the text "undefined", which fits no pattern and so ends in the general
  // download failure.
  const code = String(objectIn(objectIn(answer).error).code);
  return FAILURES.find(([pattern]) => pattern.test(code))?.[1] ?? 'recommended_skill_download_failed';
}
