/*
 * Exercises importing, listing, replacing and removing skills on real folders, with a local online
 * service and a local git host in place of the public ones. Each test gets its own home and
 * temporary folder. start() wires the skills to a fake desktop and account, and its ask() sends
 * requests through the same input and result schemas as the channels. Several tests end by looking
 * into the temporary folder, because an import must not leave anything there once it is decided.
 * The last tests address the sweep of leftovers, the session store and the parser of repository
 * addresses directly.
 */
import { spawnSync } from 'node:child_process';
import { mkdir, mkdtemp, readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { ManualClock } from '#app-shared/base/manual-clock.ts';
import { FakeDesktop } from '#desktop/services/fakes.ts';
import { startGitHost } from '#dev/git-host.ts';
import { zipOf } from '#dev/kit/archives.ts';
import { startOnlineService } from '#dev/online-service/index.ts';
import { published } from '#dev/online-service/records/packages.ts';
import type { ArgumentsOf, ResultOf } from '#shared-types/catalogue.ts';
import { LocalCliOperationError } from '#shared-types/local-cli-chat/errors.ts';
import { type LocalCliChatChannels, localCliChatChannels } from '#shared-types/local-cli-chat/operations.ts';
import type { SkillImportSession, SkillReplacementTarget } from '#shared-types/skills.ts';
import type { RendererAuthorization } from '../authentication/index.ts';
import type { Chat } from '../contract/chat.ts';
import type { OperationRequest } from '../ipc/guarded-surface.ts';
import { parseGitHubSkillSource } from './github-skill-source.ts';
import { SkillImportSessionStore } from './import-sessions.ts';
import { startSkills } from './index.ts';
import { removeAbandonedSources } from './skill-sources.ts';

/**
 * The operations whose name contains "Skill" or begins with "inspect"; only these have to be
 * served.
 */
type Name = Extract<keyof LocalCliChatChannels, `${string}Skill${string}` | `inspect${string}`>;
type Data<Result> = Extract<Result, { ok: true }> extends { data: infer Value } ? Value : never;

/**
 * A valid manifest by default: skill('pdf') is described as "Does pdf", which the listing's search
 * relies on.
 */
const skill = (name: string, text = 'text', description = `Does ${name}`) =>
  `---\nname: ${name}\ndescription: ${description}\n---\n${text}\n`;

let home: string;
let temporary: string;
beforeEach(async () => {
  // Made before TMPDIR is replaced, so it lies in the real temporary folder.
  const top = await mkdtemp(join(tmpdir(), 'skills-'));
  home = join(top, 'home');
  // Beside the home and not in it, so that both can be checked for their content separately.
  temporary = join(top, 'tmp');
  await mkdir(temporary);
  // On POSIX systems tmpdir() reads this variable, so the code under test puts its import folders
  // where the tests can count them.
  vi.stubEnv('TMPDIR', temporary);
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await rm(top, { recursive: true, force: true });
  });
});

/**
 * Returns the folder and not the file, so the result can be handed to inspectFolder directly.
 * Whoever needs the file has to join its name again.
 */
async function write(path: string, content: string | Uint8Array): Promise<string> {
  const whole = join(home, path);
  await mkdir(dirname(whole), { recursive: true });
  await writeFile(whole, content);
  return dirname(whole);
}

/**
 * Sources written under "own" do not match, as their path has no "skills/" in it. Sorted, because
 * the order of readdir is not fixed.
 */
const installed = async (): Promise<string[]> =>
  (await readdir(home, { recursive: true }).catch(() => [])).filter((path) => /skills\/.*SKILL\.md$/.test(path)).sort();
const read = (path: string) => readFile(join(home, '.claude/skills', path), 'utf8');

