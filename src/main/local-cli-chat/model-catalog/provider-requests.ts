/** What the host itself asks of a user's provider: which models it has and which protocol it speaks. */
import { type Clock, systemClock } from '#app-shared/base/clock.ts';
import { cutUnits } from '#app-shared/base/text.ts';
import type { DiscoveredModel, ProviderWireProtocol } from '#shared-types/model-catalog.ts';
import { DownloadError, readBody } from '../../kit/download.ts';
import { ModelCatalogError } from './model-catalog-error.ts';
import { connectionTo, modelsEndpointOf, type ProviderConnection } from './provider-connection.ts';

/**
 * Without a clock, withinLimit falls back to systemClock; tests or callers that pass one control
 * both the time limits and the head starts.
 */
export interface ProviderAccess {
  readonly fetch: typeof fetch;
  readonly clock?: Clock;
}

export interface ProviderAddress {
  readonly baseUrl: string;
  readonly apiKey: string;
  /** Raised when the sign-in ends for which this is asked. */
  readonly signal: AbortSignal;
}

/**
 * Applies to model lists and probe answers alike, since both are read through jsonIn. Discovery
 * reports an excess under its own code; a probe counts it as an improper answer.
 */
const MAXIMUM_BODY_BYTES = 1024 * 1024;
/**
 * Counts the models kept, not the entries read: skipped and repeated entries do not use it up.
 */
const MAXIMUM_MODELS = 1000;
const DISCOVERY_MS = 15_000;
/**
 * Shared by all three probes, head starts included. The last one begins after 4 s at the latest,
 * which leaves it 26 s.
 */
const PROBE_MS = 30_000;
/** What a protocol is ahead of the next one. */
const HEAD_START_MS = 2_000;
const PROMPT = 'Reply with OK.';

// ---- Which models ----

export function discoverProviderModels(
  address: ProviderAddress,
  access: ProviderAccess,
): Promise<Pick<DiscoveredModel, 'modelId' | 'displayName'>[]> {
  const { baseUrl, apiKey } = address;
  // Which protocol the provider speaks is not known yet.
  const headers = { accept: 'application/json', ...bearer(apiKey), ...anthropicKey(apiKey) };
  return withinLimit(DISCOVERY_MS, address, access, async (signal) => {
    try {
      // A redirect makes fetch reject, so the key is not carried on to another address; the caller
      // sees a retryable model_discovery_failed.
      const options: RequestInit = { headers, signal, redirect: 'error', cache: 'no-store' };
      const response = await access.fetch(modelsEndpointOf(baseUrl), options);
      return modelsIn(await jsonIn(response));
    } catch (failure) {
      // Errors that already have a code pass unchanged, so this test must come before the general
      // case. SyntaxError comes from JSON.parse; what is left, such as a network failure or the
      // time limit, counts as retryable.
      if (failure instanceof ModelCatalogError) throw failure;
      if (failure instanceof SyntaxError) throw new ModelCatalogError('model_discovery_invalid_response');
      if (failure instanceof DownloadError) throw new ModelCatalogError('model_discovery_response_too_large');
      throw new ModelCatalogError('model_discovery_failed', { retryable: true, cause: failure });
    }
  });
}

async function jsonIn(response: Response): Promise<unknown> {
  if (response.ok) return JSON.parse((await readBody(response, MAXIMUM_BODY_BYTES)).toString());
  // The body of a refusal is not read, so it is cancelled to let go of the connection.
  await response.body?.cancel();
  const { status } = response;
  // Kept apart from other failures because detectProviderProtocol weighs a refused key
  // differently, by way of isRefusedKey.
  if (status === 401 || status === 403) throw new ModelCatalogError('model_discovery_authentication_failed');
  throw new ModelCatalogError(
    status === 404 || status === 405 ? 'model_discovery_unsupported' : 'model_discovery_failed',
  );
}

type Listing = Record<string, unknown>;

