// @vitest-environment happy-dom
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { computed } from 'vue';
import { lookupMessage } from '#app-shared/messages/messages.ts';

/**
 * Each call gives a fresh copy of the module. The locale is resolved while the module loads, so
 * storage and location must be prepared before the call; a second call stands for a page that
 * starts again.
 */
const loadLocale = async () => {
  vi.resetModules();
  return import('./locale.ts');
};

describe('the locale of the page', () => {
  beforeEach(() => {
    localStorage.clear();
    location.href = 'about:blank';
  });

  it('is Chinese on a first start and follows a choice everywhere', async () => {
    // This copy only stores the default. The copy loaded next finds zh-Hans in storage and begins
    // with it.
    (await loadLocale()).seedDefaultLocale();
    const { useLocale, useTranslation, translate } = await loadLocale();
    const { t } = useTranslation();
    const label = computed(() => translate('common.cancel'));
    expect([t('common.cancel'), label.value, document.documentElement.lang]).toEqual(['取消', '取消', 'zh-Hans']);

    useLocale().setLocale('en');
    expect([t('common.cancel'), label.value, document.documentElement.lang]).toEqual(['Cancel', 'Cancel', 'en']);
    expect(localStorage.getItem('varlune_locale')).toBe('en');
  });

  it('is one language on the remote page without a stored choice', async () => {
    // The path is read during loading, so the stub is needed no longer than that. With nothing
    // stored, `translate` falls back on the locale resolved then.
    vi.stubGlobal('location', { pathname: '/remote/' });
    const { useTranslation, translate } = await loadLocale();
    vi.unstubAllGlobals();
    expect([useTranslation().t('common.cancel'), translate('common.cancel')]).toEqual(['取消', '取消']);
  });

  it('starts in English on an unknown stored value and leaves it stored', async () => {
    localStorage.setItem('varlune_locale', 'fr');
    const { resolveInitialLocale, seedDefaultLocale } = await loadLocale();
    // Nothing is seeded here, because 'fr' is not null, and so the stored value survives.
    seedDefaultLocale();
    expect([resolveInitialLocale(), localStorage.getItem('varlune_locale')]).toEqual(['en', 'fr']);
  });
});

// The pattern finds keys written as a literal first argument; a key put together at run time is
// not checked. A key that comes back unchanged from the lookup counts as one without a text.
it('every key written in the sources names a text', () => {
  const root = join(import.meta.dirname, '../../..');
  const missing = ['src', 'app-shared/src']
    .flatMap((room) => readdirSync(join(root, room), { recursive: true, encoding: 'utf8' }).map((f) => join(room, f)))
    .filter((file) => /\.(vue|ts)$/.test(file) && !file.endsWith('.test.ts'))
    .flatMap((file) =>
      [...readFileSync(join(root, file), 'utf8').matchAll(/\b(?:t|translate)\(\s*(['"])([\w.:-]+)\1/g)]
        .map((match) => match[2]!)
        .filter((key) => lookupMessage('zh-Hans', key) === key)
        .map((key) => `${file}: ${key}`),
    );
  expect(missing).toEqual([]);
});