async function start() {
  const service = await startOnlineService({ secure: false });
  onTestFinished(() => service.stop());
  const { access_token: accessToken } = service.signIn('ann@example.com');
  const services = new FakeDesktop();
  const signOut = new AbortController();
  const { signal } = signOut;
  // One object that is handed out on every request for the context. A test switches the sign-in by
  // changing its authEpoch.
  const signedIn = { accountId: 'ann', windowId: 1, authEpoch: 'first', accessToken, expiresAt: Infinity, signal };
  const invalidateDiscovery = vi.fn<() => void>();
  const onlineService = { origin: service.origin, apiBase: `${service.origin}/api/app`, fetch };
  const folders = { home, userData: join(home, 'data'), codexHome: join(home, '.codex') };
  // This and endSignIn are filled when startSkills calls the fake chat, so neither can be used
  // before that.
  let served!: Record<Name, (...values: unknown[]) => Promise<unknown>>;
  let endSignIn!: (closed: Pick<RendererAuthorization, 'windowId'>) => Promise<void>;
  const chat = {
    desktop: { services, onlineService, folders },
    account: { context: () => signedIn, onEnd: (step: typeof endSignIn) => void (endSignIn = step) },
    serve: (operations: typeof served) => void (served = operations),
  } as unknown as Chat;
  const skills = startSkills(chat, { invalidateDiscovery });

  /** What the page gets, or the code of the failure. */
  async function ask<Operation extends Name>(
    name: Operation,
    ...[input]: ArgumentsOf<LocalCliChatChannels[Operation]>
  ): Promise<Data<ResultOf<LocalCliChatChannels[Operation]>>> {
    const { windowId, authEpoch } = signedIn;
    // Follows signOut: once that is aborted, the lease is no longer current and its signal stops
    // running work.
    const lease = { authEpoch, signal, assertCurrent: () => !signal.aborted, extend: () => undefined, release() {} };
    const request: OperationRequest = { accountId: 'ann', windowId, authEpoch, lease };
    // Parses input and answer with the channel's schemas, so a result of the wrong shape fails the
    // test as well.
    const answer = await served[name](localCliChatChannels[name].input.parse(input), request);
    return (localCliChatChannels[name].result.parse(answer) as unknown as { data: never }).data;
  }
  let operations = 0;
  // Chooses all candidates, the failed ones included. Each call counts as a new operation unless
  // the test passes an id to repeat an earlier one.
  const commit = (
    { importSessionId, candidates }: SkillImportSession,
    replace = false,
    operationId = `commit-${++operations}`,
  ) => {
    const candidateIds = candidates.map(({ candidateId }) => candidateId);
    const replaceCandidateIds = replace ? candidateIds : [];
    return ask('commitSkillImport', { operationId, importSessionId, candidateIds, replaceCandidateIds });
  };
  const inspectFolder = async (path: string, replacement?: SkillReplacementTarget) => {
    // Stands for the user's choice in the folder dialog.
    services.chosenPaths = [path];
    return (await ask('inspectFolderImport', replacement ? { replacement } : {}))!;
  };
  const targetOf = async (name: string): Promise<SkillReplacementTarget> => {
    // Reloads, so that the revision fits what the test has just written and not a scan kept from
    // before.
    const { items, inventoryRevision } = await ask('listSkills', { reload: true });
    return { skillId: items.find((item) => item.name === name)!.skillId, inventoryRevision };
  };
  return {
    ask,
    commit,
    inspectFolder,
    targetOf,
    skills,
    service,
    services,
    signedIn,
    signOut,
    endSignIn,
    invalidateDiscovery,
  };
}

/**
 * Gives the code alone for an expected kind of error. Any other error keeps its prefix as a string
 * and so cannot pass for a code.
 */
const failing = async (work: Promise<unknown>): Promise<string> =>
  work.then(
    () => 'success',
    (error: unknown) => (error instanceof LocalCliOperationError ? error.message : String(error)),
  );

