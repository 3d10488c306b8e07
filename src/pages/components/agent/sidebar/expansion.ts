/** Which lists of the sidebar are unfolded, and how far. */
import { shallowRef } from 'vue';
import { onAccountEnd } from '#pages/kit/account-scope.ts';

export const RECENT = 'recent';
const PROJECTS_A_PAGE = 5;

interface Extent {
  /** As many rows as before the user first asked for more. */
  readonly first: number;
  readonly isExtended: boolean;
}

function createExpansion() {
  const expanded = shallowRef<ReadonlySet<string>>(new Set());
  const extents = shallowRef<ReadonlyMap<string, Extent>>(new Map());
  const shownProjectCount = shallowRef(PROJECTS_A_PAGE);

  const expand = (key: string): void => void (expanded.value = new Set(expanded.value).add(key));

  /** Unfolded again, the list begins as short as at first. */
  function collapse(key: string): void {
    expanded.value = new Set([...expanded.value].filter((other) => other !== key));
    const extent = extents.value.get(key);
    if (extent) extents.value = new Map(extents.value).set(key, { ...extent, isExtended: false });
  }

  function extend(key: string, shownRows: number): void {
    const extent = extents.value.get(key);
    if (!extent?.isExtended) extents.value = new Map(extents.value).set(key, { first: shownRows, isExtended: true });
  }

  /** How many of its rows a list shows. */
  function limitOf(key: string): number {
    const extent = extents.value.get(key);
    return extent && !extent.isExtended ? extent.first : Infinity;
  }

  function reset(): void {
    expanded.value = new Set();
    extents.value = new Map();
    shownProjectCount.value = PROJECTS_A_PAGE;
  }

  return {
    expanded,
    expand,
    collapse,
    extend,
    limitOf,
    reset,
    shownProjectCount,
    showMoreProjects: () => void (shownProjectCount.value += PROJECTS_A_PAGE),
    /** By its place in the list. */
    showProject: (index: number) => void (shownProjectCount.value = Math.max(shownProjectCount.value, index + 1)),
  };
}

/** Outlives the sidebar, which goes while the user looks at his team. */
export const expansion = createExpansion();
onAccountEnd(expansion.reset);
