import { getFontEmbedCSS } from 'html-to-image';
import { delay } from '#app-shared/base/clock.ts';

/** Sharp on dense screens, and no larger than needed on the densest. */
const MOST_PIXELS_PER_POINT = 2;
/** The browser paints on nothing longer. */
const LONGEST_SIDE = 65_535;
const SVG = 'http://www.w3.org/2000/svg';
/** A drawing waits for no font: words are missing whose font the page does not hold. */
const heldFonts = new Map<string, Promise<FontFace>>();

/** The element as it is drawn, as a PNG. */
export async function renderShareImage(element: HTMLElement): Promise<Uint8Array> {
  await document.fonts?.ready;
  await waitForImages(element);
  // Diagrams, and pictures from the disk, come after the words.
  while (element.querySelector('[aria-busy="true"]')) {
    await delay(50);
    await waitForImages(element);
  }
  const { offsetWidth: width, offsetHeight: height } = element;
  const wanted = Math.min(MOST_PIXELS_PER_POINT, Math.max(1, devicePixelRatio || 1));
  const scale = Math.min(wanted, LONGEST_SIDE / height);

  const drawing = await load(`data:image/svg+xml;charset=utf-8,${encodeURIComponent(await vectorOf(element))}`);
  const canvas = Object.assign(document.createElement('canvas'), {
    width: Math.round(width * scale),
    height: Math.round(height * scale),
  });
  const context = canvas.getContext('2d')!;
  context.fillStyle = getComputedStyle(element).backgroundColor || '#ffffff';
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.drawImage(drawing, 0, 0, canvas.width, canvas.height);
  const picture = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve));
  if (!picture) throw new Error('share_image_export_failed');
  return new Uint8Array(await picture.arrayBuffer());
}

/** Without `decode()`, which refuses a large drawing while memory is short. */
const load = (address: string): Promise<HTMLImageElement> =>
  new Promise((resolve, reject) => {
    const image = new Image();
    image.onload = () => resolve(image);
    image.onerror = () => reject(new Error('share_image_export_failed'));
    image.src = address;
  });

/**
 * A page of its own that holds the element, with the style sheets of this one: to write each element's style beside it
 * takes minutes for a long conversation.
 */
async function vectorOf(element: HTMLElement): Promise<string> {
  const copy = element.cloneNode(true) as HTMLElement;
  const { offsetWidth: width, offsetHeight: height } = element;
  copy.style.minHeight = `${height}px`;
  await Promise.all([...copy.querySelectorAll('img')].map(takeAlong));
  const style = document.createElement('style');
  const fonts = await getFontEmbedCSS(element);
  await holdFonts(fonts);
  style.textContent = styleRules() + fonts;
  const body = document.createElement('body');
  body.append(style, copy);
  const page = document.documentElement.cloneNode() as HTMLElement;
  page.append(body);

  const root = document.createElementNS(SVG, 'svg');
  // Some rules ask the page for its skin, others the root.
  for (const { name, value } of page.attributes) root.setAttribute(name, value);
  const frame = document.createElementNS(SVG, 'foreignObject');
  for (const box of [root, frame]) {
    box.setAttribute('width', String(width));
    box.setAttribute('height', String(height));
  }
  frame.append(page);
  root.append(frame);
  // What a terminal has printed can hold signs that no XML may.
  return new XMLSerializer()
    .serializeToString(root)
    .replace(/[^\P{Cc}\t\n\r]|[\uFFFE\uFFFF]/gu, '')
    .toWellFormed();
}

async function holdFonts(rules: string): Promise<void> {
  for (const [source] of rules.matchAll(/url\("data:[^"]+"\)/g)) {
    if (!heldFonts.has(source)) heldFonts.set(source, new FontFace('held', source).load());
  }
  await Promise.allSettled(heldFonts.values());
}

const styleRules = (): string =>
  [...document.styleSheets, ...document.adoptedStyleSheets]
    .flatMap(({ cssRules }) => [...cssRules])
    .map(({ cssText }) => cssText)
    .filter((rule) => !/^@font-face[^]*url\(/.test(rule))
    .join('\n');

/** Nothing is loaded into a drawing. */
async function takeAlong(image: HTMLImageElement): Promise<void> {
  const address = image.currentSrc || image.src;
  if (!address || address.startsWith('data:')) return;
  const content = await (await fetch(address)).blob();
  image.removeAttribute('srcset');
  image.src = await new Promise<string>((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(new Error('share_image_resource_failed'));
    reader.readAsDataURL(content);
  });
}

/** A picture with holes is not what the user wants to share. */
export async function waitForImages(element: HTMLElement): Promise<void> {
  const isDrawn = (image: HTMLImageElement): boolean => image.complete && image.naturalWidth > 0;
  const images = [...element.querySelectorAll('img')].filter(
    (image) => (image.currentSrc || image.src) && !isDrawn(image),
  );
  await Promise.all(
    images.map(async (image) => {
      // A lazy one is never loaded off screen.
      image.loading = 'eager';
      await image.decode().catch(() => {});
      // One that is gone is being drawn anew, as when its turn has just been stored.
      if (image.isConnected && !isDrawn(image)) throw new Error('share_image_resource_failed');
    }),
  );
}
