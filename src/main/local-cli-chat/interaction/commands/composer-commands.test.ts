/*
 * Tests the commands and skills of the composer at three levels: the builders that turn raw
 * answers into lists, the cache that issues and resolves ids, and whole sessions with agents
 * played by fakes. The first two are fed plain objects. The later cases drive `featuredSessions`,
 * where a test can play the agent through `tellCommands`, `notify` and `hear` and count the
 * announced changes. The last one starts fake programs from a temporary folder, so it also covers
 * the short-lived discovery processes.
 */
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { settled } from '#app-shared/base/manual-clock.ts';
import { installFakeClaude } from '#dev/agents/install-fake-claude.ts';
import { installFakeCodex } from '#dev/agents/fake-codex.ts';
import { claude, codex, featuredSessions } from '../testing/featured-sessions.ts';
import { newDraft } from '../testing/surroundings.ts';
import { ComposerCommandCache, type ComposerCommandScope } from './composer-command-cache.ts';
import { buildClaudeComposerCommands, buildCodexComposerCommands } from './composer-command-lists.ts';

const skill = (name: string, more: object = {}) => ({ name, description: `Does ${name}`, argumentHint: '', ...more });
const builtin = true;

it('offers what Claude Code can do in a chat, under the names that the user knows', () => {
  // The entries meet different rules: `doctor` is a built-in that isn't offered, `clean` doubles
  // an alias of `tidy`, `__secret` has a refused prefix, `bare` lacks what a skill needs, and the
  // description of `odd` is no text.
  const commands = [
    skill('tidy', { aliases: ['clean'] }),
    skill('compact', { builtin }),
    skill('doctor', { builtin }),
    skill('own'),
    skill('clean'),
    skill('__secret'),
    skill('terminal'),
    { name: 'bare', aliases: [] },
    { name: 'odd', description: 5 },
  ];
  const managed = skill('varlune-user-skills:report');
  const skills = { skills: [commands[0], managed, skill('dataviz'), skill('two words')] };
  const names = (...answers: Parameters<typeof buildClaudeComposerCommands>) =>
    buildClaudeComposerCommands(...answers).map(({ source, invocation }) => `${source} ${invocation}`);

  // Without a start, the listed names decide what is allowed. So `dataviz`, which the reload alone
  // names, is missing, and `terminal` is offered because nothing rules it out.
  expect(names({ skills, commands: { commands: [...commands, managed] } })).toEqual([
    'claude_skill /tidy',
    'claude_skill /report',
    'claude_skill /own',
    'claude_skill /terminal',
    'claude_command /compact',
    'claude_command /bare',
  ]);
  const initialization = {
    slash_commands: ['tidy', 'compact', 'own', 'terminal', 'gone'],
    skills: ['tidy'],
    terminal_slash_commands: ['terminal'],
  };
  // Now the start decides. `own` isn't among its skills and sinks to a plain command, `terminal`
  // is ruled out, `bare` is unknown, and `gone` has no entry in the list to be built from.
  expect(names({ skills, commands: { commands }, initialization })).toEqual([
    'claude_skill /tidy',
    'claude_command /compact',
    'claude_command /own',
  ]);
  expect(names({ skills: {}, commands: initialization, initialization })).toEqual(['claude_command /compact']);
  const [late, hidden] = [skill('late'), skill('hidden')];
  expect(names({ skills: { skills: [late, hidden] }, commands: { commands: [late] }, initialization })).toEqual([
    'claude_skill /late',
  ]);
});

const codexSkills = (...skills: object[]) => ({
  data: [
    { cwd: '/work/', skills },
    { cwd: '/other', skills: [{ name: 'foreign', path: '/x', enabled: true }] },
  ],
});
const review = { name: 'review', path: '/skills/review', enabled: true, description: ' Reviews ' };

it('offers the enabled skills that Codex has in the folder', () => {
  const shown = { ...review, name: 'plan', interface: { displayName: 'Planner', shortDescription: 'Plans' } };
  // The doubled `review` is dropped by its invocation, not by its path: `plan` shares the path and
  // stays.
  const offered = buildCodexComposerCommands(
    codexSkills(review, shown, { ...review, enabled: false }, review),
    '/work',
  );
  expect(offered).toEqual([
    {
      label: 'review',
      description: 'Reviews',
      invocation: '$review',
      source: 'codex_skill',
      nativeName: 'review',
      nativePath: '/skills/review',
    },
    {
      label: 'Planner',
      description: 'Plans',
      invocation: '$plan',
      source: 'codex_skill',
      nativeName: 'plan',
      nativePath: '/skills/review',
    },
  ]);
});

