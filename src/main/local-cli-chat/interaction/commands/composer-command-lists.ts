/** The commands and skills that can be called in a message, made of what the agents tell about themselves. */
import type { ComposerCommand } from '#shared-types/local-cli-chat/results.ts';
import { isText, isTextList, type JsonObject, listIn, objectIn } from '../../../kit/json.ts';
import { resolveClaudeSkillIdentity } from '../../adapters/claude/claude-skill-identity.ts';
import { normalizeWorkingDirectory } from '../../history/working-directories.ts';

export interface CachedCommand extends Omit<ComposerCommand, 'commandId'> {
  nativeName: string;
  /** Where a skill of Codex lies. */
  nativePath?: string;
  nativeAliases?: string[];
}

/** What Claude Code has told: its skills, its latest list of commands, and how the session began. */
export interface ClaudeCommandAnswers {
  skills: unknown;
  commands: unknown;
  initialization?: unknown;
}

const offeredBuiltIns = new Set(['compact', 'context', 'goal', 'rename', 'usage']);

/**
 * Joins three sources in order of preference: skills from the reload, further skills from the list
 * of commands, and plain commands. An entry that fails its checks drops out silently instead of
 * failing the whole list.
 */
export function buildClaudeComposerCommands(answers: ClaudeCommandAnswers): CachedCommand[] {
  const { commands } = objectIn(answers.commands);
  const listed = listIn(commands).map(objectIn);
  // Without a start, the answer about commands is read here as well, and names it lacks count as
  // an empty set.
  const initial = objectIn(answers.initialization ?? answers.commands);
  const isAllowed = allowedNames(listed, initial);
  // Undefined when the start has no array of skills, which turns that filter off. An empty array
  // is different: it lets no skill through `skillsIn`.
  const initialSkills = Array.isArray(initial.skills) ? namesIn(initial.skills) : undefined;
  const skillsIn = (elements: readonly JsonObject[]): CachedCommand[] =>
    elements
      .flatMap(toClaudeSkill)
      .filter((skill) => allNames(skill).some(isAllowed))
      .filter((skill) => !initialSkills || allNames(skill).some((name) => initialSkills.has(name)));

  const found = listIn(objectIn(answers.skills).skills).map(objectIn);
  // The second part brings back skills that came after the start, which `skillsIn` refuses because
  // the start doesn't name them. A skill that passes both ways is reduced to one at the end.
  const reloaded = [...skillsIn(found), ...found.flatMap(toClaudeSkill).filter(isInstalledSince(listed, initial))];
  // Aliases count too: if the reload told of `tidy` with the alias `clean`, a separate entry
  // `clean` is not offered a second time.
  const taken = new Set(reloaded.flatMap(allNames));
  const others = skillsIn(listed.filter(({ builtin }) => builtin !== true));
  const skills = [...reloaded, ...others.filter((skill) => !allNames(skill).some((name) => taken.has(name)))];

  const covered = new Set(skills.flatMap(({ label, nativeAliases = [] }) => [label, ...nativeAliases]));
  // With a list of commands, custom ones and the offered built-ins remain. When there is just a
  // start, its bare names don't tell custom commands from the rest, so the offered built-ins alone
  // are taken.
  const candidates = Array.isArray(commands)
    ? listed.filter(({ name, builtin }) => builtin !== true || offeredBuiltIns.has(commandName(name) ?? ''))
    : [...namesIn(initial.slash_commands)].filter((name) => offeredBuiltIns.has(name)).map((name) => ({ name }));
  const plain = candidates.flatMap(toClaudeCommand).filter(({ label }) => !covered.has(label) && isAllowed(label));
  return firstPerInvocation([...skills, ...plain]);
}

/** The session's start does not name a skill that came later, but the list that Claude Code tells then does. */
function isInstalledSince(listed: readonly JsonObject[], initial: JsonObject): (skill: CachedCommand) => boolean {
  const initialNames = namesIn(initial.slash_commands);
  const own = listed.filter(({ builtin }) => builtin !== true).map(({ name }) => name);
  const ownNames = namesIn(own.filter(isText));
  // If the start names `tidy` and the later list also has `late`, a reloaded `late` passes. A
  // reloaded skill that neither names doesn't, and without names from the start none does, for
  // then nothing can be called newer.
  return ({ nativeName }) => initialNames.size > 0 && !initialNames.has(nativeName) && ownNames.has(nativeName);
}

/** Claude Code names some commands that only a terminal or its own programs can use. */
function allowedNames(listed: readonly JsonObject[], initial: JsonObject): (name: string) => boolean {
  const initialNames = namesIn(initial.slash_commands);
  // The start's names count first, the listed names stand in for them, and if both are empty no
  // name is refused for being unknown.
  const known = initialNames.size > 0 ? initialNames : namesIn(listed.map(({ name }) => name).filter(isText));
  const inTerminal = namesIn(initial.terminal_slash_commands);
  const builtIns = namesIn(
    listed
      .filter(({ builtin }) => builtin === true)
      .map(({ name }) => name)
      .filter(isText),
  );
  return (name) =>
    (known.size === 0 || known.has(name)) &&
    !inTerminal.has(name) &&
    !name.startsWith('__') &&
    (!builtIns.has(name) || offeredBuiltIns.has(name));
}

