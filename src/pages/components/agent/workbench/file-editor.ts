import { computed, ref, watch } from 'vue';
import { uiToast } from '#pages/kit/ui-feedback.ts';
import { TEXT_MAXIMUM } from '#shared-types/codec.ts';
import { useLocalCliChatStore } from '#pages/local-cli-chat/index.ts';
import { useTranslation } from '#pages/messages/locale.ts';
import { draftPathOf, useFileDrafts } from '#pages/stores/file-drafts.ts';
import type { ShownFile, useFileContent } from './file-content.ts';
import { fileReasonKey } from './reasons.ts';

/** The user's own version of the file on the screen, as long as it is not saved. */
export function useFileEditor(file: Readonly<ShownFile>, { content, show }: ReturnType<typeof useFileContent>) {
  const { t } = useTranslation();
  const chat = useLocalCliChatStore();
  const drafts = useFileDrafts();
  const isSaving = ref(false);

  const path = computed(() => draftPathOf(file.resource));
  const present = computed(() => (content.value.status === 'text' ? content.value.text : undefined));
  /** Also of a file that is gone: the user can still take his text elsewhere. */
  const draft = computed(() => (content.value.status === 'loading' ? undefined : drafts.get(path.value)));
  const canSave = computed(() => present.value !== undefined && draft.value?.text !== present.value);

  watch(present, (text) => text !== undefined && drafts.follow(path.value, text));

  async function save(): Promise<boolean> {
    const { session, resource } = file;
    if (!draft.value || present.value === undefined || !canSave.value || isSaving.value) return false;
    const { text } = draft.value;
    if (text.length > TEXT_MAXIMUM) {
      uiToast.error(t(fileReasonKey('too_large')));
      return false;
    }
    isSaving.value = true;
    const answer = await chat.saveLocalTextFile({
      session,
      resourceId: resource.resourceId,
      expectedContent: present.value,
      content: text,
    });
    isSaving.value = false;
    if (!answer.ok) uiToast.error(t('localCliChat.saveFileFailed'));
    else if (answer.data.status === 'unavailable') uiToast.error(t(fileReasonKey(answer.data.reason)));
    else {
      // On a slow disk he may have left the file, come back and written on.
      const written = drafts.get(path.value)?.text ?? text;
      drafts.write(path.value, written === text ? undefined : { text: written, base: text });
      show({ status: 'text', text });
      uiToast.success(t('localCliChat.fileSaved'));
      return true;
    }
    return false;
  }

  return {
    isEditing: computed(() => draft.value !== undefined),
    /** Something was written since the user began. */
    isWritten: computed(() => draft.value?.text !== draft.value?.base),
    isSaving,
    canSave,
    /** The file has been written by somebody else since the user began. */
    isOutdated: computed(() => present.value !== undefined && (draft.value?.base ?? present.value) !== present.value),
    text: computed({
      get: () => draft.value?.text ?? '',
      set(text) {
        if (draft.value) drafts.write(path.value, { ...draft.value, text });
      },
    }),
    begin(): void {
      if (present.value !== undefined) drafts.write(path.value, { text: present.value, base: present.value });
    },
    cancel: () => drafts.write(path.value, undefined),
    save,
  };
}
