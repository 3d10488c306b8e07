export { fetchAttachmentDownload } from './attachment-download.ts';
export { createFileActionHandlers } from './file-action-handlers.ts';
export { FileActions } from './file-actions.ts';
export { createFileBridge } from './file-bridge.ts';
export { createImageOperations } from './images.ts';
export { createLocalFileOperations } from './local-files.ts';
