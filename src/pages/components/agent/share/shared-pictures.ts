import { onScopeDispose, shallowRef, watch } from 'vue';
import { Scope } from '#app-shared/base/scope.ts';
import type { ResourceDescriptor } from '#shared-types/local-cli-chat/codecs.ts';
import { decodeImageBytesToUrl } from '#pages/components/message/markdown/index.ts';
import { useLocalCliChatStore } from '#pages/local-cli-chat/index.ts';

/** Addresses of pictures from this computer, by the ids of their resources. One that cannot be read has none. */
export function useSharedPictures(resources: () => readonly ResourceDescriptor[]) {
  const chat = useLocalCliChatStore();
  const urls = shallowRef<ReadonlyMap<string, string>>(new Map());
  const loads = new Scope();
  let settled: Promise<unknown> = Promise.resolve();

  function forget(): void {
    loads.renew();
    for (const url of urls.value.values()) URL.revokeObjectURL(url);
    urls.value = new Map();
  }

  watch(
    () =>
      resources()
        .map(({ resourceId }) => resourceId)
        .join('\n'),
    () => {
      forget();
      settled = Promise.all(resources().map(load));
    },
    { immediate: true },
  );
  onScopeDispose(forget);

  async function load({ resourceId, localPath, mimeType }: ResourceDescriptor): Promise<void> {
    if (localPath === undefined) return;
    const current = loads.ticket();
    const answer = await chat.readLocalImage(localPath, mimeType);
    if (!current.isCurrent || !answer.ok || answer.data.status !== 'available') return;
    const url = await decodeImageBytesToUrl(answer.data.bytes, answer.data.mimeType).catch(() => undefined);
    if (url === undefined) return;
    if (current.isCurrent) urls.value = new Map(urls.value).set(resourceId, url);
    else URL.revokeObjectURL(url);
  }

  return { urls, settled: () => settled };
}
