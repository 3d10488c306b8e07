/** What the operations of the local chat answer, and what the host pushes beside the events. */
import {
  byteArrayValue,
  checkedFirst,
  defineCodec,
  integerValue,
  LINE_COUNT_MAXIMUM,
  listOf,
  oneOf,
  optional,
  record,
  TEXT_MAXIMUM,
  valueOrNone,
  variant,
} from '../codec.ts';
import type { Infer } from '../codec.ts';
import { boolean, identifier, integer, text } from '../values.ts';
import { sessionCapabilitySection, sessionCapabilitySummary, sessionPluginDetails } from './capabilities.ts';
import { resultEnvelopeCodec, unifiedError } from './errors.ts';
import { pinnedSessionList, projectList, sessionGroupPage, sessionHistory, sessionPage } from './listings.ts';
import {
  directoryListing,
  localResourceApplications,
  productResourceList,
  sessionGitSummary,
} from './local-resources.ts';
import { resourceDescriptor } from './messages.ts';
import { claudeSessionRef, permissionMode, sessionRef, vendorType } from './session.ts';
import { draftSession, selectionChoice, supplierSummary, unreadChangedEvent, workspaceSnapshot } from './snapshots.ts';
import { unifiedTurn } from './turns.ts';

/**
 * Makes the record for outcomes without a result. The reasons keep their literal types, so each
 * result that uses it admits, and infers, just the reasons it lists. It is given to variant as the
 * last argument, in the place where other results have the message for an unknown status.
 */
const unavailable = <const Reason extends string>(...reasons: Reason[]) =>
  record({ status: oneOf('unavailable'), reason: oneOf(...reasons) });

// ---- The workbench ----

export const workspaceSnapshotResultCodec = resultEnvelopeCodec(workspaceSnapshot);
/**
 * The envelope is the same for each operation, so the codecs down to the pushed ones differ only
 * in what they put into it.
 */
export const sessionGroupPageResultCodec = resultEnvelopeCodec(sessionGroupPage);
export const sessionPageResultCodec = resultEnvelopeCodec(sessionPage);
export const projectListResultCodec = resultEnvelopeCodec(projectList);
export const pinnedSessionListResultCodec = resultEnvelopeCodec(pinnedSessionList);

/**
 * The answer may hold no directory at all, so users of the type must handle that before they read
 * workingDirectory.
 */
const workingDirectorySelection = valueOrNone(record({ workingDirectory: identifier }));
export type WorkingDirectorySelection = Infer<typeof workingDirectorySelection>;
export const selectWorkingDirectoryResultCodec = resultEnvelopeCodec(workingDirectorySelection);

// ---- One session ----

export const acceptedResultCodec = resultEnvelopeCodec(record({ status: oneOf('accepted') }));
export const sessionHistoryResultCodec = resultEnvelopeCodec(sessionHistory);
/**
 * A bare list of turns, whereas the history of a session has a shape of its own in the listings.
 */
export const subagentTurnsResultCodec = resultEnvelopeCodec(listOf(unifiedTurn));
export const sessionCapabilitySummaryResultCodec = resultEnvelopeCodec(sessionCapabilitySummary);
export const sessionCapabilitySectionResultCodec = resultEnvelopeCodec(sessionCapabilitySection);
export const sessionPluginDetailsResultCodec = resultEnvelopeCodec(sessionPluginDetails);

/**
 * Gives an operationId next to the session, as the request does, so an answer can be matched with
 * the operation it belongs to.
 */
const forkSessionResult = record({ operationId: identifier, session: sessionRef });
export interface ForkSessionResult extends Infer<typeof forkSessionResult> {}
export const forkSessionResultCodec = resultEnvelopeCodec(forkSessionResult);

/**
 * A failed cleanup is one of the regular values of this result, with its error inside. A caller
 * has to read the status and must not take the arrival of a result as proof that the session has
 * ended.
 */
const temporarySessionEndResult = variant(
  'status',
  {
    ended: record({ status: oneOf('ended') }),
    cleanup_failed: record({ status: oneOf('cleanup_failed'), error: unifiedError }),
  },
  'unknown temporary session end status',
);
/**
 * An alias and not an interface, because a variant infers to a union and an interface cannot
 * extend one. The results that are single records are interfaces.
 */
export type TemporarySessionEndResult = Infer<typeof temporarySessionEndResult>;
export const endTemporarySessionResultCodec = resultEnvelopeCodec(temporarySessionEndResult);

