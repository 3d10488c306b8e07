/** Files of the user, and the handles that the host gives out for them. */
import { shallowRef } from 'vue';
import { SerialQueue } from '#app-shared/base/queues.ts';
import {
  succeeded,
  type ResourceDescriptor,
  type ResultEnvelope,
  type SessionRef,
} from '#shared-types/local-cli-chat/codecs.ts';
import { localMediaPath } from '#shared-types/local-cli-chat/local-resources.ts';
import { accountTicket, onAccountEnd } from '#pages/kit/account-scope.ts';
import type { KeptFile } from '#pages/stores/kept-files.ts';
import type { BridgeCalls } from '../bridge-calls.ts';
import type { ComposerEditor, PendingFile } from '../records.ts';
import { mergeResources } from './composer-editor.ts';

const fileOf = new WeakMap<ResourceDescriptor, PendingFile>();
/** Those that a former page has given to the host, by the handle's id, or by name and size if that page ended right then. */
const filesBefore = new Map<string, PendingFile>();
const nameAndSize = (name: string, size: number | undefined): string => `${name}/${size}`;
/** Those that a paired browser has attached, by the handle's id. */
export const fetchedFiles = shallowRef<ReadonlyMap<string, PendingFile>>(new Map());
onAccountEnd(() => {
  filesBefore.clear();
  fetchedFiles.value = new Map();
  asked.clear();
});

export const knownFile = (resource: ResourceDescriptor): PendingFile | undefined =>
  fileOf.get(resource) ??
  filesBefore.get(resource.resourceId) ??
  fetchedFiles.value.get(resource.resourceId) ??
  filesBefore.get(nameAndSize(resource.name, resource.sizeBytes));

/** The content with a handle in the place of each file. One that is given back brings its handles along. */
export async function registerFiles(
  calls: BridgeCalls,
  content: ComposerEditor,
  target: { session?: SessionRef; draftId?: string },
): Promise<ResultEnvelope<ComposerEditor>> {
  const { pendingFiles, resources } = content;
  if (pendingFiles.length === 0) return succeeded(content);
  const files = pendingFiles.map(({ file }) => file);
  const originals = pendingFiles.map(({ path = '' }) => path);
  const request = { operationId: crypto.randomUUID(), ...target, files, originals };
  const registered = await calls.plain((api) => api.registerInputFiles(request));
  if (!registered.ok) {
    const { details } = registered.error;
    const isGone = ({ path = '', file }: PendingFile): boolean => path !== '' && file.name === details;
    if (!pendingFiles.some(isGone)) return registered;
    const copied = pendingFiles.map((one) => (isGone(one) ? { ...one, path: '' } : one));
    return registerFiles(calls, { ...content, pendingFiles: copied }, target);
  }
  registered.data.forEach(({ resource }, place) => fileOf.set(resource, pendingFiles[place]!));
  const added = registered.data.map(({ resource }) => resource);
  return succeeded({ ...content, pendingFiles: [], resources: mergeResources(resources, added) });
}

/** Gives up handles that the host no longer knows; the files are there still. */
export function withFilesAgain(content: ComposerEditor): ComposerEditor {
  if (content.resources.length === 0) return content;
  const files = content.resources.flatMap((resource) => knownFile(resource) ?? []);
  return { ...content, resources: [], pendingFiles: [...files, ...content.pendingFiles] };
}

/** All that is attached, for the next page. */
export const filesToKeep = ({ resources, pendingFiles }: ComposerEditor): KeptFile[] => [
  ...resources.flatMap((resource) => {
    const file = knownFile(resource)?.file;
    return file ? { file, resourceId: resource.resourceId } : [];
  }),
  ...pendingFiles.map(({ file }) => ({ file })),
];

export function keptBefore({ file, path, resourceId }: KeptFile): PendingFile {
  const pendingFile = { localId: crypto.randomUUID(), file, path };
  filesBefore.set(resourceId ?? nameAndSize(file.name, file.size), pendingFile);
  return pendingFile;
}

/** Also those that the host has lost. */
const asked = new Set<string>();
/** One at a time: the chat's news take the same line. */
const fetches = new SerialQueue();

/** Holds those of these that came from elsewhere: the host has their content, but its handles end with it. */
export function holdFiles(resources: readonly ResourceDescriptor[]): void {
  const ids = new Set(resources.map(({ resourceId }) => resourceId));
  const held = [...fetchedFiles.value].filter(([resourceId]) => ids.has(resourceId));
  if (held.length < fetchedFiles.value.size) fetchedFiles.value = new Map(held);
  for (const resourceId of asked) if (!ids.has(resourceId)) asked.delete(resourceId);
  for (const resource of resources) {
    const { resourceId } = resource;
    if (knownFile(resource) || asked.has(resourceId)) continue;
    asked.add(resourceId);
    const account = accountTicket();
    fetches
      .run(() => fetchFile(resource))
      .then((file) => {
        if (file && account.isCurrent)
          fetchedFiles.value = new Map(fetchedFiles.value).set(resourceId, { localId: crypto.randomUUID(), file });
      })
      .catch((error: unknown) => {
        console.warn('An attached file could not be kept', error);
        asked.delete(resourceId);
      });
  }
}

async function fetchFile(resource: ResourceDescriptor): Promise<File | undefined> {
  const { resourceId, name, mimeType: type, sizeBytes = 0 } = resource;
  const parts: Blob[] = [];
  for (let size = 0; size < sizeBytes; size += parts.at(-1)!.size) {
    const answer = await fetch(localMediaPath(resourceId), { headers: { range: `bytes=${size}-` } });
    if (!answer.ok) return undefined;
    parts.push(await answer.blob());
  }
  return new File(parts, name, { type });
}
