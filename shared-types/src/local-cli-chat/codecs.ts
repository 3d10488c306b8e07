/** Every record of the local chat, from one door. */
export * from './activity.ts';
export * from './errors.ts';
export * from './messages.ts';
export * from './session.ts';
export * from './turns.ts';
