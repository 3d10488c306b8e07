import darkSkin from './dark-skin.json' with { type: 'json' };
import lightSkin from './light-skin.json' with { type: 'json' };
import type { SkinDefinition } from './skin-definition.ts';
import { listSkinTargets } from './target-registry.ts';

const builtinSkins = new WeakSet<object>();

/** The light skin is the base of every skin: it has a block for every target, empty where the page's styles suffice. */
export const defaultSkinDefinition = builtinSkin({
  ...(lightSkin as SkinDefinition),
  targets: { ...Object.fromEntries(listSkinTargets().map(({ id }) => [id, { style: {} }])), ...lightSkin.targets },
});

export const darkSkinDefinition = builtinSkin(darkSkin as SkinDefinition);

/** Marks a definition that never changes, so that it needs to be compiled only once. */
export function builtinSkin(definition: SkinDefinition): SkinDefinition {
  builtinSkins.add(deepFreeze(definition));
  return definition;
}

export const isBuiltinSkin = (value: unknown): value is SkinDefinition =>
  typeof value === 'object' && value !== null && builtinSkins.has(value);

function deepFreeze<T extends object>(value: T): T {
  if (Object.isFrozen(value)) return value;
  for (const member of Object.values(value)) if (typeof member === 'object' && member !== null) deepFreeze(member);
  return Object.freeze(value);
}
