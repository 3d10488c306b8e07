/** Skills that the system manages have names in Claude Code that nobody chose. The user sees the public ones. */

export interface ClaudeSkillIdentity {
  /**
   * Includes the plugin when one is known, as in `varlune-user-skills:pdf`, where `publicName` is
   * just `pdf`.
   */
  nativeName: string;
  publicName: string;
  publicDescription?: string;
  managed: boolean;
}

export type ResolveSkillDisplayName = (managedSkillId: string) => string | undefined;

const PLUGIN = 'varlune-user-skills|varlune-project-skills-[0-9a-f]{16}';
const PLUGIN_SKILL = new RegExp(`^(${PLUGIN}):([^]+)$`);
/**
 * The plugin must be followed by white space or the end, so `(varlune-user-skills)x` counts as
 * ordinary description text.
 */
const PLUGIN_DESCRIPTION = new RegExp(`^\\((${PLUGIN})\\)(?:\\s+|$)`);
const MANAGED_ID = /^skill-[0-9a-f]{32}$/;

export const isManagedSkillId = (text: string): boolean => MANAGED_ID.test(text);

/** For a skill as Claude Code lists it. */
export function resolveClaudeSkillIdentity(name: string, description = ''): ClaudeSkillIdentity | undefined {
  const nativeName = skillNameOf(withoutSigns(name));
  if (!nativeName) return undefined;
  const trimmed = description.trim();
  const describedPlugin = PLUGIN_DESCRIPTION.exec(trimmed)?.[1];
  const ownDescription = trimmed.replace(PLUGIN_DESCRIPTION, '');
  const identity = (native: string, publicName: string, publicDescription: string, managed: boolean) => ({
    nativeName: native,
    publicName,
    ...(publicDescription && { publicDescription }),
    managed,
  });

  // A plugin in the name outranks one in the description. The description loses its prefix only if
  // both name the same plugin; otherwise the prefix is kept as text.
  const parsed = parseManagedSkillName(nativeName);
  if (parsed) {
    return identity(nativeName, parsed.label, describedPlugin === parsed.pluginName ? ownDescription : trimmed, true);
  }
  // A bare name takes its plugin from the description. A name with a colon is already qualified
  // and must not get a second prefix.
  if (describedPlugin && !nativeName.includes(':')) {
    return identity(`${describedPlugin}:${nativeName}`, nativeName, ownDescription, true);
  }
  return identity(nativeName, nativeName, trimmed, false);
}

/** The name to show for a skill that an agent calls. */
export function publicSkillLabel(name: string, resolveDisplayName?: ResolveSkillDisplayName): string | undefined {
  const valid = skillNameOf(name);
  if (!valid) return undefined;
  const label = parseManagedSkillName(valid)?.label;
  if (label) return label;
  // An id is not shown as it is: if no display name is found, or the one found is not a valid
  // name, the result is undefined.
  return isManagedSkillId(valid) ? skillNameOf(resolveDisplayName?.(valid) ?? '') : valid;
}

/** The managed skill that a slash command calls. */
export const managedSkillCommandId = (text: string): string | undefined =>
  /^\/(skill-[0-9a-f]{32})(?!\S)/.exec(text)?.[1];

/** A stored slash command as the user wrote it. */
export function rewriteSkillCommand(text: string, displayNames?: ReadonlyMap<string, string>): string {
  const token = /^\/(\S+)/.exec(text)?.[1];
  const label = token && publicSkillLabel(token, (id) => displayNames?.get(id));
  // The added 1 covers the slash. Cutting by the token's length keeps the rest exactly, including
  // double spaces.
  return label ? `/${label}${text.slice(token.length + 1)}` : text;
}

function parseManagedSkillName(name: string): { pluginName: string; label: string } | undefined {
  // Without a match both parts fall back to values that fail the check below, so the result is
  // undefined.
  const [, pluginName, rest = ''] = PLUGIN_SKILL.exec(name) ?? [];
  const label = skillNameOf(withoutSigns(rest));
  return pluginName && label ? { pluginName, label } : undefined;
}

const withoutSigns = (name: string): string => name.trim().replace(/^[/$]+/, '');

function skillNameOf(text: string): string | undefined {
  const name = text.trim();
  // Slashes, dollar signs and white space are refused anywhere in the name, so callers that accept
  // `/pdf` must first use `withoutSigns`.
  return /^[^\s/$]{1,256}$/.test(name) ? name : undefined;
}
