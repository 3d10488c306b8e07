import type { LocalCliChatChannels } from '#shared-types/local-cli-chat/operations.ts';
import type { GuardedOperations } from '../ipc/guarded-surface.ts';
import type { InteractionOperations } from './interaction-operations.ts';

/** What the page asks of session execution, and nobody else has a part in. */
export const createSessionOperations = (interaction: InteractionOperations) =>
  ({
    setActiveSession: (input, { lease }) => interaction.setActiveSession(input, lease),
    prepareNewChat: (input, { lease }) => interaction.prepareNewChat(input, lease),
    registerInputFiles: (input, { windowId, lease }) => interaction.registerInputFiles(input, windowId, lease),
    listComposerCommands: (input, { lease }) => interaction.listComposerCommands(input, lease),

    listExecutionSelectionOptions: () => interaction.listExecutionSelectionOptions(),
    resolveExecutionSelection: (input) => interaction.resolveExecutionSelection(input),
    changeExecutionSelection: (input, { lease }) => interaction.changeExecutionSelection(input, lease),
    setNewSessionExecutionSelection: (input, { accountId, lease }) =>
      interaction.setNewSessionExecutionSelection(input, accountId, lease),

    respondToInteractionRequest: ({ session, interactionId, response }) =>
      interaction.interactions.respond(session, interactionId, response),
    cancelTurn: (input) => interaction.execution.cancelTurn(input),
    continueQueue: (input) => interaction.execution.continueQueue(input),
    cancelQueue: (input) => interaction.execution.cancelQueue(input),
  }) satisfies GuardedOperations<LocalCliChatChannels>;
