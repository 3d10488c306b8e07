/** The conversation on screen, and the prompt through which its agent asks. */
export { default as LocalCliHistoryTimeline } from './LocalCliHistoryTimeline.vue';
export { default as LocalCliInteractionPanel } from './LocalCliInteractionPanel.vue';