// ---- Files ----

export const sessionGitSummaryResultCodec = resultEnvelopeCodec(sessionGitSummary);
export const directoryListingResultCodec = resultEnvelopeCodec(directoryListing);
export const productResourceListResultCodec = resultEnvelopeCodec(productResourceList);
export const localResourceApplicationsResultCodec = resultEnvelopeCodec(localResourceApplications);

/**
 * Each entry wraps its descriptor, so readers need entry.resource and not the entry itself.
 */
const registeredInputFile = record({ resource: resourceDescriptor });
export interface RegisteredInputFile extends Infer<typeof registeredInputFile> {}
export const registeredInputFilesResultCodec = resultEnvelopeCodec(listOf(registeredInputFile));

/**
 * Two outcomes count as success, and neither carries more than its status. Among the results here
 * only this one has the reason 'cancelled', so code that handles reasons in common must not expect
 * it elsewhere.
 */
const localResourceOpenResult = variant(
  'status',
  { opened: record({ status: oneOf('opened') }), revealed: record({ status: oneOf('revealed') }) },
  unavailable('missing', 'changed', 'denied', 'unsupported', 'cancelled'),
);
export type LocalResourceOpenResult = Infer<typeof localResourceOpenResult>;
export const openLocalResourceResultCodec = resultEnvelopeCodec(localResourceOpenResult);

/**
 * The bytes themselves travel in the answer. The mimeType is required here even though the request
 * may leave it out, so whoever reads the image has to settle it.
 */
const localImageResult = variant(
  'status',
  { available: record({ status: oneOf('available'), bytes: byteArrayValue(), mimeType: identifier }) },
  unavailable('not_image', 'missing', 'denied', 'too_large'),
);
export type LocalImageResult = Infer<typeof localImageResult>;
export const localImageResultCodec = resultEnvelopeCodec(localImageResult);

/**
 * A save gives back a descriptor of the resource along with its status. Otherwise there is only a
 * reason, and 'changed' and 'stale' are separate ones: a caller that offers to load the file again
 * has to consider both.
 */
const localTextSaveResult = variant(
  'status',
  { saved: record({ status: oneOf('saved'), resource: resourceDescriptor }) },
  unavailable('not_text', 'missing', 'changed', 'denied', 'too_large', 'stale'),
);
export type LocalTextSaveResult = Infer<typeof localTextSaveResult>;
export const saveLocalTextFileResultCodec = resultEnvelopeCodec(localTextSaveResult);

/**
 * An empty file has sizeBytes 0 but a lineCount of 1, because the count of lines starts at one; a
 * counter that returns 0 for it would make the whole answer invalid. A file above TEXT_MAXIMUM
 * cannot be told as available, which leaves 'too_large'. The reasons are those of saving without
 * 'stale'.
 */
const localTextPreview = variant(
  'status',
  {
    available: record({
      status: oneOf('available'),
      content: text,
      encoding: oneOf('utf-8'),
      sizeBytes: integerValue(0, TEXT_MAXIMUM),
      lineCount: integerValue(1, LINE_COUNT_MAXIMUM),
    }),
  },
  unavailable('not_text', 'missing', 'changed', 'denied', 'too_large'),
);
export type LocalTextPreview = Infer<typeof localTextPreview>;
export const localTextPreviewResultCodec = resultEnvelopeCodec(localTextPreview);

/**
 * A file without changes has the reason 'not_changed', so a reader need not take an empty diff as
 * the sign for it. The counts of added and removed lines come along and need not be worked out
 * from the diff.
 */
const workingDirectoryDiff = variant(
  'status',
  { available: record({ status: oneOf('available'), diff: text, added: integer, removed: integer }) },
  unavailable('not_changed', 'missing', 'denied', 'binary', 'too_large', 'not_git'),
);
export type WorkingDirectoryDiff = Infer<typeof workingDirectoryDiff>;
export const workingDirectoryDiffResultCodec = resultEnvelopeCodec(workingDirectoryDiff);

// ---- Drafts and messages ----

export const draftSessionResultCodec = resultEnvelopeCodec(draftSession);

/**
 * Label and invocation are separate members, so the text that is shown must not be used in place
 * of the one that invokes. The source tells both the agent and the kind of command.
 */
