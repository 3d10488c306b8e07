/** How fast the records of the local chat are checked, against the same records written for `zod` and `ajv`. */
import { Ajv } from 'ajv';
import { z } from 'zod';
import { unifiedEventCodec, workspaceSnapshotResultCodec } from '#shared-types/local-cli-chat/codecs.ts';
import { ableAgent, workingSession } from '#shared-types/local-cli-chat/testing.ts';
import type { Report } from './report.ts';
import type { RuntimeSnapshot, UnifiedContentItem, UnifiedEvent } from '#shared-types/local-cli-chat/codecs.ts';

const session = { vendorType: 'claude_code', nativeSessionId: '0d9ad0f5-7a1c-4c5e-9d4e-6f1f8a8b2c11' } as const;

/**
 * Even indexes give assistant messages and odd ones tool calls, so the 200 items of the snapshot
 * are 100 of each, and itemAt(1) is a tool call.
 */
const itemAt = (index: number): UnifiedContentItem => {
  const common = { itemId: `item-${index}`, turnId: 'turn-1', status: 'completed', actor: 'main_agent' } as const;
  if (index % 2 === 0) {
    const parts = [{ type: 'text', text: 'The parser reads one line at a time. '.repeat(5) }] as const;
    // The constant above is a readonly tuple; spreading it gives the ordinary array that the item
    // type asks for.
    return { ...common, type: 'assistant_message', parts: [...parts], stage: 'progress' };
  }
  return {
    ...common,
    type: 'tool_call',
    callId: `call-${index}`,
    toolName: 'Read',
    category: 'file_read',
    inputSummary: 'src/parser.ts',
    outputSummary: 'export function parse(line: string) {}\n'.repeat(10),
    durationMs: 12.5,
  };
};

/**
 * Shared by both event samples. Its fields must agree with eventBase below, because the strict zod
 * objects refuse a key they do not know.
 */
const runtimeEvent = { schemaVersion: 1, revision: 41, session, runtimeInstanceId: 'runtime-1', sequence: 7 } as const;
const textEvent: UnifiedEvent = {
  ...runtimeEvent,
  type: 'item.delta',
  turnId: 'turn-1',
  itemId: 'item-1',
  delta: { kind: 'text', text: 'The parser ' },
};
const itemEvent: UnifiedEvent = { ...runtimeEvent, type: 'item.completed', turnId: 'turn-1', item: itemAt(1) };

/**
 * workingSession comes first, so that the session, the instance and the long turn given here
 * replace its own.
 */
const runtime: RuntimeSnapshot = {
  ...workingSession,
  session,
  runtimeInstanceId: 'runtime-1',
  currentTurn: {
    turnId: 'turn-1',
    status: 'running',
    itemsView: 'full',
    items: Array.from({ length: 200 }, (_, index) => itemAt(index)),
  },
};
const snapshotAnswer = {
  ok: true,
  data: {
    schemaVersion: 1,
    revision: 41,
    drafts: [],
    runtimes: [runtime],
    capabilities: { claude_code: ableAgent, codex: ableAgent },
    unread: { revision: 3, sessions: [] },
  },
};

// ---- The same records for zod; those of ajv follow from them ----

const identifier = z.string().min(1).max(512);
const text = z.string().max(1048576);
/**
 * Zod's int also refuses numbers beyond the safe integer range, so revisions and sequences are
 * whole, exact and not negative.
 */
const integer = z.number().int().min(0);
/**
 * Unlike integer it takes fractions, which the sample's duration of 12.5 needs.
 */
const figure = z.number().min(0);
/**
 * Strict objects are used throughout, so zod and ajv also have to look for unknown keys and not
 * merely read the known ones.
 */
const sessionRef = z.strictObject({ vendorType: z.enum(['claude_code', 'codex']), nativeSessionId: identifier });

const common = {
  itemId: identifier,
  turnId: identifier,
  status: z.enum(['running', 'completed', 'failed', 'cancelled']),
  startedAt: identifier.optional(),
  completedAt: identifier.optional(),
  actor: z.enum(['main_agent', 'subagent', 'tool', 'hook', 'runtime']).optional(),
  parentItemId: identifier.optional(),
  taskId: identifier.optional(),
};
/**
 * The type field selects the one branch to check. Only the two kinds of item that itemAt builds
 * are described; a sample with another kind needs its own branch here, or timeOf throws.
 */
const contentItem = z.discriminatedUnion('type', [
  z.strictObject({
    ...common,
    type: z.literal('assistant_message'),
    parts: z.array(z.strictObject({ type: z.literal('text'), text })).max(10000),
    stage: z.enum(['progress', 'final', 'unspecified']),
  }),
  z.strictObject({
    ...common,
    type: z.literal('tool_call'),
    callId: identifier,
    toolName: identifier,
    displayName: identifier.optional(),
    title: text.optional(),
    inputSummary: text.optional(),
    outputSummary: text.optional(),
    category: z.enum(['builtin', 'mcp', 'web', 'file_read', 'search', 'image_view', 'hook', 'other']).optional(),
    durationMs: figure.optional(),
  }),
]);

const eventBase = {
  schemaVersion: z.literal(1),
  revision: integer,
  session: sessionRef,
  runtimeInstanceId: identifier,
  sequence: integer,
  turnId: identifier,
};
/**
 * Again only the two events that are measured. An item.completed event carries a whole
 * contentItem, while an item.delta carries just the text that was added.
 */
