/** Slash commands that Claude Code answers by itself, without a model. */
import { stripVTControlCharacters } from 'node:util';
import type { ContentItemOf } from '#shared-types/local-cli-chat/turns.ts';
import { type JsonObject, objectIn, textIn } from '../../../../kit/json.ts';
import type { TurnEvidence } from '../runtime-inputs.ts';
import { countIn, present } from '../../native-values.ts';

/** The command, when the text is nothing else. */
export function parseLocalSlashCommand(text: string): string | undefined {
  const command = text.trim();
  // One line that starts with a slash, with optional arguments after a space or tab. ' /model x '
  // gives '/model x', while a lone '/' or a text with a second line gives undefined.
  return /^\/\S+(?:[ \t][^\r\n]*)?$/.test(command) ? command : undefined;
}

export interface LocalCommandOutput {
  stream: 'stdout' | 'stderr';
  text: string;
}

/**
 * Undefined means that the text is no command output at all. A command that printed nothing still
 * gives a result, with an empty text, so callers must not treat the two alike.
 */
export function parseLocalCommandOutput(text: string): LocalCommandOutput | undefined {
  // The closing tag has to name the same stream as the opening one, and nothing but white space
  // may stand around the pair.
  const [, stream, output = ''] = /^\s*<local-command-(stdout|stderr)>([^]*?)<\/local-command-\1>\s*$/.exec(text) ?? [];
  if (stream === 'stdout' || stream === 'stderr') return { stream, text: stripVTControlCharacters(output).trim() };
  const printed = parseShellOutput(text);
  // Four backticks keep output that itself holds a fence of three inside the block. Empty output
  // stays empty, without a fence around nothing.
  return printed === undefined ? undefined : { stream: 'stdout', text: printed && `\`\`\`\`\n${printed}\n\`\`\`\`` };
}

/** Of a command that the user has run in the terminal with "!". */
function parseShellOutput(text: string): string | undefined {
  const [opening, border, closing] = ['<bash-stdout>', '</bash-stdout><bash-stderr>', '</bash-stderr>'] as const;
  const told = text.trim();
  if (!told.startsWith(opening) || !told.endsWith(closing)) return undefined;
  // The border splits stdout from stderr. 'a' and 'b' become two lines, and an empty stream is
  // filtered out so that it leaves no blank line. Just the end is trimmed, which keeps the
  // indentation of the first line.
  const streams = told.slice(opening.length, -closing.length).split(border);
  return stripVTControlCharacters(streams.filter(Boolean).join('\n')).trimEnd();
}

export const isLocalCommandAssistant = ({ local_command_source: source }: JsonObject): boolean =>
  Boolean(textIn(source)?.trim());

/** What a command has told about the context, for the turn that it is shown as. */
export function localCommandContextUsage(line: JsonObject): Pick<TurnEvidence, 'actualModel' | 'usage'> | undefined {
  const native = objectIn(line.context_usage ?? line.contextUsage);
  const contextUsedTokens = countIn(native.total_tokens ?? native.totalTokens);
  const contextWindowTokens = countIn(native.raw_max_tokens ?? native.rawMaxTokens);
  // Zero tokens used is a valid count, but a window of zero is not, nor one that is no safe
  // integer. Without both numbers nothing is told, not even the model.
  if (contextUsedTokens === undefined || !contextWindowTokens || !Number.isSafeInteger(contextWindowTokens)) {
    return undefined;
  }
  return present({ actualModel: textIn(native.model), usage: { contextUsedTokens, contextWindowTokens } });
}

/**
 * The output is complete when it arrives, so the item is made as 'completed' and has no running
 * state before.
 */
export const localCommandAnswer = (
  turnId: string,
  itemId: string,
  output: string,
): ContentItemOf<'assistant_message'> => ({
  itemId,
  turnId,
  status: 'completed',
  actor: 'main_agent',
  type: 'assistant_message',
  parts: [{ type: 'text', text: output }],
  stage: 'unspecified',
});

/** What a command says while it works. */
export function localCommandNotice(turnId: string, event: JsonObject): ContentItemOf<'notice'> | undefined {
  const message = textIn(event.content);
  // Events without a uuid share one id within their turn, such as 't1:local-command-output' for
  // turn 't1'.
  const itemId = textIn(event.uuid) ?? `${turnId}:local-command-output`;
  return message
    ? { itemId, turnId, status: 'completed', type: 'notice', actor: 'runtime', level: 'info', message }
    : undefined;
}
