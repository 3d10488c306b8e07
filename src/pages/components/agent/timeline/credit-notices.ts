/** Turns that ended for want of credits: the newest offers the way out, the older ones only say it. */
import type { UnifiedTurn } from '#shared-types/local-cli-chat/codecs.ts';
import { isPlanUpgradeError } from '#pages/components/subscription/index.ts';
import { partitionTurnItems } from './turn-presentation.ts';

/** None when the agent has answered since. */
export function creditGuidanceTurn(turns: readonly UnifiedTurn[]): UnifiedTurn | undefined {
  const newest = turns.findLast(
    (turn) =>
      isPlanUpgradeError(turn.error) || (turn.status === 'completed' && partitionTurnItems(turn).hasAssistantContent),
  );
  return newest && isPlanUpgradeError(newest.error) ? newest : undefined;
}
