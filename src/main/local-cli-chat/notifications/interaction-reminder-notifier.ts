/*
 * Watches the open prompts of sessions and queues one reminder for each new one. An event only
 * marks the prompt as seen and enqueues a task; whether the user still needs telling is judged
 * when the task runs, again after the title is known, and by show right before the notice appears.
 * Everything needed for that judgement is read afresh through the options, so an answer, a
 * sign-out or a look at the session in the meantime silences the reminder.
 */
import { BoundedMap } from '#app-shared/base/bounded-map.ts';
import { hostLocale, message } from '#app-shared/messages/messages.ts';
import type { UnifiedEventOf } from '#shared-types/local-cli-chat/events.ts';
import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';
import type { RuntimeSnapshot } from '#shared-types/local-cli-chat/snapshots.ts';
import type { ChatNotice } from '../../tray/index.ts';

/**
 * Limits memory over a long run; a prompt that has dropped out of the map would count as new if it
 * were reported again.
 */
const REMEMBERED_INTERACTIONS = 2000;

export interface InteractionReminderOptions {
  /** Notices are decided one after another. */
  enqueue(task: () => Promise<void>): void;
  isAuthorized(accountId: string, authEpoch: string): boolean;
  notificationsEnabled(accountId: string): boolean;
  isForeground(accountId: string, session: SessionRef): boolean;
  getRuntimeSnapshot(session: SessionRef): RuntimeSnapshot | undefined;
  resolveTitle(accountId: string, session: SessionRef): Promise<string | undefined>;
  getLocale(accountId: string): string;
  /** Asks `isStillWanted` right before the notice appears. */
  show(notice: ChatNotice, isStillWanted: () => boolean): Promise<void>;
}

/** Tells the user once of every prompt that waits for him in a session that he does not see. */
export class InteractionReminderNotifier {
  readonly #options: InteractionReminderOptions;
  readonly #seen = new BoundedMap<string, true>({ entries: REMEMBERED_INTERACTIONS, order: 'added' });

  constructor(options: InteractionReminderOptions) {
    this.#options = options;
  }

  observe(accountId: string, authEpoch: string, event: UnifiedEventOf<'interaction.changed'>): void {
    const { session, runtimeInstanceId, interactions } = event;
    if (session.vendorType !== 'claude_code') return;
    for (const { interactionId } of interactions) {
      // JSON keeps the parts apart, so different ids cannot run together into the same key. The
      // epoch is part of it, so a new sign-in is reminded of prompts that are still open.
      const key = JSON.stringify([accountId, authEpoch, runtimeInstanceId, interactionId]);
      if (this.#seen.has(key)) continue;
      // Marked before the task runs, so that a repeated event does not queue a second reminder. A
      // prompt that is suppressed because the session is in view stays marked too.
      this.#seen.set(key, true);
      const isWaiting = (): boolean =>
        this.#options.isAuthorized(accountId, authEpoch) &&
        this.#options.notificationsEnabled(accountId) &&
        !this.#options.isForeground(accountId, session) &&
        isOpen(this.#options.getRuntimeSnapshot(session), runtimeInstanceId, interactionId);
      this.#options.enqueue(() => this.#remind(accountId, session, isWaiting));
    }
  }

  async #remind(accountId: string, session: SessionRef, isWaiting: () => boolean): Promise<void> {
    const { resolveTitle, getLocale, show } = this.#options;
    if (!isWaiting()) return;
    const sessionTitle = (await resolveTitle(accountId, session))?.trim();
    // Finding the title takes time in which the prompt may have been answered, so the first test
    // no longer suffices.
    if (!isWaiting()) return;
    const locale = hostLocale(getLocale(accountId));
    const title = sessionTitle || message(locale, 'localCliChat.interactionNotification.title');
    const body = message(locale, 'localCliChat.interactionNotification.body');
    await show({ accountId, session, title, body }, isWaiting);
  }
}

/**
 * The instance must match, since a restarted runtime does not wait for the prompts of the one
 * before.
 */
const isOpen = (runtime: RuntimeSnapshot | undefined, runtimeInstanceId: string, interactionId: string): boolean =>
  runtime?.runtimeInstanceId === runtimeInstanceId &&
  runtime.persistenceMode === 'persistent' &&
  runtime.interactions.some((interaction) => interaction.interactionId === interactionId);
