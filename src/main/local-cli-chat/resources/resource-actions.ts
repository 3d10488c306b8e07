/*
 * Carries out what a window asks for with one file: preview or save its text, open it, list the
 * programs for it, or show its folder. Each method first hands the resource id to the registry,
 * which answers with an entry or, as a string, the reason why there is none. Such a reason goes
 * back as an ordinary unavailable result. Preview and save ask the registry a second time once
 * they have touched the file, since the entry may have changed by then. Only saving keeps state
 * here: a queue whose keys are canonical paths.
 */
import { KeyedSerialQueue } from '#app-shared/base/queues.ts';
import type { Opener } from '#desktop/services/index.ts';
import { authenticationRequiredResult, type ResultEnvelope, succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type { LocalResourceApplications } from '#shared-types/local-cli-chat/local-resources.ts';
import type {
  LocalResourceOpenResult,
  LocalTextPreview,
  LocalTextSaveResult,
} from '#shared-types/local-cli-chat/results.ts';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { ApplicationCatalog } from './application-catalog.ts';
import type { CurrentLease } from './current-lease.ts';
import type { LocalResourceRegistry } from './local-resource-registry.ts';
import { localPathRules } from '../../kit/safe-files.ts';
import { stateReason } from './resource-files.ts';
import {
  decodeResourceText,
  readTextPreviewFile,
  TEXT_FILE_MAXIMUM_BYTES,
  writeTextFileIfUnchanged,
} from './text-files.ts';

export interface ResourceActionsOptions {
  resources: Pick<LocalResourceRegistry, 'use'>;
  openPath: Opener['openPath'];
  applications: Pick<ApplicationCatalog, 'list' | 'open' | 'openSystemPicker'>;
}

interface TextChange {
  resourceId: string;
  session: SessionRef;
  /** What the user saw before he began to edit. */
  expectedContent: string;
  content: string;
}

/** What the user does in a window with one of his files. A file that does not allow it is no failure, but an answer. */
export class ResourceActions {
  readonly #options: ResourceActionsOptions;
  /**
   * The key is the canonical path and not the handle, so two handles for one file wait for each
   * other.
   */
  readonly #saves = new KeyedSerialQueue<string>();

  constructor(options: ResourceActionsOptions) {
    this.#options = options;
  }

  async getLocalTextPreview(
    windowId: number,
    session: SessionRef,
    resourceId: string,
  ): Promise<ResultEnvelope<LocalTextPreview>> {
    const { resources } = this.#options;
    const found = await resources.use(windowId, resourceId, session);
    if (typeof found === 'string') return unavailable(found);
    // Decided by the size in the entry, before anything is read into memory.
    if (found.sizeBytes > TEXT_FILE_MAXIMUM_BYTES) return unavailable('too_large');
    // A failed read becomes 'missing', 'denied' or 'changed', so that the type alone tells a
    // reason from the bytes.
    const bytes = await readTextPreviewFile(found.canonicalPath).catch(stateReason);
    if (typeof bytes === 'string') return unavailable(bytes);

    // The handle may have been taken back while we read.
    const after = await resources.use(windowId, resourceId, session);
    if (typeof after === 'string') return unavailable(after);
    // The bytes must fit the entry as it is now: 120 bytes read from a file that has since grown
    // to 150 are answered with 'changed'.
    const isSame = after.canonicalPath === found.canonicalPath && after.sizeBytes === bytes.length;
    if (!isSame) return unavailable('changed');
    const content = decodeResourceText(bytes);
    if (content === undefined) return unavailable('not_text');
    return succeeded({
      status: 'available',
      content,
      encoding: 'utf-8',
      sizeBytes: bytes.length,
      lineCount: content.split('\n').length,
    });
  }

  async saveLocalTextFile(
    windowId: number,
    { resourceId, session, expectedContent, content }: TextChange,
    lease: CurrentLease,
  ): Promise<ResultEnvelope<LocalTextSaveResult>> {
    const { resources } = this.#options;
    const found = await resources.use(windowId, resourceId, session);
    if (typeof found === 'string') return unavailable(found);
    const { canonicalPath } = found;
    // Of two changes to the same text only the first may go through.
    return this.#saves.run(canonicalPath, async () => {
      // Asked within the queue, since the lease may have ended while this save waited for an
      // earlier one.
      if (!lease.assertCurrent()) return authenticationRequiredResult();
      // If two windows began with 'a' and the first has written 'b', the second still expects 'a'
      // and gets a reason back.
      const refusal = await writeTextFileIfUnchanged(canonicalPath, expectedContent, content);
      if (refusal) return unavailable(refusal);
      // The entry from before describes the old content, so a new descriptor is fetched. The text
      // is on disk by now: an unavailable answer from here on does not mean that nothing was
      // written.
      const saved = await resources.use(windowId, resourceId, session);
      return typeof saved === 'string'
        ? unavailable(saved)
        : succeeded({ status: 'saved', resource: saved.descriptor });
    });
  }

  async openLocalResource(
    windowId: number,
    resourceId: string,
    { applicationId, useSystemPicker }: { applicationId?: string; useSystemPicker?: boolean },
  ): Promise<ResultEnvelope<LocalResourceOpenResult>> {
    const { resources, applications, openPath } = this.#options;
    const found = await resources.use(windowId, resourceId);
    if (typeof found === 'string') return unavailable(found);
    const path = found.canonicalPath;
    // A chosen application goes before the system picker, and without either the path is opened
    // directly. As the function is async, an error thrown at once also ends up in the catch below.
    const open = async (): Promise<boolean | 'cancelled'> => {
      if (applicationId !== undefined) return applications.open(path, applicationId);
      if (useSystemPicker) return applications.openSystemPicker(path);
      return (await openPath(path)) === '';
    };
    const outcome = await open().catch(() => false);
    // Has to come before the check for truth, as the string 'cancelled' is truthy and would be
    // reported as opened.
    if (outcome === 'cancelled') return unavailable('cancelled');
    return outcome ? succeeded({ status: 'opened' }) : unavailable('denied');
  }

  async listLocalResourceApplications(
    windowId: number,
    resourceId: string,
  ): Promise<ResultEnvelope<LocalResourceApplications>> {
    const found = await this.#options.resources.use(windowId, resourceId);
    if (typeof found === 'string') return unavailable(found);
    if (found.pathKind === 'directory') return unavailable('unsupported');
    return succeeded({ status: 'available', ...(await this.#options.applications.list(found.canonicalPath)) });
  }

  /** Shows the folder that it lies in. */
  async revealLocalResource(windowId: number, resourceId: string): Promise<ResultEnvelope<LocalResourceOpenResult>> {
    const found = await this.#options.resources.use(windowId, resourceId);
    if (typeof found === 'string') return unavailable(found);
    // A rejection is turned into text, so it takes the same way as a message that openPath itself
    // returns, and ends as 'denied'.
    const failure = await this.#options.openPath(localPathRules.parent(found.canonicalPath)).catch(String);
    return failure === '' ? succeeded({ status: 'revealed' }) : unavailable('denied');
  }
}

/**
 * The envelope reports success, and the status within it says that the file could not be used. The
 * type parameter keeps the literal reason, so each method's result type can check it.
 */
const unavailable = <Reason extends string>(reason: Reason) => succeeded({ status: 'unavailable' as const, reason });
