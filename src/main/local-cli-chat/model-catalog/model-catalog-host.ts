import { channelOf } from '#shared-types/catalogue.ts';
import { modelCatalogChannels } from '#shared-types/extension-channels.ts';
import { LocalCliOperationError } from '#shared-types/local-cli-chat/errors.ts';
import type { ModelCatalogChangedEvent } from '#shared-types/model-catalog.ts';
import type { MainWindowAccess } from '../../desktop.ts';
import type { RendererAuthorization } from '../authentication/index.ts';
import type { GuardedSurface, InputRefusal } from '../ipc/guarded-surface.ts';
import { createModelCatalogOperations, type ModelCatalogOperationsOptions } from './model-catalog-operations.ts';

export interface ModelCatalogHostOptions extends ModelCatalogOperationsOptions {
  readonly surface: Pick<GuardedSurface, 'serve'>;
  readonly mainWindow: Pick<MainWindowAccess, 'push'>;
  /** Of the page that the main window shows; nothing while nobody is signed in. */
  currentAccountContext(): RendererAuthorization | undefined;
}

const FAMILY = 'modelSettings';

/** Opens the model catalog to the pages. Answers the action that ends the news of it. */
export function serveModelCatalog(options: ModelCatalogHostOptions): () => void {
  const { surface, mainWindow, coordinator, currentAccountContext } = options;
  surface.serve(FAMILY, modelCatalogChannels, createModelCatalogOperations(options), {}, { input: withReason });
  return coordinator.subscribe(({ authorization, snapshot }) => {
    const news: ModelCatalogChangedEvent = { type: 'model_catalog.changed', snapshot };
    const isForPage = currentAccountContext()?.authEpoch === authorization.authEpoch;
    if (isForPage) mainWindow.push(channelOf(FAMILY, 'changed'), news);
  });
}

/** The page shows the user why an input was refused. */
const withReason: InputRefusal = (reason = 'invalid_request') =>
  new LocalCliOperationError('protocol', reason, { stage: 'configuration' });
