import { shallowRef } from 'vue';
import type { ModelCatalogSource } from './bridge-calls.ts';

/** Where the desktop offers no catalog, the host's own lists of models serve. */
const noCatalog: ModelCatalogSource = {
  supported: false,
  snapshot: null,
  error: null,
  initialize: async () => false,
  synchronizeOfficialModelCatalog: async () => true,
};

const source = shallowRef<() => ModelCatalogSource>(() => noCatalog);

/** Called once, by whoever keeps the catalog of models. */
export function provideModelCatalog(get: () => ModelCatalogSource): void {
  source.value = get;
}

export const modelCatalogSource: ModelCatalogSource = {
  get supported() {
    return source.value().supported;
  },
  get snapshot() {
    return source.value().snapshot;
  },
  get error() {
    return source.value().error;
  },
  initialize: () => source.value().initialize(),
  synchronizeOfficialModelCatalog: (...input) => source.value().synchronizeOfficialModelCatalog(...input),
};
