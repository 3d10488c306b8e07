/*
 * Puts a tray icon and its menu on the session bus as two objects and tells the panels' watcher
 * about them. From then on panels do the asking: they read the properties, fetch the menu's layout
 * and send back events, which end in the `click` of an entry. `setMenu` swaps the entries and
 * announces a new revision, so that panels fetch the layout again. Entries have no lasting
 * identity: an id is a position in the current list.
 */
import { basename, dirname } from 'node:path';
import type { Tray, TrayIcon, TrayMenuItem, TrayOptions } from '../ports.ts';
import { type Bus, type EmitSignal, type ServedMembers, variant } from './bus.ts';

const WATCHER = 'org.kde.StatusNotifierWatcher';
const ITEM = 'org.kde.StatusNotifierItem';
const MENU = 'com.canonical.dbusmenu';
const ITEM_PATH = '/StatusNotifierItem';
const MENU_PATH = '/MenuBar';

/** The icon that panels read from the session bus, with its menu. */
export class LinuxTray implements Tray {
  readonly #bus: Bus;
  readonly #appId: string;

  constructor(bus: Bus, appId: string) {
    this.#bus = bus;
    this.#appId = appId;
  }

  create(options: TrayOptions): TrayIcon {
    const menu = new ServedMenu(options.menu);
    // The caller gets its handle at once while publishing goes on. If publishing fails, the icon
    // stays unseen and `setMenu` still works without effect.
    this.#publish(options, menu).catch(() => {});
    return menu;
  }

  async #publish(options: TrayOptions, menu: ServedMenu): Promise<void> {
    await this.#bus.serve(ITEM_PATH, ITEM, itemMembers(this.#appId, options));
    // Until here `emit` does nothing. A `setMenu` during publishing merely replaces the entries,
    // which is enough because no panel has been told of the menu yet.
    menu.emit = await this.#bus.serve(MENU_PATH, MENU, menu.members);
    const name = `${ITEM}-${process.pid}-1`;
    // Both objects are served before the name is owned and registered, since a panel may read them
    // as soon as it hears of the name.
    await this.#bus.ownName(name);
    const watcher = { destination: WATCHER, path: '/StatusNotifierWatcher', interface: WATCHER };
    const register = (): void => {
      // A failure is dropped: without a watcher nobody can show the icon, and the subscription
      // below registers again once one appears.
      this.#bus.call(watcher, 'RegisterStatusNotifierItem', 's', [name]).catch(() => {});
    };
    const daemon = { path: '/org/freedesktop/DBus', interface: 'org.freedesktop.DBus', firstArgument: WATCHER };
    // Panels come and go, with a new session of the desktop or after a crash.
    await this.#bus.subscribe(daemon, 'NameOwnerChanged', ([, , owner]) => owner && register());
    // Coming after the subscription, this call leaves no gap in which a starting watcher would be
    // missed.
    register();
  }
}

/**
 * Panels look an icon up by name within a theme folder, so the path is split: `/opt/app/tray.png`
 * becomes the name `tray` and the folder `/opt/app`.
 */
function itemMembers(appId: string, { iconPath, toolTip, onDoubleClick }: TrayOptions): ServedMembers {
  const constant = (signature: string, value: unknown) => ({ signature, read: () => value });
  const ignored = { takes: 'ii', call: () => {} };
  return {
    properties: {
      Category: constant('s', 'ApplicationStatus'),
      Id: constant('s', appId),
      Title: constant('s', toolTip),
      Status: constant('s', 'Active'),
      WindowId: constant('i', 0),
      IconName: constant('s', basename(iconPath, '.png')),
      IconThemePath: constant('s', dirname(iconPath)),
      IconPixmap: constant('a(iiay)', []),
      ToolTip: constant('(sa(iiay)ss)', ['', [], toolTip, '']),
      // Panels then open the menu at a single click and call Activate for a double one.
      ItemIsMenu: constant('b', true),
      Menu: constant('o', MENU_PATH),
    },
    methods: {
      Activate: { takes: 'ii', call: onDoubleClick },
      SecondaryActivate: ignored,
      ContextMenu: ignored,
      Scroll: { takes: 'is', call: () => {} },
    },
  };
}