const composerCommand = record({
  commandId: identifier,
  label: text,
  description: optional(text),
  invocation: text,
  source: oneOf('claude_command', 'claude_skill', 'codex_skill'),
});
export interface ComposerCommand extends Infer<typeof composerCommand> {}
export const composerCommandListResultCodec = resultEnvelopeCodec(listOf(composerCommand));

/**
 * Taken messages name their session, from which a page that sent only a draftId learns it, and
 * either a turn or a place in the queue. With 'acceptance_unknown' the message may or may not have
 * arrived: the session can be missing, the error cannot, and a caller must not read it as a
 * refusal.
 */
const submitMessageResult = variant(
  'status',
  {
    accepted: record({ status: oneOf('accepted'), session: sessionRef, turnId: identifier }),
    queued: record({ status: oneOf('queued'), session: sessionRef, queueItemId: identifier }),
  },
  record({ status: oneOf('acceptance_unknown'), session: optional(sessionRef), error: unifiedError }),
);
export type SubmitMessageResult = Infer<typeof submitMessageResult>;
export const submitMessageResultCodec = resultEnvelopeCodec(submitMessageResult);

// ---- Choices ----

const newSessionSelection = record({
  vendorType,
  supplierId: identifier,
  modelId: identifier,
  requestedReasoningEffort: optional(identifier),
});
export interface NewSessionSelection extends Infer<typeof newSessionSelection> {}

/**
 * Keyed by agent, and either key may be missing, so a reader has to expect an agent without a
 * default.
 */
const productDefaults = record({ claude_code: optional(selectionChoice), codex: optional(selectionChoice) });
/**
 * The member productDefaults is named twice, once with its keys for checkedFirst and once in the
 * record, so renaming it takes both places.
 */
const executionSelectionOptions = checkedFirst(
  { productDefaults: productDefaults.keys },
  record({
    newSessionSelection: optional(newSessionSelection),
    suppliers: listOf(supplierSummary),
    productDefaults,
  }),
);
export interface ExecutionSelectionOptions extends Infer<typeof executionSelectionOptions> {}
export const executionSelectionOptionsResultCodec = resultEnvelopeCodec(executionSelectionOptions);

/**
 * Both outcomes bring the suppliers, so a page can offer another choice at once when the old one
 * no longer holds. Only 'resolved' guarantees a selection.
 */
const resolvedExecutionSelection = variant(
  'status',
  {
    resolved: record({
      status: oneOf('resolved'),
      selection: selectionChoice,
      suppliers: listOf(supplierSummary),
    }),
  },
  /** With the choice that is gone. */
  record({
    status: oneOf('unavailable'),
    selection: optional(selectionChoice),
    suppliers: listOf(supplierSummary),
  }),
);
export type ResolvedExecutionSelection = Infer<typeof resolvedExecutionSelection>;
export const resolveExecutionSelectionResultCodec = resultEnvelopeCodec(resolvedExecutionSelection);

const permissionPreferences = record({ defaultPermissionMode: permissionMode });
export interface PermissionPreferences extends Infer<typeof permissionPreferences> {}
export const permissionPreferencesResultCodec = resultEnvelopeCodec(permissionPreferences);

/**
 * Has the same member as the request that sets it, but each is declared by itself, so a rename has
 * to be made in both.
 */
const reminderPreferences = record({ completionNotificationsEnabled: boolean });
export interface ReminderPreferences extends Infer<typeof reminderPreferences> {}
export const reminderPreferencesResultCodec = resultEnvelopeCodec(reminderPreferences);

// ---- Pushed ----

export const unreadChangedEventCodec = defineCodec(unreadChangedEvent);

/**
 * Made a codec first and then used through its parse function, because a record takes functions as
 * members and not codecs. The reference admits Claude Code sessions only.
 */
const navigationTargetCodec = defineCodec(record({ session: claudeSessionRef }));
export const pendingNavigationTargetCodec = defineCodec(
  record({ navigationId: identifier, leaseId: identifier, target: navigationTargetCodec.parse }),
);
/**
 * Despite its name this is the whole pending entry with both ids; the session lies deeper, at
 * target.session.
 */
export interface NavigationTarget extends Infer<typeof pendingNavigationTargetCodec> {}
/**
 * Answers with none when there is nothing to hand out, which is not an error.
 */
export const pendingNavigationTargetResultCodec = resultEnvelopeCodec(valueOrNone(pendingNavigationTargetCodec.parse));