/**
 * Gives a list of one or none, so that `flatMap` leaves out unusable entries. Description and
 * argument hint must be text, which is also how a skill is told from a bare command in the list.
 */
function toClaudeSkill({ name, description, argumentHint, aliases }: JsonObject): CachedCommand[] {
  if (!isText(name) || !isText(description) || !isText(argumentHint)) return [];
  const identity = resolveClaudeSkillIdentity(name, description);
  if (!identity || !isOptionalTextList(aliases)) return [];
  const { nativeName, publicName: label, publicDescription } = identity;
  return [
    {
      label,
      ...(publicDescription !== undefined && { description: publicDescription }),
      invocation: `/${label}`,
      source: 'claude_skill',
      nativeName,
      ...(aliases && { nativeAliases: [...namesIn(aliases)] }),
    },
  ];
}

function toClaudeCommand({ name, description, argumentHint, aliases }: JsonObject): CachedCommand[] {
  const label = commandName(name);
  const isManaged = label !== undefined && resolveClaudeSkillIdentity(label)?.managed === true;
  if (label === undefined || isManaged || !isOptionalTextList(aliases)) return [];
  // Laxer than `toClaudeSkill`: a missing description or hint is fine, but one that isn't text
  // rules the entry out.
  if (!isOptionalText(description) || !isOptionalText(argumentHint)) return [];
  return [
    {
      label,
      ...(description?.trim() && { description: description.trim() }),
      invocation: `/${label}`,
      source: 'claude_command',
      nativeName: label,
      ...(aliases && { nativeAliases: [...namesIn(aliases)] }),
    },
  ];
}

export function buildCodexComposerCommands(answer: unknown, workingDirectory: string): CachedCommand[] {
  // Both paths are normalized, so an answer for `/work/` fits the folder `/work`, while the skills
  // of other folders are left out.
  const folder = normalizeWorkingDirectory(workingDirectory);
  const skills = listIn(objectIn(answer).data)
    .map(objectIn)
    .filter(({ cwd }) => isText(cwd) && normalizeWorkingDirectory(cwd) === folder)
    .flatMap((entry) => listIn(entry.skills).map(objectIn));
  return firstPerInvocation(skills.flatMap(toCodexSkill));
}

function toCodexSkill(skill: JsonObject): CachedCommand[] {
  const { path: nativePath, enabled } = skill;
  const name = commandName(skill.name);
  if (name === undefined || !isText(nativePath) || nativePath.trim() === '' || enabled !== true) return [];
  const shown = objectIn(skill.interface);
  // The first text that isn't blank wins, from the interface's short form to the full description.
  const description = filled(shown.shortDescription) ?? filled(skill.shortDescription) ?? filled(skill.description);
  return [
    {
      label: filled(shown.displayName) ?? name,
      ...(description !== undefined && { description }),
      invocation: `$${name}`,
      source: 'codex_skill',
      nativeName: name,
      nativePath,
    },
  ];
}

/** The name without the sign that calls it. */
function commandName(text: unknown): string | undefined {
  // Turns ` /tidy ` into `tidy` and `$plan` into `plan`. `two words` and a lone `/` give
  // undefined, since a name must be one word.
  const name = isText(text) ? text.trim().replace(/^[/$]+/, '') : '';
  return /^\S+$/.test(name) ? name : undefined;
}

/** A list with anything else in it counts as empty. */
const namesIn = (list: unknown): Set<string> =>
  new Set(isTextList(list) ? list.map(commandName).filter((name) => name !== undefined) : []);

const allNames = ({ label, nativeName, nativeAliases = [] }: CachedCommand): string[] => [
  label,
  nativeName,
  ...nativeAliases,
];

/**
 * Trimmed text, or undefined for blank text and for anything else, so that `??` can move on to the
 * next choice.
 */
const filled = (text: unknown): string | undefined => (isText(text) && text.trim()) || undefined;

const isOptionalText = (value: unknown): value is string | undefined => value === undefined || isText(value);

const isOptionalTextList = (value: unknown): value is string[] | undefined => value === undefined || isTextList(value);

function firstPerInvocation(commands: readonly CachedCommand[]): CachedCommand[] {
  // A Map keeps the order in which keys were first added, so the earliest entry stays in its place
  // and later doubles are dropped.
  const byInvocation = new Map<string, CachedCommand>();
  for (const command of commands)
    if (!byInvocation.has(command.invocation)) byInvocation.set(command.invocation, command);
  return [...byInvocation.values()];
}
