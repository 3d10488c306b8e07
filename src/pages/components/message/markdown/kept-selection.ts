import { onBeforeUpdate, onUpdated, type Ref } from 'vue';

interface Marked {
  readonly points: Points;
  /** In characters from the beginning of the text. */
  readonly places: readonly [anchor: number, focus: number];
  readonly text: string;
}
type Points = readonly [anchor: Node | null, anchorOffset: number, focus: Node | null, focusOffset: number];

const pointsOf = ({ anchorNode, anchorOffset, focusNode, focusOffset }: Selection): Points => [
  anchorNode,
  anchorOffset,
  focusNode,
  focusOffset,
];

/** What the reader has marked in a text stays marked while that grows or takes its colours. */
export function keepSelection(root: Readonly<Ref<HTMLElement | null>>): void {
  let marked: Marked | undefined;

  onBeforeUpdate(() => {
    const selection = getSelection();
    marked = selection && !selection.isCollapsed && root.value ? markedIn(root.value, selection) : undefined;
  });

  onUpdated(() => {
    const selection = getSelection();
    if (!marked || !selection || !root.value) return;
    const { points, places, text } = marked;
    const isUntouched = pointsOf(selection).every((part, index) => part === points[index]);
    const isThere = root.value.textContent.startsWith(text, Math.min(...places));
    if (isUntouched || !isThere) return;
    selection.setBaseAndExtent(...pointAt(root.value, places[0]), ...pointAt(root.value, places[1]));
  });
}

function markedIn(root: HTMLElement, selection: Selection): Marked | undefined {
  const points = pointsOf(selection);
  const [anchor, anchorOffset, focus, focusOffset] = points;
  if (!anchor || !focus || !root.contains(anchor) || !root.contains(focus)) return undefined;
  const placeOf = (node: Node, offset: number): number => {
    const before = document.createRange();
    before.setStart(root, 0);
    before.setEnd(node, offset);
    return before.toString().length;
  };
  const places = [placeOf(anchor, anchorOffset), placeOf(focus, focusOffset)] as const;
  return { points, places, text: root.textContent.slice(Math.min(...places), Math.max(...places)) };
}

function pointAt(root: HTMLElement, place: number): [node: Node, offset: number] {
  const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  let rest = place;
  for (let node = texts.nextNode(); node; node = texts.nextNode()) {
    const length = node.textContent?.length ?? 0;
    if (rest <= length) return [node, rest];
    rest -= length;
  }
  return [root, root.childNodes.length];
}
