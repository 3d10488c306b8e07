/** The text of a message, parted into the command that it begins with and what the user writes behind it. */
import type { ComposerEditor } from '#pages/local-cli-chat/index.ts';

export interface ComposerText {
  readonly command?: {
    readonly label: string;
    /** The agent no longer has it: the message would go out as plain text. */
    readonly isStale: boolean;
  };
  /** Everything before `written`. */
  readonly prefix: string;
  readonly written: string;
}

export function partsOf({ text, composerCommand, staleComposerCommandInvocation }: ComposerEditor): ComposerText {
  const invocation = composerCommand?.invocation ?? staleComposerCommandInvocation;
  if (invocation === undefined || !`${text} `.startsWith(`${invocation} `)) return { prefix: '', written: text };
  const name = (composerCommand?.label ?? invocation).replace(/^[/$]+/, '');
  return {
    command: { label: name && `/${name}`, isStale: !composerCommand },
    prefix: `${invocation} `,
    written: text.slice(invocation.length + 1),
  };
}

/** What the user types behind a slash to find a command. The slashes of paths and addresses find none. */
export const commandQueryOf = (written: string): string | undefined => /(?:^|\s)\/([^\s/]*)$/.exec(written)?.[1];
