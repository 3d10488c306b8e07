import type { UnifiedTurn } from '#shared-types/local-cli-chat/codecs.ts';
import { useLocalCliChatStore, type ComposerEditor, type WithdrawnText } from '#pages/local-cli-chat/index.ts';
import { partitionTurnItems, textsOf } from '../timeline/turn-presentation.ts';

/** Brings what was sent in this session, and what a cancelled queue held, back into an empty composer, the newest first. */
export function useRecall(): () => boolean {
  const chat = useLocalCliChatStore();
  let recalled: ComposerEditor | undefined;
  let older: string[] = [];

  /** Whether the key was meant for this. */
  return () => {
    const isUnderWay = chat.activeEditor === recalled;
    if (!isUnderWay && chat.activeEditor.text !== '') return false;
    if (!isUnderWay) older = enteredTexts(chat.activeTimelineTurns, chat.activeWithdrawn);
    const text = older.pop();
    if (text === undefined) return isUnderWay;
    chat.updateText(text);
    recalled = chat.activeEditor;
    return true;
  };
}

function enteredTexts(turns: readonly UnifiedTurn[], withdrawn: readonly WithdrawnText[]): string[] {
  let time = 0;
  const sent = turns.map((turn) => {
    // Not everything that an agent was told was typed by the user.
    const parts = partitionTurnItems(turn).userItems.flatMap((item) => textsOf(item.parts));
    time = Date.parse(turn.startedAt ?? '') || time;
    return { text: parts.join('\n\n'), time };
  });
  return [...sent, ...withdrawn].toSorted((a, b) => a.time - b.time).flatMap(({ text }) => text.trim() || []);
}
