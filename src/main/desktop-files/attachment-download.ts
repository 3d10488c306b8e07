/*
 * Gets the description of an attachment's download from the online service and lets it through in
 * one strict form. The id is checked before a request is made, one codec parses the answer, and
 * address and checksum are then brought to one spelling. Refusals, time-outs and malformed answers
 * all come out as undefined, so the caller cannot tell them apart.
 */
import {
  defineCodec,
  identifierMatching,
  identifierValue,
  integerValue,
  record,
  refined,
  refuse,
  TEXT_MAXIMUM,
  textValue,
} from '#shared-types/codec.ts';
import { webAddress } from '#shared-types/extension-values.ts';
import type { OnlineServiceAccess } from '../desktop.ts';
import { readText } from '../kit/download.ts';

/** Where the daemon gets a file from, and by what it knows it. */
export interface AttachmentDownload {
  url: string;
  fileName: string;
  contentType: string;
  sizeBytes: number;
  checksum: string;
  expiresAt: string;
}

const MOST_BYTES = 50 * 1024 * 1024;
const TIME_LIMIT_MS = 10_000;
/**
 * Lower case alone and versions 1 to 5: an id whose third group is 7111 does not match.
 */
const ATTACHMENT_ID = /^[\da-f]{8}-[\da-f]{4}-[1-5][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/;

const descriptorCodec = defineCodec(
  record({
    downloadUrl: refined(textValue(), (text) => {
      const url = webAddress(text);
      if (!url || url.username || url.password) refuse('expected web address');
    }),
    fileName: identifierValue(TEXT_MAXIMUM),
    contentType: textValue(),
    sizeBytes: integerValue(0, MOST_BYTES),
    checksum: identifierMatching(64, /^[\da-f]{64}$/i, 'expected SHA-256'),
    expiresAt: refined(textValue(), (text) => {
      // Negated so that an unreadable date is refused too: it parses to NaN, and NaN > now is
      // false.
      if (!(Date.parse(text) > Date.now())) refuse('expected a time to come');
    }),
  }),
);

/** Asks the online service in the name of the page's user. Nothing when it refuses, is late or answers out of form. */
export async function fetchAttachmentDownload(
  service: Pick<OnlineServiceAccess, 'apiBase' | 'fetch'>,
  attachmentId: string,
  accessToken: string,
  signal: AbortSignal,
): Promise<AttachmentDownload | undefined> {
  if (!ATTACHMENT_ID.test(attachmentId)) return undefined;
  try {
    const response = await service.fetch(`${service.apiBase}/attachment/${attachmentId}/download`, {
      headers: { Accept: 'application/json', Authorization: `Bearer ${accessToken}` },
      redirect: 'error',
      signal: AbortSignal.any([signal, AbortSignal.timeout(TIME_LIMIT_MS)]),
    });
    if (!response.ok) {
      // Nobody will read this body; cancelling it lets go of the connection.
      await response.body?.cancel();
      return undefined;
    }
    const { downloadUrl, checksum, ...descriptor } = descriptorCodec.parse(JSON.parse(await readText(response)));
    // The codec takes either case, so a checksum that begins with AB leaves here as ab.
    return { ...descriptor, url: new URL(downloadUrl).href, checksum: checksum.toLowerCase() };
  } catch {
    return undefined;
  }
}
