/*
 * Speaks D-Bus for the Linux services over one connection per Bus object. The first use connects
 * and later uses share that promise, so calls, subscriptions and served objects travel over the
 * same link. Incoming signals are filtered here by path, interface, member and, if wanted, first
 * argument before a listener hears them. Objects of ours are described by plain records, which are
 * turned into an interface class for the library. Serve an object before owning the name under
 * which others look for it.
 */
import { type EventEmitter, once } from 'node:events';
import * as dbus from '@jellybrick/dbus-next';
import { boundedWait } from '#app-shared/base/clock.ts';

const CONNECT_LIMIT_MS = 3000;
const CALL_LIMIT_MS = 5000;

export interface BusObject {
  readonly destination: string;
  readonly path: string;
  readonly interface: string;
}

export interface SignalSource {
  readonly path: string;
  readonly interface: string;
  /** Only signals whose first argument is this text. */
  readonly firstArgument?: string;
}

/** What others may call on an object of ours. */
export interface ServedMembers {
  /**
   * The function runs anew whenever the property is asked for, so it can answer with current
   * state.
   */
  readonly properties?: Readonly<Record<string, { signature: string; read(): unknown }>>;
  /**
   * Signatures are D-Bus type strings; one that is left out counts as empty, meaning no arguments
   * or no result. The never[] lets a handler declare its own parameter types.
   */
  readonly methods?: Readonly<Record<string, { takes?: string; gives?: string; call(...args: never[]): unknown }>>;
  /**
   * From the name of a signal to the signature of its values.
   */
  readonly signals?: Readonly<Record<string, string>>;
}

export type EmitSignal = (signal: string, ...values: unknown[]) => void;

/** One of the desktop's message buses. It is joined at the first use; without an address every use fails at once. */
export class Bus {
  readonly #address: string | undefined;
  /**
   * Shared by all uses, so that several first calls at once still make one connection. Empty
   * before the first use, after a failed attempt and after close.
   */
  #connecting: Promise<dbus.MessageBus> | undefined;

  constructor(address: string | undefined) {
    this.#address = address;
  }

  /**
   * Tells whether an address was given, not whether a bus answers there.
   */
  get isPresent(): boolean {
    return this.#address !== undefined;
  }

  /**
   * The signature must describe the body, as 's' does for [rule] below. Answers the values of the
   * reply, or an empty list when there is no reply.
   */
  async call(
    { destination, path, interface: interfaceName }: BusObject,
    member: string,
    signature = '',
    body: unknown[] = [],
    limitMs = CALL_LIMIT_MS,
  ): Promise<unknown[]> {
    const connection = await this.#connection();
    const message = new dbus.Message({ destination, path, interface: interfaceName, member, signature, body });
    // The limit covers the reply alone; joining the bus has a limit of its own.
    const reply = await boundedWait(connection.call(message), limitMs);
    return reply?.body ?? [];
  }

  /** Answers the function that ends the subscription. */
  async subscribe(
    { path, interface: interfaceName, firstArgument }: SignalSource,
    member: string,
    listener: (body: unknown[]) => void,
  ): Promise<() => void> {
    const connection = await this.#connection();
    const receive = (message: dbus.Message): void => {
      // The connection hands over its whole traffic, replies and the signals of other
      // subscriptions included, so the match is repeated here.
      const matches =
        message.type === dbus.MessageType.SIGNAL &&
        message.path === path &&
        message.interface === interfaceName &&
        message.member === member &&
        (firstArgument === undefined || message.body[0] === firstArgument);
      if (matches) listener(message.body);
    };
    const argument = firstArgument === undefined ? '' : `,arg0='${firstArgument}'`;
    const rule = `type='signal',path='${path}',interface='${interfaceName}',member='${member}'${argument}`;
    // Listening starts before the bus knows the rule, so a signal that follows at once is not
    // lost.
    connection.on('message', receive);
    await this.call(BUS_DAEMON, 'AddMatch', 's', [rule]);
    return () => {
      connection.off('message', receive);
      // The listener is already off, so a failure here changes nothing for the caller and is
      // swallowed.
      this.call(BUS_DAEMON, 'RemoveMatch', 's', [rule]).catch(() => {});
    };
  }

