/** What Claude Code's lines tell about a failure, live and in stored sessions. */
import type { UnifiedError } from '#shared-types/local-cli-chat/errors.ts';
import { isObject, isText, type JsonObject, listIn, objectIn, textIn } from '../../../../kit/json.ts';
import { nativeCodeIn, normalizeErrorReport } from '../errors.ts';
import { countIn, present } from '../../native-values.ts';

export interface ClaudeErrorEvidence {
  code?: string;
  context: { nativeSource: 'claude'; nativeSubtype?: string; nativeReason?: string; httpStatus?: number };
}

/** `isResult`: of the line that ends a turn, which also tells how it has ended. */
export function claudeNativeErrorEvidence(line: JsonObject, isResult: boolean): ClaudeErrorEvidence {
  const codes = [line.error, ...listIn(line.errors)].flatMap((error) => {
    const { type, error: name, code } = objectIn(error);
    return isText(error) ? [error] : [type, name, code];
  });
  const told = (value: unknown, meaningless: string) => {
    const name = isResult ? nativeCodeIn(value) : undefined;
    return name === meaningless ? undefined : name;
  };
  const statuses = [
    line.error_status,
    line.api_error_status,
    line.apiErrorStatus,
    line.status,
    objectIn(line.error).status,
  ];
  return present({
    code: [...codes, line.code].map(nativeCodeIn).find(Boolean),
    context: present({
      nativeSource: 'claude' as const,
      nativeSubtype: told(line.subtype, 'success'),
      nativeReason: told(line.terminal_reason, 'completed'),
      httpStatus: statuses.map(countIn).find((status) => status !== undefined),
    }),
  });
}

/** Later evidence completes and corrects earlier one. Nothing when none of it tells anything. */
export function mergeClaudeErrorEvidence(
  ...evidences: (ClaudeErrorEvidence | undefined)[]
): ClaudeErrorEvidence | undefined {
  const merged = evidences.reduce<ClaudeErrorEvidence>(
    (known, next) => ({ ...known, ...next, context: { ...known.context, ...next?.context } }),
    { context: { nativeSource: 'claude' } },
  );
  return hasEvidence(merged) ? merged : undefined;
}

export const hasEvidence = ({ code, context }: ClaudeErrorEvidence): boolean =>
  code !== undefined || Object.keys(context).length > 1;

const soundsLikeError =
  /api error|server.?error|no available accounts|subscription|billing|unauthori[sz]ed|authenticat|api.?key|credential|rate.?limit|usage.?limit|quota|balance|credits?|too many requests|autocompact\s+is\s+thrashing|unsupported.?model|service.?unavailable|\b5\d\d\b/i;

/** Claude Code tells failures in messages of its own, which look like answers. */
export function syntheticErrorDetail({ content }: JsonObject): string | undefined {
  const texts = isText(content) ? [content] : listIn(content).map((block) => objectIn(block).text);
  return distinctLines(texts.filter((text) => isText(text) && soundsLikeError.test(text)));
}

export function claudeResultErrorMessage(line: JsonObject, details: readonly string[] = []): string {
  const told = distinctLines([...details, line.result, ...[line.error, ...listIn(line.errors)].map(claudeErrorText)]);
  return told ?? textIn(line.terminal_reason) ?? textIn(line.subtype) ?? 'turn_execution_failed';
}

/** How a turn ended that failed with these words. Claude Code says so in its result, which it does not store. */
export function claudeTerminalReason(words: string): string {
  if (/^prompt is too long/i.test(words)) return 'prompt_too_long';
  return /^(?:image was too large|api error: an image|request too large)/i.test(words) ? 'image_error' : 'api_error';
}

export const claudeErrorText = (error: unknown): string | undefined =>
  isObject(error) ? (textIn(error.message) ?? textIn(error.error)) : textIn(error);

function distinctLines(texts: readonly unknown[]): string | undefined {
  const spoken = texts.filter((text) => isText(text) && text.trim() !== '');
  return [...new Set(spoken)].join('\n') || undefined;
}

/** The error of a turn that has failed with this evidence. */
export const claudeTurnError = (message: string, { code, context }: ClaudeErrorEvidence): UnifiedError =>
  normalizeErrorReport({ message, code, context, source: 'protocol' });
