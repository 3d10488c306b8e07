// @vitest-environment happy-dom
import { mount } from '@vue/test-utils';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createApp, defineComponent, h, nextTick } from 'vue';
import { defaultSkinDefinition } from './builtin-skins.ts';
import { applyInitialSkin, install, setSkinPreference, useSkinAssetUrl } from './index.ts';
import { loadSkinFonts } from './skin-assets.ts';
import { SkinRuntime } from './skin-runtime.ts';

const installedSkin = () => document.documentElement.getAttribute('data-skin');
/**
 * Queried afresh at each call, because the list from querySelectorAll does not follow later
 * changes.
 */
const styles = () => document.head.querySelectorAll('style[data-varlune-skin-runtime]');

beforeEach(() => {
  localStorage.clear();
  document.head.replaceChildren();
});
afterEach(() => vi.unstubAllGlobals());

describe('the skin of a page', () => {
  it('falls back to a plain style once, and never gives up a skin that works', () => {
    // A new runtime has no working skin to keep, so the empty definition brings up the fallback.
    const runtime = new SkinRuntime(document);
    expect(runtime.apply({})).toMatchObject({ applied: false, usedFallback: true });
    expect([installedSkin(), styles()[0]?.textContent]).toEqual([
      'varlune-fallback',
      expect.stringContaining('--varlune-skin-color__surface__canvas: #F3F3F3;'),
    ]);
    // The listener throws on purpose: apply must still report success below.
    const heard = vi.fn(() => {
      throw new Error('trouble');
    });
    runtime.subscribeAssets(heard);
    expect(runtime.apply(defaultSkinDefinition)).toMatchObject({ applied: true, usedFallback: false });
    expect(runtime.apply({})).toMatchObject({ applied: false, usedFallback: false });
    // One call in all: the good skin was announced, the refused one after it was not.
    expect([installedSkin(), styles().length, heard.mock.calls.length]).toEqual(['varlune-default', 1, 1]);
  });

  it('follows the choice, other pages and the system, and its pictures with it', async () => {
    // Plays the system's colour scheme: an event target whose "matches" the test can turn.
    const scheme = Object.assign(new EventTarget(), { matches: true });
    vi.spyOn(window, 'matchMedia').mockReturnValue(scheme as unknown as MediaQueryList);
    const app = createApp(defineComponent(() => () => h('i')));
    install(app);
    app.mount(document.createElement('div'));
    expect(installedSkin()).toBe('varlune-dark');
    const picture = mount(
      defineComponent(() => {
        // Called within a component's setup, since it registers mount and unmount hooks.
        const url = useSkinAssetUrl('common.empty');
        return () => h('img', { src: url.value });
      }),
    );
    const dark = picture.attributes('src');

    // The value turns before the event, because the handler asks for the scheme again instead of
    // reading the event.
    scheme.matches = false;
    scheme.dispatchEvent(new Event('change'));
    expect(installedSkin()).toBe('varlune-default');
    // The address changes at once, but Vue writes it to the element with the next tick.
    await nextTick();
    expect(picture.attributes('src')).not.toBe(dark);

    setSkinPreference('dark');
    expect(installedSkin()).toBe('varlune-dark');
    // A page gets no storage event for its own writes, so the test sends them by hand. The first
    // has a foreign key and must change nothing, although "light" is already stored.
    localStorage.setItem('varlune_skin_preference', 'light');
    window.dispatchEvent(new StorageEvent('storage', { key: 'other' }));
    expect(installedSkin()).toBe('varlune-dark');
    window.dispatchEvent(new StorageEvent('storage', { key: 'varlune_skin_preference' }));
    expect(installedSkin()).toBe('varlune-default');

    app.unmount();
    // After unmounting, the choice is still stored but no longer moves the skin.
    setSkinPreference('dark');
    expect(installedSkin()).toBe('varlune-default');
  });
});

describe('fonts', () => {
  const font = { type: 'font', source: 'builtin://font/base' } as const;
  const definition = { ...defaultSkinDefinition, assets: { 'font.base': font } };

  it('are loaded under the first family, whatever the folder of the program is called', async () => {
    const made: string[][] = [];
    class FakeFontFace {
      constructor(...face: string[]) {
        // Keeps the constructor's arguments, family and source, for the comparison below.
        made.push(face);
      }
      load = () => Promise.resolve(this);
    }
    vi.stubGlobal('FontFace', FakeFontFace);
    // A Set is enough, as only add is called on it. Configurable, so that the next test can define
    // the property again.
    Object.defineProperty(document, 'fonts', { value: new Set(), configurable: true });
    const resolver = { resolve: () => ({ url: "file:///App (1)/it's.woff2" }) };
    expect(await loadSkinFonts(definition, document, resolver)).toEqual([]);
    // The space, both brackets and the apostrophe arrive as %20, %28, %29 and %27; the slashes and
    // the colon stay.
    expect(made).toEqual([['VarLune HarmonyOS Sans', 'url(file:///App%20%281%29/it%27s.woff2)']]);
  });

  it('that never arrive do not keep the window empty', async () => {
    // Must come before applyInitialSkin, or its waiting time would run on the real clock.
    vi.useFakeTimers();
    vi.stubGlobal(
      'FontFace',
      class {
        /**
         * Never settles, so a font that is tried leaves the end of the wait to the timer.
         */
        load = () => new Promise(() => {});
      },
    );
    Object.defineProperty(document, 'fonts', { value: new Set(), configurable: true });
    const initial = applyInitialSkin(document, 'varlune-default');
    // Exactly the 2,000 milliseconds that applyInitialSkin grants the fonts; the async form also
    // lets promises go on in between.
    await vi.advanceTimersByTimeAsync(2_000);
    expect(await initial).toMatchObject({ applied: true });
    vi.useRealTimers();
  });
});
