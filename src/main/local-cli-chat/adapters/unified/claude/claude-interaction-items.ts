import type { InteractionRequest } from '#shared-types/local-cli-chat/messages.ts';
import type { ItemStatus, UnifiedContentItem } from '#shared-types/local-cli-chat/turns.ts';
import { itemCompleted, itemStarted } from './claude-inputs.ts';
import type { ConvertedInput } from '../runtime-inputs.ts';

/** Prompts as they stand in the conversation: within the turn in which they came, if any. */
export class ClaudeInteractionItems {
  readonly #open = new Map<string, { request: InteractionRequest; turnId?: string }>();

  open(request: InteractionRequest, turnId: string | undefined): ConvertedInput[] {
    this.#open.set(request.interactionId, { request, turnId });
    return turnId ? [itemStarted(interactionItem(request, turnId, 'running'))] : [];
  }

  /** It was answered, or nobody waits for the answer any more. Its turn may have ended before. */
  complete(request: InteractionRequest, turnId: string | undefined): ConvertedInput[] {
    const opened = this.#open.get(request.interactionId) ?? { turnId };
    this.#open.delete(request.interactionId);
    return turnId && opened.turnId === turnId ? [itemCompleted(interactionItem(request, turnId, 'completed'))] : [];
  }

  /** What is still open leaves the conversation with its turn. */
  endTurn(turnId: string): ConvertedInput[] {
    const open = [...this.#open.values()].filter((interaction) => interaction.turnId === turnId);
    return open.map(({ request }) => itemCompleted(interactionItem(request, turnId, 'cancelled')));
  }
}

const interactionItem = (request: InteractionRequest, turnId: string, status: ItemStatus): UnifiedContentItem => ({
  itemId: `interaction:${request.interactionId}`,
  turnId,
  status,
  type: 'interaction_request',
  request,
});