it('knows a command by its id as long as its list stands', () => {
  const cache = new ComposerCommandCache();
  const scope: ComposerCommandScope = {
    owner: 'me',
    vendorType: 'codex',
    cliRegistrationId: 'codex:1',
    workingDirectory: '/work',
  };
  const commands = buildCodexComposerCommands(codexSkills(review), '/work');
  expect(cache.list(scope)).toBeUndefined();
  cache.replace(scope, commands);
  expect(cache.list(scope, 'nothing')).toEqual([]);
  const { commandId, invocation } = cache.list({ ...scope, workingDirectory: '/work/' }, ' REVIEWS ')![0]!;
  expect(invocation).toBe('review');
  expect(cache.resolve(scope, commandId, 'review   all of it')).toMatchObject({ argumentsText: 'all of it' });
  // An equal copy leaves the stored array in place, and `resolve` compares that very array, so the
  // id goes on working.
  expect(cache.replaceIfChanged(scope, structuredClone(commands))).toBe(false);
  expect(cache.resolve(scope, commandId, 'review')).toMatchObject({ argumentsText: '' });

  // Each case changes one thing. Another installation has no list under its key, which differs
  // from the list of the id and so counts as expired; `reviews` begins with the invocation but has
  // no space after it.
  const refusals: [Partial<ComposerCommandScope>, string, string, string][] = [
    [{}, 'unknown', 'review', 'invalid'],
    [{ owner: 'you' }, commandId, 'review', 'scope_mismatch'],
    [{ cliRegistrationId: 'codex:2' }, commandId, 'review', 'expired'],
    [{}, commandId, 'reviews', 'text_mismatch'],
  ];
  for (const [other, id, text, code] of refusals) {
    expect(() => cache.resolve({ ...scope, ...other }, id, text)).toThrow(`composer_command_${code}`);
  }
  // One command matches, so each listing issues one id. After 20,000 more, the oldest has been
  // pushed out of the bounded map.
  for (let listing = 0; listing < 20_000; listing++) cache.list(scope);
  expect(() => cache.resolve(scope, commandId, 'review')).toThrow('composer_command_invalid');
});

const tidy = skill('tidy');
const changes = ({ events }: ReturnType<typeof featuredSessions>) =>
  events.filter(({ type }) => type === 'composer_commands.changed').length;

it('keeps the list of a live session until its agent tells of a change', async () => {
  // Tells of its commands before it answers. That comes during the load, so it must not count as a
  // change.
  const discoverSkills = vi.fn(async () => {
    sessions.agents[0]!.tellCommands('commands_changed', { commands: [tidy] });
    return { skills: [tidy] };
  });
  const sessions = featuredSessions({ discoverSkills });
  const { commands, agents } = sessions;
  const pick = async () => (await commands.list({ session: claude }, 'tidy'))[0]!.commandId;
  const commandId = await pick();
  await pick();
  expect(discoverSkills).toHaveBeenCalledTimes(1);

  const start = { slash_commands: ['tidy'], skills: ['tidy'] };
  agents[0]!.tellCommands('commands_changed', { commands: [tidy] });
  expect(changes(sessions)).toBe(0);
  const call = await commands.resolve({ session: claude, commandId, text: '/tidy up' });
  expect(call).toMatchObject({ claudeSkill: { name: 'tidy', argumentsText: 'up' } });
  // The first start changes what is known, which drops the list and is announced. The next two
  // differ in the model alone, which `SessionCommands` doesn't keep, so one change is counted for
  // three turns.
  for (let turn = 0; turn < 3; turn++) agents[0]!.tellCommands('init', { ...start, model: `model-${turn}` });
  await settled();
  expect(changes(sessions)).toBe(1);

  // A message that was sent before keeps its command, unless that has gone.
  expect(await call.isAvailable()).toBe(true);
  // The picked id belongs to the dropped list. `isAvailable` above still says yes, because with no
  // list nothing speaks against the command.
  await expect(commands.resolve({ session: claude, commandId, text: '/tidy' })).rejects.toThrow('expired');
  discoverSkills.mockResolvedValue({ skills: [] });
  agents[0]!.tellCommands('commands_changed', { commands: [] });
  await commands.list({ session: claude }, '');
  expect(await call.isAvailable()).toBe(false);
});

