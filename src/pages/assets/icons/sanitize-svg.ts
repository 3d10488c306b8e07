/**
 * Parses the text of an SVG icon, refuses it if it goes beyond a short list of elements and
 * values, and gives back markup painted in currentColor. First safeSvgDocument parses and checks;
 * the tree it returns is then changed in place, the attributes and styles of the elements before
 * the class rules of the style sheets, and written out as text. The colouring has to come before
 * the inlining, since it looks for recolorClass among the class names that inlining removes.
 */
type Paint = 'fill' | 'stroke';
type Declaration = readonly [property: string, value: string];

export interface SanitizeSkinSvgOptions {
  readonly paint?: Paint;
  /**
   * Left out, all elements and class rules are recoloured; given, only those of this class.
   */
  readonly recolorClass?: string;
  readonly title?: string;
}

const svgNamespace = 'http://www.w3.org/2000/svg';
/** Named one by one: below `title` and `desc` the page would read any other name as an element of its own. */
const drawingElements = new Set(
  (
    'svg g a defs style title desc metadata path rect circle ellipse line polyline polygon text tspan ' +
    'linearGradient radialGradient stop clipPath mask pattern marker symbol filter'
  ).split(' '),
);
/**
 * Attributes whose values are searched for addresses; the others are checked by name only.
 */
