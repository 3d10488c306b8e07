/** The models that an account can use: those of the online service and those of the user's own providers. */
import type { Chat } from '../contract/chat.ts';
import { createDeletionRuntime, type SelectionUsers } from './deletion-runtime.ts';
import { MessageTelemetry } from './message-telemetry.ts';
import { ModelCatalogCoordinator } from './model-catalog-coordinator.ts';
import { serveModelCatalog } from './model-catalog-host.ts';
import { ModelCatalogRepository } from './model-catalog-repository.ts';
import { SupplierSelectionPort } from './supplier-selection-port.ts';

export { ModelCatalogCoordinator };

export interface ModelCatalog {
  readonly coordinator: ModelCatalogCoordinator;
  /** The models as sessions choose among them. */
  readonly suppliers: SupplierSelectionPort;
  readonly telemetry: MessageTelemetry;
}

export function startModelCatalog({ desktop, account }: Chat): ModelCatalog {
  const { folders, secrets, onlineService } = desktop;
  const { context: currentAccountContext } = account;
  const coordinator = new ModelCatalogCoordinator({
    repository: new ModelCatalogRepository(folders.userData),
    secrets,
  });
  account.onEnd(() => coordinator.clearAccountScope());
  const suppliers = new SupplierSelectionPort({ coordinator, currentAccountContext });
  const telemetry = new MessageTelemetry({ ...onlineService, suppliers, currentAccountContext });
  return { coordinator, suppliers, telemetry };
}

/** Opens the catalog to the pages. Its changes reach the running sessions. */
export function openModelCatalog(
  { desktop, account, surface }: Chat,
  coordinator: ModelCatalogCoordinator,
  sessions: SelectionUsers,
): void {
  const { mainWindow, onlineService, exit } = desktop;
  exit.onExit(
    serveModelCatalog({
      surface,
      mainWindow,
      currentAccountContext: account.context,
      coordinator,
      deletionRuntime: createDeletionRuntime(sessions),
      fetch: onlineService.fetch,
    }),
  );
}