  /**
   * Makes the object reachable under the unique name at once; a well-known name needs ownName as
   * well. The answered function looks up the signature of a signal in the same record, so a signal
   * must be declared there.
   */
  async serve(path: string, name: string, members: ServedMembers): Promise<EmitSignal> {
    const connection = await this.#connection();
    connection.export(path, servedInterface(name, members));
    return (signal, ...values) => {
      connection.send(dbus.Message.newSignal(path, name, signal, members.signals?.[signal], values));
    };
  }

  async ownName(name: string): Promise<void> {
    await boundedWait((await this.#connection()).requestName(name), CALL_LIMIT_MS);
  }

  /** The address that others on the bus see, such as ":1.42". */
  async uniqueName(): Promise<string> {
    return (await this.#connection()).name ?? '';
  }

  async close(): Promise<void> {
    // Waits for an attempt that is still running, so that its connection does not outlive the
    // close. A bus that was never used has nothing to end.
    const connection = await this.#connecting?.catch(() => undefined);
    // A later use would connect anew.
    this.#connecting = undefined;
    connection?.disconnect();
  }

  #connection(): Promise<dbus.MessageBus> {
    if (this.#address === undefined) return Promise.reject(new Error('there is no such bus'));
    this.#connecting ??= connect(this.#address).catch((error: unknown) => {
      // Forgets the failed attempt, so the next use tries again instead of getting the old error.
      this.#connecting = undefined;
      throw error;
    });
    return this.#connecting;
  }
}

export const variant = (signature: string, value: unknown): dbus.Variant => new dbus.Variant(signature, value);

/**
 * Unwraps one level and lets a plain value pass, so callers need not know whether the value came
 * wrapped.
 */
export const variantValue = (value: unknown): unknown => (value instanceof dbus.Variant ? value.value : value);

const BUS_DAEMON: BusObject = {
  destination: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
};

async function connect(address: string): Promise<dbus.MessageBus> {
  // Serves for the system bus too, since the address decides which bus is joined.
  const connection = dbus.sessionBus({ busAddress: address });
  // A bus that goes away later shows in the calls that get no answer.
  const events: EventEmitter = connection;
  // Node throws when an 'error' event has no listener, which would end the program.
  events.on('error', () => {});
  try {
    // Also rejects when an 'error' event comes before 'connect'.
    await boundedWait(once(events, 'connect'), CONNECT_LIMIT_MS);
    return connection;
  } catch (error) {
    // Ends the half-made connection, which nobody else holds.
    connection.disconnect();
    throw error;
  }
}

/**
 * Makes a new class per call, because members are configured on the class and two served objects
 * must not share them.
 */
function servedInterface(name: string, { properties = {}, methods = {}, signals = {} }: ServedMembers) {
  class Served extends dbus.interface.Interface {
    constructor() {
      super(name);
      // The library declares these as own empty fields, which would hide the configured ones of the class.
      delete this.$properties;
      delete this.$methods;
      delete this.$signals;
    }
  }
  const calls = mapValues(methods, ({ call }) => call);
  // Signal members do nothing when called; signals leave through the function that serve answers.
  Object.assign(
    Served.prototype,
    calls,
    mapValues(signals, () => () => {}),
  );
  for (const [member, { read }] of Object.entries(properties)) {
    Object.defineProperty(Served.prototype, member, { get: read });
  }
  Served.configureMembers({
    properties: mapValues(properties, ({ signature }) => ({ signature, access: dbus.interface.ACCESS_READ })),
    methods: mapValues(methods, ({ takes = '', gives = '' }) => ({ inSignature: takes, outSignature: gives })),
    signals: mapValues(signals, (signature) => ({ signature })),
  });
  return new Served();
}

const mapValues = <Value, Result>(record: Readonly<Record<string, Value>>, map: (value: Value) => Result) =>
  Object.fromEntries(Object.entries(record).map(([key, value]) => [key, map(value)]));
