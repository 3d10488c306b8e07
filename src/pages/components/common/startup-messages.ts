/**
 * Turns the step, phase and error code names of the start-up checks into labels and message keys.
 * The tables are plain lookups; managedCliErrorMessageKey alone adds a rule, letting through just
 * the codes in its set.
 */
export const managedCliLabels: Readonly<Record<string, string>> = {
  claude: 'Claude Code CLI',
  codex: 'Codex CLI',
};

/** By step and phase of the start-up checks. */
export const preflightPhaseMessageKeys: Readonly<Record<string, string>> = {
  'node:checking': 'startup.checkingNode',
  'node:installing': 'startup.installingNode',
  'claude:checking': 'startup.checkingClaude',
  'claude:installing': 'startup.installingClaude',
  'claude:upgrading': 'startup.upgradingClaude',
  'codex:checking': 'startup.checkingCodex',
  'codex:installing': 'startup.installingCodex',
  'codex:upgrading': 'startup.upgradingCodex',
  'daemon:checking': 'startup.checkingDaemon',
  'daemon:installing': 'startup.installingDaemon',
};

/**
 * Each code is also the last part of a message key, so a new one needs a message of the same name.
 */
const managedCliErrorCodes = new Set([
  'managed_cli_entry_timeout',
  'managed_cli_version_timeout',
  'managed_cli_version_failed',
  'managed_cli_version_mismatch',
  'managed_cli_platform_dependency_missing',
  'managed_cli_install_failed',
  'managed_cli_disk_space_insufficient',
]);

const otherwise = 'startup.managedCliErrors.managed_cli_verification_failed';

/**
 * A code outside the set gives `unknown`, which a caller can replace with a key of its own.
 */
export const managedCliErrorMessageKey = (code = '', unknown = otherwise): string =>
  managedCliErrorCodes.has(code) ? `startup.managedCliErrors.${code}` : unknown;
