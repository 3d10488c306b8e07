/** What the user does with sessions, projects and files: one call to the host each, whose answer is passed on. */
import { shallowRef } from 'vue';
import { SingleFlight } from '#app-shared/base/queues.ts';
import {
  succeeded,
  type InteractionResponse,
  type ReminderPreferences,
  type SessionRef,
  type VoidResult,
} from '#shared-types/local-cli-chat/codecs.ts';
import type { BridgeCalls } from './bridge-calls.ts';
import { sessionKeyOf, toSessionRef } from './keys.ts';
import type { SessionLists } from './session-lists.ts';
import type { LocalCliChat, Refs } from './surface.ts';
import type { createUnreadSessions } from './unread-sessions.ts';

/**
 * Turns user actions into host requests and keeps the local state around them in line with the
 * answers. Some actions change the lists or the screen before the request goes out, then settle or
 * correct that once the reply is in; others touch local state only after a successful reply.
 * Failures come back as a reply whose `ok` is false, so callers have to look at it. The ports do
 * the work outside this module, and the only state held here is the set of turns being forked and
 * the reminder preferences.
 */
export interface OperationsPorts {
  readonly calls: BridgeCalls;
  readonly lists: SessionLists;
  readonly unread: ReturnType<typeof createUnreadSessions>;
  /** Goes on with a new chat, if this one is on screen. */
  leave(session: SessionRef): void;
  /** Deleted or ended. */
  forget(session: SessionRef): void;
  /**
   * A draft is named by its id alone. This runs only after the host has accepted the discard, so a
   * failed discard leaves the draft in place.
   */
  forgetDraft(draftId: string): void;
  /** What has not reached the host yet stays here. */
  stopSending(session: SessionRef): void;
  /** Opens the session unless the user has opened another one since; taken before the wait. */
  prepareToOpen(): (session: SessionRef) => Promise<VoidResult>;
}

/** What every request carries that changes something. */
const operation = () => ({ operationId: crypto.randomUUID() });
/**
 * Each call makes a new operation id, so the result belongs to one request and must not be kept
 * and spread into a second one.
 */
const of = (session: SessionRef) => ({ ...operation(), session: toSessionRef(session) });

