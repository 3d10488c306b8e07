/*
 * Turns the attachments of chat messages into infos a view can draw, and keeps them with the
 * picture addresses in reactive collections shared by the functions of one
 * createMessageAttachments call. A load first asks for the records behind bare ids and only then
 * for pictures, because an id alone does not tell that it is a picture. The readers work on
 * whatever has arrived so far, so a view can draw at once and is updated later. A failed request
 * does not reject the load: it leaves a failed id or a missing address.
 */
import { reactive, shallowReactive } from 'vue';
import { apiClient } from '#pages/client/index.ts';
import { answerForAccount } from '#pages/kit/account-scope.ts';
import {
  isAttachmentDto,
  toAttachmentDto,
  toAttachmentInfo,
  type AttachmentInfo,
  type StoredAttachment,
} from '#pages/messaging/attachments.ts';
import type { ChannelMessage } from '#pages/messaging/records.ts';

/** Each id stands in the address of the request. */
const batchSize = 50;
/** An address that fails sooner leads to no picture; one that fails later may only have run out. */
const shortestLife = 60_000;
const pictureEndings = new Set(['jpg', 'jpeg', 'png', 'gif', 'webp', 'bmp', 'svg']);

export interface Download {
  readonly downloadUrl?: string;
  readonly fileName?: string;
}

/**
 * 'photo.JPG' gives 'jpg' and 'a.tar.gz' gives 'gz'; a name without a dot, or with nothing after
 * it, gives an empty ending.
 */
export const endingOf = (filename: string): string => /\.([^.]*)$/.exec(filename)?.[1]?.toLowerCase() ?? '';
export const isPicture = ({ mimeType, filename }: AttachmentInfo): boolean =>
  mimeType.startsWith('image/') || pictureEndings.has(endingOf(filename));

export const readDownload = (id: string): Promise<Download> =>
  answerForAccount(apiClient.get<Download>(`/attachment/${encodeURIComponent(id)}/download`));

type Entry = NonNullable<ChannelMessage['attachments']>[number];
const idOf = (entry: Entry): string => (typeof entry === 'string' ? entry : entry.attachmentId);

/** The files of the messages in a list. Some messages name them by their ids alone. */
export function createMessageAttachments(workspaceId: () => string | undefined, placeholder: () => string) {
  const resolved = shallowReactive(new Map<string, AttachmentInfo>());
  const failedIds = reactive(new Set<string>());
  const loadingIds = reactive(new Set<string>());
  const pictureUrls = reactive(new Map<string, string>());
  /** When their addresses were asked for. */
  const picturesAskedAt = new Map<string, number>();

  const unresolvedOf = ({ attachments = [] }: ChannelMessage): string[] =>
    attachments.filter((entry) => !isAttachmentDto(entry)).map(idOf);

  // A full entry needs no request. Otherwise a fetched record wins over the placeholder, which
  // keeps the type and size the entry may carry.
  function infoOf(entry: Entry): AttachmentInfo {
    if (isAttachmentDto(entry)) return toAttachmentInfo(entry);
    const id = idOf(entry);
    const { contentType = '', sizeBytes = 0 } = typeof entry === 'string' ? {} : (entry as Partial<typeof entry>);
    return resolved.get(id) ?? { id, filename: placeholder(), mimeType: contentType, size: sizeBytes, url: '' };
  }

  /** Files first, then pictures. */
  function of({ attachments = [] }: ChannelMessage): AttachmentInfo[] {
    const infos = attachments.map(infoOf);
    return [...infos.filter((info) => !isPicture(info)), ...infos.filter(isPicture)];
  }

  async function resolve(messages: readonly ChannelMessage[]): Promise<void> {
    // Ids that failed before are not held back here, so the next load asks for them again.
    const wanted = [...new Set(messages.flatMap(unresolvedOf))].filter(
      (id) => !resolved.has(id) && !loadingIds.has(id),
    );
    // 120 ids make batches of 50, 50 and 20; no ids make no request.
    const batches = Array.from({ length: Math.ceil(wanted.length / batchSize) }, (_, place) =>
      wanted.slice(place * batchSize, (place + 1) * batchSize),
    );
    await Promise.all(batches.map(resolveBatch));
  }

  async function resolveBatch(ids: readonly string[]): Promise<void> {
    const workspace = workspaceId();
    const query = [
      ...ids.map((id) => `ids=${encodeURIComponent(id)}`),
      ...(workspace ? [`workspaceId=${encodeURIComponent(workspace)}`] : []),
    ].join('&');
    // Marked before the first await, so that an overlapping resolve skips these ids.
    for (const id of ids) loadingIds.add(id);
    try {
      const records = await answerForAccount(apiClient.get<StoredAttachment[]>(`/attachment/batch?${query}`));
      for (const record of records) resolved.set(record.id, toAttachmentInfo(toAttachmentDto(record)));
    } catch {
      // One failed request marks its whole batch. A later success does not clear the marks, which
      // is why failedOf also looks at what is resolved.
      for (const id of ids) failedIds.add(id);
    } finally {
      for (const id of ids) loadingIds.delete(id);
    }
  }

  async function loadPicture(id: string): Promise<void> {
    // The time is noted before the answer and stays when none comes, so loadPictures asks once for
    // each id.
    picturesAskedAt.set(id, Date.now());
    const { downloadUrl } = await readDownload(id).catch((): Download => ({}));
    if (downloadUrl) pictureUrls.set(id, downloadUrl);
  }

  async function loadPictures(messages: readonly ChannelMessage[]): Promise<void> {
    const ids = new Set(messages.flatMap((message) => of(message).filter(isPicture)).map(({ id }) => id));
    await Promise.all(
      Array.from(ids)
        .filter((id) => !picturesAskedAt.has(id))
        .map(loadPicture),
    );
  }

  /** It cannot be shown under its address. */
  function dropPicture(id: string): void {
    pictureUrls.delete(id);
    // Asking again renews the time, so a fresh address that fails within the minute is not
    // replaced and the picture stays away.
    if (Date.now() - picturesAskedAt.get(id)! > shortestLife) void loadPicture(id);
  }

  async function load(messages: readonly ChannelMessage[]): Promise<void> {
    await resolve(messages);
    await loadPictures(messages);
  }

  return {
    of,
    pictureUrls: pictureUrls as ReadonlyMap<string, string>,
    isLoading: (message: ChannelMessage): boolean => unresolvedOf(message).some((id) => loadingIds.has(id)),
    failedOf: (message: ChannelMessage): string[] =>
      unresolvedOf(message).filter((id) => failedIds.has(id) && !resolved.has(id)),
    load,
    dropPicture,
    // The load covers the given messages, so other ids that failed are tried along with this one.
    retry(id: string, messages: readonly ChannelMessage[]): Promise<void> {
      failedIds.delete(id);
      return load(messages);
    },
  };
}
export type MessageAttachments = ReturnType<typeof createMessageAttachments>;
