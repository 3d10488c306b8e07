import type { PageLine } from '#shared-types/page-line.ts';
import { keepKeys, keepPage } from './page-guard.ts';
import { offerEditMenu } from './page-edit-menu.ts';
import { frameWindow } from './page-frame.ts';
import type { PageNews, PageScriptOptions, Tell } from './page-news.ts';

/*
 * What runs inside a page of the program, before the page's own scripts. The functions are sent to the browser as text,
 * so each has to hold everything that it uses.
 *
 * Two worlds share the page. The isolated one is the only place that reaches the host; `openLine` runs in the page's own
 * world and talks to the other through events whose name nobody else knows.
 */

/** What the host finds in the isolated world. */
export interface IsolatedWorld {
  tellHost(text: string): void;
  deliver(messages: readonly string[]): void;
  takeFile(id: number): File | undefined;
}

export const ISOLATED_WORLD = 'desktop-shell';
export const HOST_BINDING = 'tellHost';
/** Where a page asks when it has to wait for the answer. */
export const LINE_PATH = '/-/line';

export const isolatedScript = (options: PageScriptOptions): string =>
  `(${reachHost})(${JSON.stringify(options)}, [${[keepPage, keepKeys, frameWindow, offerEditMenu].join()}])`;

/** For a frame in the page, such as a previewed file, which gets the keys while it has the focus. */
export const FRAME_SCRIPT = `(${keepKeys})((news) => tellHost(JSON.stringify(news)))`;

/** The function around the preload keeps its variables from the page. */
export const pageScript = (options: PageScriptOptions, preload: string): string => `(() => {
  const line = (${openLine})(${JSON.stringify(options)}, '${LINE_PATH}');
  if (line) (() => {
${preload}
;preload.start(line);
  })();
})()`;

function reachHost(options: PageScriptOptions, parts: ((tell: Tell, options: PageScriptOptions) => void)[]): void {
  const world = globalThis as unknown as IsolatedWorld;
  const { tellHost } = world;
  if (window !== top || !location.href.startsWith(`${options.origin}/`)) return;

  const tell: Tell = (news) => tellHost(JSON.stringify(news));

  const files = new Map<number, File>();
  document.addEventListener(`${options.channel}-up`, (event) => {
    const { detail } = event as CustomEvent<string | { id: number; file: File }>;
    if (typeof detail === 'string') return tellHost(detail);
    files.set(detail.id, detail.file);
    tell({ kind: 'file', id: detail.id });
  });
  world.deliver = (messages) =>
    void document.dispatchEvent(new CustomEvent(`${options.channel}-down`, { detail: messages }));
  world.takeFile = (id) => {
    const file = files.get(id);
    files.delete(id);
    return file;
  };
  for (const part of parts) part(tell, options);
}

function openLine({ origin, channel }: PageScriptOptions, linePath: string): PageLine | undefined {
  if (window !== top || !location.href.startsWith(`${origin}/`)) return undefined;

  // The page may replace these later.
  const { XMLHttpRequest, CustomEvent } = globalThis;
  const send = (detail: unknown): void => void document.dispatchEvent(new CustomEvent(`${channel}-up`, { detail }));
  const tell = (news: PageNews): void => send(JSON.stringify(news));

  const key = crypto.randomUUID();
  tell({ kind: 'started', key, url: location.href });

  let lastId = 0;
  const waiting = new Map<number, { resolve(text: string): void; reject(error: Error): void }>();
  const listeners: ((text: string) => void)[] = [];
  const ask = (question: (id: number) => unknown): Promise<string> =>
    new Promise((resolve, reject) => {
      waiting.set(++lastId, { resolve, reject });
      send(question(lastId));
    });

  /** "P" and a push; "A" or "E", the number of the request, a colon, and the answer or the error. */
  const take = (message: string): void => {
    if (message.startsWith('P')) {
      for (const listener of listeners) listener(message.slice(1));
      return;
    }
    const colon = message.indexOf(':');
    const id = Number(message.slice(1, colon));
    const text = message.slice(colon + 1);
    const question = waiting.get(id);
    waiting.delete(id);
    if (message.startsWith('A')) question?.resolve(text);
    else question?.reject(new Error(text));
  };

  /** A long message comes in pieces; all but the last begin with "+". */
  let begun = '';
  document.addEventListener(`${channel}-down`, (event) => {
    for (const piece of (event as CustomEvent<string[]>).detail) {
      if (piece.startsWith('+')) {
        begun += piece.slice(1);
        continue;
      }
      const message = begun + piece.slice(1);
      begun = '';
      try {
        take(message);
      } catch (error) {
        reportError(error);
      }
    }
  });

  window.open = (url) => {
    if (url) tell({ kind: 'outsideAddress', url: new URL(url, location.href).href });
    return null;
  };

  return {
    request: (text) => ask((id) => `${id}:${text}`),
    requestSync(text) {
      const question = new XMLHttpRequest();
      question.open('POST', linePath, false);
      question.setRequestHeader('x-page-key', key);
      question.send(text);
      if (question.status !== 200) throw new Error(question.responseText);
      return question.responseText;
    },
    onPush: (listener) => void listeners.push(listener),
    pathOf: (file) => ask((id) => ({ id, file })),
  };
}
