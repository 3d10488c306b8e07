/** What the pages give to the operations of the local chat. Every operation that changes something has an id. */
import {
  checkedFirst,
  defineCodec,
  exactly,
  identifierValue,
  integerValue,
  labelValue,
  listOf,
  oneOf,
  optional,
  PAGE_SIZE_MAXIMUM,
  record,
  refined,
  refuse,
  TEXT_MAXIMUM,
  wellFormed,
} from '../codec.ts';
import type { Infer } from '../codec.ts';
import { boolean, identifier, integer, positiveInteger, text, title } from '../values.ts';
import { publicActivityId, usageDetail } from './activity.ts';
import { capabilitySection, pluginScope } from './capabilities.ts';
import { applicationId } from './local-resources.ts';
import { interactionResponse } from './messages.ts';
import { claudeSessionRef, permissionMode, persistenceMode, sessionRef, vendorType } from './session.ts';

/**
 * Named after the member it fills, so the records below can take it by shorthand. Only its form is
 * checked here; whether an id was used before is left to whoever carries out the operation.
 */
const operationId = identifier;
const session = sessionRef;

// ---- Listings and projects ----

const pageSize = integerValue(1, PAGE_SIZE_MAXIMUM);
/**
 * Plain members rather than a record, because both listings below spread them into their own. A
 * change here changes the two together.
 */
const ofIndex = { indexRevision: optional(identifier), reloadIndex: optional(boolean) };

/**
 * The page size has to be given and starts at 1. The scope knows two values here, while the
 * listing of sessions below has four of its own, of which only 'archived' is shared.
 */
export const listSessionGroupsInputCodec = defineCodec(
  record({ scope: oneOf('active', 'archived'), pageSize, cursor: optional(identifier), ...ofIndex }),
);

/**
 * The scope is not tied to the members that narrow it: scope 'project' without a projectId passes,
 * as does a projectId with scope 'recent'. Whoever answers has to deal with such pairs.
 */
export const listSessionsInputCodec = defineCodec(
  record({
    scope: oneOf('recent', 'working_directory', 'project', 'archived'),
    workingDirectory: optional(text),
    projectId: optional(identifier),
    cursor: optional(identifier),
    pageSize,
    ...ofIndex,
  }),
);

export const createProjectInputCodec = defineCodec(
  refined(
    record({
      operationId,
      name: identifier,
      workingDirectory: optional(identifier),
      workingDirectoryGroupKey: optional(identifier),
    }),
    ({ workingDirectory, workingDirectoryGroupKey }) => {
      // Compares two absences, so it refuses when both sources are missing (true === true) and
      // when both are given (false === false). With only workingDirectory given it is false ===
      // true, and the request passes.
      if ((workingDirectory === undefined) === (workingDirectoryGroupKey === undefined)) {
        refuse('expected exactly one working directory source');
      }
    },
  ),
);

export const updateProjectInputCodec = defineCodec(
  refined(
    record({
      operationId,
      projectId: identifier,
      name: optional(identifier),
      pinned: optional(boolean),
      hidden: optional(boolean),
    }),
    ({ name, pinned, hidden }) => {
      // Looks for undefined and not for falsy values, since { pinned: false } and { hidden: false
      // } are real changes. Only a request that names none of the three is refused.
      if (name === undefined && pinned === undefined && hidden === undefined) refuse('expected a project change');
    },
  ),
);

export const openProjectDirectoryInputCodec = defineCodec(record({ operationId, projectId: identifier }));
/**
 * Tells the state that is wanted and not a flip of the present one, so the same request given
 * twice asks for the same outcome.
 */
export const setSessionPinnedInputCodec = defineCodec(record({ operationId, session, pinned: boolean }));

// ---- One session ----

export const sessionOnlyInputCodec = defineCodec(record({ session }));
export const sessionOperationInputCodec = defineCodec(record({ operationId, session }));

/** With `latestTurns` only about so many are told, from the end of the conversation or from before those of an earlier answer. */
export const listMessagesInputCodec = defineCodec(
  record({
    session,
    itemsView: usageDetail,
    latestTurns: optional(positiveInteger),
    earlierTurns: optional(identifier),
  }),
);
/**
 * Has none of the members that limit turns in the listing above; the answer is accordingly a plain
 * list of turns.
 */
export const listSubagentMessagesInputCodec = defineCodec(
  record({ session, activityId: publicActivityId, itemsView: usageDetail }),
);
/**
 * Names the runtime instance besides the session, as a runtime snapshot does. So a receiver can
 * tell a request that was meant for an earlier instance of the same session.
 */
