/** The models that an account can use: those of the online service and those of the user's own providers. */
export { createDeletionRuntime } from './deletion-runtime.ts';
export { MessageTelemetry } from './message-telemetry.ts';
export { type CatalogCaller, ModelCatalogCoordinator } from './model-catalog-coordinator.ts';
export { ModelCatalogError } from './model-catalog-error.ts';
export { serveModelCatalog } from './model-catalog-host.ts';
export { ModelCatalogRepository } from './model-catalog-repository.ts';
export { SupplierSelectionPort } from './supplier-selection-port.ts';
