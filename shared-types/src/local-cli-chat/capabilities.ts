/** The skills, MCP servers and plugins that a session can use and has used. */
import {
  checkedFirst,
  detailTextValue,
  labelValue,
  listOf,
  oneOf,
  optional,
  record,
  refined,
  refuse,
  valueOrNone,
} from '../codec.ts';
import type { Infer, Validator } from '../codec.ts';
import { boolean, integer, label, shortLabel, title, utcTimestamp } from '../values.ts';
import { sessionRef } from './session.ts';

const readState = oneOf('ready', 'unavailable');

const invocations = {
  invocationCount: integer,
  lastInvokedAt: optional(utcTimestamp),
  lastStatus: optional(oneOf('running', 'completed', 'failed')),
};

const skillEntry = record({
  capabilityKey: title,
  displayName: title,
  currentlyAvailable: boolean,
  ...invocations,
});
export interface SessionSkillEntry extends Infer<typeof skillEntry> {}

const { invocationCount, ...lastInvocation } = invocations;
const mcpEntry = record(
  {
    capabilityKey: title,
    displayName: title,
    currentlyAvailable: boolean,
    invocationCount,
    enabled: boolean,
    toggleable: boolean,
    status: oneOf('connected', 'pending', 'failed', 'needs_auth', 'disabled', 'unavailable'),
    ...lastInvocation,
  },
  ['status', 'currentlyAvailable'],
);
export interface SessionMcpEntry extends Infer<typeof mcpEntry> {}

export const pluginScope = oneOf('user', 'project', 'local', 'managed');
export type PluginScope = Infer<typeof pluginScope>;

const pluginEntry = record({
  pluginKey: title,
  displayName: title,
  source: optional(title),
  version: optional(shortLabel),
  enabled: optional(boolean),
  scope: optional(pluginScope),
  description: optional(label),
  author: optional(title),
  authorEmail: optional(labelValue(320)),
  installedAt: optional(utcTimestamp),
  lastUpdated: optional(utcTimestamp),
  detailsText: optional(detailTextValue()),
  components: optional(
    listOf(record({ kind: oneOf('commands', 'skills', 'agents', 'hooks', 'mcp', 'lsp'), names: listOf(title) })),
  ),
});
export interface SessionPluginEntry extends Infer<typeof pluginEntry> {}

/** A list of entries with the number of those that count as available. */
const section = <T>(entry: Validator<T>, isAvailable: (entry: T) => boolean, reason: string) =>
  refined(record({ availableCount: integer, entries: listOf(entry) }, ['entries']), ({ entries, availableCount }) => {
    if (availableCount !== entries.filter(isAvailable).length) refuse(reason, '.availableCount');
  });

const skillSection = section(skillEntry, (entry) => entry.currentlyAvailable, 'must match available entries');
const mcpSection = section(mcpEntry, (entry) => entry.currentlyAvailable, 'must match connected entries');
const pluginSection = section(pluginEntry, () => true, 'must match installed plugin entries');

const sectionStates = record({ skills: readState, mcp: readState, plugins: readState });

export const sessionCapabilitySummary = checkedFirst(
  { plugins: pluginSection, state: readState, sectionStates: valueOrNone(sectionStates) },
  record({
    session: sessionRef,
    state: readState,
    sectionStates: optional(sectionStates),
    skills: skillSection,
    plugins: pluginSection,
    mcp: mcpSection,
    observedAt: utcTimestamp,
  }),
  ({ state, sectionStates: states }) => {
    if (states && Object.values(states).includes('ready') !== (state === 'ready')) {
      refuse('must match section states', '.state');
    }
  },
);
export interface SessionCapabilitySummary extends Infer<typeof sessionCapabilitySummary> {}

export const capabilitySection = oneOf('skills', 'mcp', 'plugins');
export type CapabilitySection = Infer<typeof capabilitySection>;

export const sessionCapabilitySection = checkedFirst(
  { section: capabilitySection, state: readState },
  record(
    {
      session: sessionRef,
      section: capabilitySection,
      state: readState,
      skills: optional(skillSection),
      mcp: optional(mcpSection),
      plugins: optional(pluginSection),
      observedAt: utcTimestamp,
    },
    ['plugins'],
  ),
  (source) => {
    const given = (['skills', 'mcp', 'plugins'] as const).filter((key) => source[key] !== undefined);
    if (given.length !== 1 || given[0] !== source.section) {
      refuse(`must contain only the ${String(source.section)} section payload`);
    }
  },
);
export interface SessionCapabilitySection extends Infer<typeof sessionCapabilitySection> {}

export const sessionPluginDetails = refined(
  record(
    {
      session: sessionRef,
      pluginKey: title,
      scope: pluginScope,
      state: readState,
      details: optional(pluginEntry),
      observedAt: utcTimestamp,
    },
    ['pluginKey', 'state', 'details', 'session', 'observedAt'],
  ),
  ({ state, details, pluginKey, scope }) => {
    if ((state === 'ready') !== (details !== undefined)) refuse('must be present only when state is ready', '.details');
    if (!details) return;
    if (details.pluginKey !== pluginKey) refuse('must match pluginKey', '.details.pluginKey');
    if (details.scope !== scope) refuse('must match scope', '.details.scope');
  },
);
export interface SessionPluginDetails extends Infer<typeof sessionPluginDetails> {}
