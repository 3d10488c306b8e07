import { expect, it } from 'vitest';
import type { UnifiedContentItem, UnifiedTurn } from '#shared-types/local-cli-chat/codecs.ts';
import { buildShareBlocks, chosenBlocks, maskedText } from './share-blocks.ts';

const message = (itemId: string, type: 'user_message' | 'assistant_message'): UnifiedContentItem =>
  ({
    itemId,
    type,
    status: 'completed',
    ...(type === 'assistant_message' && { stage: 'final' }),
    parts: [{ type: 'text', text: itemId }],
  }) as UnifiedContentItem;
const media = { itemId: 'media', type: 'generated_media', status: 'completed', resources: [] } as unknown;
const turn = (turnId: string, changes: Partial<UnifiedTurn> = {}): UnifiedTurn => ({
  turnId,
  status: 'completed',
  itemsView: 'full',
  items: [message('ask', 'user_message'), message('answer', 'assistant_message'), media as UnifiedContentItem],
  ...changes,
});

it('offers what is said in turns that have ended, and takes along what an answer has made', () => {
  const blocks = buildShareBlocks([
    turn('a'),
    turn('b', { status: 'running' }),
    turn('c', { itemsView: 'summary' }),
    turn('d'),
  ]);
  const idsFor = (...chosen: string[]) => chosenBlocks(blocks, chosen).map(({ blockId }) => blockId);
  expect(blocks.map(({ blockId }) => blockId)).toEqual([
    'a:ask',
    'a:answer',
    'a:media',
    'd:ask',
    'd:answer',
    'd:media',
  ]);
  expect(idsFor('d:ask', 'a:ask')).toEqual(['a:ask', 'd:ask']);
  expect(idsFor('a:answer')).toEqual(['a:answer', 'a:media']);
  expect(idsFor('d:media')).toEqual(['d:media']);
});

it.each([
  ['use sk-ant-0123 here', 'use [REDACTED] here'],
  ['Authorization: Bearer abc', 'Authorization: [REDACTED]'],
  ['see /home/mara/code/a.ts and C:\\Users\\Mara\\b', 'see /home/***/code/a.ts and C:\\Users\\***\\b'],
  ['`/Users/mara`', '`/Users/***`'],
])('%s is shared as %s', (text, shared) => expect(maskedText(text)).toBe(shared));
