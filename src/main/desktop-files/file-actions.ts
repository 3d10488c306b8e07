/*
 * Opens or reveals attachments and opens workspace folders, by asking the daemon for a local path
 * and handing that path to the opener. Each request runs as an operation under its own id, with an
 * abort signal and a limit on its whole duration. An attachment may need two calls: the resolve
 * phase can answer `needs_download`, which leaves the operation open in `#waiting`, and a download
 * phase with the same id, page and details then takes it up. The functions at the end turn raw
 * daemon answers into a few known shapes before a path is used.
 */
import { extname } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { Clock } from '#app-shared/base/clock.ts';
import type { Opener } from '#desktop/services/index.ts';
import { identifierMatching, oneOf, record, textValue, variant } from '#shared-types/codec.ts';
import type {
  AttachmentActionContext,
  AttachmentLocalAction,
  DesktopFileActionRequest,
  DesktopFileActionResult,
  OpenWorkspaceRequest,
  OpenWorkspaceResult,
} from '#shared-types/desktop-results.ts';
import type { DaemonAnswer } from '../daemon/index.ts';
import type { AttachmentDownload } from './attachment-download.ts';
import { type DaemonLink, successOf } from './daemon-link.ts';
import type { FileOperation } from './file-operation.ts';
import { FileOperations } from './file-operations.ts';

export interface FileActionsOptions extends DaemonLink {
  readonly opener: Pick<Opener, 'openPath' | 'revealPath'>;
  /**
   * An answer of undefined means there is no download to hand on; the operation is then ended and
   * the daemon told.
   */
  fetchDownload(
    attachmentId: string,
    accessToken: string,
    signal: AbortSignal,
  ): Promise<AttachmentDownload | undefined>;
  readonly clock?: Clock;
}

type DownloadRequest = Extract<DesktopFileActionRequest, { phase: 'download' }>;

/** The daemon has to load the file first, for which the page lends its access token. */
interface WaitingAction {
  /**
   * These fields are compared as a whole in `#takeWaiting`. A field added here but not there would
   * make every download phase an `invalid_request`.
   */
  readonly context: AttachmentActionContext;
  readonly action: AttachmentLocalAction;
  readonly requestId: string;
}

const RESOLVE_PATH = '/desktop/attachments/resolve';
/**
 * `request` bounds one question to the daemon, `whole` the entire run including the opener. Here
 * 13 s for the daemon leave at least 10 of the 23 s for the rest. In the download phase the fetch
 * shares the whole limit too, as it gets only the signal.
 */
const RESOLVE_LIMITS = { request: 13_000, whole: 23_000 };
const DOWNLOAD_LIMITS = { request: 43_000, whole: 53_000 };
/** Some openers take five seconds to say that all is well. */
const WORKSPACE_LIMITS = { request: 4000, whole: 10_000 };
const CANCEL_LIMIT_MS = 4000;

/** Files that a double click runs. What somebody sends is shown in its folder instead. */
const PROGRAM_TYPES = new Set(
  '.app .appimage .appref-ms .bat .chm .cmd .com .command .cpl .desktop .exe .hta .inetloc .jar .jnlp .js .jse .lnk .msc .msi .msp .pif .ps1 .py .pyw .reg .run .scr .settingcontent-ms .sh .terminal .tool .url .vb .vbe .vbs .workflow .wsf .wsh .xll'.split(
    ' ',
  ),
);

const COMPLETED = { status: 'completed' } as const;
const SILENT_FAILURE = { status: 'silent_failure' } as const;
const launchFailed = <const Code extends string>(errorCode: Code) => ({ status: 'launch_failed' as const, errorCode });
const failed = <const Code extends string>(errorCode: Code) => ({ status: 'failed' as const, errorCode });

/** Opens attachments and workspace folders, which the daemon keeps, for as long as the page that asked is there. */
export class FileActions {
  readonly operations: FileOperations;
  readonly #options: FileActionsOptions;
  /**
   * Presence in this map also tells `execute` that the operation must stay open. Weak keys let an
   * entry go once `FileOperations` has forgotten its operation.
   */
  readonly #waiting = new WeakMap<FileOperation, WaitingAction>();

  constructor(options: FileActionsOptions) {
    this.#options = options;
    this.operations = new FileOperations(options.clock);
  }

