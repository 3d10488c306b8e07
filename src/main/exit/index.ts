export { ApplicationExit } from './application-exit.ts';
export { remoteAccessSaved } from './remote-access-saved.ts';
