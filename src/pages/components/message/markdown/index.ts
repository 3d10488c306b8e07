/** Message markdown for the timeline and for previews. */
export { useFeedback } from './use-feedback.ts';
export { default as LocalCliMarkdownCodeBlock } from './LocalCliMarkdownCodeBlock.vue';
export { default as LocalCliMarkdownContent } from './LocalCliMarkdownContent.vue';
export { highlightClient } from './highlight-client.ts';
export type { HighlightToken } from './highlight-messages.ts';
export { decodeImageBytesToUrl } from './markdown-images.ts';
export { default as MarkdownWarmUp } from './MarkdownWarmUp.vue';
export type { PathLocationRequest } from './markdown-links.ts';
