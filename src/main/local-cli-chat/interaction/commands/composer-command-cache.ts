import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { BoundedMap } from '#app-shared/base/bounded-map.ts';
import { LocalCliOperationError } from '#shared-types/local-cli-chat/errors.ts';
import type { ComposerCommand } from '#shared-types/local-cli-chat/results.ts';
import type { SessionRef, VendorType } from '#shared-types/local-cli-chat/session.ts';
import { normalizeWorkingDirectory } from '../../history/working-directories.ts';
import type { CachedCommand } from './composer-command-lists.ts';

export interface ComposerCommandScope {
  /** The session, draft or composer that the commands are for. Nobody else can use their ids. */
  owner: string;
  session?: SessionRef;
  vendorType: VendorType;
  /** The installation of the agent. */
  cliRegistrationId: string;
  workingDirectory: string;
}

interface IssuedCommand {
  owner: string;
  vendorType: VendorType;
  folder: string;
  command: CachedCommand;
  /** The list that it was taken from. */
  source: readonly CachedCommand[];
}

/** Every key that a user types in the composer issues a list of ids. */
const ISSUED_IDS = 20_000;

/** What each installed agent offers in each folder, and the ids under which the pages know it. */
export class ComposerCommandCache {
  readonly #lists = new Map<string, readonly CachedCommand[]>();
  readonly #issued = new BoundedMap<string, IssuedCommand>({ entries: ISSUED_IDS, order: 'added' });

  replace(scope: ComposerCommandScope, commands: readonly CachedCommand[]): void {
    this.#lists.set(cacheKeyOf(scope), commands.toSorted(inShownOrder));
  }

  /** An unchanged list keeps its ids. */
  replaceIfChanged(scope: ComposerCommandScope, commands: readonly CachedCommand[]): boolean {
    if (isDeepStrictEqual(this.#lists.get(cacheKeyOf(scope)), commands.toSorted(inShownOrder))) return false;
    this.replace(scope, commands);
    return true;
  }

  invalidate(scope: ComposerCommandScope): void {
    this.#lists.delete(cacheKeyOf(scope));
  }

  clear(): void {
    this.#lists.clear();
    this.#issued.clear();
  }

  /** Nothing when the agent has to be asked first. */
  list(scope: ComposerCommandScope, query = ''): ComposerCommand[] | undefined {
    const { owner, vendorType } = scope;
    const folder = normalizeWorkingDirectory(scope.workingDirectory);
    const source = this.#lists.get(cacheKeyOf(scope));
    const sought = lowerCased(query.trim());
    return source?.filter(isFoundBy(sought)).map((command) => {
      const commandId = randomUUID();
      this.#issued.set(commandId, { owner, vendorType, folder, command, source });
      const { label, description, source: kind } = command;
      return {
        commandId,
        label,
        ...(description !== undefined && { description }),
        invocation: shownInvocation(command),
        source: kind,
      };
    });
  }

  /** The command behind an id, and what the user has written after it. */
  resolve(
    scope: ComposerCommandScope,
    commandId: string,
    text: string,
  ): { command: CachedCommand; argumentsText: string } {
    const issued = this.#issued.get(commandId);
    if (!issued) throw refusal('composer_command_invalid');
    const { owner, vendorType, command, source } = issued;
    if (owner !== scope.owner || vendorType !== scope.vendorType) throw refusal('composer_command_scope_mismatch');
    // Who picks a skill for a new chat may choose its project afterwards.
    const hasMoved = issued.folder !== normalizeWorkingDirectory(scope.workingDirectory);
    const isOnOffer = hasMoved ? this.mayHave(scope, command) : source === this.#lists.get(cacheKeyOf(scope));
    if (!isOnOffer) throw refusal('composer_command_expired');
    const invocation = shownInvocation(command);
    if (text !== invocation && !text.startsWith(`${invocation} `)) throw refusal('composer_command_text_mismatch');
    return { command, argumentsText: text.slice(invocation.length).trimStart() };
  }

  /** Whether nothing speaks against a command that was on offer before. */
  mayHave(scope: ComposerCommandScope, { invocation, nativePath }: CachedCommand): boolean {
    const commands = this.#lists.get(cacheKeyOf(scope));
    return !commands || commands.some((known) => known.invocation === invocation && known.nativePath === nativePath);
  }
}

export const cacheKeyOf = ({ vendorType, cliRegistrationId, workingDirectory }: ComposerCommandScope): string =>
  [vendorType, cliRegistrationId, normalizeWorkingDirectory(workingDirectory)].join('\0');

const refusal = (code: string) => new LocalCliOperationError('protocol', code);

const shownInvocation = ({ source, invocation }: CachedCommand): string =>
  source === 'codex_skill' ? invocation.slice(1) : invocation;

const lowerCased = (text: string): string => text.toLocaleLowerCase('en-US');

const isFoundBy =
  (sought: string) =>
  ({ label, invocation, description = '', nativeAliases = [] }: CachedCommand): boolean =>
    [label, invocation, description, ...nativeAliases].some((text) => lowerCased(text).includes(sought));

const { compare } = new Intl.Collator('en-US');

/** Skills before commands. */
const inShownOrder = (a: CachedCommand, b: CachedCommand): number =>
  Number(a.source === 'claude_command') - Number(b.source === 'claude_command') ||
  compare(a.label, b.label) ||
  compare(a.invocation, b.invocation);
