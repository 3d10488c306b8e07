/** Every record of the local chat, from one door. */
export * from './activity.ts';
export * from './capabilities.ts';
export * from './errors.ts';
export * from './events.ts';
export * from './listings.ts';
export * from './local-resources.ts';
export * from './messages.ts';
export * from './requests.ts';
export * from './results.ts';
export * from './session.ts';
export * from './snapshots.ts';
export * from './turns.ts';
