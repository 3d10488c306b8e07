const escapes: Readonly<Record<string, string>> = { '%': '%25', '#': '%23', '<': '%3c', '>': '%3e' };

/** An SVG source text as an address for images: compact, readable, without base64. */
export const svgDataUrl = (source: string): string =>
  `data:image/svg+xml,${source
    .trim()
    .replace(/>\s+</g, '><')
    .replaceAll('"', "'")
    .replace(/[%#<>]/g, (character) => escapes[character] ?? character)
    .replace(/\s+/g, '%20')}`;
