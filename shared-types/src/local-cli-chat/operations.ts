/** The catalogue of the local chat: every operation that a page may ask for and every stream that the host pushes. */
import type { Codec } from '../codec.ts';
import type { Admission, Family, Operation, Stream } from '../catalogue.ts';
import * as skills from '../skills.ts';
import { voidResultCodec } from './errors.ts';
import { unifiedEventCodec } from './events.ts';
import * as internal from './internal-codecs.ts';
import * as requests from './requests.ts';
import * as results from './results.ts';
import { authenticationStateCodec } from './session.ts';

const operation =
  (admission: Admission) =>
  <Input extends Codec<unknown> | undefined, Result extends Codec<unknown>>(
    input: Input,
    result: Result,
  ): Operation<Input, Result> => ({ kind: 'request', input, result, admission });

const open = operation('open');
const read = operation('signed_in');
const leased = operation('leased');
const change = <Input extends Codec<unknown>>(input: Input) => leased(input, voidResultCodec);

const stream = <Payload extends Codec<unknown>>(payload: Payload): Stream<Payload> => ({ kind: 'stream', payload });

const none = undefined;

export const localCliChatChannels = {
  initializeAuthenticationState: open(authenticationStateCodec, internal.authenticationEpochResultCodec),
  syncAuthenticationState: open(internal.authenticationSyncCodec, voidResultCodec),
  notifySubscriptionCredentialChanged: change(requests.credentialChangedInputCodec),

  getSnapshot: read(none, results.workspaceSnapshotResultCodec),
  listSessionGroups: read(requests.listSessionGroupsInputCodec, results.sessionGroupPageResultCodec),
  listSessions: read(requests.listSessionsInputCodec, results.sessionPageResultCodec),
  listProjects: read(none, results.projectListResultCodec),
  createProject: leased(requests.createProjectInputCodec, results.projectListResultCodec),
  updateProject: leased(requests.updateProjectInputCodec, results.projectListResultCodec),
  openProjectDirectory: change(requests.openProjectDirectoryInputCodec),
  listPinnedSessions: read(none, results.pinnedSessionListResultCodec),
  setSessionPinned: leased(requests.setSessionPinnedInputCodec, results.pinnedSessionListResultCodec),

  listMessages: read(requests.listMessagesInputCodec, results.sessionHistoryResultCodec),
  getSessionGitSummary: read(requests.sessionOnlyInputCodec, results.sessionGitSummaryResultCodec),
  getSessionCapabilitySummary: leased(requests.sessionOnlyInputCodec, results.sessionCapabilitySummaryResultCodec),
  getSessionCapabilitySection: leased(
    requests.sessionCapabilitySectionInputCodec,
    results.sessionCapabilitySectionResultCodec,
  ),
  /** The figures follow as events. */
  refreshContextUsage: change(requests.refreshContextUsageInputCodec),
  getSessionPluginDetails: leased(requests.sessionPluginDetailsInputCodec, results.sessionPluginDetailsResultCodec),
  setSessionMcpEnabled: leased(requests.setSessionMcpEnabledInputCodec, results.sessionCapabilitySummaryResultCodec),
  manageSessionPlugin: leased(requests.manageSessionPluginInputCodec, results.sessionCapabilitySummaryResultCodec),
  listSubagentMessages: read(requests.listSubagentMessagesInputCodec, results.subagentTurnsResultCodec),
  stopSessionActivity: leased(requests.stopSessionActivityInputCodec, results.acceptedResultCodec),

  listWorkingDirectoryEntries: read(
    requests.listWorkingDirectoryEntriesInputCodec,
    results.directoryListingResultCodec,
  ),
  listProductResources: read(requests.sessionOnlyInputCodec, results.productResourceListResultCodec),
  getWorkingDirectoryDiff: read(requests.workingDirectoryDiffInputCodec, results.workingDirectoryDiffResultCodec),

  listComposerCommands: leased(requests.listComposerCommandsInputCodec, results.composerCommandListResultCodec),
  selectWorkingDirectory: leased(none, results.selectWorkingDirectoryResultCodec),
  createDraftSession: leased(requests.createDraftSessionInputCodec, results.draftSessionResultCodec),
  discardTemporaryDraft: change(requests.discardTemporaryDraftInputCodec),
  endTemporarySession: leased(requests.sessionOperationInputCodec, results.endTemporarySessionResultCodec),

  registerInputFiles: leased(internal.registerInputFilesCodec, results.registeredInputFilesResultCodec),
  readLocalImage: read(requests.readLocalImageInputCodec, results.localImageResultCodec),
  saveLocalTextFile: leased(requests.saveLocalTextFileInputCodec, results.saveLocalTextFileResultCodec),
  getLocalTextPreview: leased(requests.localTextPreviewInputCodec, results.localTextPreviewResultCodec),
  listLocalResourceApplications: read(requests.localResourceInputCodec, results.localResourceApplicationsResultCodec),
  openLocalResource: leased(requests.openLocalResourceInputCodec, results.openLocalResourceResultCodec),
  revealLocalResource: leased(requests.localResourceInputCodec, results.openLocalResourceResultCodec),

  setActiveSession: change(requests.setActiveSessionInputCodec),
  prepareNewChat: change(requests.prepareNewChatInputCodec),
  submitMessage: leased(requests.submitMessageInputCodec, results.submitMessageResultCodec),
  changeExecutionSelection: change(requests.changeExecutionSelectionInputCodec),
  setNewSessionExecutionSelection: change(requests.setNewSessionExecutionSelectionInputCodec),
  listExecutionSelectionOptions: read(none, results.executionSelectionOptionsResultCodec),
  resolveExecutionSelection: read(requests.sessionOnlyInputCodec, results.resolveExecutionSelectionResultCodec),
  getPermissionPreferences: read(none, results.permissionPreferencesResultCodec),
  setDefaultPermissionMode: leased(
    requests.setDefaultPermissionModeInputCodec,
    results.permissionPreferencesResultCodec,
  ),
  setPermissionMode: change(requests.setPermissionModeInputCodec),
  respondToInteractionRequest: change(requests.respondToInteractionRequestInputCodec),

  renameSession: change(requests.renameSessionInputCodec),
  forkSession: leased(requests.turnOperationInputCodec, results.forkSessionResultCodec),
  archiveSession: change(requests.sessionOperationInputCodec),
  unarchiveSession: change(requests.sessionOperationInputCodec),
  deleteSession: change(requests.sessionOperationInputCodec),
  markSessionRead: change(requests.markSessionReadInputCodec),

  getReminderPreferences: read(none, results.reminderPreferencesResultCodec),
  setReminderPreferences: leased(requests.setReminderPreferencesInputCodec, results.reminderPreferencesResultCodec),
  setPresentationState: change(requests.presentationStateInputCodec),

  unreadChanged: stream(results.unreadChangedEventCodec),
  navigationTarget: stream(results.pendingNavigationTargetCodec),
  leasePendingNavigationTarget: read(none, results.pendingNavigationTargetResultCodec),
  acknowledgeNavigationTarget: change(requests.navigationLeaseInputCodec),
  releaseNavigationTarget: change(requests.navigationLeaseInputCodec),

  cancelTurn: change(requests.turnOperationInputCodec),
  continueQueue: change(requests.sessionOperationInputCodec),
  cancelQueue: change(requests.sessionOperationInputCodec),
  recordRendererDiagnostic: read(internal.rendererDiagnosticCodec, voidResultCodec),

  listSkills: leased(skills.listSkillsInputCodec, skills.skillInventoryResultCodec),
  inspectFolderImport: leased(skills.inspectFolderImportInputCodec, skills.optionalSkillImportInspectionResultCodec),
  inspectArchiveImport: leased(internal.archiveImportCodec, skills.optionalSkillImportInspectionResultCodec),
  inspectGitHubImport: leased(skills.inspectGitHubImportInputCodec, skills.skillImportInspectionResultCodec),
  inspectRecommendedImport: leased(
    skills.inspectRecommendedImportInputCodec,
    skills.recommendedSkillImportInspectionResultCodec,
  ),
  commitSkillImport: leased(skills.commitSkillImportInputCodec, skills.skillImportOutcomeResultCodec),
  cancelSkillImport: leased(skills.cancelSkillImportInputCodec, skills.skillVoidResultCodec),
  removeSkill: leased(skills.removeSkillInputCodec, skills.skillImportOutcomeResultCodec),

  event: stream(unifiedEventCodec),
} satisfies Family;
export type LocalCliChatChannels = typeof localCliChatChannels;
