import { rename } from 'node:fs/promises';
import { join } from 'node:path';
import { SerialQueue } from '#app-shared/base/queues.ts';
import { booleanValue, defineCodec, objectValue, oneOf, optional, record } from '#shared-types/codec.ts';
import { reportDiagnosticCode } from '#shared-types/local-cli-chat/diagnostic-codes.ts';
import type { ReminderPreferences } from '#shared-types/local-cli-chat/results.ts';
import { readWithPatience, writeFileAtomically } from '../../kit/atomic-write.ts';
import { isMissingFile } from '../../kit/errors.ts';
import { sha256Hex } from '../../kit/hash.ts';

const completionNotificationsEnabled = booleanValue();
const preferences = record({ version: oneOf(2), completionNotificationsEnabled });
const earlierPreferences = record({
  version: oneOf(1),
  completionNotificationsEnabled,
  unreadBadgeEnabled: optional(booleanValue()),
});
const preferencesDocument = defineCodec((value) =>
  objectValue(value).version === 1 ? earlierPreferences(value) : preferences(value),
);

/** Whether the signed-in account wants notices. Until its choice has been read it gets none. */
export class ReminderPreferencesCoordinator {
  readonly #folder: string;
  readonly #queue = new SerialQueue();
  #accountId: string | undefined;
  #loaded: ReminderPreferences | undefined;

  constructor(userDataDirectory: string) {
    this.#folder = join(userDataDirectory, 'local-cli', 'reminder-preferences');
  }

  activate(accountId: string): Promise<ReminderPreferences> {
    if (accountId !== this.#accountId) this.deactivate();
    this.#accountId = accountId;
    return this.#queue.run(async () => {
      if (!this.#loaded) this.#take(accountId, await this.#read(accountId));
      return this.current(accountId);
    });
  }

  deactivate(): void {
    this.#accountId = undefined;
    this.#loaded = undefined;
  }

  current(accountId: string): ReminderPreferences {
    const isLoaded = accountId === this.#accountId && this.#loaded;
    return isLoaded || { completionNotificationsEnabled: false };
  }

  write(accountId: string, { completionNotificationsEnabled: isEnabled }: ReminderPreferences) {
    return this.#queue.run(async () => {
      const written = { completionNotificationsEnabled: isEnabled };
      const text = JSON.stringify({ version: 2, ...written }, null, 2);
      await writeFileAtomically(this.#pathFor(accountId), `${text}\n`);
      this.#take(accountId, written);
      return written;
    });
  }

  #take(accountId: string, current: ReminderPreferences | undefined): void {
    if (accountId === this.#accountId) this.#loaded = current;
  }

  #pathFor(accountId: string): string {
    return join(this.#folder, `${sha256Hex(accountId)}.json`);
  }

  /** Nothing when the file cannot be read at the moment. */
  async #read(accountId: string): Promise<ReminderPreferences | undefined> {
    const path = this.#pathFor(accountId);
    try {
      const text = await readWithPatience(path);
      const stored = parsed(text);
      if (stored) return stored;
      await rename(path, `${path}.corrupt-${Date.now()}`).catch(() => {});
    } catch (failure) {
      if (!isMissingFile(failure)) {
        reportDiagnosticCode('reminder_preferences_activate_failed');
        return undefined;
      }
    }
    return { completionNotificationsEnabled: true };
  }
}

function parsed(text: string): ReminderPreferences | undefined {
  try {
    const { completionNotificationsEnabled: isEnabled } = preferencesDocument.parse(JSON.parse(text));
    return { completionNotificationsEnabled: isEnabled };
  } catch {
    return undefined;
  }
}
