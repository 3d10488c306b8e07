/**
 * The program takes half a second to load in the window. Whoever begins to write meanwhile finds the composer of a new
 * chat as it stood the last time; the real one then takes over the text, the caret and the keyboard.
 */
import letters from './assets/fonts/harmonyos-sans-sc-regular-0.woff2';
import { isForInputMethod } from './kit/input-method.ts';
import { parseJson, readStored, writeStored } from './kit/page-storage.ts';

interface Look {
  /** Under which circumstances it is the right one. */
  readonly fits: string;
  /** From the back to the front; the last one is written in. */
  readonly parts: readonly { readonly style: string; readonly text: string }[];
}

const storageKey = 'varlune_first_composer';
const FONT = 'First letters';
const DRAWN = 'body, .ui-titlebar, .ui-main, .ui-composer, .ui-composer .placeholder, .ui-composer textarea';
const STYLES = ['background', 'border-radius', 'box-shadow', 'color', 'font'].concat(
  ['top', 'right', 'bottom', 'left'].map((side) => `border-${side}`),
);
const PLAIN = 'position:fixed;box-sizing:border-box;margin:0;padding:0;outline:0;resize:none;overflow:hidden';
const LONGEST_FRAME_MS = 100;

const circumstances = (): string =>
  JSON.stringify([
    import.meta.url,
    ['varlune_locale', 'varlune_skin_preference'].map((key) => readStored(key)),
    matchMedia('(prefers-color-scheme: dark)').matches,
    [innerWidth, innerHeight],
  ]);

const atStart = circumstances();
let look = parseJson(readStored(storageKey)) as Look | undefined;
let first: { readonly frame: HTMLElement; readonly field: HTMLTextAreaElement } | undefined;
let isComposing = false;

export const isFirstComposerShown = (): boolean => first !== undefined;

/** Only where the new chat is what comes next: at the start of a window, for a signed-in user who has left no text. */
export async function showFirstComposer(): Promise<void> {
  if (location.pathname !== '/' || readStored('varlune_auth') === null || look?.fits !== atStart) return;
  // A text in any other font would make the browser look for those of the system first, which takes it long.
  document.fonts.add(await new FontFace(FONT, `url(${letters})`).load());
  const frame = document.createElement('div');
  const field = document.createElement('textarea');
  const elements = look.parts.map(({ style, text }, index) => {
    const element = index === look!.parts.length - 1 ? field : document.createElement('div');
    element.style.cssText = style;
    element.textContent = text;
    return element;
  });
  frame.append(...elements);
  field.addEventListener('input', () => void (elements.at(-2)!.hidden = field.value !== ''));
  field.addEventListener('compositionstart', () => void (isComposing = true));
  field.addEventListener('compositionend', () => void (isComposing = false));
  // Nothing can be sent yet, Enter never breaks the line, and there is nowhere else to go.
  field.addEventListener('keydown', (event) => {
    const isIdle = (event.key === 'Enter' && !event.shiftKey) || (event.key === 'Tab' && frame.style.opacity === '');
    if (isIdle && !isForInputMethod(event)) event.preventDefault();
  });
  document.body.append(frame);
  field.focus();
  first = { frame, field };
  // The next scripts would keep the browser from drawing it. A window that nobody sees draws nothing.
  await new Promise<void>((resolve) => {
    setTimeout(resolve, LONGEST_FRAME_MS);
    requestAnimationFrame(() => setTimeout(resolve));
  });
}

/** The page is there, whatever it shows. The keyboard stays here until there is a composer. */
export function coverFirstComposer(): void {
  if (isComposing) first?.field.addEventListener('compositionend', coverFirstComposer, { once: true });
  else if (first) first.frame.style.cssText = 'opacity:0;pointer-events:none';
}

/** Answers whether there was one. An input method finishes its word there before. */
export function takeOverFirstComposer(field: HTMLTextAreaElement): boolean {
  if (!first || !field.isConnected) return false;
  if (isComposing) {
    first.field.addEventListener('compositionend', () => setTimeout(takeOverFirstComposer, 0, field), { once: true });
    return true;
  }
  const { value, selectionStart, selectionEnd } = first.field;
  const before = value && field.value && `${field.value}\n\n`;
  if (value) {
    field.value = before + value;
    field.dispatchEvent(new InputEvent('input', { bubbles: true }));
  }
  field.focus();
  field.setSelectionRange(before.length + selectionStart, before.length + selectionEnd);
  first.frame.remove();
  first = undefined;
  return true;
}

/** How the composer of a new chat looks at rest, in a window of the size that it has at the start. */
export function rememberComposer(field: HTMLTextAreaElement): void {
  const isAtRest = document.activeElement === field && field.value === '' && field.closest('[data-status="guide"]');
  if (!isAtRest || circumstances() !== atStart) return;
  const parts = Array.from(document.querySelectorAll<HTMLElement>(DRAWN), (element) => {
    const { left, top, width, height } = element.getBoundingClientRect();
    const style = getComputedStyle(element);
    const place = `left:${left}px;top:${top}px;width:${width}px;height:${height}px`;
    const own = STYLES.map((name) => `${name}:${style.getPropertyValue(name)}`).join(';');
    const text = element.matches('.placeholder') ? element.innerText : '';
    return { style: `${PLAIN};${place};${own};font-family:"${FONT}",${style.fontFamily}`, text };
  });
  look = { fits: atStart, parts };
  offerFirstComposer(true);
}

/** While a text waits there, the next start shows nothing before it can show that. */
export const offerFirstComposer = (isEmpty: boolean): void =>
  writeStored(storageKey, isEmpty && look ? JSON.stringify(look) : null);
