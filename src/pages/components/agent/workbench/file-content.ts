/*
 * Turns the descriptor of a file into content that a view can display: text, an image, a playable
 * address or a reason why there is nothing. The composable starts out as loading and reads nothing
 * until `load` is called. Each load reads the file anew, then either puts the result on the screen
 * or discards it, depending on whether a later load has begun and whether anything differs. Image
 * contents hold an object URL that must be revoked once, so every path that drops a content passes
 * it to `release`.
 */
import { onScopeDispose, ref, shallowRef } from 'vue';
import { Scope } from '#app-shared/base/scope.ts';
import type { ResourceDescriptor, SessionRef } from '#shared-types/local-cli-chat/codecs.ts';
import { localMediaPath } from '#shared-types/local-cli-chat/local-resources.ts';
import { decodeImageBytesToUrl } from '#pages/components/message/markdown/index.ts';
import { useLocalCliChatStore } from '#pages/local-cli-chat/index.ts';
import { fileKindOf } from './file-kinds.ts';

export type FileContent =
  | { readonly status: 'loading' }
  | { readonly status: 'text'; readonly text: string }
  | { readonly status: 'image'; readonly url: string; readonly bytes: Uint8Array; readonly mimeType: string }
  | { readonly status: 'audio' | 'video'; readonly url: string }
  | { readonly status: 'unavailable'; readonly reason: string };

export interface ShownFile {
  readonly session: SessionRef;
  readonly resource: ResourceDescriptor;
}

const unavailable = (reason: string) => ({ status: 'unavailable', reason }) as const;

/** What there is to see of a file. */
export function useFileContent(file: Readonly<ShownFile>) {
  const chat = useLocalCliChatStore();
  const content = shallowRef<FileContent>({ status: 'loading' });
  const isLoading = ref(false);
  const loads = new Scope();

  // Takes over `next` and releases what it replaces, so a caller must not go on using the earlier
  // image URL.
  function show(next: FileContent): void {
    release(content.value);
    content.value = next;
  }

  /** What is on the screen stays there until the new content has come. Answers whether that was shown. */
  async function load(): Promise<boolean> {
    const own = loads.renew();
    isLoading.value = true;
    const next = await read(file).catch(() => unavailable('preview_failed'));
    // A load that was overtaken leaves the flag alone, or the spinner would vanish while the later
    // one is still reading.
    if (own.isCurrent) isLoading.value = false;
    // An image that came too late, or equals the one shown, has already been given a URL of its
    // own, which is released here.
    if (own.isCurrent && !isSame(next, content.value)) show(next);
    else release(next);
    return own.isCurrent;
  }

  async function read({ session, resource }: ShownFile): Promise<FileContent> {
    const { resourceId, localPath, mimeType, preview } = resource;
    const player = playerFor(resource);
    // Has to come before the preview checks, so an office file is refused whatever preview its
    // descriptor offers.
    if (fileKindOf(resource.name) === 'office') return unavailable('office_unsupported');
    if (player) return { status: player, url: localMediaPath(resourceId) };
    if (preview === 'image') {
      if (localPath === undefined) return unavailable('missing');
      const answer = await chat.readLocalImage(localPath, mimeType);
      if (!answer.ok) return unavailable(answer.error.code ?? 'preview_failed');
      if (answer.data.status === 'unavailable') return unavailable(answer.data.reason);
      const bytes = Uint8Array.from(answer.data.bytes);
      const url = await decodeImageBytesToUrl(bytes, answer.data.mimeType);
      return { status: 'image', url, bytes, mimeType: answer.data.mimeType };
    }
    if (preview !== 'text') return unavailable('unsupported');
    const answer = await chat.getLocalTextPreview(session, resourceId);
    if (!answer.ok) return unavailable(answer.error.code ?? 'preview_failed');
    if (answer.data.status === 'unavailable') return unavailable(answer.data.reason);
    return { status: 'text', text: answer.data.content };
  }

  onScopeDispose(() => {
    // Makes a load that is still under way outdated, so that it releases its own image instead of
    // storing it where nobody would revoke it.
    loads.renew();
    release(content.value);
  });

  return { content, isLoading, load, show };
}

function playerFor({ name, mimeType = '' }: ResourceDescriptor): 'audio' | 'video' | undefined {
  const kind = fileKindOf(name);
  // Video is tested first by name and type: "clip.ogg" counts as audio by its name, but with the
  // type "video/ogg" it gets the video player.
  if (kind === 'video' || mimeType.startsWith('video/')) return 'video';
  return kind === 'audio' || mimeType.startsWith('audio/') ? 'audio' : undefined;
}

/** Such a file stays as the reader has turned it. */
function isSame(next: FileContent, shown: FileContent): boolean {
  if (next.status === 'text') return shown.status === 'text' && next.text === shown.text;
  if (next.status !== 'image' || shown.status !== 'image') return false;
  // The lengths must be compared too, because `every` looks just at the bytes of `next`: 1, 2
  // would otherwise equal 1, 2, 3.
  return next.bytes.length === shown.bytes.length && next.bytes.every((byte, place) => byte === shown.bytes[place]);
}

function release(content: FileContent): void {
  if (content.status === 'image') URL.revokeObjectURL(content.url);
}
