/** The skills, MCP servers and plugins of a session, made of what Claude Code lists and of what the session has used. */
import type { CapabilityInvocation } from '#shared-types/local-cli-chat/activity.ts';
import type {
  SessionMcpEntry,
  SessionPluginEntry,
  SessionSkillEntry,
} from '#shared-types/local-cli-chat/capabilities.ts';
import { DETAIL_TEXT_MAXIMUM } from '#shared-types/codec.ts';
import { DESCRIPTION, normalizeActivityText, SHORT, TITLE } from '../../activity/activity-values.ts';
import { isText, type JsonObject, listIn, objectIn } from '../../../kit/json.ts';
import { publicSkillLabel } from '../../adapters/claude/claude-skill-identity.ts';
import { present, timeIn } from '../../adapters/native-values.ts';
import type { ClaudeCommandAnswers } from '../commands/composer-command-lists.ts';

/** Belongs to the program itself. */
const HIDDEN_SERVER = 'varlune_products';

interface Named {
  capabilityKey: string;
  displayName: string;
}

// ---- Skills ----

export function collectSkills(
  answers: ClaudeCommandAnswers,
  invocations: readonly CapabilityInvocation[],
): SessionSkillEntry[] {
  const available = availableSkills(answers).map((label) => ({
    capabilityKey: label,
    displayName: label,
    currentlyAvailable: true,
    invocationCount: 0,
  }));
  return withInvocations(available, invocations, { currentlyAvailable: false }).sort(
    (a, b) => b.invocationCount - a.invocationCount || byName(a, b),
  );
}

/** The session's start knows nothing of a skill that was removed or installed since. */
function availableSkills({ skills, commands, initialization }: ClaudeCommandAnswers): string[] {
  const initial = objectIn(initialization);
  const listed = listIn(objectIn(commands).commands).map(objectIn);
  // Stays undefined when the start gave no list, which is not the same as an empty one: below, no
  // skill can then count as installed since.
  const namesAtStart = Array.isArray(initial.slash_commands) ? initial.slash_commands.filter(isText) : undefined;
  // The commands listed now win over those of the start, which serve only when the current list is
  // empty.
  const namesNow = listed.length > 0 ? listed.map(({ name }) => name).filter(isText) : namesAtStart;
  // Undefined when neither source has names. The filter below then lets names through instead of
  // dropping them all.
  const known = namesNow && new Set(namesNow);
  const inTerminal = new Set(listIn(initial.terminal_slash_commands));
  // Leads from an alias to the command's own name, such as `clean` to `tidy`.
  const byAlias = new Map(
    listed.flatMap(({ name, aliases }) => (isText(name) ? listIn(aliases).map((alias) => [alias, name] as const) : [])),
  );
  const found = listIn(objectIn(skills).skills).map((skill) => objectIn(skill).name);
  // To the skills of the start come only those that its commands did not have, so a name that was
  // a command but no skill then stays out. Without a skill list from the start, the current one is
  // taken as it is.
  const candidates = Array.isArray(initial.skills)
    ? [...listIn(initial.skills), ...found.filter((name) => isText(name) && namesAtStart?.includes(name) === false)]
    : found;
  // Aliases are resolved first, because the checks after it compare with the commands' own names.
  const names = candidates
    .filter(isText)
    .map((name) => byAlias.get(name) ?? name)
    .filter((name) => known?.has(name) !== false && !inTerminal.has(name) && !name.startsWith('__'));
  // The label becomes the key of the entry, so duplicates are removed after labelling: `clean` and
  // `tidy` end as one. A name without a public label is not listed.
  return [...new Set(names.map((name) => publicSkillLabel(name)).filter((label) => label !== undefined))];
}

// ---- MCP servers ----

export interface ServerStatus {
  name: string;
  status: string;
  displayName?: string;
}

/**
 * Read with `Object.hasOwn`, so that a status such as `constructor` does not find something
 * inherited. Statuses that are not here become `unavailable`.
 */
const serverStates: Readonly<Record<string, SessionMcpEntry['status']>> = {
  connected: 'connected',
  pending: 'pending',
  failed: 'failed',
  disabled: 'disabled',
  'needs-auth': 'needs_auth',
};

/**
 * What an invocation cannot tell about a server, and what therefore needs a default when the
 * server is known only from its use.
 */
type ServerFacts = Omit<SessionMcpEntry, keyof CapabilityInvocation>;

/** `wanted` has the servers whose switch the agent has not confirmed yet. */
export function collectServers(
  servers: readonly ServerStatus[],
  invocations: readonly CapabilityInvocation[],
  { wanted, isToggleable }: { wanted: ReadonlyMap<string, boolean>; isToggleable: (name: string) => boolean },
): SessionMcpEntry[] {
  const available = servers.flatMap(({ name, status, displayName }): SessionMcpEntry[] => {
    // Only the entry gets the normalized name. `wanted` and `isToggleable` are asked with the name
    // as the agent reports it.
    const capabilityKey = normalizeActivityText(name, TITLE);
    const shownName = normalizeActivityText(displayName ?? name, TITLE);
    if (name === HIDDEN_SERVER || !capabilityKey || !shownName) return [];
    const isConnected = status === 'connected';
    const known = Object.hasOwn(serverStates, status) ? serverStates[status]! : 'unavailable';
    // An unconfirmed switch shows the wish in `enabled` and `pending` as status, while
    // `currentlyAvailable` still follows the agent. A disabled server that is wanted on gives
    // enabled true, status pending and currentlyAvailable false.
    return [
      {
        capabilityKey,
        displayName: shownName,
        currentlyAvailable: isConnected,
        invocationCount: 0,
        enabled: wanted.get(name) ?? isConnected,
        toggleable: isToggleable(name),
        status: wanted.has(name) ? 'pending' : known,
      },
    ];
  });
  // The hidden server has to go from the invocations too, or it would come back as one that was
  // used before.
  const used = invocations.filter(({ capabilityKey }) => capabilityKey !== HIDDEN_SERVER);
  const unknown = { currentlyAvailable: false, enabled: false, toggleable: false, status: 'unavailable' } as const;
  return withInvocations<ServerFacts>(available, used, unknown).sort((a, b) =>
    a.displayName.localeCompare(b.displayName),
  );
}

