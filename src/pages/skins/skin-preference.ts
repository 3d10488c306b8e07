import { onMounted, onUnmounted, readonly, ref, type Ref } from 'vue';
import { readStored, writeStored } from '#pages/kit/page-storage.ts';
import { builtinSkin, darkSkinDefinition, defaultSkinDefinition } from './builtin-skins.ts';
import { loadSkinFonts } from './skin-assets.ts';
import type { SkinDefinition } from './skin-definition.ts';
import { isMacPlatform, macBaseFontStack, skinRuntimeFor, type SkinApplyResult } from './skin-runtime.ts';

export type SkinPreference = 'light' | 'dark' | 'system';
export type BuiltinSkinId = 'varlune-default' | 'varlune-dark';

const storageKey = 'varlune_skin_preference';
const changeEvent = 'varlune-skin-preference-change';
const darkScheme = '(prefers-color-scheme: dark)';
/** Text in another font for a moment is better than an empty window. */
const fontPatience = 2_000;

export function getSkinPreference(): SkinPreference {
  const stored = readStored(storageKey);
  return stored === 'light' || stored === 'dark' ? stored : 'system';
}

/** Stores the user's choice and tells this page; other pages of the origin hear of it through the storage. */
export function setSkinPreference(preference: SkinPreference): void {
  writeStored(storageKey, preference);
  globalThis.window?.dispatchEvent(new CustomEvent(changeEvent, { detail: preference }));
}

export function applySkinPreference(document: Document, preference = getSkinPreference()): BuiltinSkinId {
  const skinId = skinIdForPreference(document, preference);
  report(skinRuntimeFor(document).apply(builtinSkinDefinitionFor(document, skinId)));
  return skinId;
}

/** The first skin of a page, with its fonts; to be awaited before the first screen is drawn. */
export async function applyInitialSkin(
  document: Document = globalThis.document,
  skinId: BuiltinSkinId = 'varlune-dark',
): Promise<SkinApplyResult> {
  const definition = builtinSkinDefinitionFor(document, skinId);
  const result = skinRuntimeFor(document).apply(definition);
  report(result);
  if (!result.applied) return result;
  const patience = new Promise<[]>((resolve) => void setTimeout(resolve, fontPatience, []));
  const fontWarnings = await Promise.race([loadSkinFonts(definition, document), patience]);
  return { ...result, warnings: [...result.warnings, ...fontWarnings] };
}

/** Keeps the page in the preferred skin: after a choice here or in another page, and when the system's scheme turns. */
export function watchSkinPreference(document: Document): () => void {
  const window = document.defaultView;
  if (!window) return () => {};
  const apply = () => void applySkinPreference(document);
  // A choice shows even when the storage is full.
  const applyChosen = (event: Event) =>
    void applySkinPreference(document, (event as CustomEvent<SkinPreference>).detail);
  const applyStored = ({ key }: StorageEvent) => {
    if (key === storageKey) apply();
  };
  const scheme = window.matchMedia?.(darkScheme);
  window.addEventListener(changeEvent, applyChosen);
  window.addEventListener('storage', applyStored);
  scheme?.addEventListener?.('change', apply);
  return () => {
    window.removeEventListener(changeEvent, applyChosen);
    window.removeEventListener('storage', applyStored);
    scheme?.removeEventListener?.('change', apply);
  };
}

/** The address of a picture of the skin, for the time of a component. Empty when no skin has it. */
export function useSkinAssetUrl(name: string, document = globalThis.document): Readonly<Ref<string>> {
  const runtime = document && skinRuntimeFor(document);
  const url = ref(runtime?.getAssetUrl(name) ?? '');
  let unsubscribe: (() => void) | undefined;
  onMounted(() => {
    url.value = runtime?.getAssetUrl(name) ?? '';
    unsubscribe = runtime?.subscribeAssets((urls) => (url.value = urls[name] ?? ''));
  });
  onUnmounted(() => unsubscribe?.());
  return readonly(url);
}

function skinIdForPreference(document: Document, preference: SkinPreference): BuiltinSkinId {
  const systemIsDark = () => document.defaultView?.matchMedia?.(darkScheme).matches ?? false;
  return preference === 'dark' || (preference !== 'light' && systemIsDark()) ? 'varlune-dark' : 'varlune-default';
}

const adaptedSkins = new Map<SkinDefinition, SkinDefinition>();

/** The built-in skin in the fonts of the operating system. */
function builtinSkinDefinitionFor(document: Document, skinId: BuiltinSkinId): SkinDefinition {
  const definition = skinId === 'varlune-dark' ? darkSkinDefinition : defaultSkinDefinition;
  const adapted = adaptedSkins.get(definition) ?? builtinSkin(adaptedTo(document, definition));
  adaptedSkins.set(definition, adapted);
  return adapted;
}

export function adaptedTo(document: Document, definition: SkinDefinition): SkinDefinition {
  if (isMacPlatform(document)) {
    return {
      ...definition,
      assets: { ...definition.assets, 'font.base': { type: 'font', source: 'builtin://font/oppo-sans-regular' } },
      tokens: { ...definition.tokens, 'font.family.base': macBaseFontStack },
    };
  }
  if (!document.defaultView?.navigator.platform.startsWith('Linux')) return definition;
  // None of the system fonts for the conversation exists there, and perhaps none with the Chinese letters in a code.
  const { 'font.family.base': base = '', 'font.family.mono': mono = '' } = defaultSkinDefinition.tokens;
  const fonts = { 'font.family.localCliTranscript': base, 'font.family.mono': `${mono}, ${base}` };
  return { ...definition, tokens: { ...definition.tokens, ...fonts } };
}

function report({ applied, errors }: SkinApplyResult): void {
  if (!applied) console.error('The skin could not be applied', errors);
}
