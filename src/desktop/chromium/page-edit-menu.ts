import type { PageScriptOptions, Tell } from './page-news.ts';

/**
 * The context menu of text: Chromium's own would offer to reload or to print the page. Runs in the isolated world of the
 * page. A page that draws a menu itself prevents the event's default, as everywhere.
 */
export function offerEditMenu(tell: Tell, { editMenu }: PageScriptOptions): void {
  type Command = keyof NonNullable<typeof editMenu>;

  const STYLE = `
    :host { position: fixed; inset: auto; margin: 0; padding: 4px; min-width: 160px; border: 1px solid #8884;
      border-radius: 6px; background: Canvas; color: CanvasText; font: 13px system-ui; box-shadow: 0 4px 16px #0003 }
    div { padding: 5px 12px; border-radius: 4px; cursor: default; user-select: none }
    div:hover { background: #8883 }
    div[aria-disabled=true] { opacity: .4; pointer-events: none }
    hr { margin: 4px 0; border: 0; border-top: 1px solid #8884 }`;

  /** Text fields of these two kinds do not tell their selection. */
  const isTextField = ({ type, selectionStart }: HTMLInputElement): boolean =>
    selectionStart !== null || type === 'email' || type === 'number';

  const editableAt = (target: EventTarget | undefined): boolean => {
    if (target instanceof HTMLTextAreaElement) return !target.readOnly && !target.disabled;
    if (target instanceof HTMLInputElement) return !target.readOnly && !target.disabled && isTextField(target);
    return target instanceof HTMLElement && target.isContentEditable;
  };

  /** Chromium would also delete the character before the cursor. */
  const isPossible = (command: Command): boolean =>
    command === 'paste' ||
    (document.queryCommandEnabled(command) && (command !== 'delete' || !!String(getSelection())));

  let shown: HTMLElement | undefined;
  /** To the page this is no press beside a popup, and no Escape: the field stays, with its focus and its selection. */
  const keepFromPage = (event: Event): void => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  for (const press of ['pointerdown', 'mousedown'] as const) {
    addEventListener(press, (event) => event.target === shown && keepFromPage(event), true);
  }
  const closeByKey = (event: KeyboardEvent): void => {
    if (!shown?.isConnected || event.key !== 'Escape') return;
    keepFromPage(event);
    shown.remove();
  };
  addEventListener('keydown', closeByKey, true);

  const open = (x: number, y: number, commands: readonly (Command | '')[], texts: Record<Command, string>): void => {
    const menu = document.createElement('div');
    const content = menu.attachShadow({ mode: 'closed' });
    const style = new CSSStyleSheet();
    style.replaceSync(STYLE);
    content.adoptedStyleSheets = [style];
    menu.popover = 'auto';
    menu.role = 'menu';
    menu.style.fontFamily = getComputedStyle(document.body).fontFamily;
    for (const command of commands) {
      if (!command) {
        content.append(document.createElement('hr'));
        continue;
      }
      const item = document.createElement('div');
      item.role = 'menuitem';
      item.textContent = texts[command];
      item.ariaDisabled = String(!isPossible(command));
      item.addEventListener('click', () => {
        menu.remove();
        tell({ kind: 'edit', command });
      });
      content.append(item);
    }
    menu.addEventListener('toggle', (event) => event.newState === 'closed' && menu.remove());
    document.documentElement.append(menu);
    shown = menu;
    menu.showPopover();
    menu.style.left = `${Math.max(0, Math.min(x, innerWidth - menu.offsetWidth))}px`;
    menu.style.top = `${Math.max(0, Math.min(y, innerHeight - menu.offsetHeight))}px`;
  };

  addEventListener('contextmenu', (event) => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    if (!editMenu) return;
    const isEditable = editableAt(event.composedPath()[0]);
    if (!isEditable && !String(getSelection())) return;
    const show = (): void => {
      const change = ['undo', 'redo', '', 'cut', 'copy', 'paste', 'delete', '', 'selectAll'] as const;
      open(event.clientX, event.clientY, isEditable ? change : ['copy', '', 'selectAll'], editMenu);
    };
    // Where the press of the button asks for the menu, its release would close it again.
    if (event.buttons === 0) show();
    else addEventListener('pointerup', show, { once: true });
  });
}
