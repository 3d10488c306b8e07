export * from './claude-command-line.ts';
export * from './claude-events.ts';
export * from './claude-launch-settings.ts';
export * from './claude-plugins.ts';
export * from './claude-session.ts';
export * from './claude-session-file.ts';
export * from './control-answers.ts';
export * from './system-prompts.ts';
export { RunningTemporarySessions } from './claude-session-leftovers.ts';
