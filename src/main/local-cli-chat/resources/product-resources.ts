/** What an agent has made for the user outside of the folder that it works in. */
import { type PathRules, pathRules, pathStyleOf } from '#app-shared/base/paths.ts';
import type { ProductResource, ProductResourceList } from '#shared-types/local-cli-chat/local-resources.ts';
import type { ResourceDescriptor } from '#shared-types/local-cli-chat/messages.ts';
import type { ContentItemOf, UnifiedTurn } from '#shared-types/local-cli-chat/turns.ts';
import { folderLooks } from '../../kit/folder-looks.ts';
import { sha256Base64Url } from '../../kit/hash.ts';
import { realPathNow, realPathOf } from '../../kit/real-path.ts';
import { findRegisteredProductPath, isProductRegistrationTool } from '../adapters/unified/product-registration.ts';

/**
 * The turns have to come oldest first, as the last event for a file decides whether it is listed
 * and where.
 */
interface SessionWork {
  readonly workingDirectory: string;
  readonly turns: readonly UnifiedTurn[];
}
type Origin = Pick<ProductResource, 'sourceTurnId' | 'sourceItemId'>;

/** In the order in which the files were touched last. */
export async function deriveProductResources({ workingDirectory, turns }: SessionWork): Promise<ProductResourceList> {
  const folder = absolute(workingDirectory);
  if (folder === undefined) return listOf([]);
  // The real path of a silent folder is not asked for, as its share may not answer. Then only the
  // folder as it was written counts, and a file named by the resolved path is taken to lie
  // outside.
  const isSilent = folderLooks.isSilent(folder);
  // The folder as written comes first, because relative paths are joined to the first entry.
  return productsOutside(isSilent ? [folder] : [folder, await realPathOf(folder)], turns);
}

/** For an event that has to go on at once. */
export function deriveProductResourcesNow({ workingDirectory, turns }: SessionWork): ProductResourceList {
  const folder = absolute(workingDirectory);
  if (folder === undefined) return listOf([]);
  const isSilent = folderLooks.isSilent(folder);
  return productsOutside(isSilent ? [folder] : [folder, realPathNow(folder)], turns);
}

/** Agents name their files by either way into the folder. */
function productsOutside(folders: readonly string[], turns: readonly UnifiedTurn[]): ProductResourceList {
  const products = new Products(folders);
  for (const { turnId, items } of turns) {
    for (const item of items) {
      // A change that failed or still runs adds no product and removes none.
      if (item.status !== 'completed') continue;
      const origin = { sourceTurnId: turnId, sourceItemId: item.itemId };
      if (item.type === 'file_change') products.follow(item, origin);
      else if (item.type === 'tool_call' && isProductRegistrationTool(item.toolName)) products.register(item, origin);
    }
  }
  return listOf(products.items());
}

/**
 * Replays the events one by one. The map holds at most one product for a file, and its insertion
 * order is the order of the result.
 */
class Products {
  readonly #folders: readonly string[];
  /** By the place of the file. */
  readonly #found = new Map<string, ProductResource>();

  constructor(folders: readonly string[]) {
    this.#folders = folders;
  }

  items(): ProductResource[] {
    return [...this.#found.values()];
  }

  register({ outputSummary, resources = [] }: ContentItemOf<'tool_call'>, origin: Origin): void {
    // A registered path that is missing or not absolute gives undefined, and each resource then
    // falls back to its own path. Otherwise all resources of the call share one key and leave at
    // most one product. A call without resources registers nothing.
    const registered = absolute(findRegisteredProductPath(outputSummary));
    for (const resource of resources) {
      const path = registered ?? this.#pathOf(resource);
      const shown = { ...resource, displayPath: path };
      this.#put(path, shown, { ...origin, source: 'explicit_registration', changeType: 'registered' });
    }
  }

  follow({ changes }: ContentItemOf<'file_change'>, origin: Origin): void {
    for (const { changeType, resource, previousResource } of changes) {
      // The old place has to go, or a file moved from /a to /b would be listed under both.
      if (changeType === 'moved' && previousResource) this.#remove(this.#pathOf(previousResource));
      const path = this.#pathOf(resource);
      if (changeType === 'deleted') {
        this.#remove(path);
        continue;
      }
      // What is shown keeps the agent's own spelling, while the key is made from the absolute,
      // normalised path.
      const shown = { ...resource, displayPath: resource.displayPath ?? resource.localPath ?? path };
      this.#put(path, shown, { ...origin, source: 'structured_file_event', changeType });
    }
  }

  #put(
    path: string | undefined,
    resource: ResourceDescriptor,
    told: Omit<ProductResource, 'productId' | 'readOnly' | 'resource'>,
  ): void {
    if (path === undefined || this.#folders.some((folder) => isInside(folder, path))) return;
    // Setting a key that a Map already holds keeps its old position, so the entry is removed
    // first: /a, /b, /a gives /b, /a. It also comes before the check below, so that a file that is
    // no longer available loses its earlier entry.
    this.#remove(path);
    if (resource.availability !== 'available') return;
    const rules = rulesOf(path);
    const key = rules.key(path);
    this.#found.set(key, {
      productId: `product-${sha256Base64Url(key)}`,
      readOnly: true,
      ...told,
      resource: { ...resource, name: resource.name || rules.lastName(path) },
    });
  }

  #remove(path: string | undefined): void {
    if (path !== undefined) this.#found.delete(rulesOf(path).key(path));
  }

  #pathOf({ displayPath, localPath }: ResourceDescriptor): string | undefined {
    const path = displayPath ?? localPath;
    if (!path?.trim()) return undefined;
    const [folder] = this.#folders;
    // A relative path belongs to the working folder: 'b' in /work/app is /work/app/b. Both derive
    // functions pass at least one folder, which the assertions rely on.
    return absolute(path) ?? rulesOf(folder!).join(folder!, path);
  }
}

const rulesOf = (path: string): PathRules => pathRules(pathStyleOf(path));

/**
 * Each path is judged by the style in which it is written, not by the system that runs this, so
 * 'C:\Out\a' follows Windows rules anywhere.
 */
const absolute = (path: string | undefined): string | undefined =>
  path !== undefined && rulesOf(path).isAbsolute(path) ? rulesOf(path).normalise(path) : undefined;

/**
 * The rules of one style cannot judge a path of the other, so mixed styles count as outside.
 */
const isInside = (folder: string, path: string): boolean =>
  pathStyleOf(folder) === pathStyleOf(path) && rulesOf(folder).contains(folder, path);

/**
 * The revision is a hash over one line for each product, in order, so it changes with the order,
 * the source item, the availability or the size. A name or display path that changes alone leaves
 * it as it was.
 */
function listOf(items: ProductResource[]): ProductResourceList {
  const lines = items.map(({ productId, sourceTurnId, sourceItemId, changeType, resource }) => {
    const { resourceId, availability, sizeBytes = '' } = resource;
    return [productId, sourceTurnId, sourceItemId, changeType, resourceId, availability, sizeBytes].join(':');
  });
  return { items, revision: `products-${sha256Base64Url(lines.join('\n'))}` };
}
