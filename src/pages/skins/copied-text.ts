/** Text takes its colours along into other programs. The browser looks at them right after this event. */
export function installCopiedText({ defaultView, documentElement }: Document): void {
  defaultView?.addEventListener('copy', () => {
    // The whole page is styled anew for it: not for colours that are right.
    if (documentElement.dataset.skin !== 'varlune-dark') return;
    documentElement.dataset.copying = 'true';
    // Before anything is drawn.
    defaultView.requestAnimationFrame(() => delete documentElement.dataset.copying);
  });
}
