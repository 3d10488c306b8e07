/** The codes that the host may report of itself. No path, message or data of the user can be among them. */
const localCliDiagnosticCodes = [
  'working_directory_fallback',
  'graceful_stop_failed',
  'graceful_stop_timeout',
  'force_kill_failed',
  'queue_discard_failed',
  'session_resolved',
  'selection_persistence_failed',
  'credit_balance_persistence_failed',
  'session_activity_persistence_failed',
  'authentication_cleanup_failed',
  'application_stop_failed',
  'event_publication_failed',
  'notification_failed',
  'reminder_event_failed',
  'unread_projection_failed',
  'reminder_preferences_activate_failed',
  'unread_session_activate_failed',
  'unread_session_observe_failed',
  'taskbar_badge_apply_failed',
  'taskbar_badge_clear_after_failure_failed',
  'taskbar_badge_clear_failed',
] as const;
export type LocalCliDiagnosticCode = (typeof localCliDiagnosticCodes)[number];

type ReportedCode = LocalCliDiagnosticCode | 'local_cli_diagnostic_failed';

/** Passes the code alone, whatever else a caller gives. */
export const filterLocalCliDiagnosticCode =
  (sink: (code: ReportedCode) => void) =>
  (value: unknown): void =>
    sink(localCliDiagnosticCodes.find((code) => code === value) ?? 'local_cli_diagnostic_failed');

export const reportDiagnosticCode = filterLocalCliDiagnosticCode((code) => console.warn(`[local chat] ${code}`));
