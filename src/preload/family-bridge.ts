/** The members of a bridge object, made from the table of its family. */
import { channelOf } from '#shared-types/catalogue.ts';
import type { Family, Operation, Stream } from '#shared-types/catalogue.ts';
import type { BridgeOf } from '#shared-types/page-bridge.ts';
import type { HostChannel } from './channel.ts';

/**
 * From the name of a member in the page to the name of its entry in the catalogue.
 */
type Names<Entries> = Record<string, keyof Entries & string>;

/**
 * Every request checks its answer and fails when that has not its form. `settle` may turn failures into answers, as the
 * family's callers expect them.
 */
export function createFamilyBridge<Entries extends Family, const Members extends Names<Entries>>(
  host: HostChannel,
  family: string,
  entries: Entries,
  members: Members,
  settle: (answer: Promise<unknown>) => Promise<unknown> = (answer) => answer,
): BridgeOf<Entries, Members> {
  // The channel follows the entry and not the member: `revealCustomProviderApiKey` of
  // `modelSettings` asks on `modelSettings.revealApiKey`.
  const member = ([name, entryName]: [string, string]) => {
    const entry = entries[entryName]!;
    const channel = channelOf(family, entryName);
    return [
      name,
      entry.kind === 'stream' ? subscription(host, channel, entry) : operation(host, channel, entry, settle),
    ];
  };
  return Object.freeze(Object.fromEntries(Object.entries(members).map(member))) as BridgeOf<Entries, Members>;
}

function operation(
  host: HostChannel,
  channel: string,
  { kind, input, result }: Operation,
  settle: (answer: Promise<unknown>) => Promise<unknown>,
) {
  // An entry without input drops whatever the caller passed, and an absent input sends no value at
  // all rather than one undefined.
  const given = (value: unknown) => (input === undefined || value === undefined ? [] : [value]);
  switch (kind) {
    case 'notice':
      return (value?: unknown) => host.send(channel, ...given(value));
    case 'immediate':
      // `settle` has no part here: a failure or an answer out of form is thrown at the caller.
      return (value?: unknown) => result.parse(host.sendSync(channel, ...given(value)));
    case 'request':
      // Parsing comes before `settle`, which therefore sees failures of the host and of the form
      // alike.
      return (value?: unknown) => settle(host.invoke(channel, ...given(value)).then(result.parse));
  }
}

const subscription =
  (host: HostChannel, channel: string, { payload }: Stream) =>
  (listener: (...pushed: unknown[]) => void) =>
    host.on(channel, (...pushed) => {
      // Without a payload the push must be quite empty; even a single undefined keeps it from the
      // listener.
      if (payload === undefined) {
        if (pushed.length === 0) listener();
        return;
      }
      // A payload out of form is dropped silently, and the listener gets the parsed data, not the
      // raw value.
      const checked = payload.safeParse(pushed[0]);
      if (checked.success) listener(checked.data);
    });
