/** What the user reads of a failure of the local chat. */
import type { RuntimeSnapshot, UnifiedError, UnifiedErrorContext } from '#shared-types/local-cli-chat/codecs.ts';
import type { Translate } from '#pages/messages/locale.ts';

export interface ErrorPresentation {
  readonly title: string;
  /** Several lines, or nothing. */
  readonly description: string;
}

type PresentableError = Partial<Pick<UnifiedError, 'code' | 'message' | 'details' | 'diagnosticId' | 'context'>>;

/** How the agent itself names the failure. */
interface NativeFact {
  readonly kind: 'code' | 'subtype' | 'reason';
  readonly value: string;
}

/**
 * The wordings known to `specialCase` are tried first and, if one matches, replace everything but
 * the diagnostic id. Otherwise the title comes from the agent's name for the failure or from our
 * own code, and the description gathers what the title has not yet said.
 */
export function presentLocalCliError(error: PresentableError, t: Translate): ErrorPresentation {
  const { context = {}, diagnosticId } = error;
  const isOfBridge = context.normalizationSource === 'bridge';
  const diagnostic = diagnosticId && t('localCliChat.errorMetadata.diagnosticId', { value: diagnosticId });
  // Errors normalized by the bridge skip the search by wording: "image/heic is not supported" from
  // there keeps the text of its code.
  const special = isOfBridge ? undefined : specialCase(error, t);
  if (special) return { title: special.title, description: lines(special.description, diagnostic) };

  // A code of mere spaces counts as none, since `present` trims it to nothing.
  const code = present(error.code) ?? 'local_cli_internal_error';
  const facts = nativeFacts(context);
  // The order of `nativeFacts` matters here: the code comes before the subtype, and the subtype
  // before the reason, so the first one there is the candidate for the title.
  const [fact] = facts;
  const titleFact = fact && usesNativeMeaning(code, context, fact, t) ? fact : undefined;
  const title = titleFact ? meaningOf(titleFact, context, t) : codeText(code, t);

  // Facts with equal values are told once, and the first of them stays. If subtype and reason are
  // both "x", only the subtype is left.
  const told = facts.filter(({ value }, place) => facts.findIndex((other) => other.value === value) === place);
  // A native code gets no line of its own: it shows as the title or not at all.
  const facets = told
    .filter((other) => other !== titleFact && other.kind !== 'code')
    .map((other) => t(`localCliChat.errorMetadata.${other.kind}`, { value: meaningOf(other, context, t) }));

  // Details of the bridge stay untrimmed and are shown even when they repeat the title or code.
  const details = isOfBridge ? error.details : present(error.details);
  // Compared without case and outer spaces: the details "SESSION_BUSY " become "session_busy",
  // equal the code, and are left out.
  const repeated = [title, code, ...facts.map(({ value }) => value)].map(plain);
  const isNews = details && (isOfBridge || !repeated.includes(plain(details)));
  // Under a title from the agent the details stand bare; under one of our own they get a label.
  const detailLine = isNews && (titleFact ? details : t('localCliChat.errorMetadata.details', { value: details }));
  return { title, description: lines(...facets, detailLine, diagnostic) };
}

/** Why a queue stands still. That credits are lacking is told by the turn before it; the provider is there. */
export function presentPause(
  { queuePausedReason: reason, sendability }: Pick<RuntimeSnapshot, 'queuePausedReason' | 'sendability'>,
  t: Translate,
): string {
  // With `canSend` true, this reason gets the general text for a pause instead of its own.
  const isUnpaid = reason === 'provider_unavailable' && sendability.canSend;
  if (!reason || isUnpaid) return t('localCliChat.presentationState.submission_paused');
  // A model is chosen, and the agent starts with it.
  if (reason === 'selection_required' && sendability.canSend) return t('localCliChat.configurationState.restarting');
  return t(`localCliChat.queuePausedReason.${reason}`);
}

const present = (value: string | undefined): string | undefined => value?.trim() || undefined;
const plain = (value: string): string => value.trim().toLowerCase();
const lines = (...parts: readonly (string | undefined | false)[]): string => parts.filter(Boolean).join('\n');

// ---- Failures known by their wording ----

const UNSUPPORTED = /\bunsupported\b|\bnot\s+supported\b/i;
const IMAGE_TYPE = /\bimage\/[a-z\d.+-]+\b/i;
/**
 * The two wordings put the maximum into different groups, the first or the second, and
 * `specialCase` takes whichever is filled. "at most 128 function declarations can be specified"
 * gives 128 in the first.
 */
