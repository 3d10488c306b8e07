export { ApplicationExit } from './application-exit.ts';
export { backgroundWorkSealed } from './background-work.ts';
export { remoteAccessSaved } from './remote-access-saved.ts';
export { UnfinishedWork } from './unfinished-work.ts';
