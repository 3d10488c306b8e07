const LONGEST_SIDE = 4096;
const LARGEST_AREA = 16_000_000;

interface Size {
  readonly width: number;
  readonly height: number;
}

/** Saves the picture of a diagram, which `svg` is the text of. */
export function exportDiagramPng(image: HTMLImageElement, svg: string, fileName = 'mermaid-diagram.png'): void {
  const { width, height } = exportSize(
    svgIntrinsicSize(svg) ?? { width: image.naturalWidth, height: image.naturalHeight },
  );
  const canvas = document.createElement('canvas');
  canvas.width = width;
  canvas.height = height;
  const context = canvas.getContext('2d');
  if (!context) throw new Error('Canvas 2D context is unavailable');
  // As it is shown here: its lines would be lost on a dark page elsewhere.
  context.fillStyle = 'white';
  context.fillRect(0, 0, width, height);
  context.drawImage(image, 0, 0, width, height);
  const link = document.createElement('a');
  link.href = canvas.toDataURL('image/png');
  link.download = fileName;
  // Outside of the document, so that it does not count as a link that somebody has pressed.
  link.click();
}

export function svgIntrinsicSize(svg: string): Size | undefined {
  const [, box = ''] = /\bviewBox\s*=\s*["']([^"']*)["']/i.exec(svg) ?? [];
  const [, , boxWidth, boxHeight] = box
    .trim()
    .split(/[\s,]+/)
    .map(Number);
  const side = (name: string) =>
    Number(new RegExp(`\\b${name}\\s*=\\s*["']\\s*([\\d.]+)(?:px)?\\s*["']`, 'i').exec(svg)?.[1]);
  return sizeOf(boxWidth, boxHeight) ?? sizeOf(side('width'), side('height'));
}

const sizeOf = (width = 0, height = 0): Size | undefined => (width > 0 && height > 0 ? { width, height } : undefined);

export function exportSize({ width, height }: Size): Size {
  if (!sizeOf(width, height)) throw new Error('Mermaid image has no rasterizable dimensions');
  const scale = Math.min(1, LONGEST_SIDE / Math.max(width, height), Math.sqrt(LARGEST_AREA / (width * height)));
  return { width: Math.max(Math.floor(width * scale), 1), height: Math.max(Math.floor(height * scale), 1) };
}
