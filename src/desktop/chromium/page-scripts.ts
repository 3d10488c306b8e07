import type { PageLine } from '#shared-types/page-line.ts';

/**
 * What runs inside a page of the program, before the page's own scripts. The functions are sent to the browser as text,
 * so each has to hold everything that it uses.
 *
 * Two worlds share the page: `guardPage` runs in an isolated one, the only place that reaches the host; `openLine` runs
 * in the page's own world and talks to the other through events whose name nobody else knows.
 */
export interface PageScriptOptions {
  readonly origin: string;
  /** The random name of the events between the two worlds. */
  readonly channel: string;
  readonly linePath: string;
  readonly largestMessage: number;
  readonly ownTitleBar: boolean;
}

export const ISOLATED_WORLD = 'desktop-shell';
export const HOST_BINDING = 'tellHost';

export function isolatedScript(options: PageScriptOptions): string {
  return `(${guardPage})(${JSON.stringify(options)})`;
}

export function pageScript(options: PageScriptOptions, preload: string): string {
  // The function around the preload keeps its variables from the page.
  return `(() => {
  const line = (${openLine})(${JSON.stringify(options)});
  if (line) (() => {
${preload}
;preload.start(line);
  })();
})()`;
}

/** News for the host that is no request. */
export type PageNews =
  | { kind: 'started'; key: string; url: string }
  | { kind: 'appearance'; isFocused: boolean }
  | { kind: 'file'; id: number }
  | { kind: 'outsideAddress'; url: string };

/** What the host finds in the isolated world. */
export interface GuardedWorld {
  tellHost(text: string): void;
  deliver(messages: readonly string[]): void;
  takeFile(id: number): File | undefined;
}

function guardPage({ origin, channel }: PageScriptOptions): void {
  const world = globalThis as unknown as GuardedWorld;
  const { tellHost } = world;
  if (window !== top || !location.href.startsWith(`${origin}/`)) return;

  const tell = (news: PageNews): void => tellHost(JSON.stringify(news));

  const files = new Map<number, File>();
  document.addEventListener(`${channel}-up`, (event) => {
    const { detail } = event as CustomEvent<string | { id: number; file: File }>;
    if (typeof detail === 'string') return tellHost(detail);
    files.set(detail.id, detail.file);
    tell({ kind: 'file', id: detail.id });
  });
  world.deliver = (messages) => void document.dispatchEvent(new CustomEvent(`${channel}-down`, { detail: messages }));
  world.takeFile = (id) => {
    const file = files.get(id);
    files.delete(id);
    return file;
  };

  // Chromium asks before it closes the page; the host then knows that somebody wants the window closed.
  addEventListener('beforeunload', (event) => event.preventDefault());

  const tellAppearance = (): void => tell({ kind: 'appearance', isFocused: document.hasFocus() });
  for (const change of ['focus', 'blur', 'resize']) addEventListener(change, tellAppearance);
  document.addEventListener('visibilitychange', tellAppearance);

  addEventListener('click', (event) => {
    const link = event.composedPath().find((target) => target instanceof HTMLAnchorElement);
    if (event.defaultPrevented || !link?.href || link.hasAttribute('download')) return;
    if (link.target !== '_blank' && link.href.startsWith(`${origin}/`)) return;
    event.preventDefault();
    tell({ kind: 'outsideAddress', url: link.href });
  });

  // A file that is dropped where nothing takes it would replace the page.
  for (const type of ['dragover', 'drop'] as const) {
    addEventListener(type, (event) => {
      if (event.defaultPrevented || !event.dataTransfer) return;
      event.dataTransfer.dropEffect = 'none';
      event.preventDefault();
    });
  }

  // Shortcuts with which Chromium opens windows, tabs and dialogs of its own or leaves the page.
  const browserKeys = new Set(['f1', 'f3', 'f5', 'f6', 'f7', 'f12', 'browserback', 'browserforward']);
  const withControl = new Set('dghjnoprstuw');
  const withControlAndShift = new Set('abcdjmnoprtw').add('delete');
  addEventListener(
    'keydown',
    (event) => {
      const key = event.key.toLowerCase();
      const command = event.ctrlKey || event.metaKey;
      const isBrowserKey =
        browserKeys.has(key) ||
        (command && (event.shiftKey ? withControlAndShift : withControl).has(key)) ||
        (event.altKey && !command && ['arrowleft', 'arrowright', 'home', 'e', 'f'].includes(key));
      if (isBrowserKey) event.preventDefault();
    },
    true,
  );
}

function openLine({ origin, channel, linePath, largestMessage }: PageScriptOptions): PageLine | undefined {
  if (window !== top || !location.href.startsWith(`${origin}/`)) return undefined;

  // The page may replace these later.
  const { fetch, XMLHttpRequest, CustomEvent } = globalThis;
  const send = (detail: unknown): void => void document.dispatchEvent(new CustomEvent(`${channel}-up`, { detail }));

  const key = crypto.randomUUID();
  const headers = { 'x-page-key': key };
  send(JSON.stringify({ kind: 'started', key, url: location.href } satisfies PageNews));

  let lastId = 0;
  const waiting = new Map<number, { resolve(text: string): void; reject(error: Error): void }>();
  const listeners: ((text: string) => void)[] = [];
  const ask = (start: (id: number) => void): Promise<string> =>
    new Promise((resolve, reject) => {
      waiting.set(++lastId, { resolve, reject });
      start(lastId);
    });

  // Messages keep their order, also when a large one takes the slower road.
  let departure = Promise.resolve();
  let arrival = Promise.resolve();

  const take = (message: string): void => {
    const kind = message[0];
    if (kind === 'P') {
      for (const listener of listeners) listener(message.slice(1));
      return;
    }
    const colon = message.indexOf(':');
    const id = Number(message.slice(1, colon));
    const text = message.slice(colon + 1);
    const question = waiting.get(id);
    waiting.delete(id);
    if (kind === 'A') question?.resolve(text);
    else question?.reject(new Error(text));
  };
  const fetchParcel = async (id: string): Promise<string> =>
    (await fetch(`${linePath}/${id}`, { headers, cache: 'no-store' })).text();
  document.addEventListener(`${channel}-down`, (event) => {
    for (const message of (event as CustomEvent<string[]>).detail) {
      arrival = arrival
        .then(async () => take(message[0] === 'L' ? await fetchParcel(message.slice(1)) : message))
        .catch((error: unknown) => reportError(error));
    }
  });

  const depart = async (id: number, text: string): Promise<void> => {
    if (text.length <= largestMessage) return send(`Q${id}:${text}`);
    const { ok } = await fetch(`${linePath}/${id}`, { method: 'PUT', headers, body: text });
    if (!ok) throw new Error('the message was not taken');
    send(`L${id}:`);
  };

  window.open = (url) => {
    if (url) send(JSON.stringify({ kind: 'outsideAddress', url: new URL(url, location.href).href } satisfies PageNews));
    return null;
  };

  return {
    request: (text) =>
      ask((id) => {
        departure = departure.then(() => depart(id, text)).catch((error: Error) => take(`E${id}:${error.message}`));
      }),
    requestSync(text) {
      const question = new XMLHttpRequest();
      question.open('POST', linePath, false);
      question.setRequestHeader('x-page-key', key);
      question.send(text);
      if (question.status !== 200) throw new Error(question.responseText);
      return question.responseText;
    },
    onPush: (listener) => void listeners.push(listener),
    pathOf: (file) => ask((id) => send({ id, file })),
  };
}