const TOOL_LIMIT =
  /at most\s+(\d+)\s+function declarations can be specified|maximum tools limit reached\.\s+\d+\s+tools have been provided but the maximum is\s+(\d+)/i;
/** Claude Code ends when its folder has gone. */
const LOST_FOLDER = /^Path "(.+)" does not exist\n\[session_crash\]/m;

function specialCase({ code, message, details, context }: PresentableError, t: Translate) {
  // The parts are joined by line breaks, so with its m flag `LOST_FOLDER` also finds a path that
  // begins the details after a message.
  const text = lines(message, details, context?.nativeCode, context?.nativeReason);
  const [, folder] = LOST_FOLDER.exec(text) ?? [];
  if (folder) return { title: t('localCliChat.errors.working_directory_missing'), description: folder };
  const [mimeType] = IMAGE_TYPE.exec(text) ?? [];
  // A picture type alone is not enough: the code must fit and the words for "not supported" must
  // stand somewhere in the same text.
  if (code === 'upstream_invalid_request' && mimeType && UNSUPPORTED.test(text)) {
    const parameters = { mimeType: mimeType.toLowerCase() };
    return {
      title: t('localCliChat.errorSpecial.unsupportedAttachmentFormatTitle'),
      description: t('localCliChat.errorSpecial.unsupportedAttachmentFormatDescription', parameters),
    };
  }
  // Unlike the picture case, this one holds under any code.
  const limit = TOOL_LIMIT.exec(text);
  if (!limit) return undefined;
  return {
    title: t('localCliChat.errorSpecial.toolDeclarationLimitTitle'),
    description: t('localCliChat.errorSpecial.toolDeclarationLimitDescription', { max: limit[1] ?? limit[2]! }),
  };
}

// ---- The agent's own names ----

/** "success" and "completed" are no reasons for a failure. */
function nativeFacts({ nativeCode, nativeSubtype, nativeReason }: UnifiedErrorContext): NativeFact[] {
  // Blank values become undefined through `present` and are filtered out below, so the list may be
  // empty.
  const facts = [
    { kind: 'code', value: present(nativeCode) },
    { kind: 'subtype', value: present(nativeSubtype === 'success' ? undefined : nativeSubtype) },
    { kind: 'reason', value: present(nativeReason === 'completed' ? undefined : nativeReason) },
  ];
  return facts.filter((fact): fact is NativeFact => fact.value !== undefined);
}

/** Codes that say more than what the agent calls the failure. */
const telling = new Set(['tool_schema_conflict', 'upstream_invalid_request', 'context_compaction_thrashed']);

/**
 * Decides whether the agent's name takes the title from the text of our code. Codes in `telling`
 * keep it whatever the agent says. A code without meaning to the user yields it even when the
 * source is not known, as with "odd" and the native code "x1".
 */
function usesNativeMeaning(
  code: string,
  { nativeSource }: UnifiedErrorContext,
  { kind, value }: NativeFact,
  t: Translate,
): boolean {
  if (telling.has(code)) return false;
  const saysNothing = code === 'unmapped_native_error' || !isKnownCode(code, t);
  // A native code "unknown" tells less than a code of ours that is known.
  if (kind === 'code' && value === 'unknown' && !saysNothing) return false;
  return saysNothing || nativeSource !== undefined;
}

function meaningOf({ kind, value }: NativeFact, { nativeSource }: UnifiedErrorContext, t: Translate): string {
  // Without a source, or with a value that has no text, the key finds nothing; the general meaning
  // is used, and the raw value still shows beside it: "Unknown error (x1)".
  const text = textOf(`localCliChat.nativeErrors.${nativeSource}.${kind}.${value}`, t);
  const meaning = text ?? t('localCliChat.nativeErrors.unknown');
  return t('localCliChat.nativeErrors.withCode', { meaning, code: value });
}

// ---- Our own codes ----

/** Known, and told in general words. */
const withoutText = new Set(['subscription_expired', 'subscription_limit_blocked']);

const codeText = (code: string, t: Translate): string =>
  textOf(`localCliChat.errors.${code}`, t) ?? t('localCliChat.errors.unknown');

/**
 * Codes in `withoutText` count as known although `codeText` gives them the general text. "unknown"
 * does not count, although its key is the one that holds that text.
 */
const isKnownCode = (code: string, t: Translate): boolean =>
  withoutText.has(code) || (code !== 'unknown' && textOf(`localCliChat.errors.${code}`, t) !== undefined);

/** A missing text is its own key. */
function textOf(key: string, t: Translate): string | undefined {
  const text = t(key);
  return text === key ? undefined : text;
}
