// @vitest-environment happy-dom
import { mount } from '@vue/test-utils';
import { describe, expect, it } from 'vitest';
import { glyphs, SkinSvgIcon, skinIconAssets, type SkinIconAsset } from './index.ts';
import { sanitizeSkinSvg } from './sanitize-svg.ts';

const svg = (inner: string, attributes = '') =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="12" height="10" viewBox="0 0 12 10" ${attributes}>${inner}</svg>`;

describe('sanitizeSkinSvg', () => {
  // One fault has the whole icon refused. The shapes elsewhere fail by the element name use, not
  // by the address #a; the escapes fail by their backslash, whatever they spell.
  it.each([
    ['a document type', `<!DocType svg>${svg('')}`],
    ['another root', '<div xmlns="http://www.w3.org/2000/svg"/>'],
    ['a script', svg('<script>1</script>')],
    ['a reference to shapes elsewhere', svg('<defs><use href="#a"/></defs>')],
    ['an animation', svg('<path><set/></path>')],
    ['an event handler', svg('', 'onload="run()"')],
    ['a paint from elsewhere', svg('<path fill="URL (#a)"/>')],
    ['a style that loads', svg('<path style="fill: url(http://host/a)"/>')],
    ['an address in the escapes of a style', svg(String.raw`<path style="mask: \75 rl(\2f\2f host/a)"/>`)],
    ['a script address in pieces', svg('<a href="java&#10;script:run()"/>')],
    ['a name that the page reads as its own element', svg('<desc><meta http-equiv="refresh" content="0"/></desc>')],
    ['an element of the page', svg('<img xmlns="http://www.w3.org/1999/xhtml" src="x"/>')],
  ])('refuses %s', (_what, source) => expect(sanitizeSkinSvg(source)).toBeUndefined());

  // A bare path gets a fill because SVG would paint it black, while a bare circle is left alone;
  // none is not replaced, and a colour of the other paint stays.
  it.each([
    ['fill', '<path d="M0 0"/>', /<path d="M0 0" fill="currentColor"/],
    ['fill', '<circle r="1"/>', /<circle r="1"\s*\/?>/],
    ['fill', '<path fill="none" stroke="#123456"/>', /fill="none" stroke="#123456"/],
    ['stroke', '<path fill="#123456" stroke="#123456"/>', /fill="#123456" stroke="currentColor"/],
    ['stroke', '<path style="STROKE:#123;fill:none"/>', /style="stroke: currentColor; fill: none"/],
  ] as const)('paints with %s: %s', (paint, inner, expected) =>
    expect(sanitizeSkinSvg(svg(inner), { paint })).toMatch(expected),
  );

  it('turns class rules into styles and recolours only the class that follows the skin', () => {
    const source = svg(
      '<defs><style>.a,.b{fill:none}.a{stroke:#313131}.b{stroke:#ff7a20;mask:url(#m)}path{opacity:0}</style></defs>' +
        '<path class="a x"/><path class="b"/>',
    );
    const markup = sanitizeSkinSvg(source, { paint: 'stroke', recolorClass: 'a' }) ?? '';
    // The first path has the classes a and x. Rules exist for a, which turn into styles and take
    // the name with them; x has none and stays.
    expect(markup).toMatch(/<path class="x" style="fill: none; stroke: currentColor"/);
    // Class b is not the one that follows, so its colour stays, and its mask is dropped because
    // the value holds an address.
    expect(markup).toMatch(/<path style="fill: none; stroke: #ff7a20"/);
    expect(markup).not.toContain('<style');
  });
});

describe('SkinSvgIcon', () => {
  const icon = (props: object) => mount(SkinSvgIcon, { props: { asset: skinIconAssets.check, ...props } });

  it('takes its size from the caller, else from its source', () => {
    // A number becomes pixels, a string passes unchanged, and with no size the height of the
    // source is used.
    const sizes = [{}, { size: 16 }, { size: '1.5em' }].map((props) => icon(props).attributes('height'));
    expect(sizes).toEqual(['9.524', '16px', '1.5em']);
    expect(icon({}).attributes()).toMatchObject({ viewBox: '0 0 13.408 9.524', 'aria-hidden': 'true' });
  });

  it('has a name when it says something', () => {
    const named = icon({ decorative: false, title: ' Done ' });
    expect(named.attributes()).toMatchObject({ role: 'img', 'aria-label': ' Done ' });
    expect(named.find('title').text()).toBe('Done');
  });

  it('shows a refused icon as an image', () => {
    // Unfinished markup does not parse, which brings up the fallback. The spread has copied the
    // address made from the intact source, so the image still shows.
    const asset: SkinIconAsset = { ...skinIconAssets.check, raw: '<svg' };
    expect(icon({ asset }).find('.skin-svg-icon-fallback img').attributes('src')).toBe(skinIconAssets.check.url);
  });
});

it('every icon that is shipped can be drawn in the colour of its surroundings', () => {
  const assets = [...Object.values(skinIconAssets), ...Object.values(glyphs)];
  // Written out, so that a row added to or lost from the table has to be acknowledged here.
  expect(Object.keys(skinIconAssets)).toHaveLength(83);
  for (const asset of assets) {
    // The asset serves as the options, since it carries paint and recolorClass; its id names the
    // culprit when a check fails.
    expect(sanitizeSkinSvg(asset.raw, asset), asset.id).toContain('currentColor');
    expect(decodeURIComponent(asset.url), asset.id).toMatch(/^data:image\/svg\+xml,<svg/);
  }
});
