import { randomUUID } from 'node:crypto';
import { type Clock, systemClock } from '#app-shared/base/clock.ts';
import type { SkillImportCandidate, SkillImportSession, SkillImportSource } from '#shared-types/skills.ts';
import { removeTree } from '../../kit/folder-tree.ts';
import { SkillOperationError } from './skill-error.ts';
import type { SkillContext } from './skill-icons.ts';
import type { ValidSkill } from './skill-manifest.ts';

export interface InspectedSkill extends ValidSkill {
  readonly identity: string;
}

export interface ImportCandidate {
  readonly shown: SkillImportCandidate;
  /** For those that can be installed: the skill, and what the user was shown of the installed ones. */
  readonly skill?: InspectedSkill;
  readonly snapshot?: string;
}

export interface ImportToReview {
  readonly mode: SkillImportSession['mode'];
  readonly source: SkillImportSource;
  readonly candidates: readonly ImportCandidate[];
  /** Holds the skills. It is deleted with the session. */
  readonly folder: string;
}

interface Session extends ImportToReview, SkillContext {
  /** Whether its skills are being installed. */
  isInUse: boolean;
  hasEnded: boolean;
  stopTimer(): void;
}

const LIFETIME_MS = 30 * 60_000;

/** What was found in a source, between the look at it and the user's word on it. */
export class SkillImportSessionStore {
  readonly #clock: Clock;
  /** Those that have ended are known for a while, so that a late request hears what has become of them. */
  readonly #sessions = new Map<string, Session>();

  constructor(clock: Clock = systemClock) {
    this.#clock = clock;
  }

  create({ windowId, authEpoch }: SkillContext, review: ImportToReview): SkillImportSession {
    const importSessionId = randomUUID();
    const session = { ...review, windowId, authEpoch, isInUse: false, hasEnded: false, stopTimer() {} };
    this.#sessions.set(importSessionId, session);
    this.#extend(session, importSessionId);
    const candidates = review.candidates.map(({ shown }) => shown);
    return {
      importSessionId,
      mode: review.mode,
      source: review.source,
      candidates,
      conflictNames: candidates.flatMap((one) => (one.status === 'conflict' ? one.name : [])),
      expiresAt: new Date(this.#clock.now() + LIFETIME_MS).toISOString(),
    };
  }

  /** Gives it a new life too. */
  get(id: string, { windowId, authEpoch }: SkillContext): ImportToReview {
    return this.#find(id, { windowId, authEpoch });
  }

  /** The session ends when the work has succeeded. Its folder stays until then, whatever else ends it. */
  async consume<T>(id: string, context: SkillContext, work: (review: ImportToReview) => Promise<T>): Promise<T> {
    const session = this.#find(id, context);
    session.isInUse = true;
    try {
      const outcome = await work(session);
      session.hasEnded = true;
      return outcome;
    } finally {
      session.isInUse = false;
      if (session.hasEnded) await this.#end(id, session);
    }
  }

  async cancel(id: string, context: SkillContext): Promise<void> {
    await this.#end(id, this.#find(id, context));
  }

  async clearContext({ windowId }: Pick<SkillContext, 'windowId'>): Promise<void> {
    const cleared = [...this.#sessions].filter(([, session]) => session.windowId === windowId);
    await Promise.all(cleared.map(([id, session]) => this.#end(id, session)));
    for (const [id, session] of cleared) {
      session.stopTimer();
      this.#sessions.delete(id);
    }
  }

  #find(id: string, { windowId, authEpoch }: SkillContext): Session {
    const session = this.#sessions.get(id);
    if (session?.windowId !== windowId || session.authEpoch !== authEpoch) {
      throw new SkillOperationError('skill_import_session_invalid');
    }
    if (session.hasEnded) throw new SkillOperationError('skill_import_session_expired');
    this.#extend(session, id);
    return session;
  }

  #extend(session: Session, id: string): void {
    session.stopTimer();
    session.stopTimer = this.#clock.after(LIFETIME_MS, () => void this.#end(id, session));
  }

  async #end(id: string, session: Session): Promise<void> {
    session.hasEnded = true;
    session.stopTimer();
    session.stopTimer = this.#clock.after(LIFETIME_MS, () => void this.#sessions.delete(id));
    if (!session.isInUse) await removeTree(session.folder).catch(() => {});
  }
}
