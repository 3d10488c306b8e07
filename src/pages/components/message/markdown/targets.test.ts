import { describe, expect, it } from 'vitest';
import type { ResourceDescriptor } from '#shared-types/local-cli-chat/codecs.ts';
import { exportSize, svgIntrinsicSize } from './diagram-export.ts';
import { resolveMarkdownImageSource } from './markdown-images.ts';
import { classifyMarkdownLink, parseCitationLocation } from './markdown-links.ts';

it.each([
  ['#Usage', { kind: 'anchor', fragment: 'Usage' }],
  ['#%zz', { kind: 'unsafe' }],
  ['sandbox:/C:/out/a%20b.md', { kind: 'sandbox', path: 'C:/out/a b.md' }],
  ['/src/a.ts#L12C3', { kind: 'local', path: '/src/a.ts' }],
  ['C:\\src\\a.ts:40', { kind: 'local', path: 'C:\\src\\a.ts' }],
  ['/out/50%.txt:3', { kind: 'local', path: '/out/50%.txt' }],
  ['file:///src/a%20b.ts', { kind: 'local', path: '/src/a b.ts' }],
  ['file://server/share/a', { kind: 'local', path: '//server/share/a' }],
  ['https://a.b/c', { kind: 'web', href: 'https://a.b/c', faviconUrl: 'https://a.b/favicon.ico' }],
  ['mailto:a@b.c', { kind: 'unsafe' }],
  ['javascript:alert(1)', { kind: 'unsafe' }],
  ['docs/a.md', { kind: 'unsafe' }],
])('a link to %s', (href, expected) => {
  expect(classifyMarkdownLink(href, false)).toMatchObject(expected);
});

it('a cited file has to be a path of this computer', () => {
  expect(classifyMarkdownLink('/a/b', true).kind).toBe('fileCitation');
  expect(classifyMarkdownLink('b', true).kind).toBe('unsafe');
  expect(classifyMarkdownLink('https://a.b', true).kind).toBe('unsafe');
});

it('reads the place in a file', () => {
  const places = ['/a#L12C3', '/a:40', '/a:4:2', '/a#L0', '/a'].map(parseCitationLocation);
  expect(places).toEqual([{ line: 12, column: 3 }, { line: 40 }, { line: 4, column: 2 }, {}, {}]);
});

describe('the source of an image', () => {
  const resource = (displayPath: string, localPath = `/work/${displayPath}`): ResourceDescriptor => ({
    resourceId: displayPath,
    kind: 'image',
    name: displayPath.split('/').at(-1)!,
    displayPath,
    localPath,
    preview: 'image',
    availability: 'available',
  });
  const resources = [
    resource('out/a.png'),
    resource('out/b.png'),
    resource('old/b.png'),
    resource('c.png', 'C:\\X\\c.png'),
  ];

  it.each([
    ['data:image/png;base64,AA', 'direct'],
    ['https://a.b/c.png', 'direct'],
    ['./out/a.png', 'out/a.png'],
    ['a.png?x#y', 'out/a.png'],
    ['sandbox:/work/out/b.png', 'out/b.png'],
    ['b.png', 'unavailable'],
    ['c:/x/C.PNG', 'c.png'],
    ['/etc/a.png', 'unavailable'],
    ['data:text/html,x', 'unavailable'],
    ['', 'unavailable'],
  ])('%s is %s', (source, expected) => {
    const found = resolveMarkdownImageSource(source, resources);
    expect(found.kind === 'resource' ? found.resource.resourceId : found.kind).toBe(expected);
  });
});

it('a diagram is saved as large as it is, within limits', () => {
  expect(svgIntrinsicSize('<svg width="100%" viewBox="0 0 8000 1000">')).toEqual({ width: 8000, height: 1000 });
  expect(svgIntrinsicSize('<svg width="10px" height="20">')).toEqual({ width: 10, height: 20 });
  expect(exportSize({ width: 8000, height: 1000 })).toEqual({ width: 4096, height: 512 });
  expect(exportSize({ width: 5000, height: 5000 })).toEqual({ width: 4000, height: 4000 });
  expect(() => exportSize({ width: 0, height: 5 })).toThrow('Mermaid image has no rasterizable dimensions');
});