export function createOperations({
  calls,
  lists,
  unread,
  leave,
  forget,
  forgetDraft,
  stopSending,
  prepareToOpen,
}: OperationsPorts) {
  const { plain } = calls;

  // ---- Sessions ----

  const forks = new SingleFlight<string, VoidResult>();
  // The ref is shallow: the set is replaced on every change, because adding to it in place would
  // not update what watches it.
  const forkingTurns = shallowRef<ReadonlySet<string>>(new Set());
  // Session and turn together make the key, so two turns of one session can be forked side by side
  // and are tracked apart.
  const forkKey = (session: SessionRef, turnId: string): string => `${sessionKeyOf(session)}:${turnId}`;

  function forkSession(session: SessionRef, turnId: string): Promise<VoidResult> {
    const key = forkKey(session, turnId);
    return forks.run(key, async () => {
      // Has to come before the first await. Taken after the reply, it would no longer notice that
      // the user opened another session in the meantime.
      const open = prepareToOpen();
      forkingTurns.value = new Set(forkingTurns.value).add(key);
      const reply = await calls.synced((api) => api.forkSession({ ...of(session), turnId }));
      // The lists are for the eye: the fork does not wait until thousands of stored sessions have been read.
      const [result] = reply.ok ? await Promise.all([open(reply.data.session), lists.reload()]) : [reply];
      // Filters the set as it is now, not as it was before the wait, so forks of other turns that
      // began or ended meanwhile stay correct.
      forkingTurns.value = new Set([...forkingTurns.value].filter((other) => other !== key));
      return result;
    });
  }

  /** The new name shows at once: the host answers when it has read all its sessions anew. */
  async function renameSession(session: SessionRef, name: string): Promise<VoidResult> {
    // Read before the new title is given, since afterwards the list could answer with the new name
    // and there would be nothing to go back to.
    const former = lists.titleOf(session);
    const release = lists.giveTitle(session, name);
    const reply = await plain((api) => api.renameSession({ ...of(session), name }));
    release();
    // Without a known former title nothing is put back. The release comes first, in success and
    // failure alike.
    if (!reply.ok && former !== undefined) {
      lists.applySessionTitle(session, { title: former, titleSource: 'native' });
    }
    return reply;
  }

  /** It leaves its list at once, for the same reason. */
  async function archiveSession(session: SessionRef): Promise<VoidResult> {
    // The hold on the list lasts until the host has answered and is released on both outcomes;
    // after a failure the reload brings the list back in line with the host.
    const release = lists.takeOut(session);
    const reply = await plain((api) => api.archiveSession(of(session)));
    release();
    // Success waits for the pinned sessions, so they have been asked for anew by the time the
    // caller continues. The reload after a failure runs on its own and does not delay the error.
    if (reply.ok) await lists.loadPinnedSessions();
    else void lists.reload();
    return reply;
  }

  /** It leaves list and screen at once: the host answers when the agent has ended. */
  async function deleteSession(session: SessionRef): Promise<VoidResult> {
    // List and screen change before the request. A failure releases the list and reloads it, but
    // does not return the user to the session that was left.
    const release = lists.takeOut(session);
    leave(session);
    const reply = await plain((api) => api.deleteSession(of(session)));
    release();
    // Another device may have been faster.
    if (!reply.ok && reply.error.code !== 'native_session_missing') {
      void lists.reload();
      return reply;
    }
    // Reached on success and also when the host reports `native_session_missing`: the session is
    // gone either way, so local state is dropped and the caller gets a success instead of that
    // error.
    forget(session);
    void lists.loadPinnedSessions();
    return succeeded(undefined);
  }

  const endTemporarySession: LocalCliChat['endTemporarySession'] = async (session) => {
    const reply = await plain((api) => api.endTemporarySession(of(session)));
    // An ok reply is not enough: the session is forgotten only if the status is `ended`. With
    // another status the reply goes back and nothing local changes.
    if (reply.ok && reply.data.status === 'ended') {
      forget(session);
      void lists.reload();
    }
    return reply;
  };

  async function discardTemporaryDraft(draftId: string): Promise<VoidResult> {
    const reply = await plain((api) => api.discardTemporaryDraft({ ...operation(), draftId }));
    if (reply.ok) forgetDraft(draftId);
    return reply;
  }

  const setSessionPinned: LocalCliChat['setSessionPinned'] = async (session, pinned) => {
    const reply = await plain((api) => api.setSessionPinned({ ...of(session), pinned }));
    // The reply carries the pinned sessions themselves, so they are adopted without another
    // request. A failure is noted on that list and also returned.
    if (reply.ok) lists.adoptPinnedSessions(reply.data);
    else lists.noteFailure.pinnedSessions(reply.error);
    return reply;
  };

  // ---- Projects ----

  const createProject: LocalCliChat['createProject'] = async (name, options) => {
    const reply = await plain((api) => api.createProject({ ...operation(), name, ...options }));
    if (reply.ok) lists.adoptProjects(reply.data);
    else lists.noteFailure.projects(reply.error);
    // A removed project comes back with its pinned sessions, and a new one takes those in its folder from the one around it.
    if (reply.ok) void lists.loadSidebarCollections();
    return reply;
  };

  const updateProject: LocalCliChat['updateProject'] = async (projectId, changes) => {
    const reply = await plain((api) => api.updateProject({ ...operation(), projectId, ...changes }));
    if (reply.ok) lists.adoptProjects(reply.data);
    else lists.noteFailure.projects(reply.error);
    // They tell the name of their project.
    if (reply.ok && (changes.hidden ?? changes.name) !== undefined) await lists.loadPinnedSessions();
    return reply;
  };

  // ---- Reminders and what the user has seen ----

  const reminderPreferences = shallowRef<ReminderPreferences>({ completionNotificationsEnabled: true });

  const loadReminderPreferences: LocalCliChat['loadReminderPreferences'] = async () => {
    const reply = await calls.synced((api) => api.getReminderPreferences(), { withCatalog: false });
    if (reply.ok) reminderPreferences.value = reply.data;
    return reply;
  };

  const updateReminderPreferences: LocalCliChat['updateReminderPreferences'] = async (preferences) => {
    const reply = await plain((api) => api.setReminderPreferences({ ...operation(), ...preferences }));
    if (reply.ok) reminderPreferences.value = reply.data;
    return reply;
  };

  // The default revision is read at the moment of the call. If it is 7 then and 8 when the reply
  // arrives, the local mark stays, because something newer came in during the wait. Passing an
  // older revision likewise informs the host without clearing the mark here.
  async function markSessionReadThroughHost(
    session: SessionRef,
    throughRevision = unread.unreadRevision.value,
  ): Promise<VoidResult> {
    const reply = await plain((api) => api.markSessionRead({ ...of(session), throughRevision }));
    if (reply.ok && unread.unreadRevision.value === throughRevision) unread.markRead(session);
    return reply;
  }

  return {
    forkSession,
    renameSession,
    archiveSession,
    deleteSession,
    endTemporarySession,
    discardTemporaryDraft,
    setSessionPinned,
    createProject,
    updateProject,
    reminderPreferences,
    loadReminderPreferences,
    updateReminderPreferences,
    markSessionReadThroughHost,
    // Reads the ref on each call, so a view that calls it while rendering updates when a fork
    // starts or ends.
    isForkingTurn: (session, turnId) => forkingTurns.value.has(forkKey(session, turnId)),
    unarchiveSession: (session) => plain((api) => api.unarchiveSession(of(session))),
    openProjectDirectory: (projectId) => plain((api) => api.openProjectDirectory({ ...operation(), projectId })),
    selectWorkingDirectory: () => plain((api) => api.selectWorkingDirectory()),

    listWorkingDirectoryEntries: (input) => plain((api) => api.listWorkingDirectoryEntries(input)),
    listProductResources: (session) => plain((api) => api.listProductResources({ session: toSessionRef(session) })),
    // `mimeType` is left out entirely when unknown, so the request has no key with an undefined
    // value.
    readLocalImage: (path, mimeType) =>
      plain((api) => api.readLocalImage({ ...operation(), path, ...(mimeType !== undefined && { mimeType }) })),
    getLocalTextPreview: (session, resourceId) =>
      plain((api) => api.getLocalTextPreview({ ...of(session), resourceId })),
    getWorkingDirectoryDiff: (session, entryId) =>
      plain((api) => api.getWorkingDirectoryDiff({ ...of(session), entryId })),
    // The session is split from the input so that it goes out in the form `of` gives it; the other
    // fields pass through unchanged.
    saveLocalTextFile: ({ session, ...input }) => plain((api) => api.saveLocalTextFile({ ...of(session), ...input })),
    listLocalResourceApplications: (resourceId) =>
      plain((api) => api.listLocalResourceApplications({ ...operation(), resourceId })),
    openLocalResource: (resourceId, options) =>
      plain((api) => api.openLocalResource({ ...operation(), resourceId, ...options })),
    revealLocalResource: (resourceId) => plain((api) => api.revealLocalResource({ ...operation(), resourceId })),

    reportPresentationState: (report) => calls.direct((api) => api.setPresentationState({ ...operation(), ...report })),
    refreshContextUsage: (input) => plain((api) => api.refreshContextUsage(input)),

    respondToInteraction: (session: SessionRef, interactionId: string, response: InteractionResponse) =>
      plain((api) => api.respondToInteractionRequest({ ...of(session), interactionId, response })),
    cancelCurrentTurn(session, turnId) {
      // Comes before the request, so that unsent input is held back while the cancel is still
      // under way.
      stopSending(session);
      return plain((api) => api.cancelTurn({ ...of(session), turnId }));
    },
    continueSessionQueue: (session) => plain((api) => api.continueQueue(of(session))),
    cancelSessionQueue: (session) => plain((api) => api.cancelQueue(of(session))),
  } satisfies Partial<Refs<LocalCliChat>>;
}
