import darkSkin from './dark-skin.json' with { type: 'json' };
import lightSkin from './light-skin.json' with { type: 'json' };
import type { SkinDefinition } from './skin-definition.ts';
import { listSkinTargets } from './target-registry.ts';

/** The light skin is the base of every skin: it has a block for every target, empty where the page's styles suffice. */
export const defaultSkinDefinition = deepFreeze({
  ...lightSkin,
  targets: { ...Object.fromEntries(listSkinTargets().map(({ id }) => [id, { style: {} }])), ...lightSkin.targets },
}) as SkinDefinition;

export const darkSkinDefinition = deepFreeze(darkSkin) as SkinDefinition;

function deepFreeze<T extends object>(value: T): T {
  if (Object.isFrozen(value)) return value;
  for (const member of Object.values(value)) if (typeof member === 'object' && member !== null) deepFreeze(member);
  return Object.freeze(value);
}
