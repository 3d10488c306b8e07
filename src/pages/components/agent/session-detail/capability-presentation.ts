/** What is said of the skills and plugins of a session. */
import type {
  CapabilityInvocation,
  PluginScope,
  SessionPluginEntry,
  SessionSkillEntry,
} from '#shared-types/local-cli-chat/codecs.ts';
import { formatDateTime } from '#pages/kit/date-format.ts';
import { useTranslation } from '#pages/messages/locale.ts';

/**
 * Prepares the skills and plugins of a session for display. Skills are merged with their recorded
 * use into one sorted list. Plugins are identified by scope and key together, and their state,
 * version and details become translated lines in which unknown facts are left out.
 */
const { t } = useTranslation();

// ---- Skills ----

const order = new Intl.Collator('en-US');

/** The skills that the session has, and those that it has used and has no more; the most used first. */
export function mergeCapabilityInvocations(
  entries: readonly SessionSkillEntry[] = [],
  invocations: readonly CapabilityInvocation[] = [],
): SessionSkillEntry[] {
  // Keyed by capabilityKey, so each skill appears once.
  const merged = new Map(entries.map((entry) => [entry.capabilityKey, entry]));
  for (const invocation of invocations) {
    const known = merged.get(invocation.capabilityKey);
    // The invocation supplies the count and the other fields, while a listed entry keeps its name
    // and availability. A skill that is not listed is marked as no longer available.
    merged.set(invocation.capabilityKey, {
      ...invocation,
      displayName: known?.displayName ?? invocation.displayName,
      currentlyAvailable: known?.currentlyAvailable ?? false,
    });
  }
  return [...merged.values()].toSorted(
    (a, b) =>
      b.invocationCount - a.invocationCount ||
      order.compare(a.displayName, b.displayName) ||
      order.compare(a.capabilityKey, b.capabilityKey),
  );
}

// ---- Plugins ----

export type PluginAction = 'enable' | 'disable' | 'update' | 'uninstall';

/** One plugin can be installed in several scopes. */
export const pluginKeyOf = ({ scope, pluginKey }: Pick<SessionPluginEntry, 'scope' | 'pluginKey'>): string =>
  `${scope ?? ''}:${pluginKey}`;

/** Without a known state there is nothing to turn around. */
export const isManageable = ({ scope, enabled }: SessionPluginEntry): boolean =>
  scope !== undefined && scope !== 'managed' && enabled !== undefined;

export const scopeText = (scope: PluginScope): string => t(`localCliChat.sessionSummary.pluginScope.${scope}`);

export const versionText = (version: string): string => (version.startsWith('v') ? version : `v${version}`);

export function pluginStateText({ scope, enabled }: SessionPluginEntry): string {
  // An undefined state is told apart from false, which means disabled.
  const state = enabled === undefined ? 'unknown' : enabled ? 'enabled' : 'disabled';
  const text = t(`localCliChat.sessionSummary.pluginState.${state}`);
  return scope ? `${scopeText(scope)} · ${text}` : text;
}

export function pluginDetailLines(plugin: SessionPluginEntry): string[] {
  const { description, scope, author, authorEmail, source = '', installedAt, lastUpdated } = plugin;
  // A time that cannot be formatted is shown as the raw text.
  const timeText = (time: string | undefined): string | undefined => formatDateTime(time) || time;
  // The marketplace is what follows the first '@': 'own@shop' gives 'shop'. A source without '@'
  // gives an empty text.
  const facts = [
    ['pluginConfigurationScope', { scope: scope && scopeText(scope) }],
    ['pluginAuthor', { author }],
    ['pluginAuthorEmail', { email: authorEmail }],
    ['pluginMarketplace', { marketplace: source.replace(/^[^@]*@?/, '') }],
    ['pluginInstalledAt', { time: timeText(installedAt) }],
    ['pluginLastUpdated', { time: timeText(lastUpdated) }],
  ] as const;
  // A fact whose value is empty or undefined loses its whole line, so no label stands without its
  // value.
  return [
    ...(description ? [description] : []),
    ...facts
      .filter(([, fact]) => Object.values(fact).every(Boolean))
      .map(([key, fact]) => t(`localCliChat.sessionSummary.${key}`, fact)),
  ];
}
