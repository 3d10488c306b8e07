import fontUrl from './fonts/harmonyos-sans-sc-regular-0.woff2?url';

export interface BuiltinAssetEntry {
  readonly type: 'image' | 'font';
  readonly url: string;
}

/** Small pictures become part of the script, the others are files beside it. */
const images = import.meta.glob<string>('./img/**/*', { query: '?url', import: 'default', eager: true });

/** Every "builtin://" source of the skins: a picture's is its path below `img`. */
export const builtinSkinAssets: ReadonlyMap<string, BuiltinAssetEntry> = new Map([
  ...Object.entries(images).map(([path, url]) => entry(path.replace(/^\.\/img\/|\.\w+$/g, ''), 'image', url)),
  ...['font/base', 'font/oppo-sans-regular', 'font/local-cli-transcript'].map((name) => entry(name, 'font', fontUrl)),
]);

function entry(name: string, type: BuiltinAssetEntry['type'], url: string): [string, BuiltinAssetEntry] {
  return [`builtin://${name}`, { type, url: new URL(url, import.meta.url).href }];
}
