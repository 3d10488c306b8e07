/** The local chat for views. What its members mean stands in `surface.ts`. */
export { presentLocalCliError, presentPause, type ErrorPresentation } from './error-presentation.ts';
export { estimateRetainedBytes } from './timeline/history-memory-cache.ts';
export { attachmentKindOf, vendorAcceptsAttachment, type AttachmentKind } from './conversations/composer-editor.ts';
export { knownFile } from './conversations/registered-files.ts';
export { sameSession, sessionKeyOf, toSessionRef, type SessionKey } from './keys.ts';
export { provideModelCatalog } from './model-catalog-source.ts';
export * from './records.ts';
export { reportFailure } from './report-failure.ts';
export { useLocalCliChatStore } from './store.ts';
export type { LocalCliChat, PluginReference } from './surface.ts';
