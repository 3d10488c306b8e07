/** How the program tells that it looks for, loads and holds a new version of itself. */

/** The online service's answer about the newest version, as received. */
export interface UpdateInfo {
  hasUpdate: boolean;
  isMandatory: boolean;
  mandatoryMessage: string | null;
  latestVersion: string;
  currentVersion: string;
  /** Markdown. */
  releaseNotes: string;
  downloadUrl: string;
  fileName: string;
  fileSize: number;
  fileHashSha256: string | null;
  fileHashSha512: string | null;
  publishedAt: string;
}

/** Times are UTC texts. */
export interface UpdateState {
  status: 'idle' | 'checking' | 'downloading' | 'retry_wait' | 'ready' | 'failed';
  updateInfo: UpdateInfo | null;
  progressPercent: number;
  transferredBytes: number;
  totalBytes: number;
  attempt: number;
  maxAttempts: number;
  nextRetryAt: string | null;
  nextCheckAt: string | null;
  errorMessage: string | null;
  checkOutcome: 'unknown' | 'up_to_date' | 'update_available' | 'check_failed';
  checkedAt: string | null;
}

export const createInitialUpdateState = (): UpdateState => ({
  status: 'idle',
  updateInfo: null,
  progressPercent: 0,
  transferredBytes: 0,
  totalBytes: 0,
  attempt: 0,
  maxAttempts: 3,
  nextRetryAt: null,
  nextCheckAt: null,
  errorMessage: null,
  checkOutcome: 'unknown',
  checkedAt: null,
});

export const sameUpdateVersion = (one: UpdateInfo | null, other: UpdateInfo | null): boolean =>
  one !== null && other !== null && one.latestVersion === other.latestVersion;
