/*
 * Shows notices by calling `Notify` on the notification server over the bus and turns the server's
 * signals back into events on the notice. The first notice makes the connection, which asks for
 * the server's capabilities and listens for clicks and closings; later ones wait for the same
 * promise. The id that `Notify` answers ties the two directions together: it leads from a signal
 * to its notice until the server reports the notice closed.
 */
import { SystemNotice } from '../notice.ts';
import type { Notice, Notices, NoticeText } from '../ports.ts';
import { type Bus, variant } from './bus.ts';

const NOTIFICATIONS = 'org.freedesktop.Notifications';
const SERVER = { destination: NOTIFICATIONS, path: '/org/freedesktop/Notifications', interface: NOTIFICATIONS };
const DEFAULT_TIME = -1;

/** Notices through the desktop's notification server. */
export class LinuxNotices implements Notices {
  readonly #bus: Bus;
  readonly #appId: string;
  readonly #appName: string;
  readonly #shown = new Map<unknown, SystemNotice>();
  #server: Promise<{ readsMarkup: boolean }> | undefined;

  constructor(bus: Bus, appId: string, appName: string) {
    this.#bus = bus;
    this.#appId = appId;
    this.#appName = appName;
  }

  isSupported(): boolean {
    return this.#bus.isPresent;
  }

  create(text: NoticeText): Notice {
    return new SystemNotice((notice) => this.#show(notice, text));
  }

  async #show(notice: SystemNotice, { title, body }: NoticeText): Promise<void> {
    // The promise is kept, not its result, so notices shown at the same moment share one attempt.
    // A failed attempt clears the field: this notice fails, and the next one connects anew.
    this.#server ??= this.#connect().catch((error: unknown) => {
      this.#server = undefined;
      throw error;
    });
    const { readsMarkup } = await this.#server;
    const shownBody = readsMarkup ? escapeMarkup(body) : body;
    // Actions come as pairs of key and label. The key `default` stands for a click on the notice
    // itself, which the server reports as `ActionInvoked`.
    const actions = ['default', ''];
    const hints = { 'desktop-entry': variant('s', this.#appId) };
    // The 0 replaces no earlier notice, so the server gives a new id; the time of -1 leaves it to
    // the server how long the notice stays.
    const values = [this.#appName, 0, '', title, shownBody, actions, hints, DEFAULT_TIME];
    const [id] = await this.#bus.call(SERVER, 'Notify', 'susssasa{sv}i', values);
    this.#shown.set(id, notice);
    notice.emit('shown');
  }

  async #connect(): Promise<{ readsMarkup: boolean }> {
    const [capabilities] = await this.#bus.call(SERVER, 'GetCapabilities');
    // A busy program reads a click together with the answer that gives the notice its id.
    const listen = (signal: string, hear: (id: unknown) => void) =>
      this.#bus.subscribe(SERVER, signal, ([id]) => void setImmediate(hear, id));
    await listen('ActionInvoked', (id) => this.#shown.get(id)?.emit('click'));
    await listen('NotificationClosed', (id) => {
      this.#shown.get(id)?.emit('close');
      this.#shown.delete(id);
    });
    return { readsMarkup: Array.isArray(capabilities) && capabilities.includes('body-markup') };
  }
}

/**
 * The ampersand goes first: done last, it would turn the `&lt;` made from `<` into `&amp;lt;`.
 */
const escapeMarkup = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