function modelsIn(answer: unknown): Pick<DiscoveredModel, 'modelId' | 'displayName'>[] {
  // Object() turns null or a primitive into an object, so taking it apart cannot throw; such an
  // answer then fails for want of a list.
  const { data, models } = Object(answer) as Listing;
  // Accepts a bare array, { data: [...] } or { models: [...] }, in that order. An empty array
  // counts as a list and gives no models.
  const list = [answer, data, models].find((value) => Array.isArray(value));
  if (!list) throw new ModelCatalogError('model_discovery_invalid_response');

  const found = new Map<string, string>();
  // Holds names in lower case, so that two names differing only in case count as the same.
  const names = new Set<string>();
  for (const entry of list as unknown[]) {
    const { id, modelId: otherId, model, name, display_name, displayName } = Object(entry) as Listing;
    const modelId = firstText(id, otherId, model, name);
    // The first entry with an id wins, and later ones with the same id are dropped. An id over 255
    // units is skipped rather than cut, because a cut id would name no model.
    if (!modelId || modelId.length > 255 || found.has(modelId)) continue;
    // Falls back to the id when the entry has no name. Two models both called "Fast" become "Fast"
    // and "Fast (2)".
    const unique = uniqueName(firstText(display_name, displayName, name) || modelId, names);
    names.add(unique.toLowerCase());
    found.set(modelId, unique);
    if (found.size === MAXIMUM_MODELS) break;
  }
  return Array.from(found, ([modelId, displayName]) => ({ modelId, displayName }));
}

const firstText = (...values: unknown[]): string =>
  values.find((value): value is string => typeof value === 'string' && value !== '')?.trim() ?? '';

function uniqueName(name: string, taken: ReadonlySet<string>): string {
  for (let count = 1; ; count++) {
    const ending = count === 1 ? '' : ` (${count})`;
    // The name is cut to make room for the ending, so the number survives: for " (2)", 4 units
    // long, the name gets 96 of the 100.
    const candidate = cutUnits(name, 100 - ending.length) + ending;
    if (!taken.has(candidate.toLowerCase())) return candidate;
  }
}

// ---- Which protocol ----

export interface ProbeTarget extends ProviderAddress {
  readonly modelId: string;
}

/** The first protocol that is answered properly. */
export function detectProviderProtocol(target: ProbeTarget, access: ProviderAccess): Promise<ProviderConnection> {
  const protocols: ProviderWireProtocol[] = ['anthropic_messages', 'openai_responses', 'openai_chat_completions'];
  return withinLimit(PROBE_MS, target, access, async (signal, clock) => {
    // One gate per protocol, opened by its timer or by the failure of the protocol before it,
    // whichever comes first. Resolving a gate twice has no effect.
    const turns = protocols.map(() => Promise.withResolvers<void>());
    // The places 0, 1 and 2 give waits of 0, 2000 and 4000 ms, so the order of the protocols is
    // also their order of preference.
    const timers = turns.map(({ resolve }, place) => clock.after(place * HEAD_START_MS, resolve));
    const probes = protocols.map(async (protocol, place) => {
      await turns[place]?.promise;
      try {
        return await probe(protocol, target, signal, access);
      } catch (failure) {
        // A failure at 300 ms starts the next protocol then instead of at 2000 ms. After the last
        // one there is no gate, hence the optional call.
        turns[place + 1]?.resolve();
        throw failure;
      }
    });
    try {
      // Settles with the first probe that succeeds and rejects only when all have failed.
      return await Promise.any(probes);
    } catch (failure) {
      const { errors } = failure as AggregateError;
      // Protocols send the key in different headers, so one refusal may only mean the wrong
      // header. A refused key is reported only if every probe met one; refused, improper, refused
      // gives the improper answer's error.
      throw errors.find((error) => !isRefusedKey(error)) ?? errors[0];
    } finally {
      // Stops gates that have not opened yet. Probes still in flight are aborted by withinLimit
      // once this work has settled.
      for (const cancel of timers) cancel();
    }
  });
}

export async function testProviderProtocol(
  target: ProbeTarget,
  protocol: ProviderWireProtocol,
  access: ProviderAccess,
): Promise<void> {
  // Tries just the one protocol and drops the connection; resolving is the whole answer, and any
  // failure rejects.
  await withinLimit(PROBE_MS, target, access, (signal) => probe(protocol, target, signal, access));
}

const isRefusedKey = (failure: unknown): boolean =>
  failure instanceof ModelCatalogError && failure.errorInfo.code === 'model_discovery_authentication_failed';