const event = z.discriminatedUnion('type', [
  z.strictObject({
    ...eventBase,
    type: z.literal('item.delta'),
    itemId: identifier,
    delta: z.strictObject({ kind: z.enum(['text', 'output']), text }),
  }),
  z.strictObject({ ...eventBase, type: z.literal('item.completed'), item: contentItem }),
]);

const vendorCapabilities = z.strictObject({
  availability: z.enum(['available', 'unavailable', 'incompatible']),
  version: identifier.optional(),
  probedAt: identifier,
  textInput: z.boolean(),
  imageInput: z.boolean(),
  regularFileInput: z.boolean(),
  rename: z.boolean(),
  archive: z.boolean(),
  unarchive: z.boolean(),
  permanentDelete: z.boolean(),
  temporarySession: z.boolean(),
});
/**
 * An array of never accepts only an empty array, which fits the empty drafts of the sample and the
 * queue and interactions from workingSession. A field added to workingSession or ableAgent has to
 * be added here as well, since the strict objects would refuse the sample.
 */
const snapshot = z.strictObject({
  ok: z.literal(true),
  data: z.strictObject({
    schemaVersion: z.literal(1),
    revision: integer,
    drafts: z.array(z.never()),
    runtimes: z.array(
      z.strictObject({
        session: sessionRef,
        persistenceMode: z.enum(['persistent', 'ephemeral']),
        runtimeInstanceId: identifier,
        processState: z.enum(['stopped', 'starting', 'running', 'sleeping', 'stopping']),
        executionState: z.enum(['idle', 'running', 'waiting_interaction']),
        presentationState: z.enum(['queued', 'waiting_response', 'running', 'completed', 'failed']),
        currentTurn: z.strictObject({
          turnId: identifier,
          status: z.enum(['running', 'completed', 'failed', 'cancelled', 'interrupted']),
          itemsView: z.enum(['not_loaded', 'summary', 'full']),
          items: z.array(contentItem).max(10000),
        }),
        queueState: z.enum(['running', 'paused']),
        queue: z.array(z.never()),
        interactions: z.array(z.never()),
        permissionMode: z.enum(['ask', 'auto_safe', 'full_access']),
        sendability: z.strictObject({ canSend: z.boolean(), reason: text.optional() }),
      }),
    ),
    capabilities: z.strictObject({ claude_code: vendorCapabilities, codex: vendorCapabilities }),
    unread: z.strictObject({ revision: integer, sessions: z.array(sessionRef) }),
  }),
});

export function benchCodecs(report: Report): void {
  // Without strict mode ajv does not throw over schema keywords or forms that it would otherwise
  // object to in the generated schema.
  const ajv = new Ajv({ strict: false });
  const cases = [
    { name: 'text increment', sample: textEvent, ours: unifiedEventCodec, theirs: event },
    { name: 'completed tool call', sample: itemEvent, ours: unifiedEventCodec, theirs: event },
    { name: 'snapshot of 200 items', sample: snapshotAnswer, ours: workspaceSnapshotResultCodec, theirs: snapshot },
  ];
  for (const { name, sample, ours, theirs } of cases) {
    // The round trip through JSON gives plain data as it would arrive from outside: undefined
    // fields are gone, and objects used twice, such as ableAgent, become separate ones.
    const value: unknown = JSON.parse(JSON.stringify(sample));
    // Zod names a newer JSON Schema draft in $schema than the default Ajv class knows, and
    // compiling would fail on it. Undefined makes ajv fall back to its default. Compiling happens
    // once, outside the measured time.
    const compiled = ajv.compile({ ...z.toJSONSchema(theirs), $schema: undefined });
    const times = fastest({
      adopting: () => ours.adopt(value).success,
      copying: () => ours.safeParse(value).success,
      zod: () => theirs.safeParse(value).success,
      ajv: () => compiled(value),
    });
    // The figures are ratios, so the speed of the machine largely cancels out: 3 microseconds
    // against 10 gives 0.3, and below 1 means that our codec is the faster. The comparison with
    // ajv passes no third number.
    report(`checking a ${name}, beside zod`, times.adopting / times.zod, 0.5);
    report(`checking and copying a ${name}, beside zod`, times.copying / times.zod, 1);
    report(`checking a ${name}, beside compiled ajv`, times.adopting / times.ajv);
  }
}

/** The best time of each check. They take turns, so that a busy moment hits all of them. */
function fastest<Name extends string>(checks: Record<Name, () => boolean>): Record<Name, number> {
  const names = Object.keys(checks) as Name[];
  // Infinity lets the first measurement win whatever it is.
  const best = Object.fromEntries(names.map((name) => [name, Infinity])) as Record<Name, number>;
  // Forty rounds of four checks at about 5 ms each take some 0.8 seconds for a sample. The minimum
  // is kept because disturbances can only make a run slower.
  for (let round = 0; round < 40; round++) {
    for (const name of names) best[name] = Math.min(best[name], timeOf(checks[name]));
  }
  return best;
}

/**
 * Milliseconds for a single run. The clock is read once per twenty runs, so that reading it hardly
 * weighs on a very short check: 12 batches in 5.04 ms are 240 runs, or 0.021 ms each. A refused
 * sample throws, since giving up early would take a different time than a full check.
 */
function timeOf(check: () => boolean): number {
  const start = performance.now();
  let runs = 0;
  while (performance.now() - start < 5) {
    for (let run = 0; run < 20; run++) if (!check()) throw new Error('The sample is refused');
    runs += 20;
  }
  return (performance.now() - start) / runs;
}