it('runs a skill that waited behind a turn, whatever the agent told meanwhile', async () => {
  const { commands, agents, controller } = featuredSessions({ discoverSkills: async () => ({ skills: [tidy] }) });
  const { commandId: composerCommandId } = (await commands.list({ session: claude }, ''))[0]!;
  const common = { session: claude, text: '/tidy', resourceIds: [] };
  await controller.submitMessage({ operationId: 'a', ...common }, 1);
  const queued = await controller.submitMessage({ operationId: 'b', ...common, composerCommandId }, 1);
  expect(queued).toMatchObject({ data: { status: 'queued' } });
  // Drops the list while `b` is waiting. It may still run, as a missing list is no objection to
  // its skill.
  agents[0]!.tellCommands('commands_changed', { commands: [tidy, skill('own')] });
  agents[0]!.hear({ type: 'turn.completed', turnId: 'turn-a', status: 'completed' });
  await settled();
  expect(agents[0]!.sent.map(({ operationId }) => operationId)).toEqual(['a', 'b']);
});

it('asks again when skills were installed while it asked', async () => {
  // Two answers under the test's control: the first is given after `invalidate` and has to be
  // thrown away, the second counts.
  const answers = [Promise.withResolvers<object>(), Promise.withResolvers<object>()];
  let asked = 0;
  const sessions = featuredSessions({ discoverSkills: () => answers[asked++]!.promise });
  const { commands } = sessions;
  const listing = commands.list({ session: codex }, '');
  await vi.waitFor(() => expect(asked).toBe(1));
  commands.invalidate();
  await vi.waitFor(() => expect(changes(sessions)).toBe(2));
  answers[0]!.resolve(codexSkills(review));
  answers[1]!.resolve(codexSkills());
  expect(await listing).toEqual([]);
});

it('follows the skills of Codex, and expires ids only when they have changed', async () => {
  let skills = codexSkills(review);
  const sessions = featuredSessions({ discoverSkills: async () => skills });
  const { commands, agents } = sessions;
  const { commandId } = (await commands.list({ session: codex }, ''))[0]!;
  // Starts a refresh that `resolve` below waits for. The answer is equal, so the id holds and
  // nothing is announced.
  agents[0]!.notify({ method: 'skills/changed' });
  const call = { session: codex, commandId, text: 'review' };
  const codexSkill = { name: 'review', path: '/skills/review', argumentsText: '' };
  expect(await commands.resolve(call)).toMatchObject({ codexSkill });
  expect(changes(sessions)).toBe(0);
  // The same name at another path makes it another skill, so the list is replaced and its ids
  // expire.
  skills = codexSkills({ ...review, path: '/elsewhere' });
  agents[0]!.notify({ method: 'skills/changed' });
  await expect(commands.resolve(call)).rejects.toThrow('composer_command_expired');
  await settled();
  expect(changes(sessions)).toBe(1);
});

it('asks an agent of its own for a chat without session', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'commands-'));
  // `homedir()` follows `HOME` here, so the `.claude` folders of the real user stay out of the
  // test.
  vi.stubEnv('HOME', folder);
  try {
    const programs = { claude_code: await installFakeClaude(folder), codex: await installFakeCodex(folder) };
    const { commands } = featuredSessions(
      {},
      {
        codexHome: join(folder, 'codex-home'),
        managedCliRegistry: {
          getLaunchTarget: (vendor) => ({ ok: true, executablePath: programs[vendor], registrationId: `${vendor}:1` }),
        },
      },
    );
    // The shared `composer` id gives draft and context the same owner, so the draft may use what
    // was listed for the context.
    const draft = { ...newDraft, workingDirectory: folder, composerContextId: 'composer' };
    const context = { contextId: 'composer', supplierId: 'own', modelId: 'small', workingDirectory: folder };
    const listed = await commands.list({ context }, '');
    expect(listed.map(({ invocation }) => invocation)).toEqual(['/tidy']);
    const call = { draft, commandId: listed[0]!.commandId, text: '/tidy' };
    expect(await commands.resolve(call)).toMatchObject({ claudeSkill: { name: 'tidy' } });
    // There is no list for this folder, and so nothing that speaks against the skill picked
    // before.
    const inProject = { ...call, draft: { ...draft, workingDirectory: join(folder, 'project-chosen-afterwards') } };
    expect(await commands.resolve(inProject)).toMatchObject({ claudeSkill: { name: 'tidy' } });
    expect(await commands.list({ draft: { ...draft, vendorType: 'codex' } }, '')).toEqual([]);

    // Changes the time of the skills folder, so the next `list` clears the cache and starts the
    // agent again, which now finds `ship` too.
    await mkdir(join(folder, '.claude/skills/ship'), { recursive: true });
    expect((await commands.list({ context }, '')).map(({ label }) => label)).toEqual(['ship', 'tidy']);
  } finally {
    vi.unstubAllEnvs();
    await rm(folder, { recursive: true });
  }
});