  async execute(request: DesktopFileActionRequest, page: number): Promise<DesktopFileActionResult> {
    const isDownload = request.phase === 'download';
    // `admit` refuses an id that is already known, so the download phase has to look its operation
    // up instead.
    const operation = isDownload ? this.#takeWaiting(request, page) : this.operations.admit(request.operationId, page);
    if (typeof operation === 'string') return launchFailed(operation);

    const result = await (isDownload
      ? operation.run(DOWNLOAD_LIMITS.whole, (signal) => this.#download(operation, request, signal))
      : operation.run(RESOLVE_LIMITS.whole, (signal) => this.#resolve(operation, request, signal)));
    // Finishing a waiting operation would make it terminal, and its download phase would be
    // refused. Until that phase comes, the lifetime set in `admit` keeps running. For an operation
    // that has already ended, `finish` does nothing.
    if (!this.#waiting.has(operation)) operation.finish();
    if (result === 'cancelled') return { status: 'cancelled' };
    // `run` also answers `expired` when the work throws. Before the launch nothing was opened and
    // the failure stays silent; after it the page hears of an error.
    if (result === 'expired') return operation.isLaunched ? launchFailed('open_failed') : SILENT_FAILURE;
    return result;
  }

  async openWorkspace({ operationId, scope }: OpenWorkspaceRequest, page: number): Promise<OpenWorkspaceResult> {
    const operation = this.operations.admit(operationId, page);
    if (typeof operation === 'string') return failed(operation);
    const { ask, address, opener } = this.#options;
    const result = await operation.run(WORKSPACE_LIMITS.whole, async (signal): Promise<OpenWorkspaceResult> => {
      const options = { body: { scope }, timeoutMs: WORKSPACE_LIMITS.request, signal };
      const folder = workspaceFolderIn(await ask(address(), '/desktop/workspaces/ensure', options));
      if (folder.status === 'failed') return folder;
      // `run` stops waiting on an abort, but this function goes on by itself. Without the check a
      // folder could still open after the page was told `cancelled`.
      signal.throwIfAborted();
      // Set before the opener is called, so that a cancel arriving meanwhile is answered with
      // `already_terminal`.
      operation.isLaunched = true;
      // `openPath` reports trouble by answering with a text, not only by rejecting.
      return (await opener.openPath(folder.localPath)) ? failed('open_failed') : COMPLETED;
    });
    operation.finish();
    if (result === 'cancelled') return { status: 'cancelled' };
    return result === 'expired' ? failed('open_failed') : result;
  }

  async #resolve(
    operation: FileOperation,
    { context, action }: DesktopFileActionRequest,
    signal: AbortSignal,
  ): Promise<DesktopFileActionResult> {
    const found = await this.#ask({ context }, RESOLVE_LIMITS.request, signal);
    if (found.status !== 'needs_download') return this.#launch(operation, found, action, signal);
    // If the operation ended during the question, `end` has already looked for `callOff`; one set
    // now would not be called.
    signal.throwIfAborted();
    const { requestId } = found;
    this.#waiting.set(operation, { context, action, requestId });
    // Goes without the signal, which is already aborted by the time `end` calls this. After
    // `finish` a later `end` returns at once, so a completed action sends no cancel.
    operation.callOff = () => this.#ask({ context, requestId, cancel: true }, CANCEL_LIMIT_MS);
    return found;
  }

  async #download(
    operation: FileOperation,
    { context, action, requestId, accessToken }: DownloadRequest,
    signal: AbortSignal,
  ): Promise<DesktopFileActionResult> {
    const download = await this.#options.fetchDownload(context.attachmentId, accessToken, signal);
    signal.throwIfAborted();
    if (!download) {
      // Ending the operation, and not just returning, runs `callOff` and so tells the daemon to
      // stop waiting. The abort makes `run` answer `expired`, which `execute` turns into the same
      // silent failure.
      await operation.end('expired');
      return SILENT_FAILURE;
    }
    const found = await this.#ask({ context, requestId, download }, DOWNLOAD_LIMITS.request, signal);
    return this.#launch(operation, found, action, signal);
  }

  /** The second half of an action belongs to the first only when everything else about it is the same. */
  #takeWaiting({ operationId, context, action, requestId }: DownloadRequest, page: number) {
    const operation = this.operations.find(operationId, page);
    const waiting = operation && !operation.isTerminal && this.#waiting.get(operation);
    if (!waiting || !isDeepStrictEqual(waiting, { context, action, requestId })) return 'invalid_request';
    // Taken out before the download runs: a repeated request finds nothing here, and `execute`
    // finishes the operation afterwards.
    this.#waiting.delete(operation);
    return operation;
  }

  async #launch(
    operation: FileOperation,
    found: FoundAttachment,
    { kind }: AttachmentLocalAction,
    signal: AbortSignal,
  ): Promise<DesktopFileActionResult> {
    if (found.status === 'protocol_error') return launchFailed('protocol_error');
    // A second `needs_download`, after the download phase, ends here as well, so the exchange
    // cannot go round in circles.
    if (found.status !== 'ready') return SILENT_FAILURE;
    signal.throwIfAborted();
    operation.isLaunched = true;
    const { opener } = this.#options;
    const { localPath } = found;
    // Only the last extension counts, in lower case: "invoice.pdf.EXE" gives ".exe" and is
    // revealed even when the action asks to open it, while "invoice.pdf" is opened.
    if (kind === 'reveal' || PROGRAM_TYPES.has(extname(localPath).toLowerCase())) {
      return opener.revealPath(localPath).then(
        () => COMPLETED,
        () => launchFailed('reveal_failed'),
      );
    }
    return (await opener.openPath(localPath)) ? launchFailed('open_failed') : COMPLETED;
  }

