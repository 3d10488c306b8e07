import { uiToast } from '#pages/kit/ui-feedback.ts';
import type { ResultEnvelope } from '#shared-types/local-cli-chat/codecs.ts';
import type { LocalResourceOpenResult } from '#shared-types/local-cli-chat/results.ts';
import { reportFailure } from '#pages/local-cli-chat/index.ts';
import { translate } from '#pages/messages/locale.ts';

const fileKeys: Readonly<Record<string, string>> = {
  not_text: 'previewNotText',
  not_image: 'previewNotImage',
  unplayable: 'previewNotImage',
  too_large: 'previewTooLargeFile',
  missing: 'resourceMissing',
  changed: 'resourceChanged',
  denied: 'resourceDenied',
  stale: 'saveStale',
  unsupported: 'resourceUnsupported',
  preview_failed: 'previewFailed',
};
const diffKeys: Readonly<Record<string, string>> = {
  binary: 'diffBinaryUnavailable',
  too_large: 'diffTooLarge',
  missing: 'resourceMissing',
  denied: 'resourceDenied',
  not_changed: 'diffNotChanged',
  not_git: 'diffNotGit',
};

const keyIn = (keys: Readonly<Record<string, string>>, reason: string): string =>
  `localCliChat.${keys[reason] ?? 'resourceUnavailable'}`;

/** The message for why a file cannot be shown or saved. */
export const fileReasonKey = (reason: string): string => keyIn(fileKeys, reason);

/** The message for why its changes cannot be shown. */
export const diffReasonKey = (reason: string): string => keyIn(diffKeys, reason);

/** Tells why a file has not opened, unless the user did not want it any more. */
export function reportUnopened(answer: ResultEnvelope<LocalResourceOpenResult>): void {
  if (!reportFailure(answer) || !answer.ok || answer.data.status !== 'unavailable') return;
  const { reason } = answer.data;
  if (reason !== 'cancelled') uiToast.error(translate(fileReasonKey(reason)));
}
