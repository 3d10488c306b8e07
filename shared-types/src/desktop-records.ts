/** What the desktop services of the host tell a page. The bridge passes these records on as they are. */

export interface WindowState {
  isMaximized: boolean;
  isSnapped: boolean;
}

export interface LoginItemSettings {
  openAtLogin: boolean;
}

export interface LocalFileRead {
  buffer: Uint8Array;
  filename: string;
  mimeType: string;
  size: number;
  /** In milliseconds since 1970. */
  lastModified: number;
}

// ---- The private runtime and the agents ----

export type PreflightStep = 'node' | 'claude' | 'codex' | 'daemon';
/**
 * One agent goes by two names: 'claude-code' here is 'claude' among the preflight steps, while
 * 'codex' is spelled alike in both. Code that goes from a step to a tool has to translate it.
 */
export type ManagedCliTool = 'claude-code' | 'codex';

/**
 * A page can hand the passed ones back as the input of `runStartupPreflight`, whose check reads
 * `step` and `status` as plain text.
 */
export interface StartupPreflightStep {
  step: PreflightStep;
  status: 'ok' | 'failed';
  error?: string;
}

/**
 * `tool` and `step` name the same agent in its two spellings. The type does not tie them together,
 * so whoever builds the record has to pair 'claude-code' with 'claude'.
 */
export interface CliPreflightFailure {
  tool: ManagedCliTool;
  step: 'claude' | 'codex';
  stage: 'install' | 'platform_dependency' | 'entry' | 'version';
  code: string;
  retryable: boolean;
  details?: unknown;
}

export interface StartupPreflightResult {
  success: boolean;
  steps: StartupPreflightStep[];
  criticalFailure?: { step: PreflightStep; error: string };
  cliFailures?: CliPreflightFailure[];
}

/**
 * A step that went well is 'done' here but 'ok' in the steps of the result, so the two values
 * cannot be compared directly.
 */
export interface StartupPreflightProgress {
  step: PreflightStep;
  phase: 'checking' | 'installing' | 'done' | 'failed';
  message?: string;
}

export interface NodeInstallProgress {
  stage: 'extract' | 'warning' | 'error' | 'verify' | 'done';
  message: string;
}

/**
 * Both agents' installs report on the one stream `onCliInstallProgress`; `tool` tells their
 * messages apart.
 */
export interface CliInstallProgress {
  tool: ManagedCliTool;
  stage: 'check-node' | 'node-ready' | 'node-required' | 'npm' | 'npm-done' | 'npm-info' | 'done' | 'error';
  message: string;
}

/**
 * Test `installed` before reading the rest. Even an installed program may come without a version,
 * whereas the runtime below has both version and path whenever it is installed.
 */
export type InstalledProgram = { installed: false } | { installed: true; version?: string };
export type InstalledRuntime = { installed: false } | { installed: true; version: string; path: string };

export interface InstallResult {
  success: boolean;
  error?: string;
}

export interface VendorLoginStatus {
  loggedIn: boolean;
  state: 'verified' | 'credentials_missing' | 'request_failed' | 'probe_inconclusive';
  cached: boolean;
  retryAfterMs?: number;
}

export interface CliLatestVersionResult {
  latestVersion: string | null;
  hasUpdate: boolean;
  error?: string;
}

export interface CliUpgradeError {
  code: string;
  params?: Record<string, unknown>;
  detail?: string;
}

/**
 * `getCliUpgradeStates` answers with a list of these and `onCliUpgradeStateChanged` pushes single
 * ones, so a page finds the entry to replace by `tool`.
 */
export interface CliUpgradeState {
  tool: ManagedCliTool;
  status: 'idle' | 'checking' | 'preparing' | 'ready' | 'failed';
  currentVersion?: string;
  targetVersion?: string;
  error?: CliUpgradeError;
  errorMessage?: string;
}

export interface CliUpgradeRequestResult {
  accepted: boolean;
  error?: { code: 'request_failed'; params: { reason: string } };
}

// ---- The daemon ----

export interface LocalDaemonStatus {
  running: boolean;
  healthy: boolean;
  autoRestartEnabled: boolean;
  pid?: number;
  port?: number;
  version?: string;
  wssConnected?: boolean;
  uptime?: number;
}

/**
 * Unlike in `InstalledRuntime`, `path` is there even when `installed` is false.
 */
export interface DaemonSourceVersion {
  installed: boolean;
  version?: string;
  path: string;
}

export type SupportBundleErrorCode =
  'Busy' | 'QuotaExceeded' | 'InsufficientDisk' | 'DiagnosticsDisabled' | 'ValidationError' | 'UploadFailed';

/**
 * Both forms carry an id. The channel trims the one that the page gives, so ' r1 ' reaches the
 * host as 'r1'.
 */
export type SupportBundleAcceptance =
  | { accepted: true; requestId: string }
  | { accepted: false; requestId: string; errorCode: SupportBundleErrorCode; messageKey: string };

/** "completed", "failed" and "cancelled" end the bundle. */
export interface SupportBundleProgressEvent {
  requestId: string;
  status: string;
  progressPercent?: number;
  errorCode?: string;
  messageKey?: string;
  bundleId?: string;
}

// ---- Sign-in, checkout and secrets ----

export type OAuthResult =
  | { success: true; code: string; codeVerifier: string; redirectUri: string }
  | { success: false; reason: 'user_cancelled' | 'timeout' | 'state_mismatch' | 'server_error' | 'unknown_provider' };

export interface CheckoutReturn {
  successUrl: string;
  cancelUrl: string;
}

/** "unavailable" where the system keeps no secrets, "failed" for a text that it cannot read back. */
export type SecretTextResult = { status: 'completed'; text: string } | { status: 'unavailable' | 'failed' };
