/*
 * Fetches the program's encryption key from the Secret Service on the bus, or makes one and stores
 * it there when none is found. `loadKey` opens a session, gets the default collection ready and
 * unlocked, and only then searches for the item. Creating and unlocking may need the user's
 * consent: the service then answers the path of a prompt, which `#ask` starts and waits for, while
 * the path `/` means that nothing has to be asked.
 */
import { type KeyKeeper, newKey } from '../kept-key-secrets.ts';
import { type Bus, variant, variantValue } from './bus.ts';

const DESTINATION = 'org.freedesktop.secrets';
const SERVICE = 'org.freedesktop.Secret.Service';
const ITEM = 'org.freedesktop.Secret.Item';
const COLLECTION = 'org.freedesktop.Secret.Collection';
const PROMPT = 'org.freedesktop.Secret.Prompt';
const NO_OBJECT = '/';
/** The service may be started by the first call. */
const CALL_LIMIT_MS = 25_000;

/** Keeps the program's key in the user's key ring. */
export class SecretServiceKeeper implements KeyKeeper {
  readonly backend = 'secret_service';
  readonly #bus: Bus;
  readonly #label: string;
  readonly #attributes: Readonly<Record<string, string>>;

  constructor(bus: Bus, appId: string, appName: string) {
    this.#bus = bus;
    this.#label = `${appName} encryption key`;
    // The item is found by these attributes alone. With other values here a key stored earlier
    // would no longer be found, and a new one would take its place.
    this.#attributes = { application: appId, kind: 'encryption-key' };
  }

  async loadKey(): Promise<Buffer> {
    // The `plain` algorithm agrees on no session key, so a secret's parameters stay empty and its
    // value is the key itself.
    const [, session] = await this.#callService('OpenSession', 'sv', ['plain', variant('s', '')]);
    const collection = await this.#openCollection();
    const item = await this.#findItem();
    if (item) {
      const [secret] = await this.#call(item, ITEM, 'GetSecret', 'o', [session]);
      // A secret is made of session, parameters, value and content type; index 2 is the value.
      return Buffer.from((secret as [string, Buffer, Buffer, string])[2]);
    }
    const key = newKey();
    const properties = {
      [`${ITEM}.Label`]: variant('s', this.#label),
      [`${ITEM}.Attributes`]: variant('a{ss}', this.#attributes),
    };
    const secret = [session, Buffer.alloc(0), key, 'application/octet-stream'];
    const [, prompt] = await this.#call(collection, COLLECTION, 'CreateItem', 'a{sv}(oayays)b', [
      properties,
      secret,
      false,
    ]);
    // The key is handed out only after the prompt has ended well. If the user refuses, this
    // throws, and nothing gets encrypted with a key that was not kept.
    await this.#ask(prompt);
    return key;
  }

  /** Some services hide the items of a locked collection: it is unlocked before an item counts as missing. */
  async #openCollection(): Promise<string> {
    const [found] = await this.#callService('ReadAlias', 's', ['default']);
    if (found !== NO_OBJECT) {
      await this.#unlock([String(found)]);
      return String(found);
    }
    const properties = { [`${COLLECTION}.Label`]: variant('s', 'Default') };
    const [created, prompt] = await this.#callService('CreateCollection', 'a{sv}s', [properties, 'default']);
    const result = await this.#ask(prompt);
    // A collection that needs a prompt has no path yet: `created` is then `/`, and the real path
    // arrives as the prompt's result.
    return String(created === NO_OBJECT ? result : created);
  }

  async #findItem(): Promise<string | undefined> {
    // The answer holds two lists of paths, unlocked items and locked ones. An unlocked match is
    // preferred since it needs no prompt; a locked one keeps its path and is unlocked before
    // `loadKey` reads it.
    const [unlocked, locked] = (await this.#callService('SearchItems', 'a{ss}', [this.#attributes])) as string[][];
    if (unlocked?.[0]) return unlocked[0];
    if (locked?.[0]) await this.#unlock([locked[0]]);
    return locked?.[0];
  }

  async #unlock(objects: string[]): Promise<void> {
    const [, prompt] = await this.#callService('Unlock', 'ao', [objects]);
    await this.#ask(prompt);
  }

  /** Lets the service ask the user, for as long as that takes. Fails when the user refuses. */
  async #ask(prompt: unknown): Promise<unknown> {
    if (prompt === NO_OBJECT) return undefined;
    const path = String(prompt);
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    // Listening starts before `Prompt` is called, or a quick `Completed` could be missed and the
    // wait would never end.
    const unsubscribe = await this.#bus.subscribe({ path, interface: PROMPT }, 'Completed', ([dismissed, result]) =>
      dismissed ? reject(new Error('the key ring stays locked')) : resolve(variantValue(result)),
    );
    try {
      // `CALL_LIMIT_MS` bounds only the call that opens the prompt, not the user's answer. Waiting
      // for both together makes a failed call reject at once instead of leaving `promise` pending.
      const [result] = await Promise.all([promise, this.#call(path, PROMPT, 'Prompt', 's', [''])]);
      return result;
    } finally {
      unsubscribe();
    }
  }

  #callService(member: string, signature: string, body: unknown[]): Promise<unknown[]> {
    return this.#call('/org/freedesktop/secrets', SERVICE, member, signature, body);
  }

  #call(path: string, interfaceName: string, member: string, signature: string, body: unknown[]): Promise<unknown[]> {
    const target = { destination: DESTINATION, path, interface: interfaceName };
    return this.#bus.call(target, member, signature, body, CALL_LIMIT_MS);
  }
}
