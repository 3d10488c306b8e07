/** Files that are dropped anywhere on the window go to whoever has asked for them last. */
import { computed, onScopeDispose, readonly, shallowRef, type Ref } from 'vue';
import { translate } from '#pages/messages/locale.ts';
import { uiToast } from './ui-feedback.ts';

type Handler = (files: File[]) => void;

const handlers = shallowRef<readonly Handler[]>([]);
const isDragging = shallowRef(false);
let listening: AbortController | undefined;

export function useWindowFileDrop(handler: Handler): {
  readonly isDragging: Readonly<Ref<boolean>>;
  readonly isActive: Readonly<Ref<boolean>>;
} {
  handlers.value = [...handlers.value, handler];
  listening ??= listen();
  onScopeDispose(() => {
    handlers.value = handlers.value.filter((other) => other !== handler);
    if (handlers.value.length > 0) return;
    listening?.abort();
    listening = undefined;
    isDragging.value = false;
  });
  return { isDragging: readonly(isDragging), isActive: computed(() => handlers.value.at(-1) === handler) };
}

function listen(): AbortController {
  const controller = new AbortController();
  const on = (type: 'dragenter' | 'dragover' | 'dragleave' | 'drop', handle: (event: DragEvent) => void): void =>
    document.addEventListener(
      type,
      (event) => {
        if (!event.dataTransfer?.types.includes('Files')) return;
        event.preventDefault();
        handle(event);
      },
      controller,
    );
  on('dragenter', () => void (isDragging.value = true));
  on('dragover', ({ dataTransfer }) => void (dataTransfer!.dropEffect = 'copy'));
  // Only the way out of the window has nowhere to lead.
  on('dragleave', ({ relatedTarget }) => void (isDragging.value = relatedTarget !== null));
  on('drop', ({ dataTransfer }) => {
    isDragging.value = false;
    const entries = [...dataTransfer!.items].filter(({ kind }) => kind === 'file');
    const isFolder = entries.map((entry) => entry.webkitGetAsEntry()?.isDirectory === true);
    const files = [...dataTransfer!.files].filter((_, place) => !isFolder[place]);
    if (isFolder.includes(true)) uiToast.warn(translate('localCliChat.folderNotAttached'));
    if (files.length > 0) handlers.value.at(-1)?.(files);
  });
  return controller;
}
