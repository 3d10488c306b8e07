import type { UnifiedTurn } from '#shared-types/local-cli-chat/codecs.ts';
import { useLocalCliChatStore, type ComposerEditor } from '#pages/local-cli-chat/index.ts';
import { textsOf } from '../timeline/turn-presentation.ts';

/** Brings what was sent in this session back into an empty composer, the newest first. */
export function useRecall(): () => boolean {
  const chat = useLocalCliChatStore();
  let recalled: ComposerEditor | undefined;
  let older: string[] = [];

  /** Whether the key was meant for this. */
  return () => {
    const isUnderWay = chat.activeEditor === recalled;
    if (!isUnderWay && chat.activeEditor.text !== '') return false;
    if (!isUnderWay) older = sentTexts(chat.activeTimelineTurns);
    const text = older.pop();
    if (text === undefined) return isUnderWay;
    chat.updateText(text);
    recalled = chat.activeEditor;
    return true;
  };
}

const sentTexts = (turns: readonly UnifiedTurn[]): string[] =>
  turns.flatMap(({ items }) => {
    const parts = items.flatMap((item) => (item.type === 'user_message' ? textsOf(item.parts) : []));
    return parts.join('\n\n').trim() || [];
  });
