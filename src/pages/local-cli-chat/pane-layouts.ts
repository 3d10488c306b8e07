/** How the user has arranged what stands beside and within each conversation. */
import { shallowRef } from 'vue';
import type { SessionRef } from '#shared-types/local-cli-chat/codecs.ts';
import { sessionKeyOf, type SessionKey } from './keys.ts';
import { defaultFileWorkbenchState, type FileWorkbenchState } from './records.ts';

/**
 * Keeps, per session, the state of the file workbench and which process items are expanded. All of
 * it sits in one map behind a shallow ref, and every change puts a new map in its place, which is
 * what makes views update. Sessions without an entry read as defaults, and reading does not create
 * one.
 */
interface Layout {
  readonly workbench?: FileWorkbenchState;
  readonly expandedItems: ReadonlyMap<string, boolean>;
}
/**
 * Shared by all sessions without an entry, so its map must never be changed in place; the setter
 * for expanded items copies it first.
 */
const untouched: Layout = { expandedItems: new Map() };

export function createPaneLayouts() {
  const layouts = shallowRef<ReadonlyMap<SessionKey, Layout>>(new Map());
  const of = (session: SessionRef): Layout => layouts.value.get(sessionKeyOf(session)) ?? untouched;

  function set(session: SessionRef, changes: Partial<Layout>): void {
    layouts.value = new Map(layouts.value).set(sessionKeyOf(session), { ...of(session), ...changes });
  }

  const getSessionFileWorkbenchState = (session: SessionRef): FileWorkbenchState =>
    of(session).workbench ?? defaultFileWorkbenchState(session.vendorType === 'claude_code');

  /** Each group remembers its own selected resource. */
  function setSessionFileWorkbenchState(session: SessionRef, changes: Partial<FileWorkbenchState>): void {
    // The selection is taken out of the current state so that it cannot slip into another group
    // when `activeGroup` changes.
    const { selectedResourceId: former, ...current } = getSessionFileWorkbenchState(session);
    const known: Partial<FileWorkbenchState> = { ...current, selectedResourceId: former };
    const names = Object.keys(changes) as (keyof FileWorkbenchState)[];
    // Compares by identity: equal values end here without an update, while a new object with the
    // same content counts as a change.
    if (names.every((name) => changes[name] === known[name])) return;
    const { selectedResourceId, ...others } = changes;
    const layout = { ...current, ...others };
    const { [layout.activeGroup]: remembered, ...selectedResourceIds } = layout.selectedResourceIds;
    // Switching from group A to B without naming a resource brings back what B had selected. An
    // explicit undefined is different: the key is present, so the selection of the active group is
    // cleared.
    const selected = 'selectedResourceId' in changes ? selectedResourceId : remembered;
    const workbench: FileWorkbenchState = {
      ...layout,
      selectedResourceIds: { ...selectedResourceIds, ...(selected && { [layout.activeGroup]: selected }) },
      ...(selected && { selectedResourceId: selected }),
    };
    set(session, { workbench });
  }

  return {
    getSessionFileWorkbenchState,
    setSessionFileWorkbenchState,
    // Undefined means the user has never toggled the item, which leaves the default to the caller.
    getProcessItemExpanded: (session: SessionRef, itemKey: string) => of(session).expandedItems.get(itemKey),
    setProcessItemExpanded(session: SessionRef, itemKey: string, expanded: boolean): void {
      set(session, { expandedItems: new Map(of(session).expandedItems).set(itemKey, expanded) });
    },
    /** What they show has handles of a sign-in that is over. */
    closePanes(): void {
      // Sessions without a stored workbench are left as they are; for the others only the right
      // pane changes.
      const closed = ({ workbench, ...layout }: Layout): Layout =>
        workbench ? { ...layout, workbench: { ...workbench, rightPane: 'none' } } : layout;
      layouts.value = new Map([...layouts.value].map(([key, layout]) => [key, closed(layout)]));
    },
    forget(session: SessionRef): void {
      // Only the workbench returns to its default; the expanded items survive.
      const { expandedItems } = of(session);
      layouts.value = new Map(layouts.value).set(sessionKeyOf(session), { expandedItems });
    },
  };
}