  /**
   * Resolving, delivering a download and cancelling share one path; the fields of the body tell
   * them apart. The address is asked for anew each time.
   */
  async #ask(body: object, timeoutMs: number, signal?: AbortSignal): Promise<FoundAttachment> {
    const { ask, address } = this.#options;
    return attachmentIn(await ask(address(), RESOLVE_PATH, { body, timeoutMs, signal }));
  }
}

// ---- What the daemon answers ----

type FoundAttachment =
  | { status: 'ready'; localPath: string }
  | { status: 'needs_download'; requestId: string }
  | { status: 'failed' | 'protocol_error' };

/**
 * Whatever does not fit becomes a `protocol_error` in `attachmentIn`. The request id must be a
 * UUID in lower-case hex: 8 + 3 × 5 + 13 = 36 characters with its hyphens.
 */
const attachmentFound = successOf(
  variant('status', {
    ready: record({ status: oneOf('ready'), localPath: textValue() }),
    needs_download: record({
      status: oneOf('needs_download'),
      requestId: identifierMatching(36, /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/, 'expected UUID'),
    }),
    failed: record({
      status: oneOf('failed'),
      errorCode: oneOf(
        'invalid_request',
        'path_unsafe',
        'download_rejected',
        'download_failed',
        'integrity_failed',
        'io_failed',
      ),
    }),
  }),
);
const folderFound = successOf(
  variant('status', {
    ready: record({ status: oneOf('ready'), localPath: textValue() }),
    failed: record({ status: oneOf('failed'), errorCode: oneOf('invalid_scope', 'path_unsafe', 'io_failed') }),
  }),
);

/**
 * Compares the whole answer, so one additional field in the body is enough for no match.
 */
const isAnswer = (answer: DaemonAnswer, status: number, body: object): boolean =>
  isDeepStrictEqual(answer, { kind: 'response', status, body });

/** The daemon has too much to do. */
const isFull = (answer: DaemonAnswer): boolean =>
  isAnswer(answer, 503, { error: { code: 'operation_capacity_exceeded' } });

/**
 * Separates failures that stay silent (`failed`) from answers that make no sense
 * (`protocol_error`), which `#launch` reports to the page.
 */
function attachmentIn(answer: DaemonAnswer): FoundAttachment {
  const isRejected = isAnswer(answer, 413, { status: 'failed', errorCode: 'download_rejected' });
  if (answer.kind === 'unavailable' || isFull(answer) || isRejected) return { status: 'failed' };
  return attachmentFound(answer) ?? { status: 'protocol_error' };
}

/**
 * Unlike for attachments, an absent or overloaded daemon and a 401 get codes of their own. A
 * failure that the daemon itself names passes through with its code.
 */
function workspaceFolderIn(answer: DaemonAnswer) {
  if (answer.kind === 'unavailable' || isFull(answer)) return failed('daemon_unavailable');
  if (answer.status === 401) return failed('unauthorized');
  return folderFound(answer) ?? failed('protocol_error');
}
