/*
 * Feeds the compiler's own texts to the `compileSkin` of a build and expects equal results from
 * both after the skins are adapted to a platform.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { darkSkinDefinition, defaultSkinDefinition } from './builtin-skins.ts';
import { compileSkin } from './compile-skin.ts';
import { compileSkin as finishedSkin } from './finished-skins.ts';
import { adaptedTo } from './skin-preference.ts';

afterEach(() => vi.unstubAllGlobals());

it.each(['Linux x86_64', 'MacIntel', 'Win32'])('a build has the same skins as the compiler: %s', (platform) => {
  const skins = [defaultSkinDefinition, darkSkinDefinition];
  // Compiled before the adaptation, so platform fonts can only get in by the replacement in
  // `finished-skins.ts`.
  const texts = skins.map((skin) => [skin.identity.id, compileSkin(skin).compiled?.css]);
  vi.stubGlobal('FINISHED_SKINS', Object.fromEntries(texts));
  const document = { defaultView: { navigator: { platform, userAgent: '' } } } as unknown as Document;
  for (const skin of skins.map((one) => adaptedTo(document, one))) {
    expect(finishedSkin(skin)).toEqual(compileSkin(skin));
  }
});
