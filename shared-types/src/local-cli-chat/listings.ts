/** What the sidebar and an opened session show of the stored sessions and projects. */
import { listOf, nonEmptyIdentifierList, oneOf, optional, record, refined, refuse, variant } from '../codec.ts';
import type { Infer } from '../codec.ts';
import { boolean, identifier, integer, name, text } from '../values.ts';
import { contextUsage, sessionActivitySummary } from './activity.ts';
import { unifiedError } from './errors.ts';
import { persistenceMode, sessionListKey, sessionRef, vendorType } from './session.ts';
import { unifiedTurn } from './turns.ts';

const temporaryState = oneOf('active', 'ending', 'ended');
export type TemporaryState = Infer<typeof temporaryState>;
/**
 * The title.changed event spells out the same two words for itself, so a new source has to be
 * added in both places.
 */
export const titleSource = oneOf('native', 'temporary');
export type TitleSource = Infer<typeof titleSource>;

/**
 * An available source carries no reason. Other statuses go to the second record, where reason is
 * required and oneOf limits the words, so a denied source must come with a full error.
 */
const sourceReport = variant(
  'status',
  { available: record({ vendorType, status: oneOf('available') }) },
  record({ vendorType, status: oneOf('unavailable', 'incompatible', 'denied', 'failed'), reason: unifiedError }),
);
export type SourceReport = Infer<typeof sourceReport>;

/**
 * The overall status arrives from the sender beside the single reports; it is not computed from
 * them here.
 */
const sourceHealth = record({ status: oneOf('available', 'partial', 'unavailable'), sources: listOf(sourceReport) });
export interface SourceHealth extends Infer<typeof sourceHealth> {}

/**
 * A plain object of members, not a finished record, so that it can be spread into both the list
 * entry and the pinned session. A field added here appears in both.
 */
const listedSession = {
  session: sessionRef,
  persistenceMode,
  temporaryState: optional(temporaryState),
  title: text,
  titleSource,
  workingDirectory: text,
  updatedAt: optional(identifier),
  archived: boolean,
  vendorType,
};
const sessionListEntry = record(listedSession);
export interface SessionListEntry extends Infer<typeof sessionListEntry> {}

/**
 * The common tail of the session and group pages. A page states hasMore explicitly, while
 * nextCursor may be absent. The session_index.invalidated event carries an indexRevision of the
 * same kind.
 */
const restOfPage = {
  nextCursor: optional(identifier),
  hasMore: boolean,
  indexRevision: identifier,
  sourceHealth,
};
export const sessionPage = record({ items: listOf(sessionListEntry), ...restOfPage });
export interface SessionPage extends Infer<typeof sessionPage> {}

/**
 * The working directory may be absent for a group, although every listed session must have one.
 */
const sessionGroup = record({
  groupKey: identifier,
  displayName: text,
  workingDirectory: optional(text),
  count: integer,
  updatedAt: optional(identifier),
});
export interface SessionGroup extends Infer<typeof sessionGroup> {}
export const sessionGroupPage = record({ items: listOf(sessionGroup), ...restOfPage });
export interface SessionGroupPage extends Infer<typeof sessionGroupPage> {}

/**
 * Shares several fields with the list entry but does not build on listedSession: archived and
 * vendorType are not among its members. What must be present is session, persistenceMode, title,
 * titleSource, workingDirectory and turns; a reader has to cope with the absence of everything
 * else.
 */
export const sessionHistory = record({
  git: optional(
    record({
      repositoryRoot: optional(text),
      branch: optional(text),
      commit: optional(text),
      dirty: optional(boolean),
    }),
  ),
  session: sessionRef,
  persistenceMode,
  temporaryState: optional(temporaryState),
  nativeProviderId: optional(identifier),
  title: text,
  titleSource,
  workingDirectory: text,
  cliVersion: optional(identifier),
  createdAt: optional(identifier),
  updatedAt: optional(identifier),
  parentSession: optional(sessionRef),
  forkedFrom: optional(sessionRef),
  activitySummary: optional(sessionActivitySummary),
  turns: listOf(unifiedTurn),
  /** There are more turns before these; by this word they are asked for. */
  earlierTurns: optional(identifier),
  contextUsage: optional(contextUsage),
});
export interface SessionHistory extends Infer<typeof sessionHistory> {}

/**
 * Here pinnedAt is an integer while the inherited updatedAt is an identifier, so the two cannot be
 * compared directly.
 */
const pinnedSession = record({
  ...listedSession,
  pinnedAt: integer,
  projectId: optional(identifier),
  projectName: optional(name),
});
export interface PinnedSession extends Infer<typeof pinnedSession> {}

export const pinnedSessionList = record(
  {
    revision: integer,
    sessions: refined(listOf(pinnedSession), (sessions) => {
      // Session references are objects, and a Set would tell equal ones apart by identity, so they
      // are reduced to their list key first. With three sessions of which two share a key, the set
      // holds two, and 2 < 3 refuses the whole list. An empty list passes this test, since 0 < 0
      // is false.
      const keys = new Set(sessions.map(({ session }) => sessionListKey(session)));
      if (keys.size < sessions.length) refuse('expected unique sessions');
    }),
  },
  ['sessions'],
);
export interface PinnedSessionList extends Infer<typeof pinnedSessionList> {}

/**
 * A project needs at least one root path. Its times are integers, unlike the identifiers used for
 * sessions and groups. An absent directoryExists differs from false: it says nothing about the
 * directory.
 */
const project = record({
  id: identifier,
  name,
  rootPaths: nonEmptyIdentifierList(),
  createdAt: integer,
  updatedAt: integer,
  pinned: boolean,
  hidden: boolean,
  count: integer,
  matchedGroupKeys: listOf(identifier),
  directoryExists: optional(boolean),
});
export interface Project extends Infer<typeof project> {}

/**
 * Carries an integer revision like the pinned list, where the paged listings use an indexRevision
 * identifier, and has no cursor: the projects come as one list.
 */
export const projectList = record({ revision: integer, projects: listOf(project) });
export interface ProjectList extends Infer<typeof projectList> {}
