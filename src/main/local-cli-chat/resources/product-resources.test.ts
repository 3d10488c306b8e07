/*
 * Checks which files of an agent's turns count as products, and in which order. Each row of the
 * table hands a few items to productsOf, which wraps them in one completed turn, derives the
 * products and flattens each to a line of change type, path and name. The last two tests look at a
 * working folder behind a real symbolic link and at the revision of a list.
 */
import { mkdir, mkdtemp, realpath, rm, symlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { ResourceDescriptor } from '#shared-types/local-cli-chat/messages.ts';
import type { ContentItemOf, UnifiedTurn } from '#shared-types/local-cli-chat/turns.ts';
import { deriveProductResources } from './product-resources.ts';

type Item = ContentItemOf<'file_change'> | ContentItemOf<'tool_call'>;
type Change = ContentItemOf<'file_change'>['changes'][number];

const resource = (displayPath: string, availability: ResourceDescriptor['availability'] = 'available') =>
  ({ resourceId: displayPath, kind: 'file', name: '', displayPath, preview: 'text', availability }) as const;
const identity = { itemId: 'i', sequence: 0, actor: { type: 'main' }, status: 'completed' } as const;
const changed = (...changes: Change[]) => ({ ...identity, type: 'file_change', changes }) as unknown as Item;
const wrote = (path: string, availability?: ResourceDescriptor['availability']) =>
  changed({ changeType: 'modified', resource: resource(path, availability) });
/**
 * The marker travels as JSON in the output, while the resource carries a path of its own that
 * counts only when no registered path is found.
 */
const registered = (marker: object, path: string) =>
  ({
    ...identity,
    type: 'tool_call',
    toolName: 'mcp__varlune_products__register_product',
    outputSummary: JSON.stringify({ varluneProduct: marker }),
    resources: [resource(path)],
  }) as unknown as Item;

async function productsOf(workingDirectory: string, ...items: Item[]): Promise<string[]> {
  const turn = { turnId: 't', status: 'completed', itemsView: 'full', items } as UnifiedTurn;
  const { items: products } = await deriveProductResources({ workingDirectory, turns: [turn] });
  return products.map(({ changeType, resource: { displayPath, name } }) => `${changeType} ${displayPath} ${name}`);
}

// '/work/apple/c' shows that a folder is not matched by its first letters alone. The two spellings
// under 'C:' meet in one key, and the later one is shown. In the last row the fallback 'x' becomes
// '/work/app/x', which lies inside, so nothing is left.
test.each<[string, Item[], string[]]>([
  ['only what lies outside', [wrote('/work/app/a'), wrote('b'), wrote('/work/apple/c')], ['modified /work/apple/c c']],
  ['the last touched last', [wrote('/a'), wrote('/b'), wrote('/a')], ['modified /b b', 'modified /a a']],
  ['not what is gone', [wrote('/a'), changed({ changeType: 'deleted', resource: resource('/a') })], []],
  ['not what cannot be opened any more', [wrote('/a'), wrote('/a', 'missing')], []],
  [
    'where a file has moved to',
    [wrote('/a'), changed({ changeType: 'moved', resource: resource('/b'), previousResource: resource('/a') })],
    ['moved /b b'],
  ],
  ['one file for two ways to write it', [wrote('C:\\Out\\a'), wrote('c:/out/A')], ['modified c:/out/A A']],
  ['two files where letters count', [wrote('/A'), wrote('/a')], ['modified /A A', 'modified /a a']],
  [
    'the path that was registered',
    [registered({ version: 1, path: '/out/r.pdf' }, 'x')],
    ['registered /out/r.pdf r.pdf'],
  ],
  ['nothing for a marker of another time', [registered({ version: 2, path: '/out/r.pdf' }, 'x')], []],
])('%s', async (_, items, expected) => expect(await productsOf('/work/app', ...items)).toEqual(expected));

test('a folder that is reached through a link holds its files under both names', async () => {
  // The temporary folder may itself be reached through a link. Without its real path, 'real/b'
  // would not lie under the resolved working folder and would turn up as a product.
  const root = await realpath(await mkdtemp(join(tmpdir(), 'products-')));
  onTestFinished(() => rm(root, { recursive: true }));
  await mkdir(join(root, 'real'));
  await symlink(join(root, 'real'), join(root, 'link'));
  const files = ['link/a', 'real/b', 'c'].map((name) => wrote(join(root, name)));
  // The working folder is 'link' and resolves to 'real', so a and b both lie inside and only c is
  // left.
  expect(await productsOf(join(root, 'link'), ...files)).toEqual([`modified ${join(root, 'c')} c`]);
});

test('the revision tells lists apart; without a folder there is none', async () => {
  const turns = [{ turnId: 't', items: [wrote('/a')] } as unknown as UnifiedTurn];
  const some = await deriveProductResources({ workingDirectory: '/work', turns });
  const none = await deriveProductResources({ workingDirectory: '', turns });
  // The revision is written out in full, so a change to how it is put together for a list without
  // items fails here.
  expect(none).toEqual({ items: [], revision: 'products-47DEQpj8HBSa-_TImW-5JCeuQeRkm5NMpJWZG3hSuFU' });
  expect(some.revision).not.toBe(none.revision);
});
