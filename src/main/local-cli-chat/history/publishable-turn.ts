import { defineCodec, LIST_MAXIMUM, mended } from '#shared-types/codec.ts';
import { type UnifiedTurn, unifiedTurn } from '#shared-types/local-cli-chat/turns.ts';
import { limitPublicText } from '../adapters/unified/public-text-budget.ts';
import { createPace } from './pacing.ts';

const turnCodec = defineCodec(unifiedTurn);

/**
 * The turns as the pages accept them. Their items have been checked one by one when they were made; what else breaks a
 * limit is cut or left out. Of a history that is too long the end is shown.
 */
export async function publishableTurns(turns: readonly UnifiedTurn[]): Promise<UnifiedTurn[]> {
  const pace = createPace();
  const shown: UnifiedTurn[] = [];
  for (const { items, ...turn } of turns.slice(-LIST_MAXIMUM)) {
    const frame = mended(turnCodec, { ...turn, items: [] });
    if (!frame) continue;
    shown.push(frame);
    for (const item of items.slice(-LIST_MAXIMUM)) {
      frame.items.push(limitPublicText(item));
      await pace();
    }
  }
  return shown;
}
