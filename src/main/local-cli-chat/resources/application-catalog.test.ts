/*
 * Runs the catalog for macOS, Windows and Linux on any computer, as the platform, the script
 * output and the launching of programs are all supplied by the helper below. The tests feed it raw
 * answers and look at the resulting list, at the exact arguments of the programs started, and at
 * what comes back when an answer is broken. All catalogs share one launch mock, which is cleared
 * whenever a new catalog is made, so a launch has to be checked before the next catalog is
 * created.
 */
import { expect, test, vi } from 'vitest';
import { localResourceApplicationsResultCodec } from '#shared-types/local-cli-chat/results.ts';
import { ApplicationCatalog } from './application-catalog.ts';
import { macApplicationsScript, macChooseApplicationScript } from './application-scripts.ts';

const launch = vi.fn(async (_program: string, _args: readonly string[], _quoting?: object) => {});

/** The system prints these answers one after the other; an error is a program that fails. */
function catalog(platform: NodeJS.Platform, ...answers: unknown[]) {
  launch.mockClear();
  const run = vi.fn(async (_program: string, _args: readonly string[]) => {
    // The last answer stays and is repeated for all further calls, so a single answer serves any
    // number of them.
    const answer = answers.length > 1 ? answers.shift() : answers[0];
    if (answer instanceof Error) throw answer;
    return typeof answer === 'string' ? answer : JSON.stringify(answer);
  });
  return { run, apps: new ApplicationCatalog({ platform, run, launch, programIcon: async () => undefined }) };
}

test('macOS', async () => {
  const paths = [
    '/Applications/One.app',
    '/Applications/Two.app',
    'odd',
    '/Applications/One.app',
    '/A/3',
    '/A/4',
    '/A/5',
    '/A/6.app',
  ];
  // Of the eight paths "odd" is not absolute and One.app comes twice, which leaves six; the
  // default moves to the front and 6.app falls to the limit of five.
  const named = { defaultPath: '/Applications/Two.app', paths, names: { '/Applications/One.app': '一' } };
  // The first answer is for the list, the others for the icons in listed order: Two gets the
  // picture, One gets text that is not base64, and the remaining three all meet the error.
  const { run, apps } = catalog('darwin', named, 'aWNvbg==\n', 'no picture', new Error('slow'));
  const data = await apps.list('-x.txt');
  expect(run).toHaveBeenCalledWith('/usr/bin/osascript', [...macApplicationsScript, '-x.txt'], 2000);
  const checked = localResourceApplicationsResultCodec.parse({ ok: true, data: { status: 'available', ...data } });
  expect(checked.ok).toBe(true);
  expect(data.applications.map(({ name, isDefault }) => [name, isDefault])).toEqual([
    ['Two', true],
    ['一', false],
    ['3', false],
    ['4', false],
    ['5', false],
  ]);
  expect(data.applications.map(({ iconDataUrl }) => iconDataUrl)).toMatchObject([
    'data:image/png;base64,aWNvbg==',
    undefined,
    undefined,
    undefined,
    undefined,
  ]);

  // The identifier comes from a catalog where 6.app is the only program, and is used in another
  // where it is sixth. Opening must therefore work across instances and beyond the five that are
  // listed.
  const last = catalog('darwin', { paths: ['/A/6.app'] });
  const { applicationId } = (await last.apps.list('a')).applications[0]!;
  const later = catalog('darwin', named).apps;
  expect(await later.open('-x.txt', applicationId)).toBe(true);
  expect(launch).toHaveBeenCalledWith('/usr/bin/open', ['-a', '/A/6.app', '--', '-x.txt']);
  expect(await later.open('-x.txt', 'gone')).toBe(false);
  // These fail at different points: the run itself, the parsing, the destructuring of null, and
  // the check that paths is an array.
  for (const broken of [new Error('timed out'), 'no JSON', null, { paths: 'x' }]) {
    expect((await catalog('darwin', broken).apps.list('a')).applications).toEqual([]);
  }
});

test('the chooser of macOS', async () => {
  const choose = (answer: unknown) => catalog('darwin', answer).apps.openSystemPicker('/a');
  expect(await choose('/A/One.app/\n')).toBe(true);
  expect(launch).toHaveBeenCalledWith('/usr/bin/open', ['-a', '/A/One.app/', '--', '/a']);
  expect(await choose('\n')).toBe('cancelled');
  expect(await choose(new Error('execution error: User canceled. (-128)'))).toBe('cancelled');
  expect(await choose(new Error('timed out'))).toBe(false);
  expect(await choose('odd')).toBe(false);
  expect(macChooseApplicationScript.join()).toContain('Choose an application to open the file');
});

test('Windows', async () => {
  // The first two differ in case alone and become one. The first of them wins, and its empty name
  // is filled from the path, giving "One" and not "x". The relative path and the null are dropped.
  const found = [
    { path: 'C:\\One.exe', name: '', isDefault: false },
    { path: 'c:\\one.EXE', name: 'x', isDefault: false },
    { path: 'C:\\Two.exe', name: 'Two', isDefault: true },
    { path: 'Three.exe' },
    null,
  ];
  const { run, apps } = catalog('win32', found);
  const { applications, canUseSystemPicker } = await apps.list('C:\\a\\B.TXT');
  expect(canUseSystemPicker).toBe(true);
  expect(applications.map(({ name }) => name)).toEqual(['Two', 'One']);
  // The script is the last argument, and the extension in it has been put in lowercase.
  expect(run.mock.calls[0]![1].at(-1)).toContain("$extension = '.txt'");
  expect(await apps.open('C:\\a.txt', applications[1]!.applicationId)).toBe(true);
  expect(launch).toHaveBeenCalledWith('C:\\One.exe', ['C:\\a.txt']);
  expect(await apps.openSystemPicker('C:\\My a.txt')).toBe(true);
  const pickerArguments = ['shell32.dll,OpenAs_RunDLL', 'C:\\My a.txt'];
  expect(launch).toHaveBeenCalledWith('rundll32.exe', pickerArguments, { windowsVerbatimArguments: true });
  run.mockClear();
  // No extension, a quotation mark, a letter outside a to z, and 17 characters where 16 are
  // allowed: each is turned down before PowerShell is started.
  for (const path of ['C:\\a', "C:\\a.t'x", 'C:\\a.é', `C:\\a.${'x'.repeat(17)}`]) {
    expect((await apps.list(path)).applications).toEqual([]);
  }
  expect(run).not.toHaveBeenCalled();
});

test('elsewhere there is nothing to choose', async () => {
  const { apps } = catalog('linux', new Error('not to be asked'));
  expect(await apps.list('/a.txt')).toEqual({ applications: [], canUseSystemPicker: false });
  expect([await apps.open('/a', 'x'), await apps.openSystemPicker('/a')]).toEqual([false, false]);
});
