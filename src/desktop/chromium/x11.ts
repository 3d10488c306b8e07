import x11, {
  type Client,
  type Display,
  type Geometry,
  type Pointer,
  type Property,
  type Reply,
  type TestExtension,
  type WindowEvent,
} from 'x11';
import { boundedWait, delay } from '#app-shared/base/clock.ts';

/** What no browser command does: taking the title bar away, hiding a window, a least size. Sizes are in screen pixels. */
export interface XDisplay {
  /** Takes the next window of this class away before anybody sees it. Its page draws itself there as on the screen. */
  catchNext(windowClass: string): Promise<number>;
  /** Puts such a window on the screen. */
  release(window: number): Promise<void>;
  removeTitleBar(window: number): Promise<void>;
  setMinimumSize(window: number, width: number, height: number): Promise<void>;
  hide(window: number): Promise<void>;
  show(window: number): Promise<void>;
  activate(window: number): Promise<void>;
  /** Where the pointer is on the screen, and whether its main button is held. */
  pointer(): Promise<{ x: number; y: number; isPressed: boolean }>;
  /** As if the user pressed it. The number is the one that X11 gives to what stands on the key. */
  pressKey(symbol: number): Promise<void>;
  close(): void;
}

const SUBSTRUCTURE_EVENTS = 0x180000;
const CREATION_EVENTS = 0x80000;
const PROPERTY_EVENTS = 0x400000;
const WM_CLASS = 67;
/** The browser also makes tiny windows for itself. */
const LEAST_WIDTH = 100;
const UNMAP_NOTIFY = 18;
const CLIENT_MESSAGE = 33;
const MINIMUM_SIZE_FLAG = 16;
const MAIN_BUTTON = 256;
/** A display that went away answers nothing; that of a busy computer takes its time. */
const ANSWER_TIMEOUT_MS = 30_000;

