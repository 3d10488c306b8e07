import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { ResultEnvelope } from '#shared-types/local-cli-chat/errors.ts';
import type { ProjectList } from '#shared-types/local-cli-chat/listings.ts';
import type { SessionIndexEntry } from '../history/index.ts';
import { SessionIndex } from '../history/session-index.ts';
import { groupKeyOf } from '../history/session-groups.ts';
import type { OperationRequest } from '../ipc/guarded-surface.ts';
import { ProjectCoordinator } from './project-coordinator.ts';
import { createProjectOperations } from './project-operations.ts';
import { createProjectStore, type ProjectStore } from './project-store.ts';

const request = { accountId: 'ada' } as OperationRequest;

let folder: string;
let entries: SessionIndexEntry[];
let now: number;
let sessionIndex: SessionIndex;
let store: ProjectStore;
let projects: ProjectCoordinator;
let operations: ReturnType<typeof createProjectOperations>;
const openPath = vi.fn<(path: string) => Promise<string>>();

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'projects-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  entries = [];
  now = 1000;
  openPath.mockReset().mockResolvedValue('');
  store = createProjectStore(folder);
  const reader = { readIndex: async () => ({ vendorType: 'codex', status: 'available', entries }) as const };
  sessionIndex = new SessionIndex({ readers: [reader], homeDirectory: '/home/ada' });
  projects = new ProjectCoordinator({ store, sessionIndex, now: () => now });
  operations = createProjectOperations({ projects, sessionIndex, opener: { openPath } });
});

const worked = (workingDirectory: string, updatedAtMs = 500): void => {
  const session = { vendorType: 'codex', nativeSessionId: `${entries.length}` } as const;
  const place = { workingDirectory, normalizedWorkingDirectory: workingDirectory };
  const title = { title: 'x', titleSource: 'native', archived: false, locator: { kind: 'claude_sdk' } } as const;
  entries.push({ session, ...place, ...title, updatedAtMs });
};

const listed = (answer: ResultEnvelope<ProjectList>) =>
  answer.ok ? answer.data.projects.map(({ name, rootPaths, count }) => [name, rootPaths[0], count]) : answer.error.code;

const create = (name: string, workingDirectory: string) =>
  operations.createProject({ operationId: 'o', name, workingDirectory }, request);
const idOf = async (name: string) => (await projects.definitions('ada')).find((project) => project.name === name)!.id;

test('every folder of past sessions is a project, once', async () => {
  expect(listed(await operations.listProjects(request))).toEqual([]);
  expect(await readdir(folder)).toEqual([]);

  worked('/w/a/b', 700);
  worked('/w/a', 600);
  worked('/w/a');
  worked('/home/ada');
  worked(`/${'long'.repeat(40)}`, 900);
  worked(`/${'longer/'.repeat(100)}x`);
  await sessionIndex.reload();
  await projects.create('ada', 'Fresh', '/fresh');
  const [first, second] = await Promise.all([operations.listProjects(request), operations.listProjects(request)]);
  const expected = [
    ['Fresh', '/fresh', 0],
    ['long'.repeat(25), `/${'long'.repeat(40)}`, 1],
    ['a', '/w/a', 3],
  ];
  expect(listed(second)).toEqual(expected);
  expect(listed(first)).toEqual(expected);
});

test('the root of the disk is a project like any other', async () => {
  for (const folder of ['/w/a', '/', '/x']) worked(folder);
  await operations.listProjects(request);
  worked('/later');
  await sessionIndex.reload();
  const { revision } = await projects.list('ada');
  const names = (await projects.definitions('ada')).map(({ name }) => name);
  expect(names).toEqual(['/', 'x', 'a', 'later']);
  expect(await projects.list('ada')).toMatchObject({ revision });
  expect(await projects.findRootForDirectory('ada', '/home')).toBeUndefined();
});

test('a hidden project stays away until its folder is taken again', async () => {
  worked('/w/a');
  await operations.listProjects(request);
  const projectId = await idOf('a');
  await operations.updateProject({ operationId: 'o', projectId, hidden: true, pinned: true }, request);
  expect(await projects.findRootForDirectory('ada', '/w/a/b')).toBeUndefined();
  const hidden = await operations.listProjects(request);
  expect(hidden).toMatchObject({ data: { projects: [{ id: projectId, hidden: true, pinned: true }] } });

  expect(await create(' New ', '/w/a/')).toMatchObject({
    data: { projects: [{ id: projectId, name: 'New', rootPaths: ['/w/a/'], hidden: false, pinned: false }] },
  });
  expect(await create('Other', '/w/a')).toMatchObject({
    error: { code: 'project_root_conflict', retryable: false, context: { projectName: 'New' } },
  });
  await create('Inner', '/w/a/b');
  expect(await projects.findRootForDirectory('ada', '/w/a/b/c')).toBe('/w/a/b');
  expect(await projects.findRootForDirectory('ada', '/w/ab')).toBeUndefined();
});

test('changes are told apart by their times, and bad ones leave no trace', async () => {
  await create('A', '/a');
  const projectId = await idOf('A');
  const update = (change: object) => operations.updateProject({ operationId: 'o', projectId, ...change }, request);
  await update({ name: 'B' });
  await update({ pinned: true });
  const before = await readFile(store.pathFor('ada'), 'utf8');
  expect(JSON.parse(before)).toMatchObject({ revision: 3, projects: [{ createdAt: 1000, updatedAt: 1002 }] });
  expect(listed(await update({ name: 'x'.repeat(101) }))).toBe('invalid_project_name');
  expect(listed(await update({ projectId: 'another', name: 'C' }))).toBe('project_not_found');
  expect(listed(await create('  ', '/b'))).toBe('invalid_project_name');
  expect(await readFile(store.pathFor('ada'), 'utf8')).toBe(before);
});

test('a project can be made of a group of sessions', async () => {
  worked('/w/a');
  const make = (workingDirectoryGroupKey: string) =>
    operations.createProject({ operationId: 'o', name: 'Group', workingDirectoryGroupKey }, request);
  expect(listed(await make('wd_unknown'))).toBe('working_directory_missing');
  expect(listed(await make(groupKeyOf('/w/a')))).toEqual([['Group', '/w/a', 1]]);
});

test('a damaged file is set aside, and the projects begin anew', async () => {
  const path = store.pathFor('ada');
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, '{"version":1,"revision":1,"projects":[],"extra":1}');
  const answer = await operations.listProjects(request);
  expect(answer).toMatchObject({ error: { code: 'project_catalog_unavailable', retryable: true } });
  expect(listed(await operations.listProjects(request))).toEqual([]);
  expect(await readdir(dirname(path))).toEqual([expect.stringMatching(/\.json\.corrupt-[\dTZ-]+$/)]);
});

test('the folder of a project opens once for each request', async () => {
  await create('Here', folder);
  await create('Gone', '/gone');
  const open = async (name: string, operationId: string) =>
    operations.openProjectDirectory({ operationId, projectId: await idOf(name) }, request);
  await Promise.all([open('Here', 'o1'), open('Here', 'o1')]);
  expect(openPath.mock.calls).toEqual([[folder]]);
  await expect(open('Gone', 'o2')).rejects.toThrow('working_directory_missing');
  openPath.mockResolvedValue('no file manager');
  await expect(open('Here', 'o3')).rejects.toThrow('project_directory_open_failed');
});
