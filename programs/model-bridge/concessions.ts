import { BoundedMap } from '#app-shared/base/bounded-map.ts';
import type { Refusal } from './failures.ts';

export type Body = Record<string, unknown>;

interface Concession {
  /** The member of the request that a provider objects to. */
  member: string;
  /** Its words for that, where the member's name alone does not tell. */
  refused?: RegExp;
  /** What is sent instead; nothing when absent. */
  instead?: (value: unknown) => Body;
}

const lowerEffort = (value: unknown): unknown => (value === 'xhigh' ? 'high' : value);

/** Providers of one protocol differ in what they take. Special cases stand before the general ones. */
const CONCESSIONS: readonly Concession[] = [
  {
    member: 'max_tokens',
    refused: /use '?max_completion_tokens/i,
    instead: (max_completion_tokens) => ({ max_completion_tokens }),
  },
  { member: 'max_tokens' },
  { member: 'max_completion_tokens' },
  { member: 'max_output_tokens' },
  { member: 'reasoning_effort', refused: /xhigh/, instead: (effort) => ({ reasoning_effort: lowerEffort(effort) }) },
  { member: 'reasoning_effort' },
  {
    member: 'reasoning',
    refused: /xhigh/,
    instead: (value) => ({ reasoning: { ...(value as Body), effort: lowerEffort((value as Body)['effort']) } }),
  },
  {
    member: 'reasoning',
    refused: /reasoning[._]summar/i,
    instead: (value) => ({ reasoning: { ...(value as Body), summary: undefined } }),
  },
  { member: 'reasoning' },
  { member: 'include', refused: /['"`]include\b|encrypted content/i },
  { member: 'stream_options' },
  { member: 'response_format' },
  { member: 'text' },
  { member: 'temperature' },
  { member: 'store' },
];

/** Remembers for each provider and model what had to be left out, so that only the first request pays for it. */
export class Concessions {
  readonly #made = new BoundedMap<string, Set<Concession>>({ entries: 200 });

  apply(key: string, body: Body): Body {
    return [...(this.#made.get(key) ?? [])].reduce(concede, body);
  }

  /** Whether another try is worth it: the provider objects to something that the request can do without. */
  learn(key: string, body: Body, { message, parameter }: Refusal): boolean {
    const made = this.#made.get(key) ?? new Set();
    const said = parameter ? `'${parameter}' ${message}` : message;
    const next = CONCESSIONS.find(
      (concession) => !made.has(concession) && concession.member in body && objects(concession, said),
    );
    if (!next) return false;
    this.#made.set(key, made.add(next));
    return true;
  }
}

function concede(body: Body, { member, instead }: Concession): Body {
  if (!(member in body)) return body;
  const { [member]: value, ...rest } = body;
  return { ...rest, ...instead?.(value) };
}

/** Names that are common words count only in quotes: "text" is in many messages. */
function objects({ member, refused }: Concession, said: string): boolean {
  if (refused) return refused.test(said);
  return new RegExp(member.includes('_') ? `\\b${member}\\b` : `['"\`]${member}\\b`).test(said);
}
