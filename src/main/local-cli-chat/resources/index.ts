/** The files of this computer, as far as pages, paired browsers and agents' output name them. */
export { type ApplicationCatalog, createApplicationCatalog } from './application-catalog.ts';
export { serveLocalMedia } from './local-media.ts';
export { LocalResourceRegistry } from './local-resource-registry.ts';
export { createResourceOperations } from './resource-operations.ts';
export { deriveProductResources } from './product-resources.ts';
export type { RemoteOwner, ResourceOwner } from '../authentication/resource-owner.ts';
export type { StagedInputFile } from './verified-copy.ts';
export { WorkingDirectoryTree } from './working-directory-tree.ts';
