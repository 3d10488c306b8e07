import { toBlob } from 'html-to-image';

/** Sharp on dense screens, and no larger than needed on the densest. */
const MOST_PIXELS_PER_POINT = 2;

/** The element as it is drawn, as a PNG. */
export async function renderShareImage(element: HTMLElement): Promise<Uint8Array> {
  await document.fonts?.ready;
  await waitForImages(element);
  const picture = await toBlob(element, {
    backgroundColor: getComputedStyle(element).backgroundColor || '#ffffff',
    pixelRatio: Math.min(MOST_PIXELS_PER_POINT, Math.max(1, devicePixelRatio || 1)),
  });
  if (!picture) throw new Error('share_image_export_failed');
  return new Uint8Array(await picture.arrayBuffer());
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
      if (!isDrawn(image)) throw new Error('share_image_resource_failed');
    }),
  );
}