export const stopSessionActivityInputCodec = defineCodec(
  record({ session, runtimeInstanceId: identifier, activityId: publicActivityId }),
);
/**
 * Takes the same values that the message listings call itemsView, here under the name detail.
 */
export const refreshContextUsageInputCodec = defineCodec(record({ session, detail: usageDetail }));

export const renameSessionInputCodec = defineCodec(record({ operationId, session, name: identifier }));
/** Concerns one turn of the session: where to fork, or which to cancel. */
export const turnOperationInputCodec = defineCodec(record({ operationId, session, turnId: identifier }));
/**
 * Takes a Claude Code reference because only those sessions are ever unread; a codex session is
 * refused by the reference itself, before any handler sees it.
 */
export const markSessionReadInputCodec = defineCodec(
  record({ operationId, session: claudeSessionRef, throughRevision: integer }),
);

// ---- What a session can use ----

/** A plugin's name, "@" and the name of its marketplace. */
const pluginKey = refined(title, (key) => {
  if (!/^[a-z\d][\w.-]*@[a-z\d][\w.-]*$/i.test(key)) refuse('invalid plugin identifier');
});

export const sessionCapabilitySectionInputCodec = defineCodec(record({ session, section: capabilitySection }));
export const sessionPluginDetailsInputCodec = defineCodec(record({ pluginKey, session, scope: pluginScope }));
export const setSessionMcpEnabledInputCodec = defineCodec(
  record({ operationId, session, capabilityKey: title, enabled: boolean }),
);
/**
 * The scopes are written out here and not taken from pluginScope, as the request for details does.
 * A scope added there does not become manageable until it is added here too.
 */
export const manageSessionPluginInputCodec = defineCodec(
  record({
    pluginKey,
    operationId,
    session,
    scope: oneOf('user', 'project', 'local'),
    action: oneOf('enable', 'disable', 'update', 'uninstall'),
  }),
);

// ---- Files ----

export const listWorkingDirectoryEntriesInputCodec = defineCodec(
  record({
    session,
    parentEntryId: optional(identifier),
    directoryRevision: optional(identifier),
    reload: optional(boolean),
    targetResourceId: optional(identifier),
  }),
);
export const workingDirectoryDiffInputCodec = defineCodec(record({ operationId, session, entryId: identifier }));

/**
 * Names the file by its path and not by a resource id, as the requests below do. The path
 * therefore gets a limit of its own, TEXT_MAXIMUM.
 */
export const readLocalImageInputCodec = defineCodec(
  record({ operationId, path: identifierValue(TEXT_MAXIMUM), mimeType: optional(identifier) }),
);
export const localTextPreviewInputCodec = defineCodec(record({ operationId, session, resourceId: identifier }));
/**
 * Carries the text the page started from beside the new one, so that the side that saves can
 * compare it with the file before overwriting. Both are whole texts, not differences.
 */
export const saveLocalTextFileInputCodec = defineCodec(
  record({ operationId, session, resourceId: identifier, expectedContent: text, content: text }),
);

export const localResourceInputCodec = defineCodec(record({ operationId, resourceId: identifier }));
export const openLocalResourceInputCodec = defineCodec(
  refined(
    record({
      applicationId: optional(applicationId),
      useSystemPicker: optional(exactly(true, 'must be true when present')),
      operationId,
      resourceId: identifier,
    }),
    (input) => {
      // Having neither is allowed, unlike the two sources of a new project. Testing
      // useSystemPicker for truth is enough, as the record lets it be only true or absent.
      if (input.applicationId !== undefined && input.useSystemPicker) {
        refuse('applicationId and useSystemPicker are mutually exclusive');
      }
    },
  ),
);

// ---- Drafts and messages ----

export const listComposerCommandsInputCodec = defineCodec(
  record({
    session: optional(session),
    draftId: optional(identifier),
    context: optional(
      record({
        contextId: identifier,
        vendorType,
        supplierId: identifier,
        modelId: identifier,
        workingDirectory: optional(identifier),
      }),
    ),
    query: optional(text),
  }),
);

/**
 * Kept as plain members so that four requests can spread them among their own. A new required
 * member here becomes required in all four.
 */
const chosenModel = {
  supplierId: identifier,
  modelId: identifier,
  requestedReasoningEffort: optional(identifier),
};

/**
 * Stays a bare record because the codec below has to add a default to what it returns. It asks for
 * no vendorType, though the draft in the answer has one.
 */
