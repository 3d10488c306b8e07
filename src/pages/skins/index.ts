/*
 * Gathers the skin functions for the rest of the application and, as a Vue plugin, sets the page
 * up: first the skin and its watcher, then the helpers that work on the document.
 */
import type { App } from 'vue';
import {
  installDoubleClickGuard,
  installFocusReturn,
  installFocusRing,
  installTooltips,
  installWritingWatch,
} from '#pages/kit/controls/index.ts';
import { installCopiedText } from './copied-text.ts';
import { applySkinPreference, watchSkinPreference } from './skin-preference.ts';

export { resolveDefaultSkinAssetUrl } from './skin-assets.ts';
export {
  applyInitialSkin,
  applySkinPreference,
  getSkinPreference,
  setSkinPreference,
  useSkinAssetUrl,
  watchSkinPreference,
  type SkinPreference,
} from './skin-preference.ts';

/** Puts the page into the preferred skin and keeps it there for the life of the application. */
export function install(app: App): void {
  applySkinPreference(document);
  const stop = watchSkinPreference(document);
  installTooltips(document);
  installFocusRing(document);
  installFocusReturn(document);
  installDoubleClickGuard(document);
  installWritingWatch(document);
  installCopiedText(document);
  // Only the watcher is undone on unmount; the helpers return nothing that is kept here.
  app.onUnmount(stop);
}
