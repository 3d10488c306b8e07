/*
 * Decides whether the composer may take attachments, which files its picker offers and what the
 * user reads when one is refused. Everything is computed from the chat store, so it follows the
 * conversation on screen. `refusedKind` is the shared step behind both `isRefused` and `notice`.
 */
import { computed } from 'vue';
import { useAuthStore } from '#pages/auth/index.ts';
import { presentLocalCliError, useLocalCliChatStore, type AttachmentKind } from '#pages/local-cli-chat/index.ts';
import {
  attachmentErrorCode,
  findUnsupportedAttachmentKind,
} from '#pages/local-cli-chat/conversations/composer-editor.ts';
import { useTranslation } from '#pages/messages/locale.ts';

const pictures = '.avif,.bmp,.gif,.jpeg,.jpg,.png,.webp';
const refusals: Readonly<Record<AttachmentKind, string>> = {
  image: 'localCliChat.imageInputUnsupported',
  regular_file: 'localCliChat.regularFileInputUnsupported',
};

/** What the agent on screen takes beside words, and what the user is told about it. */
export function useAttachmentRules() {
  const { t } = useTranslation();
  const chat = useLocalCliChatStore();
  const auth = useAuthStore();

  const refusedKind = computed(() => {
    const { pendingFiles, resources } = chat.activeEditor;
    const files = pendingFiles.map(({ file }) => file);
    return findUnsupportedAttachmentKind(chat.activeComposerCapabilities, files, resources);
  });

  return {
    canAttach: computed(() => {
      // While no capabilities are known, pictures count as possible and attaching stays open.
      const { imageInput, regularFileInput } = chat.activeComposerCapabilities ?? { imageInput: true };
      return auth.isAuthenticated && !chat.activeConversationEnded && Boolean(imageInput || regularFileInput);
    }),
    accept: computed(() => {
      const { imageInput, regularFileInput } = chat.activeComposerCapabilities ?? {};
      // An explicit false narrows the picker to pictures. With `regularFileInput` undefined it
      // stays open to other files.
      return imageInput && regularFileInput === false ? pictures : undefined;
    }),
    /** Something is attached that this agent does not take. */
    isRefused: computed(() => refusedKind.value !== undefined),
    notice: computed(() => {
      const { errorCode, error } = chat.activeEditor;
      const kinds = Object.keys(refusals) as AttachmentKind[];
      // What is attached now goes before the stored error code. The code is still needed for a
      // file that was turned away and is therefore not among the attachments.
      const kind = refusedKind.value ?? kinds.find((other) => attachmentErrorCode(other) === errorCode);
      if (kind) return t(refusals[kind]);
      return error && presentLocalCliError(error, t).title;
    }),
  };
}