const createDraftSessionInput = record({
  persistenceMode: optional(persistenceMode),
  operationId,
  ...chosenModel,
  permissionMode,
  workingDirectory: optional(identifier),
  composerContextId: optional(identifier),
});
/**
 * The default comes first so that a given mode overrides it; the other way round, 'persistent'
 * would win over every choice. It also needs the record to leave out an absent mode, since a key
 * holding undefined would override the default as well.
 */
export const createDraftSessionInputCodec = defineCodec((value) => ({
  persistenceMode: 'persistent' as const,
  ...createDraftSessionInput(value),
}));

export const discardTemporaryDraftInputCodec = defineCodec(record({ operationId, draftId: identifier }));

/**
 * Session and draftId are both optional and not checked against each other, so the handler has to
 * decide what both or neither mean. The list of resources, in contrast, must be there.
 */
export const submitMessageInputCodec = defineCodec(
  record({
    operationId,
    session: optional(session),
    draftId: optional(identifier),
    text: refined(text, wellFormed),
    resourceIds: listOf(identifier),
    composerCommandId: optional(identifier),
  }),
);
export interface SubmitMessageRequest extends Infer<typeof submitMessageInputCodec> {}

export const respondToInteractionRequestInputCodec = defineCodec(
  record({ operationId, session, interactionId: identifier, response: interactionResponse }),
);

// ---- Choices ----

export const changeExecutionSelectionInputCodec = defineCodec(
  checkedFirst(
    {},
    record({ operationId, ...chosenModel, draftId: optional(identifier), session: optional(session) }),
    (source) => {
      // Exactly one target: a request with both a session and a draftId is refused just as one
      // with neither. The choice for chats yet to come has its own request below.
      if ((source.session === undefined) === (source.draftId === undefined)) {
        refuse('expected exactly one of session or draftId');
      }
    },
  ),
);
export const setNewSessionExecutionSelectionInputCodec = defineCodec(
  record({ operationId, vendorType, ...chosenModel }),
);
/**
 * Names no session, since it concerns the default; the request below sets the mode of one session.
 */
export const setDefaultPermissionModeInputCodec = defineCodec(record({ operationId, permissionMode }));
export const setPermissionModeInputCodec = defineCodec(record({ operationId, session, permissionMode }));

// ---- The window and its notices ----

const locale = refined(labelValue(64), (value) => {
  // Checks the form only, so an invented "xx-YY" passes. "en" and "zh-Hans-CN" are accepted; "EN",
  // "en_US" and "en-" are not, nor is "en-u-nu-latn", because each part after a hyphen needs at
  // least two characters.
  if (!/^[a-z]{2,3}(-[A-Za-z\d]{2,8})*$/.test(value)) refuse('invalid locale');
});

/** `writing`: a message is about to come, so that the agent may start. */
export const setActiveSessionInputCodec = defineCodec(
  record({ operationId, session: optional(session), writing: optional(boolean) }),
);
/** The first message of a new chat is being written. */
export const prepareNewChatInputCodec = defineCodec(
  record({
    operationId,
    contextId: identifier,
    ...chosenModel,
    persistenceMode,
    workingDirectory: optional(identifier),
  }),
);
/**
 * Tells what the window shows, and shares only its name with the presentationState of a runtime
 * snapshot. The two flags are separate and both required; no rule here ties them to
 * displayedSession.
 */
export const presentationStateInputCodec = defineCodec(
  record({
    locale,
    operationId,
    displayedSession: optional(session),
    routeVisible: boolean,
    contentReady: boolean,
  }),
);
export const setReminderPreferencesInputCodec = defineCodec(
  record({ operationId, completionNotificationsEnabled: boolean }),
);
/**
 * The same two ids that a pending navigation target carries, given back together so that the host
 * can match them against the lease it handed out.
 */
export const navigationLeaseInputCodec = defineCodec(record({ navigationId: identifier, leaseId: identifier }));

const utcInstant = refined(identifier, (value) => {
  // Date.parse alone would also take a time with an offset such as "+02:00" or one without a zone,
  // hence the demand for the "Z". The "Z" alone would let in any word that ends with it. The value
  // stays a string.
  if (!value.endsWith('Z') || Number.isNaN(Date.parse(value))) refuse('expected UTC instant');
});
/** In the place of an event's id, after a time in which the service could not tell of a changed credential. */
export const MISSED_CREDENTIAL_NOTICES = 'missed-notices';
/**
 * The constant above passes as an eventId like any other, so a receiver has to compare with it
 * before treating the id as that of an event. The time is required in that case too.
 */
export const credentialChangedInputCodec = defineCodec(record({ occurredAt: utcInstant, eventId: identifier }));