async function probe(
  protocol: ProviderWireProtocol,
  { baseUrl, apiKey, modelId }: ProbeTarget,
  signal: AbortSignal,
  { fetch }: ProviderAccess,
): Promise<ProviderConnection> {
  const { credential, question, isAnswer } = WIRES[protocol];
  const connection = connectionTo(baseUrl, protocol);
  try {
    const response = await fetch(connection.inferenceEndpoint, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...credential(apiKey) },
      body: JSON.stringify({ model: modelId, stream: false, ...question }),
      redirect: 'error',
      signal,
    });
    const answer = Object(await jsonIn(response)) as Listing;
    // A successful status is not enough: the answer must have the shape of this protocol.
    // Otherwise control falls through to the error at the end.
    if (isAnswer(answer, Object(answer.usage) as Listing)) return connection;
  } catch (failure) {
    // Timeouts, network failures and other statuses all become the same detection error; only a
    // refused key keeps its own code.
    if (isRefusedKey(failure)) throw failure;
  }
  throw new ModelCatalogError('provider_protocol_detection_failed');
}

type Credential = (apiKey: string) => Record<string, string>;
const bearer: Credential = (apiKey) => ({ authorization: `Bearer ${apiKey}` });
const anthropicKey: Credential = (apiKey) => ({ 'x-api-key': apiKey, 'anthropic-version': '2023-06-01' });

/**
 * What sets one protocol apart in a probe: its headers, the fields it adds to the shared model and
 * stream, and the test of its answer.
 */
interface Wire {
  readonly credential: Credential;
  readonly question: object;
  isAnswer(answer: Listing, usage: Listing): boolean;
}

/**
 * Zero passes; a missing, negative or fractional count does not.
 */
const isCount = (value: unknown): boolean => Number.isInteger(value) && (value as number) >= 0;
const messages = [{ role: 'user', content: PROMPT }];

const WIRES: Record<ProviderWireProtocol, Wire> = {
  anthropic_messages: {
    credential: anthropicKey,
    question: { messages, max_tokens: 16 },
    isAnswer: ({ type, content }, usage) =>
      type === 'message' && Array.isArray(content) && isCount(usage.input_tokens) && isCount(usage.output_tokens),
  },
  openai_responses: {
    credential: bearer,
    question: { instructions: PROMPT, input: PROMPT, max_output_tokens: 16, store: false },
    // Looks at the answer's own usage, because the second argument has been through Object() and
    // would be an object even where usage is missing.
    isAnswer: ({ object, output, usage }) => object === 'response' && Array.isArray(output) && isRecord(usage),
  },
  openai_chat_completions: {
    credential: bearer,
    question: { messages, max_tokens: 16 },
    isAnswer: ({ object, choices, usage }) => object === 'chat.completion' && Array.isArray(choices) && isRecord(usage),
  },
};

const isRecord = (value: unknown): boolean => typeof value === 'object' && value !== null;

/** Lists of keys show them shortened, with signs that no request can carry. */
const isKey = (text: string): boolean => /^[\x20-\x7e\x80-\xff]*$/.test(text);

/** Whatever was asked ends with the work, after `ms`, or with the sign-in. */
async function withinLimit<T>(
  ms: number,
  { signal, apiKey }: ProviderAddress,
  { clock = systemClock }: ProviderAccess,
  work: (signal: AbortSignal, clock: Clock) => Promise<T>,
): Promise<T> {
  // Tested before any request: a header value with a character above U+00FF makes fetch throw a
  // TypeError, which discovery would report as retryable.
  if (!isKey(apiKey)) throw new ModelCatalogError('model_discovery_authentication_failed');
  const end = new AbortController();
  const cancel = clock.after(ms, () => end.abort());
  try {
    return await work(AbortSignal.any([signal, end.signal]), clock);
  } catch (failure) {
    // Only the sign-in's own signal is asked, so running out of time keeps the error that the work
    // gave it.
    throw signal.aborted ? new ModelCatalogError('authentication_required') : failure;
  } finally {
    cancel();
    // Runs after success too, which ends requests that the work left open, such as the probes that
    // lost.
    end.abort();
  }
}
