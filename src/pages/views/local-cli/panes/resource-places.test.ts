/*
 * Checks how a resource is matched with the products and when it counts as outside the working
 * directory, with POSIX and Windows paths.
 */
import { expect, it } from 'vitest';
import type { ProductResource, ResourceDescriptor } from '#shared-types/local-cli-chat/codecs.ts';
import { findProductResource, isOutsideWorkingDirectory } from './resource-places.ts';

const file = (resourceId: string, displayPath?: string): ResourceDescriptor => ({
  resourceId,
  kind: 'file',
  name: 'file',
  preview: 'text',
  availability: 'available',
  ...(displayPath !== undefined && { displayPath }),
});

it('finds a file among the products by its id, else by its place', () => {
  const products = [file('a', '/code/a.ts'), file('b', 'C:\\code\\b.ts')].map(
    (resource) => ({ resource }) as ProductResource,
  );
  const found = (resource: ResourceDescriptor) => findProductResource(resource, products)?.resourceId;
  // The first has the path of one product and the id of the other: the id wins. The others match
  // by place, despite './', slashes and letter case.
  expect([found(file('b', '/code/a.ts')), found(file('x', '/code/./a.ts')), found(file('x', 'c:/code/B.ts'))]).toEqual([
    'b',
    'a',
    'b',
  ]);
  expect([found(file('x', '/code/c.ts')), found(file('x'))]).toEqual([undefined, undefined]);
});

// '/codes/a.ts' begins with the text '/code' but lies outside that folder, so a mere prefix test
// would fail here.
it.each([
  ['/code/a.ts', '/code', false],
  ['/codes/a.ts', '/code', true],
  ['a.ts', '/code', false],
  ['C:\\other\\a.ts', 'c:\\code', true],
  ['C:\\other\\a.ts', '/code', false],
  ['/other/a.ts', undefined, false],
])('%s is outside of %s: %s', (path, workingDirectory, isOutside) =>
  expect(isOutsideWorkingDirectory(file('x', path), workingDirectory)).toBe(isOutside),
);
