import { fnv1aHash, type MarkdownBlock, type MarkdownDocument } from './markdown-document.ts';

const identityOf = new WeakMap<MarkdownBlock, string>();

export function blockIdentityKey(block: MarkdownBlock): string {
  const known = identityOf.get(block);
  if (known !== undefined) return known;
  const identity = `${block.type}:${fnv1aHash(block.raw)}`;
  identityOf.set(block, identity);
  return identity;
}

/** A key for each top-level block, which what comes behind it never changes. */
export function blockKeys(partKey: string, blocks: readonly MarkdownBlock[]): string[] {
  const occurrences = new Map<string, number>();
  return blocks.map((block) => {
    const identity = blockIdentityKey(block);
    const occurrence = occurrences.get(identity) ?? 0;
    occurrences.set(identity, occurrence + 1);
    return `${partKey}:${identity}:${occurrence}`;
  });
}

/** A block that has only grown stays on the screen as the element it is, with what the reader has set or marked there. */
export function keepIdentities({ blocks, stablePrefixLength }: MarkdownDocument, previous: MarkdownDocument): void {
  for (let index = stablePrefixLength; index < blocks.length; index++) {
    const block = blocks[index]!;
    const before = previous.blocks[index];
    if (!before) return;
    const hasGrown = block.type === before.type && block.raw.startsWith(before.raw.trimEnd());
    if (hasGrown) identityOf.set(block, blockIdentityKey(before));
  }
}
