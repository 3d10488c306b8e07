/*
 * Passes two requests of the pages on to the daemon: to record where an attachment lies on this
 * computer, and to make sure that a workspace folder exists. Answers are reduced to fixed results,
 * and one that fits neither an expected success nor a known refusal becomes `daemon_unavailable`.
 */
import type { MethodsOf } from '#shared-types/catalogue.ts';
import { oneOf, record, textValue, variant } from '#shared-types/codec.ts';
import type { DesktopChannels } from '#shared-types/desktop-channels.ts';
import type { EnsureWorkspaceResult, RecordLocalResult } from '#shared-types/desktop-results.ts';
import { type DaemonLink, refusalOf, successOf } from './daemon-link.ts';

const RECORD_LIMIT_MS = 23_000;

const recorded = successOf(record({ ok: oneOf(true), data: record({ status: oneOf('recorded', 'unchanged') }) }));
const ensured = successOf(
  variant('status', {
    ready: record({ status: oneOf('ready'), localPath: textValue() }),
    failed: record({ status: oneOf('failed'), errorCode: oneOf('path_unsafe', 'io_failed') }),
  }),
);

/**
 * Status and code have to match together: "409 source_conflict" is found, but "500 path_unsafe" is
 * not and ends as `daemon_unavailable`.
 */
const RECORD_REFUSALS: Readonly<Record<string, RecordLocalResult>> = {
  '400 invalid_request': { status: 'failed', errorCode: 'invalid_request' },
  '400 path_unsafe': { status: 'failed', errorCode: 'path_unsafe' },
  '409 source_conflict': { status: 'failed', errorCode: 'source_conflict' },
  '500 io_failed': { status: 'failed', errorCode: 'io_failed' },
};
const unavailable = { status: 'failed', errorCode: 'daemon_unavailable' } as const;

/** The daemon keeps the files of the online workspace on this computer; the pages tell it where they lie. */
export const createFileBridge = ({
  ask,
  address,
}: DaemonLink): Pick<MethodsOf<DesktopChannels>, 'recordAttachmentLocal' | 'ensureWorkspace'> => ({
  async recordAttachmentLocal(body): Promise<RecordLocalResult> {
    const answer = await ask(address(), '/attachments/record-local', { body, timeoutMs: RECORD_LIMIT_MS });
    return recorded(answer)?.data ?? RECORD_REFUSALS[refusalOf(answer) ?? ''] ?? unavailable;
  },

  /** Where the folder lies is no business of the page. */
  async ensureWorkspace(body): Promise<EnsureWorkspaceResult> {
    const answer = await ask(address(), '/desktop/workspaces/ensure', { body });
    // This refusal comes with status 400 and is not among the codes that `ensured` accepts, so it
    // is looked for separately.
    if (refusalOf(answer) === '400 invalid_scope') return { status: 'failed', errorCode: 'invalid_scope' };
    const folder = ensured(answer);
    // Builds a new object to leave `localPath` out; a failure has no path and is passed on as it
    // is.
    return folder?.status === 'ready' ? { status: 'ready' } : (folder ?? unavailable);
  },
});
