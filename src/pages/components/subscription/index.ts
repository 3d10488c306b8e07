export { default as CreditGuidanceBanner } from './CreditGuidanceBanner.vue';
export { creditGuidanceActionFor, isPlanUpgradeError, type CreditGuidanceAction } from './credit-guidance-action.ts';
