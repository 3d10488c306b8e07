/*
 * Turns a key press into the index of a row in a flat list, where `level` alone tells parent from
 * child; it moves no focus and opens no folder, so the caller acts on the number.
 */
import type { TreeNode } from './file-tree.ts';

/** The row that a key leads to; nothing for a key that is not the tree's. */
export function placeForKey(
  { key, ctrlKey, metaKey, altKey }: KeyboardEvent,
  nodes: readonly TreeNode[],
  place: number,
): number | undefined {
  const level = nodes[place]?.level ?? 0;
  const orHere = (found: number): number => (found < 0 ? place : found);
  if (ctrlKey || metaKey || altKey) return undefined;
  if (key === 'Home') return 0;
  if (key === 'End') return nodes.length - 1;
  if (key === 'ArrowUp') return orHere(place - 1);
  if (key === 'ArrowDown') return Math.min(place + 1, nodes.length - 1);
  if (key === 'ArrowRight') return (nodes[place + 1]?.level ?? 0) > level ? place + 1 : place;
  // The parent is the nearest earlier row with a smaller level; a row without one stays where it
  // is.
  if (key === 'ArrowLeft') return orHere(nodes.findLastIndex((node, index) => index < place && node.level < level));
  if (key.length !== 1 || key === ' ') return undefined;
  const begins = ({ entry }: TreeNode): boolean => entry.name.toLowerCase().startsWith(key.toLowerCase());
  const below = nodes.findIndex((node, index) => index > place && begins(node));
  return below < 0 ? orHere(nodes.findIndex(begins)) : below;
}