/** The menu as panels read it: entry 0 is the menu itself, the others follow from 1. */
class ServedMenu implements TrayIcon {
  emit: EmitSignal = () => {};
  #items: readonly TrayMenuItem[];
  #revision = 1;

  constructor(items: readonly TrayMenuItem[]) {
    this.#items = items;
  }

  setMenu(items: readonly TrayMenuItem[]): void {
    this.#items = items;
    // The revision is raised before it is sent, so the first change announces 2 and `GetLayout`
    // then answers the same number. The 0 names the root: the whole menu is to be read again.
    this.emit('LayoutUpdated', ++this.#revision, 0);
  }

  readonly members: ServedMembers = {
    properties: {
      Version: { signature: 'u', read: () => 3 },
      TextDirection: { signature: 's', read: () => 'ltr' },
      Status: { signature: 's', read: () => 'normal' },
      IconThemePath: { signature: 'as', read: () => [] },
    },
    methods: {
      GetLayout: {
        takes: 'iias',
        gives: 'u(ia{sv}av)',
        // Only the parent counts. The depth and the property names that a panel also sends are
        // ignored, and it gets everything below that parent.
        call: (parent: number) => [this.#revision, this.#layout(parent)],
      },
      GetGroupProperties: {
        takes: 'aias',
        gives: 'a(ia{sv})',
        call: (ids: number[]) => this.#known(ids).map((id) => [id, this.#properties(id)]),
      },
      GetProperty: {
        takes: 'is',
        gives: 'v',
        call: (id: number, name: string) => this.#properties(id)[name] ?? variant('s', ''),
      },
      Event: { takes: 'isvu', call: (id: number, event: string) => this.#receive(id, event) },
      EventGroup: {
        takes: 'a(isvu)',
        gives: 'ai',
        call: (events: [number, string][]) => {
          for (const [id, event] of events) this.#receive(id, event);
          return [];
        },
      },
      AboutToShow: { takes: 'i', gives: 'b', call: () => false },
      AboutToShowGroup: { takes: 'ai', gives: 'aiai', call: () => [[], []] },
    },
    signals: { LayoutUpdated: 'ui' },
  };

  /**
   * The recursion ends after one step, as only entry 0 has children. With two entries,
   * `#layout(0)` holds the layouts of 1 and 2, each with an empty list of its own.
   */
  #layout(parent: number): unknown {
    const children = parent === 0 ? this.#items.map((_, index) => this.#layout(index + 1)) : [];
    return [parent, this.#properties(parent), children.map((child) => variant('(ia{sv}av)', child))];
  }

  /** All entries when none is named. */
  #known(ids: readonly number[]): number[] {
    const all = [0, ...this.#items.map((_, index) => index + 1)];
    // Unknown ids drop out and the menu's order wins: with three entries, `[3, 1, 9]` gives `[1,
    // 3]`.
    return ids.length > 0 ? all.filter((id) => ids.includes(id)) : all;
  }

  #properties(id: number): Record<string, unknown> {
    if (id === 0) return { 'children-display': variant('s', 'submenu') };
    // Ids run one ahead of the array, so id 3 reads index 2. An id past the end is described as a
    // separator, which nobody can click.
    const item = this.#items[id - 1];
    if (!item || item === 'separator') return { type: variant('s', 'separator') };
    // A single underscore would mark a letter as the entry's key.
    return { label: variant('s', item.label.replaceAll('_', '__')), enabled: variant('b', item.enabled) };
  }

  #receive(id: number, event: string): void {
    const item = this.#items[id - 1];
    // The state is checked again here, because a panel may send a click from a layout it read
    // before the entry was disabled. Id 0 looks up index -1, finds nothing and is ignored.
    if (event === 'clicked' && item && item !== 'separator' && item.enabled) item.click();
  }
}
