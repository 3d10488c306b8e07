/*
 * Compares resources by id and by normalised path, following the rules of the path's own style, to
 * find a product or to tell whether a file lies outside a folder.
 */
import { pathRules, pathStyleOf } from '#app-shared/base/paths.ts';
import type { ProductResource, ResourceDescriptor } from '#shared-types/local-cli-chat/codecs.ts';

const pathOf = ({ displayPath, localPath }: ResourceDescriptor): string | undefined => displayPath ?? localPath;
/**
 * The style is part of the key, so paths of two different styles never count as one place.
 */
const placeOf = (path: string): string => `${pathStyleOf(path)}:${pathRules(pathStyleOf(path)).key(path)}`;

/** The same file among what the session has made. */
export function findProductResource(
  resource: ResourceDescriptor,
  products: readonly ProductResource[],
): ResourceDescriptor | undefined {
  const resources = products.map((product) => product.resource);
  const path = pathOf(resource);
  const isSamePlace = (other: ResourceDescriptor): boolean => {
    const otherPath = pathOf(other);
    return path !== undefined && otherPath !== undefined && placeOf(otherPath) === placeOf(path);
  };
  // Two passes, so that an equal id further down the list beats an equal place further up.
  return resources.find(({ resourceId }) => resourceId === resource.resourceId) ?? resources.find(isSamePlace);
}

/** A path relative to the folder, and one of another system, are never outside of it. */
export function isOutsideWorkingDirectory(resource: ResourceDescriptor, workingDirectory: string | undefined): boolean {
  const path = pathOf(resource);
  // Without a path or a folder nothing can be compared, and the answer is false.
  if (path === undefined || !workingDirectory || pathStyleOf(path) !== pathStyleOf(workingDirectory)) return false;
  const rules = pathRules(pathStyleOf(path));
  return rules.isAbsolute(path) && !rules.contains(workingDirectory, path);
}