const referenceAttributes = new Set('href xlink:href src filter mask clip-path fill stroke style'.split(' '));
/** With a backslash an address can be written in signs that are not searched for. */
const unsafeValue = /\\|url\s*\(|javascript\s*:|data\s*:\s*text\/html|\/\//i;
/**
 * Matches a list of plain classes and its block: from .a,.b{fill:none} come the selectors .a,.b
 * and the text fill:none. Rules for elements, such as path{opacity:0}, do not match and are lost
 * with their sheet.
 */
const classRule = /((?:\.[a-z_][\w-]*\s*,\s*)*\.[a-z_][\w-]*)\s*\{([^{}]*)\}/gi;

/**
 * The source text of an icon as markup that can be put into a page and is painted in the surrounding colour. Nothing
 * comes back when the text holds anything beyond plain shapes: an icon is taken whole or refused.
 */
export function sanitizeSkinSvg(source: string, options: SanitizeSkinSvgOptions = {}): string | undefined {
  const paint = options.paint ?? 'fill';
  const { recolorClass } = options;
  const document = safeSvgDocument(source);
  if (!document) return undefined;
  const root = document.documentElement;
  for (const element of withDescendants(root)) {
    if (recolorClass === undefined || element.classList.contains(recolorClass)) recolorSvgElement(element, paint);
  }
  inlineSvgClassStyles(root, paint, recolorClass);
  const title = options.title?.trim();
  if (title) {
    // Created in the SVG namespace, or it would not be read as the title of the drawing; set as
    // text, so signs like & are escaped when it is written out.
    const element = document.createElementNS(svgNamespace, 'title');
    element.textContent = title;
    root.prepend(element);
  }
  return new XMLSerializer().serializeToString(root);
}

function safeSvgDocument(source: string): Document | undefined {
  // Asked before parsing, as declared entities would be expanded by then.
  if (typeof DOMParser === 'undefined' || /<!(?:doctype|entity)/i.test(source)) return undefined;
  const document = new DOMParser().parseFromString(source, 'image/svg+xml');
  const root = document.documentElement;
  // A parse error does not throw; it shows up as a parsererror element.
  if (root?.nodeName.toLowerCase() !== 'svg' || document.getElementsByTagName('parsererror').length > 0) {
    return undefined;
  }
  keepElementsAndText(root);
  return withDescendants(root).every(isSafeSvgElement) ? document : undefined;
}

/** The page reads the result as HTML, where comments, instructions and CDATA end elsewhere than in XML. */
function keepElementsAndText(parent: Element): void {
  // A copy of the live list, which would skip nodes while some are being removed.
  for (const node of Array.from(parent.childNodes)) {
    if (node.nodeType === 1) keepElementsAndText(node as Element);
    else if (node.nodeType === 4) node.replaceWith(node.nodeValue ?? '');
    else if (node.nodeType !== 3) node.remove();
  }
}

const isSafeSvgElement = (element: Element): boolean =>
  element.namespaceURI === svgNamespace &&
  drawingElements.has(element.localName) &&
  [...element.attributes].every(({ name, value }) => isSafeSvgAttribute(name, value));

function isSafeSvgAttribute(name: string, value: string): boolean {
  if (/^on[a-z]+$/i.test(name)) return false;
  return !referenceAttributes.has(name.toLowerCase()) || !isUnsafeValue(value);
}

/**
 * Control signs go first: a line break inside javascript: would otherwise hide it from the
 * pattern.
 */
const isUnsafeValue = (value: string): boolean => unsafeValue.test(value.replace(/[\u0000-\u001f\u007f]/g, ''));

function recolorSvgElement(element: Element, paint: Paint): void {
  const painted = element.getAttribute(paint);
  if (painted !== null) element.setAttribute(paint, recolorPaintValue(paint, painted, paint));
  const unpainted = !element.hasAttribute('fill') && !element.hasAttribute('stroke');
  // Without any paint SVG fills a path with black, so it is given the surrounding colour.
  if (paint === 'fill' && unpainted && element.localName.toLowerCase() === 'path') {
    element.setAttribute('fill', 'currentColor');
  }
  const style = element.getAttribute('style');
  if (style !== null) element.setAttribute('style', styleText(recolored(parseStyleDeclarations(style), paint)));
}

const recolored = (declarations: readonly Declaration[], paint: Paint): Declaration[] =>
  declarations.map(([property, value]) => [property, recolorPaintValue(property, value, paint)]);

const recolorPaintValue = (property: string, value: string, paint: Paint): string =>
  property === paint && value !== 'none' ? 'currentColor' : value;

/** Class rules become styles of their elements, so that two icons on one page cannot paint each other. */
function inlineSvgClassStyles(root: Element, paint: Paint, recolorClass: string | undefined): void {
  const sheets = withDescendants(root).filter(({ localName }) => localName === 'style');
  const rules = new Map<string, Declaration[]>();
  for (const [, selectors = '', block = ''] of sheets.flatMap((sheet) => [
    ...(sheet.textContent ?? '').matchAll(classRule),
  ])) {
    // Here an address costs only its declaration, not the icon: mask:url(#m) goes, the stroke
    // beside it stays.
    const declarations = parseStyleDeclarations(block).filter(([, value]) => !isUnsafeValue(value));
    for (const selector of selectors.split(',')) {
      const name = selector.trim().slice(1);
      const follows = recolorClass === undefined || recolorClass === name;
      // Appended, so that several rules for one class add up in the order of the sheet.
      rules.set(name, [...(rules.get(name) ?? []), ...(follows ? recolored(declarations, paint) : declarations)]);
    }
  }
  if (rules.size > 0) for (const element of withDescendants(root)) inlineClassStyles(element, rules);
  for (const sheet of sheets) sheet.remove();
}

function inlineClassStyles(element: Element, rules: ReadonlyMap<string, readonly Declaration[]>): void {
  const names = element.getAttribute('class')?.split(/\s+/).filter(Boolean);
  if (!names) return;
  mergeInlineStyle(
    element,
    names.flatMap((name) => rules.get(name) ?? []),
  );
  const kept = names.filter((name) => !rules.has(name));
  if (kept.length > 0) element.setAttribute('class', kept.join(' '));
  else element.removeAttribute('class');
}

function mergeInlineStyle(element: Element, declarations: readonly Declaration[]): void {
  if (declarations.length === 0) return;
  // The map holds one value for each property, the last one given.
  const merged = new Map([...parseStyleDeclarations(element.getAttribute('style') ?? ''), ...declarations]);
  element.setAttribute('style', styleText([...merged]));
}

const parseStyleDeclarations = (text: string): Declaration[] =>
  text.split(';').flatMap((piece) => {
    const colon = piece.indexOf(':');
    // Without a colon indexOf gives -1; the 0 makes the property empty and the piece is dropped,
    // where slice(0, -1) would invent one.
    const property = piece.slice(0, Math.max(colon, 0)).trim().toLowerCase();
    const value = piece.slice(colon + 1).trim();
    return property && value ? [[property, value] as const] : [];
  });

const styleText = (declarations: readonly Declaration[]): string =>
  declarations.map(([property, value]) => `${property}: ${value}`).join('; ');

/**
 * The search by querySelectorAll leaves out the root itself, which must be checked and painted
 * too.
 */
const withDescendants = (root: Element): Element[] => [root, ...root.querySelectorAll('*')];
