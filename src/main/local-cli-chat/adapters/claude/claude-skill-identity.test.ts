/*
 * Checks how listed skill names are split into a native and a public form, which names give no
 * label at all, and how stored slash commands are turned back into readable text. The sample
 * constants have the exact lengths that the patterns ask for: sixteen hex digits for a project
 * plugin, thirty-two for a skill id.
 */
import { expect, test } from 'vitest';
import { publicSkillLabel, resolveClaudeSkillIdentity, rewriteSkillCommand } from './claude-skill-identity.ts';

const user = 'varlune-user-skills';
const project = `varlune-project-skills-${'a'.repeat(16)}`;
const id = `skill-${'0'.repeat(32)}`;

// The last row cuts the project suffix to fifteen digits, so the plugin pattern no longer fits and
// the name stays whole and unmanaged.
test.each<[string, string, string, string, string?]>([
  [`/${user}:pdf`, `(${user}) Makes it`, `${user}:pdf`, 'pdf', 'Makes it'],
  [`${user}:pdf`, `(${user})`, `${user}:pdf`, 'pdf'],
  [`${user}:pdf`, `(${project}) Makes it`, `${user}:pdf`, 'pdf', `(${project}) Makes it`],
  ['pdf', `(${project}) Makes it`, `${project}:pdf`, 'pdf', 'Makes it'],
  [`${project.slice(0, -1)}:pdf`, '', `${project.slice(0, -1)}:pdf`, `${project.slice(0, -1)}:pdf`],
])('%s (%s)', (name, description, nativeName, publicName, publicDescription) => {
  const managed = nativeName !== publicName;
  expect(resolveClaudeSkillIdentity(name, description)).toEqual({
    nativeName,
    publicName,
    ...(publicDescription && { publicDescription }),
    managed,
  });
});

test('names that are none have neither identity nor label', () => {
  // The last name is one character over the limit of 256.
  for (const name of ['', 'a b', 'a/b', 'x'.repeat(257)]) {
    expect(resolveClaudeSkillIdentity(name)).toBeUndefined();
    expect(publicSkillLabel(name)).toBeUndefined();
  }
  expect(publicSkillLabel('/pdf')).toBeUndefined();
  expect(publicSkillLabel(id)).toBeUndefined();
  expect(publicSkillLabel(id, () => 'not a name')).toBeUndefined();
});

test('a stored command reads as it was typed', () => {
  const names = new Map([[id, 'pdf']]);
  expect(rewriteSkillCommand(`/${id}  now`, names)).toBe('/pdf  now');
  expect(rewriteSkillCommand(`/${id} now`)).toBe(`/${id} now`);
  expect(rewriteSkillCommand(`/${user}:pdf now`)).toBe('/pdf now');
  expect(rewriteSkillCommand('look at /tmp')).toBe('look at /tmp');
});
