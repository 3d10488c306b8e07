import { expect, test } from 'vitest';
import { McpToolAliases } from '#app-shared/mcp-tool-alias.ts';
import { sha256Base64Url } from '../../kit/hash.ts';
import { McpToolDisplayNames } from './mcp-tool-display-names.ts';

const aliasesOf = (names: string[], aliases = new McpToolAliases('m0', sha256Base64Url)) => {
  const tools = aliases.forAgent({ tools: names.map((name) => ({ name })) }).tools as { name: string }[];
  const calls = tools.map((params) => aliases.forServer({ params }) ?? JSON.stringify({ params }));
  expect(calls).toEqual(names.map((name) => JSON.stringify({ params: { name } })));
  return tools.map(({ name }) => name);
};
const digest = (name: string, length = 8): string => sha256Base64Url(name).slice(0, length);

test.each([
  ['read_file-2', 'read_file-2'],
  ['x'.repeat(55), 'x'.repeat(55)],
  ['x'.repeat(56), `${'x'.repeat(46)}_${digest('x'.repeat(56))}`],
  ['Say hello!', `say_hello_${digest('Say hello!')}`],
  ['Größe __ ändern', `gro_e_a_ndern_${digest('Größe __ ändern')}`],
  ['--', '--'],
  ['-.-', `tool_${digest('-.-')}`],
])('the agents know the tool %s as %s', (name, alias) => {
  expect(aliasesOf([name])).toEqual([alias]);
});

test('every tool has a name of its own, which it keeps', () => {
  const names = [`say_hello_${digest('Say hello!')}`, 'Say hello!'];
  const aliases = new McpToolAliases('m0', sha256Base64Url);
  const given = aliasesOf(names, aliases);
  expect(given).toEqual([names[0], `say_hello_${digest('Say hello!', 12)}`]);
  expect(aliasesOf(['Say hello!'], aliases)).toEqual([given[1]]);
  expect(() => aliasesOf(['a'], new McpToolAliases('k'.repeat(48), sha256Base64Url))).toThrow('connector_invalid_name');
});

test('the user sees the connector’s name', () => {
  const names = new McpToolDisplayNames();
  names.replace(2, [
    { serverKey: 'git', connectorName: 'GitHub' },
    { serverKey: 'blank', connectorName: ' ' },
  ]);
  names.replace(1, []);
  const shown = ['mcp__git__open__issue', 'git/issues/open', 'mcp__blank__x', 'mcp__other__x', 'Bash', '/x', 'x/'];
  expect(shown.map(names.resolve)).toEqual([
    'GitHub · open__issue',
    'GitHub · issues/open',
    'x',
    'x',
    undefined,
    undefined,
    undefined,
  ]);
});
