import { defaultSkinDefinition } from './builtin-skins.ts';
import { compileSkin, type SkinCompileOptions, type SkinCompileResult } from './compile-skin.ts';
import { skinRootCss, vendorTokenVariables } from './kit-variables.ts';
import { resolveSkinAssets, type SkinAssetUrls } from './skin-assets.ts';
import { skinCssVariableName } from './skin-definition.ts';

export interface SkinApplyResult extends SkinCompileResult {
  readonly applied: boolean;
  /** No skin could be installed so far, and the page shows the plain style. */
  readonly usedFallback: boolean;
}

type AssetListener = (assetUrls: SkinAssetUrls) => void;

/** The skin of one page document: its style element, its mark on the root element and the addresses of its assets. */
export class SkinRuntime {
  private hasAppliedSkin = false;
  private assetUrls = resolveSkinAssets(defaultSkinDefinition).assetUrls;
  private readonly assetListeners = new Set<AssetListener>();
  private readonly documentRef: Document;

  constructor(documentRef: Document) {
    this.documentRef = documentRef;
  }

  /** Installs a skin. One that does not compile never removes a skin that works. */
  apply(definition: unknown, options?: SkinCompileOptions): SkinApplyResult {
    const result = compileSkin(definition, options);
    const { compiled } = result;
    if (!compiled) {
      const usedFallback = !this.hasAppliedSkin;
      if (usedFallback) this.install(fallbackSkinCss(this.documentRef), 'varlune-fallback');
      return { ...result, applied: false, usedFallback };
    }
    this.install(compiled.css, compiled.skinId);
    this.assetUrls = compiled.assetUrls;
    this.hasAppliedSkin = true;
    this.notifyAssetListeners();
    return { ...result, applied: true, usedFallback: false };
  }

  getAssetUrl(name: string): string | undefined {
    return this.assetUrls[name];
  }

  getAssetUrls(): SkinAssetUrls {
    return this.assetUrls;
  }

  subscribeAssets(listener: AssetListener): () => void {
    this.assetListeners.add(listener);
    return () => void this.assetListeners.delete(listener);
  }

  private install(css: string, skinId: string): void {
    const { head, documentElement } = this.documentRef;
    const style = this.documentRef.createElement('style');
    style.setAttribute('data-varlune-skin-runtime', '');
    style.textContent = css;
    const installed = head.querySelector('style[data-varlune-skin-runtime]');
    if (installed) installed.replaceWith(style);
    else head.append(style);
    documentElement.setAttribute('data-skin', skinId);
  }

  private notifyAssetListeners(): void {
    for (const listener of this.assetListeners) {
      try {
        listener(this.assetUrls);
      } catch {
        // One listener's trouble is no reason to keep the new pictures from the others.
      }
    }
  }
}

const runtimes = new WeakMap<Document, SkinRuntime>();

export function skinRuntimeFor(document: Document): SkinRuntime {
  const known = runtimes.get(document);
  if (known) return known;
  const runtime = new SkinRuntime(document);
  runtimes.set(document, runtime);
  return runtime;
}

export function isMacPlatform(document: Document): boolean {
  const navigator = document.defaultView?.navigator;
  return (
    navigator !== undefined &&
    (navigator.platform.toLowerCase().startsWith('mac') || navigator.userAgent.toLowerCase().includes('mac os x'))
  );
}

export const macBaseFontStack =
  'VarLune OPPO Sans, Microsoft YaHei UI, Microsoft YaHei, -apple-system, BlinkMacSystemFont, Segoe UI, sans-serif';

/** Where the plain style differs from the light skin. */
const fallbackColours: Readonly<Record<string, string>> = {
  'color.surface.panel': '#FFFFFF',
  'color.surface.canvas': '#F3F3F3',
  'color.danger': '#EF4444',
  'color.surface.menuHover': '#F0F0F0',
  'color.text.muted': '#727376',
};

/** Variables for the page's own style sheets, without a style for any target. */
export function fallbackSkinCss(document: Document): string {
  const tokens = Object.fromEntries(
    vendorTokenVariables.map(([, token]) => [
      token,
      fallbackColours[token] ?? defaultSkinDefinition.tokens[token] ?? '',
    ]),
  );
  if (isMacPlatform(document)) tokens['font.family.base'] = macBaseFontStack;
  const variable = (token: string) => `var(${skinCssVariableName(token)})`;
  return [
    skinRootCss(tokens),
    'body {',
    `  background-color: ${variable('color.surface.canvas')};`,
    `  color: ${variable('color.text.primary')};`,
    `  font-family: ${variable('font.family.base')};`,
    '}',
  ].join('\n');
}
