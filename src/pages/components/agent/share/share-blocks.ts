/** What of a conversation can be put into a picture. */
import { redactCredentialText } from '#app-shared/base/redaction.ts';
import type {
  ContentItemOf,
  ResourceDescriptor,
  UnifiedContentItem,
  UnifiedTurn,
} from '#shared-types/local-cli-chat/codecs.ts';
import {
  partitionTurnItems,
  turnFileChanges,
  turnGeneratedMedia,
  type TurnFileChange,
} from '../timeline/turn-presentation.ts';

export interface ShareBlock {
  /** The id of the turn, a colon and that of the item. */
  readonly blockId: string;
  readonly turnId: string;
  readonly item: ContentItemOf<'user_message' | 'assistant_message' | 'generated_media'>;
  /** All of the turn, below its last answer. */
  readonly fileChanges: readonly TurnFileChange[];
}

export const buildShareBlocks = (turns: readonly UnifiedTurn[], workingDirectory?: string): ShareBlock[] =>
  turns
    .filter(({ itemsView, status }) => itemsView === 'full' && status !== 'running')
    .flatMap((turn) => blocksOf(turn, workingDirectory));

function blocksOf(turn: UnifiedTurn, workingDirectory?: string): ShareBlock[] {
  const { userItems, finalItems } = partitionTurnItems(turn);
  const lastAnswer = finalItems.at(-1);
  return [...userItems, ...finalItems, ...turnGeneratedMedia(turn)].map((item) => ({
    blockId: `${turn.turnId}:${item.itemId}`,
    turnId: turn.turnId,
    item,
    fileChanges: item === lastAnswer ? turnFileChanges(turn, [], workingDirectory) : [],
  }));
}

/** In the order of the conversation. What an answer has made comes with it. */
export function chosenBlocks(blocks: readonly ShareBlock[], chosenIds: readonly string[]): ShareBlock[] {
  const chosen = new Set(chosenIds);
  const isAnswer = ({ item, blockId }: ShareBlock): boolean => item.type === 'assistant_message' && chosen.has(blockId);
  const answered = new Set(blocks.filter(isAnswer).map(({ turnId }) => turnId));
  return blocks.filter(
    ({ blockId, turnId, item }) => chosen.has(blockId) || (item.type === 'generated_media' && answered.has(turnId)),
  );
}

export function shareBlockResources(item: UnifiedContentItem): readonly ResourceDescriptor[] {
  if (item.type === 'generated_media') return item.resources;
  if (item.type !== 'user_message' && item.type !== 'assistant_message') return [];
  return item.parts.flatMap((part) => (part.type === 'resource' ? [part.resource] : []));
}

export const isPicture = ({ kind, preview }: ResourceDescriptor): boolean => kind === 'image' || preview === 'image';

// ---- What nobody else needs to see ----

const HOME = /((?:^|[\s"'`(:=])(?:\/home\/|\/Users\/|[a-z]:[\\/]Users[\\/]))[^\\/\s"'`]+/gi;

/** Without credentials, and without the name of whoever owns the home folder. */
export const maskedText = (text: string): string => redactCredentialText(text).replace(HOME, '$1***');

export function maskedBlock(block: ShareBlock): ShareBlock {
  const { item } = block;
  if (item.type === 'generated_media') return block;
  const parts = item.parts.map((part) => (part.type === 'text' ? { ...part, text: maskedText(part.text) } : part));
  const fileChanges = block.fileChanges.map(({ change, ...counts }) => ({
    ...counts,
    change: { ...change, resource: maskedResource(change.resource) },
  }));
  return { ...block, item: { ...item, parts }, fileChanges };
}

const maskedResource = (resource: ResourceDescriptor): ResourceDescriptor => ({
  ...resource,
  ...(resource.displayPath !== undefined && { displayPath: maskedText(resource.displayPath) }),
});
