import { execFileSync } from 'node:child_process';
import { chmod, mkdir, mkdtemp, readFile, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ClaudePlugins } from './claude-plugins.ts';

let root: string;
let context: { cliPath: string; workingDirectory: string };
let plugins: ClaudePlugins;
beforeEach(async () => {
  root = await realpath(await mkdtemp(join(tmpdir(), 'claude-plugins-')));
  context = { cliPath: join(root, 'claude'), workingDirectory: join(root, 'project') };
  plugins = new ClaudePlugins({ homeDirectory: root });
  await mkdir(context.workingDirectory);
});
afterEach(() => rm(root, { recursive: true, force: true }));

/** A program that writes down its arguments and answers each command from a file: "0 JSON" with the exit code first. */
async function answer(answers: Record<string, unknown>): Promise<void> {
  for (const [command, output] of Object.entries(answers)) await put(`answers/${command}`, text(output));
  const script = [
    `printf '%s|' "$@" >> '${root}/asked'; echo >> '${root}/asked'`,
    `for word in "$@"; do [ -f "${root}/answers/$word" ] && break; done`,
    `read -r code < "${root}/answers/$word"; tail -n +2 "${root}/answers/$word"; exit $code`,
  ];
  await put('claude', `#!/bin/sh\n${script.join('\n')}\n`);
  await chmod(context.cliPath, 0o755);
}
const text = (output: unknown): string => (typeof output === 'string' ? output : `0\n${JSON.stringify(output)}`);

async function put(path: string, content: string | object): Promise<string> {
  const place = join(root, path);
  await mkdir(dirname(place), { recursive: true });
  await writeFile(place, typeof content === 'string' ? content : JSON.stringify(content));
  return place;
}

const tidy = { id: 'tidy@own', scope: 'user', enabled: true, version: 'old' };

test('the list holds what counts in this project, with the versions on disk', async () => {
  await put('tidy/.claude-plugin/plugin.json', { name: 'tidy', version: '1.2.3' });
  const here = { id: 'here@own', scope: 'project', projectPath: `${context.workingDirectory}/` };
  await answer({
    list: [
      { ...tidy, installPath: join(root, 'tidy') },
      { id: 'gone@own', scope: 'user', version: '1', installPath: join(root, 'gone') },
      here,
      { id: 'elsewhere@own', scope: 'local', projectPath: root },
      'no plugin',
    ],
  });
  const [first, second] = await Promise.all([plugins.list(context), plugins.list({ ...context })]);
  expect(first).toEqual([
    { ...tidy, version: '1.2.3', installPath: join(root, 'tidy') },
    { id: 'gone@own', scope: 'user', installPath: join(root, 'gone') },
    here,
  ]);
  expect(second).toEqual(first);
  expect(await readFile(join(root, 'asked'), 'utf8')).toBe('plugin|list|--json|\n');
});

test('the details tell what a plugin brings, and nothing from outside its folder', async () => {
  await put('tidy/.claude-plugin/plugin.json', {
    name: '--help',
    version: '2',
    author: { name: 'Jo', email: 'jo@example.test' },
    commands: ['more', '../outside', 'one/extra.md'],
    hooks: { hooks: { PreToolUse: [] } },
  });
  await put('outside/secret.md', '');
  for (const file of ['commands/go.md', 'more/again.md', 'one/extra.md', 'skills/sweep/SKILL.md', 'skills/empty/x']) {
    await put(`tidy/${file}`, '');
  }
  await put('tidy/.mcp.json', { mcpServers: { zz: {}, aa: {} } });
  await symlink(join(root, 'outside'), join(root, 'tidy/agents'));
  execFileSync('mkfifo', [join(root, 'tidy/.lsp.json')]);
  await answer({ list: [{ ...tidy, installPath: join(root, 'tidy') }], details: '0\nTidies up.\n\n' });

  expect(await plugins.getDetails(context, 'tidy@own', 'user')).toMatchObject({
    version: '2',
    author: 'Jo',
    authorEmail: 'jo@example.test',
    detailsText: 'Tidies up.',
    components: [
      { kind: 'commands', names: ['again', 'extra', 'go'] },
      { kind: 'skills', names: ['sweep'] },
      { kind: 'hooks', names: ['PreToolUse'] },
      { kind: 'mcp', names: ['aa', 'zz'] },
    ],
  });
  expect(await readFile(join(root, 'asked'), 'utf8')).toContain('|plugin|details|tidy|');
  await expect(plugins.getDetails(context, 'tidy@own', 'project')).rejects.toThrow('plugin_not_installed');
});

test('a change is made when it is still allowed, and counts when nothing had to be changed', async () => {
  await answer({
    list: [tidy],
    enable: `1\n${JSON.stringify({ outcome: 'failed', alreadyInGoalState: true })}`,
    uninstall: { outcome: 'failed' },
    update: '1\nno such marketplace',
  });
  const manage = (action: string, isAllowed = true) =>
    plugins.manage(context, { action, pluginKey: 'tidy@own', scope: 'user' }, () => isAllowed);
  await manage('enable');
  await expect(manage('enable', false)).rejects.toThrow('authentication_required');
  await expect(manage('uninstall')).rejects.toThrow('plugin_operation_failed');
  await expect(manage('update')).rejects.toThrow('plugin_operation_failed');
  expect((await readFile(join(root, 'asked'), 'utf8')).match(/enable.*/g)).toEqual([
    'enable|tidy@own|--scope|user|--json|',
  ]);

  await answer({ list: { none: true } });
  await expect(plugins.list(context)).rejects.toThrow('plugin_list_failed');
  await expect(manage('enable')).rejects.toThrow('plugin_not_installed');
});