describe('an import', () => {
  test('from a folder lists the skill with its origin, and its icon as long as that is unchanged', async () => {
    const { ask, commit, inspectFolder, skills, signedIn, invalidateDiscovery } = await start();
    const folder = await write('own/pdf/SKILL.md', skill('pdf'));
    await write('own/pdf/agents/openai.yaml', 'interface:\n  icon_small: ./icon.png\n');
    // Just the eight bytes of the PNG signature. With latin1 the first stays a single byte, where
    // UTF-8 would write two.
    await write('own/pdf/icon.png', Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'));
    const review = await inspectFolder(folder);
    expect(review).toMatchObject({ source: { selectedFolderCount: 1, displayName: 'pdf' }, conflictNames: [] });
    expect(await commit(review)).toEqual({ succeeded: 1, failed: 0, failures: [] });
    expect(invalidateDiscovery).toHaveBeenCalledOnce();

    // Finds the description "Does pdf" in spite of the capitals.
    const { items } = await ask('listSkills', { query: 'DOES' });
    expect(items).toMatchObject([{ name: 'pdf', source: { kind: 'folder', displayName: 'pdf' } }]);
    const { icon } = items[0]!;
    const url = new URL(icon.kind === 'custom' ? icon.url : '');
    const status = async () => (await skills.serveIcon({ url } as never))?.status;
    expect(await status()).toBe(200);
    signedIn.authEpoch = 'second';
    // Another sign-in is refused, and the attempt also withdraws the address: the second request
    // no longer finds it.
    expect([await status(), await status()]).toEqual([403, 404]);
    signedIn.authEpoch = 'first';
    // Listing again makes the same address valid once more, which the next check needs.
    await ask('listSkills', {});
    await write('.claude/skills/pdf/icon.png', 'other');
    // The file differs from the one that was listed, so the icon is reported gone once and is
    // unknown afterwards.
    expect([await status(), await status()]).toEqual([410, 404]);
    expect(await readdir(temporary)).toEqual([]);
  });

  test('from a zip and from a repository', async () => {
    const { ask, commit, services } = await start();
    const archive = join(await write('own/a.zip', zipOf([{ path: 'x/pdf/SKILL.md', content: skill('pdf') }])), 'a.zip');
    services.chosenPaths = [archive];
    expect(await commit((await ask('inspectArchiveImport', {}))!)).toMatchObject({ succeeded: 1 });

    // Beside the temporary folder, so that the repositories do not disturb the check for leftovers
    // at the end.
    const host = await startGitHost(join(temporary, '../git'));
    onTestFinished(() => host.stop());
    // Git for Windows comes so.
    const converting = { GIT_CONFIG_COUNT: '2', GIT_CONFIG_KEY_1: 'core.autocrlf', GIT_CONFIG_VALUE_1: 'true' };
    for (const [name, value] of Object.entries({ ...host.environment, ...converting })) vi.stubEnv(name, value);
    const agentFolder = join(temporary, '../git/ann/tools.git/.claude');
    await mkdir(agentFolder, { recursive: true });
    // Leads to the same skills by a second path. The candidates must still hold each of them once.
    await symlink('../skills', join(agentFolder, 'skills'));
    host.publish('ann/tools', { 'skills/words/SKILL.md': skill('words'), 'skills/odd/SKILL.md': 'odd', 'a.txt': 'a' });
    const inspect = (repositoryUrl: string) => ask('inspectGitHubImport', { repositoryUrl });
    const whole = await inspect('https://github.com/ann/tools');
    expect(whole.candidates.map(({ displayName, status }) => [displayName, status])).toEqual([
      ['words', 'ready'],
      ['odd', 'failed'],
    ]);
    await ask('cancelSkillImport', { importSessionId: whole.importSessionId });
    // "Words" has to find "words": the name is compared without regard to case.
    const named = 'npx skills add https://github.com/ann/tools --skill Words';
    expect(await commit(await inspect(named))).toMatchObject({ succeeded: 1 });
    // Equal to the character, so the line ends were not converted in spite of the setting above.
    expect(await read('words/SKILL.md')).toBe(skill('words'));
    // The address of a manifest stands for its folder, while the origin shown stays the
    // repository. The skill is a conflict, as it has just been installed.
    const folder = await inspect('https://github.com/ann/tools/blob/main/skills/words/SKILL.md');
    expect(folder).toMatchObject({ source: { displayName: 'ann/tools' }, conflictNames: ['words'] });
    await ask('cancelSkillImport', { importSessionId: folder.importSessionId });
    expect(await failing(inspect('https://github.com/ann/nothing'))).toBe('skill_source_unavailable');

    expect((await ask('listSkills', {})).items.map(({ source }) => source)).toEqual([
      { kind: 'archive', displayName: 'a.zip' },
      { kind: 'github', displayName: 'ann/tools' },
    ]);
    expect(await readdir(temporary)).toEqual([]);
  });

  test('takes links along when they stay within the skill', async () => {
    const { ask, commit } = await start();
    // 0o120000 marks a symbolic link and 0o777 its permissions. The content of such an entry is
    // the path it points to.
    const link = (path: string, target: string) => ({ path, mode: 0o120777, content: target });
    const inspect = async (...links: ReturnType<typeof link>[]) => {
      const entries = ['pdf', 'words'].map((name) => ({ path: `${name}/SKILL.md`, content: skill(name) }));
      const folder = await write('own/a.zip', zipOf([...entries, ...links]));
      return (await ask('inspectArchiveImport', { archivePath: join(folder, 'a.zip') }))!;
    };
    // The first link stays within its skill. The second one leads into the neighbouring skill,
    // which is inside the archive but would break once "words" is installed alone.
    const review = await inspect(link('pdf/AGENTS.md', 'SKILL.md'), link('words/pdf.md', '../pdf/SKILL.md'));
    expect(review.candidates.map(({ displayName, status }) => [displayName, status])).toEqual([
      ['pdf', 'ready'],
      ['words', 'failed'],
    ]);
    // Both candidates were committed; the failed one comes back with its reason and does not keep
    // the other from being installed.
    expect(await commit(review)).toMatchObject({
      succeeded: 1,
      failures: [{ name: 'words', reason: 'invalid_skill' }],
    });
    expect(await read('pdf/AGENTS.md')).toContain('name: pdf');
    // Leads out of the unpacked folder, so the whole source is refused and not just the one skill.
    expect(await failing(inspect(link('pdf/out', '../../..')))).toBe('skill_source_unavailable');
  });

  test('of a recommendation, and a newer one that cannot be downloaded leaves the old one', async () => {
    const { ask, commit, targetOf, service } = await start();
    // The published revision is shared by all tests of this module and has to be set back.
    onTestFinished(() => void (published.skillRevision = 1));
    const inspect = (packageRevision: number, replacement?: SkillReplacementTarget) =>
      ask('inspectRecommendedImport', {
        recommendedSkillId: 'plain-words',
        packageRevision,
        ...(replacement && { replacement }),
      });
    await commit(await inspect(1));
    published.skillRevision = 2;
    // Revision 1 is asked for while 2 is published.
    expect(await failing(inspect(1))).toBe('recommended_skill_revision_stale');

    const target = await targetOf('plain-words');
    // Without a number of times the fault stays, so the first download and its repetition both
    // break off.
    service.faults.set('GET /packages/{file}', { half: true });
    expect(await failing(inspect(2, target))).toBe('recommended_skill_download_failed');
    // The failure came before any commit, so the installed skill is untouched.
    expect(await read('plain-words/SKILL.md')).toContain('Revision 1.');
    // Only the first download breaks off now, and the repetition succeeds unnoticed by the page.
    service.faults.set('GET /packages/{file}', { half: true, times: 1 });
    expect(await commit(await inspect(2, target), true)).toMatchObject({ succeeded: 1 });
    expect(await read('plain-words/SKILL.md')).toContain('Revision 2.');
    const { items } = await ask('listSkills', {});
    expect(items[0]!.source).toMatchObject({ kind: 'recommended', installedPackageRevision: 2 });
    const other = await inspect(2);
    await ask('cancelSkillImport', { importSessionId: other.importSessionId });
    // A cancelled session is still remembered, so the answer is "expired" and not "invalid".
    expect(await failing(commit(other))).toBe('skill_import_session_expired');
    expect(await readdir(temporary)).toEqual([]);
  });

  test('that cannot be told apart or read is refused', async () => {
    const { ask, inspectFolder } = await start();
    const folder = await write('own/a/SKILL.md', skill('same'));
    await write('own/b/SKILL.md', skill('same'));
    // A byte order mark stands before the front matter.
    await write('own/c/SKILL.md', `\ufeff${skill('c')}`);
    // Refused for the capital letter. That the folder has another name is no obstacle, as "same"
    // in the folders a and b shows.
    await write('own/d/SKILL.md', skill('Large'));
    await write('own/e/SKILL.md', '---\nname: e\nname: e\ndescription: twice\n---\n');
    // A link to the folder a. It must not bring in a third "same".
    await symlink('a', join(folder, '../z'));
    const { candidates } = await inspectFolder(dirname(folder));
    // The readable skills come first and the broken ones after them, the latter under the name of
    // their folder.
    expect(candidates.map((one) => [one.displayName, one.status === 'failed' && one.reason])).toEqual([
      ['same', 'duplicate_name'],
      ['same', 'duplicate_name'],
      ['c', 'invalid_manifest_frontmatter'],
      ['d', 'invalid_skill'],
      ['e', 'invalid_skill'],
    ]);
    const archive = async (name: string, content: string | Uint8Array) => {
      const archivePath = join(await write(name, content), name);
      return failing(ask('inspectArchiveImport', { archivePath }));
    };
    // Refused for its ending, before the content matters. The next one has the right ending but is
    // no archive.
    expect(await archive('a.7z', '')).toBe('skill_archive_unsupported');
    expect(await archive('a.zip', 'no archive')).toBe('skill_archive_unsupported');
    // An entry that would be written outside the folder into which it is unpacked.
    expect(await archive('b.zip', zipOf([{ path: '../SKILL.md', content: skill('b') }]))).toBe(
      'skill_archive_unsupported',
    );
    // A proper archive, but without any manifest.
    expect(await archive('c.zip', zipOf([{ path: 'a', content: '' }]))).toBe('skill_no_candidates');
    expect(await failing(ask('inspectGitHubImport', { repositoryUrl: 'https://example.com/a/b' }))).toBe(
      'invalid_request',
    );
    // The one folder belongs to the session opened above, on which nobody has decided. The refused
    // sources have removed theirs.
    expect((await readdir(temporary)).length).toBe(1);
  });
});

describe('what is there already', () => {
  test('is replaced when the user says so, and everywhere', async () => {
    const { commit, inspectFolder } = await start();
    const folder = await write('own/pdf/SKILL.md', skill('pdf', 'new'));
    // Three homes of skills, one of them with the skill a level deeper in a group.
    for (const place of ['.claude/skills/group/pdf', '.agents/skills/pdf', '.codex/skills/pdf']) {
      await write(`${place}/SKILL.md`, skill('pdf', 'old'));
    }
    const review = await inspectFolder(folder);
    expect(review.conflictNames).toEqual(['pdf']);
    const all = await installed();
    // A second session for the same folder, committed without leave to replace. It changes
    // nothing, so the first session is still good for the commit below.
    expect(await commit(await inspectFolder(folder))).toMatchObject({
      failures: [{ reason: 'name_conflict_skipped' }],
    });
    expect(await installed()).toEqual(all);
    expect(await commit(review, true)).toMatchObject({ succeeded: 1 });
    // All three copies are gone and a single new one stands in their place, outside the group.
    expect(await installed()).toEqual(['.claude/skills/pdf/SKILL.md']);
    expect(await read('pdf/SKILL.md')).toContain('new');
  });

  test.each<[string, () => Promise<unknown>, string?]>([
    ['a broken skill', () => write('.claude/skills/pdf/SKILL.md', 'mine')],
    ['a link', async () => symlink('../..', join(await write('.claude/skills/x', ''), 'pdf'))],
    ['a folder of others', () => write('.claude/skills/pdf/inner/SKILL.md', skill('inner')), 'install_failed'],
  ])('asks first: %s', async (_, make, reason) => {
    const { commit, inspectFolder } = await start();
    const folder = await write('own/pdf/SKILL.md', skill('pdf', 'new'));
    // Opened while nothing stands in the way. What is made afterwards is unknown to this session.
    const early = await inspectFolder(folder);
    expect(early.conflictNames).toEqual([]);
    await make();
    // Leave to replace does not help, since the user was never told that something is there.
    expect(await commit(early, true)).toMatchObject({ failures: [{ reason: 'target_changed' }] });
    const review = await inspectFolder(folder);
    expect(review.conflictNames).toEqual(['pdf']);
    const outcome = await commit(review, true);
    // Now the user has been asked. Only a folder with other skills inside is still kept, as the
    // question named just this one.
    expect(outcome.failures.map((failure) => failure.reason)).toEqual(reason ? [reason] : []);
    // The link points to the home itself. Replacing it must remove the link and not what it leads
    // to.
    expect((await stat(join(home, 'own'))).isDirectory()).toBe(true);
    if (reason) expect(await read('pdf/inner/SKILL.md')).toContain('inner');
    else expect(await read('pdf/SKILL.md')).toContain('new');
  });

  test('keeps its origin when its volume has got another number, and loses it when somebody rewrites it', async () => {
    const { ask, commit, inspectFolder } = await start();
    await commit(await inspectFolder(await write('own/pdf/SKILL.md', skill('pdf'))));
    const record = join(home, 'data/local-cli/skills/sources.json');
    const text = await readFile(record, 'utf8');
    // Changes the recorded fingerprint of the directory but leaves the skill's content as it is,
    // so the origin is still believed.
    await writeFile(record, text.replace(/(?<="directoryFingerprint": ")\w+/, 'other'));
    const source = async () => (await ask('listSkills', { reload: true })).items[0]!.source;
    expect(await source()).toEqual({ kind: 'folder', displayName: 'pdf' });
    // Now the content itself differs, and the recorded origin no longer counts.
    await write('.claude/skills/pdf/SKILL.md', skill('pdf', 'mine'));
    expect(await source()).toEqual({ kind: 'native_existing' });
  });

  test('is listed whatever stands beside it, and removed only as it was shown', async () => {
    const { ask, targetOf } = await start();
    await write('.claude/skills/SKILL.md', skill('all'));
    await write('.claude/skills/pdf/SKILL.md', skill('pdf'));
    await write('.claude/skills/odd/SKILL.md', 'odd');
    await write('.agents/skills/codex-only/SKILL.md', skill('codex-only'));
    // Records that cannot be read, here and in the next two files, must not keep the skills from
    // being listed.
    await write('data/local-cli/skills/sources.json', '{');
    await write('data/local-cli/skill-changes/x/plan.json', '{');
    await write('data/local-cli/skill-transactions/x.json', '{');
    vi.spyOn(console, 'warn').mockReturnValue();
    const target = await targetOf('pdf');
    // Only "pdf" is shown: neither the manifest lying directly in the skills folder, nor the
    // broken skill, nor the one for the other agent.
    expect((await ask('listSkills', {})).items).toHaveLength(1);
    // Another copy under the same name changes the revision, so the target fetched before no
    // longer fits.
    await write('.codex/skills/pdf/SKILL.md', skill('pdf', 'other'));
    expect(await failing(ask('removeSkill', { operationId: 'a', ...target }))).toBe('skill_inventory_changed');
    const removal = { operationId: 'b', ...(await targetOf('pdf')) };
    expect(await ask('removeSkill', removal)).toMatchObject({ succeeded: 1 });
    // The same operation again gets the first answer. Run anew, it would fail, because its
    // revision is outdated by now.
    expect(await ask('removeSkill', removal)).toMatchObject({ succeeded: 1 });
    // The same operation id with another content is refused instead of being answered from memory.
    expect(await failing(ask('removeSkill', { ...removal, skillId: 'x' }))).toBe('invalid_request');
    expect(await installed()).toEqual([
      '.agents/skills/codex-only/SKILL.md',
      '.claude/skills/SKILL.md',
      '.claude/skills/odd/SKILL.md',
    ]);
  });
});

test('during a change a listing is refused, and an import waits', async () => {
  const { ask, commit, inspectFolder, signOut, endSignIn } = await start();
  const folder = await write('own/pdf/SKILL.md', skill('pdf'));
  const review = await inspectFolder(folder);
  // Not awaited on purpose. The order of these three starts matters: the installation has to hold
  // the gate before the listing and the second import arrive.
  const installing = commit(review, false, 'once');
  const listing = failing(ask('listSkills', {}));
  const other = inspectFolder(await write('own/words/SKILL.md', skill('words')));
  expect(await listing).toBe('skill_operation_in_progress');
  expect((await other).candidates).toHaveLength(1);
  // The session is used up, so an equal outcome can only come from the remembered operation.
  expect(await installing).toEqual(await commit(review, false, 'once'));

  signOut.abort();
  // The fake account does not announce the end of the sign-in by itself, so the test does it.
  await endSignIn({ windowId: 1 });
  expect(await failing(inspectFolder(folder))).toBe('authentication_required');
  // The session was dropped together with the sign-in, and its folder with it, as the empty
  // temporary folder below shows.
  expect(await failing(commit(await other))).toBe('skill_import_session_invalid');
  expect([await installed(), await readdir(temporary)]).toEqual([['.claude/skills/pdf/SKILL.md'], []]);
});

test('what an ended program had brought in is taken away, and nothing of one that runs', async () => {
  // spawnSync returns after the process has ended, so this id belongs to no living program.
  const { pid } = spawnSync(process.execPath, ['--version']);
  const kept = `varlune-skill-github-${process.pid}-b`;
  for (const name of [`varlune-skill-archive-${pid}-a`, kept])
    await mkdir(join(temporary, name, 'content'), { recursive: true });
  await start();
  // Waits, because start() does not tell when the sweep is done.
  await vi.waitFor(async () => expect(await readdir(temporary)).toEqual([kept]));
});

// Skipped where the platform has no user ids.
test.skipIf(!process.getuid)('a folder that another user has put beside them is not touched', async () => {
  const { pid } = spawnSync(process.execPath, ['--version']);
  await mkdir(join(temporary, `varlune-skill-archive-${pid}-trap`));
  // Pretends to be another user, so the folder just made looks foreign. Its process has ended, so
  // ownership alone can keep it from being removed.
  const user = vi.spyOn(process, 'getuid').mockReturnValue(process.getuid!() + 1);
  onTestFinished(() => user.mockRestore());
  await removeAbandonedSources(temporary);
  expect(await readdir(temporary)).toHaveLength(1);
});

test('the folder of an import stays while it is read, and not when nobody decides on it', async () => {
  const clock = new ManualClock();
  const sessions = new SkillImportSessionStore(clock);
  const context = { windowId: 1, authEpoch: 'first' };
  const folder = await write('import/a', '');
  const source = { kind: 'archive', displayName: 'a.zip' } as const;
  const create = () => sessions.create(context, { mode: 'import', source, candidates: [], folder }).importSessionId;
  await sessions.consume(create(), context, async () => {
    // Clearing the sign-in amid the work must not pull the folder away from under it. It is
    // deleted when the work is over.
    await sessions.clearContext(context);
    expect(await readdir(home)).toEqual(['import']);
  });
  expect(await readdir(home)).toEqual([]);

  await write('import/a', '');
  const id = create();
  // Twice 20 minutes are longer than the 30 after which a session expires. It lives on because the
  // use in between starts the time anew.
  await clock.advance(20 * 60_000);
  sessions.get(id, context);
  await clock.advance(20 * 60_000);
  // Another sign-in is told that the session is invalid, not that it exists.
  expect(() => sessions.get(id, { ...context, authEpoch: 'second' })).toThrow('skill_import_session_invalid');
  sessions.get(id, context);
  await clock.advance(30 * 60_000);
  expect(() => sessions.get(id, context)).toThrow('skill_import_session_expired');
  // The deletion is not awaited by the call that reports the expiry.
  await vi.waitFor(async () => expect(await readdir(home)).toEqual([]));
  await clock.advance(30 * 60_000);
  // After a while the expired session is forgotten altogether, and the answer changes from
  // "expired" to "invalid".
  expect(() => sessions.get(id, context)).toThrow('skill_import_session_invalid');
});

// Expected are the address to fetch, the ref, and then the subfolder or skill name, joined by
// spaces; undefined stands for a refusal. HEAD is used where no branch is named. Escapes are
// decoded, "p%20df" to "p df", but must not yield a parent folder or a further slash.
test.each([
  ['git@github.com:ann/tools.git', 'git@github.com:ann/tools.git HEAD'],
  ['ssh://git@github.com/ann/tools', 'git@github.com:ann/tools.git HEAD'],
  [' https://GitHub.com/ann/tools.git/ ', 'https://github.com/ann/tools.git HEAD'],
  ['https://github.com/ann/tools/tree/main/skills/p%20df', 'https://github.com/ann/tools.git main skills/p df'],
  ['https://github.com/ann/tools/blob/main/pdf/SKILL.md', 'https://github.com/ann/tools.git main pdf'],
  ['npx skills add https://github.com/ann/tools --skill pdf', 'https://github.com/ann/tools.git HEAD pdf'],
  ['npx skills add https://github.com/ann/tools --skill ../pdf', undefined],
  ['npx skills add https://github.com/ann/tools --skill pdf --force', undefined],
  ['https://github.com/ann/tools/tree/main', undefined],
  ['https://github.com/ann/tools/tree/next/pdf', undefined],
  ['https://github.com/ann/tools/blob/main/SKILL.md', undefined],
  ['https://github.com/ann/tools/tree/main/%2E%2e/pdf', undefined],
  ['https://github.com/ann/tools/tree/main/a%2Fb', undefined],
  ['https://github.com:444/ann/tools', undefined],
  ['https://github.com/ann/tools?tab=1', undefined],
  ['https://ann@github.com/ann/tools', undefined],
  ['https://github.com.example.com/ann/tools', undefined],
  ['ssh://git@github.com/ann/tools/tree/main/pdf', undefined],
  ['http://github.com/ann/tools', undefined],
  ['https://github.com/ann/--upload-pack', undefined],
  ['--upload-pack=x', undefined],
])('%s', (text, expected) => {
  const parse = () => {
    const { fetchUrl, fetchRef, subdirectory, skillName } = parseGitHubSkillSource(text);
    // Parts that are not set drop out, so a plain repository gives two words and no trailing
    // spaces.
    return [fetchUrl, fetchRef, subdirectory, skillName].filter(Boolean).join(' ');
  };
  if (expected === undefined) expect(parse).toThrow('invalid_request');
  else expect(parse()).toBe(expected);
});
