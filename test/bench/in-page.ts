/** What the bench of the window runs inside the page. Each function travels there alone. */

/** Milliseconds from the press on a row until the last turn shows the text. */
export async function openSession(row: HTMLElement, text: string): Promise<number> {
  const start = performance.now();
  row.click();
  while (![...document.querySelectorAll('[data-turn-id]')].at(-1)?.textContent.includes(text)) {
    if (performance.now() - start > 30_000) throw new Error('The conversation does not open');
    await new Promise(requestAnimationFrame);
  }
  await new Promise(requestAnimationFrame);
  return performance.now() - start;
}

/** Goes back through the conversation as fast as a wheel does. Answers the share of frames that had a hole. */
export async function scrollBack(view: HTMLElement, frames: number): Promise<number> {
  const { top, bottom } = view.getBoundingClientRect();
  const isHole = (turn: Element): boolean => {
    const place = turn.getBoundingClientRect();
    return place.bottom > top && place.top < bottom;
  };
  let holes = 0;
  for (let frame = 0; frame < frames; frame++) {
    await new Promise(requestAnimationFrame);
    if (view.scrollTop === 0) {
      view.querySelector<HTMLElement>('button.earlier')!.click();
      continue;
    }
    view.scrollTop -= 200;
    if ([...view.querySelectorAll('[data-turn-id].far')].some(isHole)) holes++;
  }
  return holes / frames;
}

/** Milliseconds from the next Enter until an answer begins with the word. Looks only when the page has changed. */
export function timeFirstText(word: string): { result: Promise<number> } {
  let start = 0;
  addEventListener('keydown', ({ timeStamp }) => (start = timeStamp), { capture: true, once: true });
  const answers = document.getElementsByClassName('local-cli-markdown-content');
  const { promise, resolve, reject } = Promise.withResolvers<number>();
  const observer = new MutationObserver(() => {
    if (!answers[answers.length - 1]?.textContent.startsWith(word)) return;
    observer.disconnect();
    requestAnimationFrame(() => resolve(performance.now() - start));
  });
  observer.observe(document.body, { childList: true, subtree: true, characterData: true });
  setTimeout(() => reject(new Error('No answer comes')), 60_000);
  return { result: promise };
}

/** The length of every frame from now on. */
export function recordFrames(): { lengths: number[]; stop(): void } {
  const lengths: number[] = [];
  let latest: number | undefined;
  let request = requestAnimationFrame(function note(now) {
    if (latest !== undefined) lengths.push(now - latest);
    latest = now;
    request = requestAnimationFrame(note);
  });
  return { lengths, stop: () => cancelAnimationFrame(request) };
}

/** For every key from now on: from its press, with the wait for a busy page, until its letter is laid out. */
export function recordKeys(): number[] {
  const times: number[] = [];
  let pressed = 0;
  addEventListener('keydown', ({ timeStamp }) => (pressed = timeStamp), true);
  addEventListener('input', () => {
    document.body.getBoundingClientRect();
    times.push(performance.now() - pressed);
  });
  return times;
}

/** Milliseconds from the press until the page stands as it will be drawn. */
export async function choose(item: HTMLElement): Promise<number> {
  const start = performance.now();
  item.click();
  await new Promise((resolve) => setTimeout(resolve));
  document.body.getBoundingClientRect();
  return performance.now() - start;
}

/** Sessions in the background, one for each message. */
export async function startSessions(texts: string[]): Promise<void> {
  const chat = window.varlune!.localCliChat;
  const model = { supplierId: 'default:claude_code', modelId: 'claude-sonnet-5', permissionMode: 'ask' } as const;
  await Promise.all(
    texts.map(async (text) => {
      const draft = await chat.createDraftSession({
        operationId: crypto.randomUUID(),
        persistenceMode: 'persistent',
        ...model,
      });
      if (!draft.ok) throw new Error(draft.error.message);
      const { draftId } = draft.data;
      const sent = await chat.submitMessage({ operationId: crypto.randomUUID(), draftId, text, resourceIds: [] });
      if (!sent.ok) throw new Error(sent.error.message);
    }),
  );
}
