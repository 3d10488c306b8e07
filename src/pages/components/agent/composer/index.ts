/** Where the user writes to an agent, with everything that is chosen for the message. */
export { formatCompactTokenCount } from './context-usage.ts';
export type { CreditGuidance } from './credit-preflight.ts';
export { default as LocalCliWorkspaceComposer } from './LocalCliWorkspaceComposer.vue';
