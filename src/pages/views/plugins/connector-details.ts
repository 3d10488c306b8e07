import { computed, nextTick, onScopeDispose, type Ref, watch } from 'vue';
import { useConnectorsStore } from '#pages/stores/connectors/connectors.ts';

/**
 * The connector whose details are open: its tools are loaded while it has any, and it is closed when it disappears.
 * Whoever works with the keyboard gets into the details and back to the card that they came from.
 */
export function useConnectorDetails<Connector extends { readonly id: string }>(
  root: Readonly<Ref<HTMLElement | null>>,
  selectedId: Ref<string | undefined>,
  find: (id: string) => Connector | undefined,
  offersTools: (connector: Connector) => boolean,
) {
  const store = useConnectorsStore();
  const selected = computed(() => (selectedId.value === undefined ? undefined : find(selectedId.value)));
  watch(selected, (connector) => {
    if (!connector) selectedId.value = undefined;
  });

  const idWithTools = computed(() => (selected.value && offersTools(selected.value) ? selectedId.value : undefined));
  watch(idWithTools, (id) => (id === undefined ? store.clearTools() : store.loadTools(id)));
  onScopeDispose(store.clearTools);

  watch(
    () => selected.value?.id,
    async (id, previousId) => {
      await nextTick();
      const openers = [`[data-connector-id="${CSS.escape(previousId ?? '')}"]`, '[aria-checked="true"]'];
      const targets = id === undefined ? openers : ['.ui-back'];
      const find = (selector: string) => root.value?.querySelector<HTMLElement>(selector);
      targets
        .map(find)
        .find(Boolean)
        ?.focus({ preventScroll: id !== undefined });
    },
  );
  return selected;
}
