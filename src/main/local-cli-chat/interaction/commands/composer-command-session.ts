import { isDeepStrictEqual } from 'node:util';
import { objectIn } from '../../../kit/json.ts';
import {
  buildClaudeComposerCommands,
  buildCodexComposerCommands,
  type CachedCommand,
  type ClaudeCommandAnswers,
} from './composer-command-lists.ts';
import type { NativeComposerEvent } from '../../contract/native-runtime.ts';
import type { RuntimeFeature, RuntimeRecord } from '../../contract/ports.ts';

/** What Claude Code has told of its commands: at the start of a turn, and whenever they change. */
type News = Pick<ClaudeCommandAnswers, 'initialization'> & { commands?: unknown };

/** The commands of a live session. */
export class SessionCommands implements RuntimeFeature {
  readonly #record: RuntimeRecord;
  /** Answers whether it has taken note. */
  readonly #onChanged: (record: RuntimeRecord) => boolean;
  #news: News = {};
  /** Claude Code repeats itself with every turn, and that is no change. */
  #known: News = {};

  constructor(record: RuntimeRecord, onChanged: (record: RuntimeRecord) => boolean) {
    this.#record = record;
    this.#onChanged = onChanged;
  }

  composerEvent(native: NativeComposerEvent): void {
    if (native.vendorType === 'codex') {
      if (native.notification.method === 'skills/changed') this.#onChanged(this.#record);
      return;
    }
    const { type, subtype, event } = objectIn(native.event);
    if (type !== 'system') return;
    if (subtype === 'init') this.#hearOfStart(event);
    else if (subtype === 'commands_changed')
      this.#news = { ...this.#news, commands: { commands: objectIn(event).commands } };
    else return;
    if (!isDeepStrictEqual(this.#news, this.#known) && this.#onChanged(this.#record)) this.#known = this.#news;
  }

  #hearOfStart(event: unknown): void {
    const { slash_commands, skills, terminal_slash_commands } = objectIn(event);
    const initialization = { slash_commands, skills, terminal_slash_commands };
    if (!isDeepStrictEqual(initialization, this.#news.initialization)) this.#news = { initialization };
  }

  /** Has Claude Code look for its skills again. */
  async discoverSkills(): Promise<ClaudeCommandAnswers> {
    const skills = await this.#record.ask((runtime) => runtime.discoverSkills());
    // It tells of its commands before it answers.
    await this.#record.inputsApplied();
    const { initialization, commands = initialization } = this.#news;
    return { skills, commands, initialization };
  }

  async list(): Promise<CachedCommand[]> {
    const { session, workingDirectory } = this.#record;
    if (session.vendorType === 'codex') {
      const skills = await this.#record.ask((runtime) => runtime.discoverSkills());
      return buildCodexComposerCommands(skills, workingDirectory);
    }
    const answers = await this.discoverSkills();
    this.#known = this.#news;
    return buildClaudeComposerCommands(answers);
  }
}