/** Nothing when the display has no window manager: without one there is neither a title bar nor a hidden window. */
export async function connectToDisplay(name: string): Promise<XDisplay | undefined> {
  const display = await answerOf<Display>((reply) => x11.createClient({ display: name }, reply));
  const { client } = display;
  const root = display.screen[0]!.root;
  // A window may go at any moment; the next question shows it.
  client.on('error', () => {});

  const atoms = new Map<string, Promise<number>>();
  const atom = (text: string): Promise<number> => {
    let id = atoms.get(text);
    if (!id) atoms.set(text, (id = answerOf((reply) => client.InternAtom(false, text, reply))));
    return id;
  };
  const read = async (window: number, property: string): Promise<Buffer> => {
    const id = await atom(property);
    return (await answerOf<Property>((reply) => client.GetProperty(0, window, id, 0, 0, 1_000_000, reply))).data;
  };
  const write = async (window: number, property: string, type: string, data: Buffer): Promise<void> => {
    client.ChangeProperty(0, window, await atom(property), await atom(type), 32, data);
    await settled(client);
  };
  const tellWindowManager = async (event: Buffer): Promise<void> => {
    client.SendEvent(root, 0, SUBSTRUCTURE_EVENTS, event);
    await settled(client);
  };

  if ((await read(root, '_NET_SUPPORTING_WM_CHECK')).length === 0) {
    client.terminate();
    return undefined;
  }

  // Never shown itself, and so nothing in it.
  const shelter = client.AllocID();
  client.CreateWindow(shelter, root, 0, 0, 1, 1);

  return {
    catchNext: (windowClass) =>
      new Promise((resolve) => {
        const created = new Set<number>();
        const hear = ({ name, wid, width, atom: property }: WindowEvent): void => {
          if (name === 'CreateNotify' && width > LEAST_WIDTH) {
            created.add(wid);
            client.ChangeWindowAttributes(wid, { eventMask: PROPERTY_EVENTS });
          } else if (name !== 'PropertyNotify' || property !== WM_CLASS) return;
          // A new window may have its class already, and then nothing tells of it any more.
          void take(wid).catch(() => {});
        };
        const take = async (window: number): Promise<void> => {
          if (!String(await read(window, 'WM_CLASS')).includes(windowClass)) return;
          client.off('event', hear);
          client.ReparentWindow(window, shelter, 0, 0);
          for (const each of [root, ...created]) client.ChangeWindowAttributes(each, { eventMask: 0 });
          resolve(window);
        };
        client.on('event', hear);
        client.ChangeWindowAttributes(root, { eventMask: CREATION_EVENTS });
      }),
    async release(window) {
      const { xPos, yPos } = await answerOf<Geometry>((reply) => client.GetGeometry(window, reply));
      client.ReparentWindow(window, root, xPos, yPos);
      await settled(client);
    },
    removeTitleBar: (window) => write(window, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', bytesOf(2, 0, 0, 0, 0)),
    async setMinimumSize(window, width, height) {
      const old = await read(window, 'WM_NORMAL_HINTS');
      const hints = old.length >= 72 ? Buffer.from(old) : Buffer.alloc(72);
      hints.writeUInt32LE(hints.readUInt32LE(0) | MINIMUM_SIZE_FLAG, 0);
      hints.writeUInt32LE(width, 20);
      hints.writeUInt32LE(height, 24);
      await write(window, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', hints);
    },
    async hide(window) {
      const state = await read(window, '_NET_WM_STATE');
      client.UnmapWindow(window);
      const event = Buffer.alloc(32);
      event[0] = UNMAP_NOTIFY;
      event.writeUInt32LE(root, 4);
      event.writeUInt32LE(window, 8);
      await tellWindowManager(event);
      // Some window managers take the state away, others write a zero there.
      const isManaged = async (): Promise<boolean> => (await read(window, 'WM_STATE')).some((byte) => byte > 0);
      for (let attempt = 0; attempt < 500 && (await isManaged()); attempt++) await delay(10);
      // The window manager has forgotten the window. What stands here tells the page that nobody sees it, and a later
      // `show` how large the window was.
      const hidden = bytesOf(await atom('_NET_WM_STATE_HIDDEN'));
      await write(window, '_NET_WM_STATE', 'ATOM', Buffer.concat([state, hidden]));
    },
    async show(window) {
      client.MapWindow(window);
      await settled(client);
    },
    async activate(window) {
      const event = Buffer.alloc(32);
      event[0] = CLIENT_MESSAGE;
      event[1] = 32;
      event.writeUInt32LE(window, 4);
      event.writeUInt32LE(await atom('_NET_ACTIVE_WINDOW'), 8);
      event.writeUInt32LE(2, 12);
      await tellWindowManager(event);
    },
    async pointer() {
      const { rootX, rootY, keyMask } = await answerOf<Pointer>((reply) => client.QueryPointer(root, reply));
      return { x: rootX, y: rootY, isPressed: (keyMask & MAIN_BUTTON) !== 0 };
    },
    async pressKey(symbol) {
      const { min_keycode: first, max_keycode: last } = display;
      const keys = await answerOf<number[][]>((reply) => client.GetKeyboardMapping(first, last - first + 1, reply));
      const key = first + keys.findIndex((symbols) => symbols.includes(symbol));
      const xtest = await answerOf<TestExtension>((reply) => client.require('xtest', reply));
      if (key >= first)
        for (const type of [xtest.KeyPress, xtest.KeyRelease]) xtest.FakeInput(type, key, 0, root, 0, 0);
      await settled(client);
    },
    close: () => client.terminate(),
  };
}

const answerOf = <Result>(ask: (reply: Reply<Result>) => void): Promise<Result> =>
  boundedWait(
    new Promise((resolve, reject) => ask((error, result) => (error ? reject(error) : resolve(result)))),
    ANSWER_TIMEOUT_MS,
  );

/** Any question shows that the display has read everything before it. */
const settled = async (client: Client): Promise<void> => {
  await answerOf((reply) => client.GetInputFocus(reply));
};

const bytesOf = (...numbers: number[]): Buffer => Buffer.from(Uint32Array.from(numbers).buffer);