/** With how often they were used. What was used before and is not there any more is listed too. */
function withInvocations<Facts extends object>(
  available: readonly (Facts & Named)[],
  invocations: readonly CapabilityInvocation[],
  missing: Facts,
): (Facts & CapabilityInvocation)[] {
  const entries = new Map<string, Facts & CapabilityInvocation>(
    available.map((entry) => [entry.capabilityKey, { ...entry, invocationCount: 0 }]),
  );
  for (const invocation of invocations) {
    const { capabilityKey, displayName } = invocation;
    // An entry that is available keeps its own display name and takes the count of the invocation.
    // With `b` available and invocations of `b` 1 and `old` 3, `b` stays available with 1, and
    // `old` is added with the facts in `missing`. Counts are replaced, not summed, if a key occurs
    // twice.
    const known = entries.get(capabilityKey) ?? { ...missing, displayName };
    entries.set(capabilityKey, { ...known, ...invocation, displayName: known.displayName });
  }
  return [...entries.values()];
}

/**
 * The fixed locale keeps the order of skills the same on every machine, and the key decides
 * between equal names.
 */
const { compare } = new Intl.Collator('en-US');
const byName = (a: Named, b: Named): number =>
  compare(a.displayName, b.displayName) || compare(a.capabilityKey, b.capabilityKey);

// ---- Plugins ----

const scopes = ['user', 'project', 'local', 'managed'] as const;
const componentKinds = ['commands', 'skills', 'agents', 'hooks', 'mcp', 'lsp'] as const;
const NAMES_A_KIND = 200;

export function collectPlugins(plugins: readonly unknown[]): SessionPluginEntry[] {
  const entries = plugins.map(objectIn).flatMap(toPlugin);
  // The same plugin in two scopes makes two entries, and within one scope the later one wins. A
  // key cannot contain a space, so the joined text is unambiguous.
  const byKey = new Map(entries.map((entry) => [`${entry.scope} ${entry.pluginKey}`, entry]));
  return [...byKey.values()].sort((a, b) => a.displayName.localeCompare(b.displayName));
}

function toPlugin(plugin: JsonObject): SessionPluginEntry[] {
  const pluginKey = normalizeActivityText(plugin.id, TITLE);
  const displayName = normalizeActivityText(pluginKey?.split('@')[0], TITLE);
  // Takes `notes@shop`, shown as `notes`, but not an id without a marketplace part or with a
  // second `@`.
  if (!pluginKey || !displayName || !/^[\w.-]+@[\w.-]+$/.test(pluginKey)) return [];
  const { enabled, components, detailsText } = plugin;
  return [
    present<SessionPluginEntry>({
      pluginKey,
      displayName,
      source: pluginKey,
      scope: scopes.find((scope) => scope === plugin.scope),
      enabled: typeof enabled === 'boolean' ? enabled : undefined,
      version: normalizeActivityText(plugin.version, SHORT),
      description: normalizeActivityText(plugin.description, DESCRIPTION),
      author: normalizeActivityText(plugin.author, TITLE),
      authorEmail: normalizeActivityText(plugin.authorEmail, 320),
      installedAt: timeIn(plugin.installedAt),
      lastUpdated: timeIn(plugin.lastUpdated),
      detailsText: isDetailText(detailsText) ? detailsText : undefined,
      components: Array.isArray(components) ? componentsIn(components) : undefined,
    }),
  ];
}

/**
 * Cut before unknown kinds are dropped, so these use up places among the six that are read.
 */
const componentsIn = (components: unknown[]) =>
  components.slice(0, componentKinds.length).map(objectIn).flatMap(toComponents);

function toComponents({ kind: nativeKind, names }: JsonObject): NonNullable<SessionPluginEntry['components']> {
  const kind = componentKinds.find((known) => known === nativeKind);
  if (!kind || !Array.isArray(names)) return [];
  // The limit counts names as they came in. Those that normalize to nothing leave gaps that later
  // names do not fill.
  return [{ kind, names: names.slice(0, NAMES_A_KIND).flatMap((name) => normalizeActivityText(name, TITLE) ?? []) }];
}

/**
 * Tab, line feed and carriage return are allowed, other control characters are not. A text that is
 * too long or has one of them is left out whole, not shortened.
 */
const isDetailText = (text: unknown): text is string =>
  isText(text) &&
  text !== '' &&
  text.length <= DETAIL_TEXT_MAXIMUM &&
  !/[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/.test(text);
