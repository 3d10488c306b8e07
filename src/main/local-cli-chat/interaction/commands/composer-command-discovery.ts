/*
 * Lists the commands and skills for a session, a draft or a new chat, and turns a picked id back
 * into something that can be sent. A target first becomes a scope, whose cache key stands for
 * agent, installation and folder; a list comes from the cache or, through one load per key, from
 * the agent. Live sessions are asked through their runtime, other chats through a short-lived
 * process. News from agents, changed folders and `invalidate` can drop or renew lists and announce
 * the change. Loads in flight also steer `resolve`, which waits for them, and `#changed`, which
 * ignores news meanwhile.
 */
import { stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { SingleFlight } from '#app-shared/base/queues.ts';
import { Scope } from '#app-shared/base/scope.ts';
import { LocalCliOperationError } from '#shared-types/local-cli-chat/errors.ts';
import type { ComposerCommand } from '#shared-types/local-cli-chat/results.ts';
import { sessionHostKey, type SessionRef, type VendorType } from '#shared-types/local-cli-chat/session.ts';
import type { DraftSession } from '#shared-types/local-cli-chat/snapshots.ts';
import { folderLooks } from '../../../kit/folder-looks.ts';
import { CodexProcessManager } from '../../adapters/codex/index.ts';
import type { ComposerContext, InteractionOperationsOptions } from '../interaction-operations.ts';
import { discoverClaudeCommands } from './claude-command-discovery-process.ts';
import { discoverCodexSkills } from './codex-command-discovery-process.ts';
import { cacheKeyOf, ComposerCommandCache, type ComposerCommandScope } from './composer-command-cache.ts';
import {
  buildClaudeComposerCommands,
  buildCodexComposerCommands,
  type CachedCommand,
  type ClaudeCommandAnswers,
} from './composer-command-lists.ts';
import { SessionCommands } from './composer-command-session.ts';
import type {
  AuthorizationLease,
  ComposerCommandCall,
  ComposerCommandPort,
  EventOutlet,
  RevisionClock,
  RuntimeRecord,
  SessionExecution,
} from '../../contract/ports.ts';
import { RuntimeFeatures } from '../runtime-features.ts';
import { resolveSelection, type SupplierCatalog } from '../supplier-catalog.ts';

export interface ComposerCommandDiscoveryOptions {
  /** It is made after its features. */
  execution: () => Pick<SessionExecution, 'callerOf' | 'getRuntime' | 'getOrResumeRuntime'>;
  existingSessions: { resolve(session: SessionRef): Promise<{ workingDirectory: string } | undefined> };
  catalog: SupplierCatalog;
  managedCliRegistry: {
    getLaunchTarget(
      vendorType: VendorType,
    ): { ok: true; executablePath: string; registrationId: string } | { ok: false };
  };
  codexHome: string;
  revisionClock: RevisionClock;
  outlet: Pick<EventOutlet, 'emit'>;
}

type Target = { session: SessionRef } | { draft: DraftSession } | { context: ComposerContext };

/** The slash commands and skills that the user can pick in the composer, and what becomes of those that he picks. */
export class ComposerCommandDiscovery
  implements ComposerCommandPort, Pick<InteractionOperationsOptions['composerCommands'], 'list'>
{
  readonly #options: ComposerCommandDiscoveryOptions;
  readonly #cache = new ComposerCommandCache();
  readonly #loads = new SingleFlight<string, void>();
  /** Renewed when skills have been installed or removed. */
  readonly #installation = new Scope();
  /** When something was last added to the folders of commands and skills, or taken away. */
  readonly #folderTimes = new Map<string, number>();
  readonly #codexProcesses = new CodexProcessManager();
  readonly #sessions = new RuntimeFeatures((record) => new SessionCommands(record, (live) => this.#changed(live)));
  readonly follow = this.#sessions.follow;

  constructor(options: ComposerCommandDiscoveryOptions) {
    this.#options = options;
  }

  /** Asks the agent only when it has not told yet. */
  async list(target: Target, query: string, lease?: AuthorizationLease): Promise<ComposerCommand[]> {
    const scope = await this.#scopeOf(target);
    // Comes before the cache is read, because a changed folder clears the cache, and the old list
    // must not be given out.
    await this.#followFolders(scope.workingDirectory);
    const known = this.#cache.list(scope, query);
    if (known) return known;
    await this.#loads.run(cacheKeyOf(scope), async () => {
      this.#cache.replace(scope, await this.#upToDate(() => this.#ask(scope, lease)));
    });
    // Ids are issued per call, so callers that shared one load still get ids for their own owner
    // and query. The empty list covers a cache that was cleared in between.
    return this.#cache.list(scope, query) ?? [];
  }

  async resolve({
    session,
    draft,
    commandId,
    text,
  }: Parameters<ComposerCommandPort['resolve']>[0]): Promise<ComposerCommandCall> {
    const scope = await this.#scopeOf(session ? { session } : { draft: draft! }).catch(() => {
      throw new LocalCliOperationError('protocol', 'composer_command_scope_mismatch');
    });
    const key = cacheKeyOf(scope);
    // A refresh may be about to replace the list. Waiting for it lets the id be judged against the
    // newest list; if the load fails, the lookup below decides alone.
    if (this.#loads.has(key)) await this.#loads.run(key, () => {}).catch(() => {});
    const { command, argumentsText } = this.#cache.resolve(scope, commandId, text);
    const { source, nativeName: name, nativePath: path } = command;
    // A skill of Claude Code travels by name, one of Codex by name and path. A plain command of
    // Claude Code gets neither field.
    return {
      ...(source === 'claude_skill' && { claudeSkill: { name, argumentsText } }),
      ...(path !== undefined && { codexSkill: { name, path, argumentsText } }),
      // Looks at the cache when it is called, so a queued message is checked against the list of
      // that moment. Having no list counts as available.
      isAvailable: () => this.#cache.mayHave(scope, command),
    };
  }

  /** Has the agent of a live session of Claude Code look for its skills again. */
  discoverSkills(record: RuntimeRecord): Promise<ClaudeCommandAnswers> {
    return this.#sessions.of(record).discoverSkills();
  }

  /** For both agents, after skills have been installed or removed. What was picked before that has to be looked up anew. */
  invalidate(): void {
    // Comes first, so that answers to questions still under way are outdated and `#upToDate` asks
    // again.
    this.#installation.renew();
    this.#cache.clear();
    for (const vendorType of ['claude_code', 'codex'] as const) {
      const installed = this.#options.managedCliRegistry.getLaunchTarget(vendorType);
      if (installed.ok) this.#announce({ vendorType, cliRegistrationId: installed.registrationId });
    }
  }

  /** Ends the agents that are just being asked. */
  close(): Promise<void> {
    return this.#codexProcesses.closeAll();
  }

  // ---- Whose commands ----

  async #scopeOf(target: Target): Promise<ComposerCommandScope> {
    if ('session' in target) return this.#scopeOfSession(target.session);
    const isDraft = 'draft' in target;
    const chat = isDraft ? target.draft : { vendorType: 'claude_code' as const, ...target.context };
    const { vendorType, workingDirectory } = chat;
    await resolveSelection(this.#options.catalog, vendorType, chat);
    // What was listed for a new chat stays usable when that becomes a draft.
    const contextId = isDraft ? target.draft.composerContextId : target.context.contextId;
    // For example, context `c1` and a draft that came from it both give `context:c1`, so ids carry
    // over. A draft without a context gets an owner of its own, such as `draft:d1`.
    const owner = contextId === undefined && isDraft ? `draft:${target.draft.draftId}` : `context:${contextId}`;
    return { owner, vendorType, workingDirectory, cliRegistrationId: this.#installed(vendorType).registrationId };
  }

  async #scopeOfSession(session: SessionRef): Promise<ComposerCommandScope> {
    // A session with a runtime takes its folder from the record, and its installation too if the
    // record names one. Otherwise the folder is looked up among the existing sessions and the
    // current installation counts.
    const record = this.#options.execution().getRuntime(session);
    const place = record ?? (await this.#options.existingSessions.resolve(session));
    if (!place) throw new Error('native_session_missing');
    const cliRegistrationId = record?.cliRegistrationId ?? this.#installed(session.vendorType).registrationId;
    return sessionScope(session, place.workingDirectory, cliRegistrationId);
  }

  #installed(vendorType: VendorType): { executablePath: string; registrationId: string } {
    const target = this.#options.managedCliRegistry.getLaunchTarget(vendorType);
    if (!target.ok) throw new Error('vendor_unavailable');
    return target;
  }

  // ---- Asking the agents ----

  async #upToDate(ask: () => Promise<CachedCommand[]>): Promise<CachedCommand[]> {
    // Repeats as long as the installation was renewed during the question, since such an answer
    // may predate the change. A question that fails ends the loop with its error.
    for (;;) {
      const installation = this.#installation.ticket();
      const commands = await ask();
      if (installation.isCurrent) return commands;
    }
  }

  async #ask(
    { session, vendorType, workingDirectory }: ComposerCommandScope,
    lease?: AuthorizationLease,
  ): Promise<CachedCommand[]> {
    if (session) {
      // The lease matters just here, where a session may have to be resumed. The caller is checked
      // after that wait and before the agent is asked.
      const caller = this.#options.execution().callerOf(lease);
      const record = await this.#options.execution().getOrResumeRuntime(session, caller);
      caller.check();
      return this.#sessions.of(record).list();
    }
    const launch = { executablePath: this.#installed(vendorType).executablePath, workingDirectory };
    if (vendorType === 'claude_code') return buildClaudeComposerCommands(await discoverClaudeCommands(launch));
    const { codexHome } = this.#options;
    const skills = await discoverCodexSkills(this.#codexProcesses, { ...launch, codexHome });
    return buildCodexComposerCommands(skills, workingDirectory);
  }

  /** Claude Code tells of new ones only while it runs, and only where their folder was there when it started. */
  async #followFolders(workingDirectory: string): Promise<void> {
    if (!(await folderLooks.find(workingDirectory))) return;
    const folders = [homedir(), workingDirectory].flatMap((place) =>
      ['commands', 'skills'].map((name) => join(place, '.claude', name)),
    );
    // A folder that is missing or can't be read counts as time 0, so its later creation shows as a
    // change.
    const found = await Promise.all(folders.map((folder) => stat(folder).catch(() => undefined)));
    let hasChanged = false;
    for (const [index, folder] of folders.entries()) {
      const time = found[index]?.mtimeMs ?? 0;
      // The first look is no change: an unknown folder is compared with its own time. After that,
      // 0 becoming 1700 is one, and so is 1700 becoming 0. The time is stored for each folder even
      // once a change has been found, or the next call would see the same change again.
      hasChanged ||= (this.#folderTimes.get(folder) ?? time) !== time;
      this.#folderTimes.set(folder, time);
    }
    if (hasChanged) this.invalidate();
  }

  // ---- What they tell by themselves ----

  /** While a list is being made it is no news that an agent tells of its commands: it was asked to. */
  #changed(record: RuntimeRecord): boolean {
    const { session, workingDirectory, cliRegistrationId } = record;
    // The answer tells `SessionCommands` whether the news was used. After false, news of Claude
    // Code isn't counted as known there and may be reported again.
    if (cliRegistrationId === undefined) return false;
    const scope = sessionScope(session, workingDirectory, cliRegistrationId);
    const key = cacheKeyOf(scope);
    if (this.#loads.has(key)) return false;
    // Claude Code's list is just dropped, and the next `list` asks for it. Codex is asked at once,
    // so that an equal list can keep its ids and stay unannounced.
    if (session.vendorType === 'claude_code') {
      this.#cache.invalidate(scope);
      this.#announce(scope);
    } else void this.#loads.run(key, () => this.#refresh(scope, record));
    return true;
  }

  async #refresh(scope: ComposerCommandScope, record: RuntimeRecord): Promise<void> {
    try {
      const commands = await this.#upToDate(() => this.#sessions.of(record).list());
      if (!this.#cache.replaceIfChanged(scope, commands)) return;
    } catch {
      // After a failure nobody knows what the list should hold, so it is dropped and the change is
      // announced all the same.
      this.#cache.invalidate(scope);
    }
    this.#announce(scope);
  }

  /** Without a session it concerns all chats. */
  #announce({
    session,
    vendorType,
    cliRegistrationId,
  }: Pick<ComposerCommandScope, 'session' | 'vendorType' | 'cliRegistrationId'>): void {
    const revision = this.#options.revisionClock.next();
    const cacheKey = `${vendorType}:${cliRegistrationId}`;
    this.#options.outlet.emit([
      { schemaVersion: 1, revision, type: 'composer_commands.changed', cacheKey, ...(session && { session }) },
    ]);
  }
}

/**
 * The owner is the session's own key, so ids listed in one session are refused in another.
 */
const sessionScope = (
  session: SessionRef,
  workingDirectory: string,
  cliRegistrationId: string,
): ComposerCommandScope => ({
  owner: sessionHostKey(session),
  session,
  vendorType: session.vendorType,
  workingDirectory,
  cliRegistrationId,
});
