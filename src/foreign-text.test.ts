import { expect, test } from 'vitest';
import { emStrongMask } from '#app-shared/base/chinese-markdown.ts';
import { diffLinesOf } from '#app-shared/base/diff-lines.ts';
import { redactCredentialText } from '#app-shared/base/redaction.ts';
import { McpToolAliases } from '#app-shared/mcp-tool-alias.ts';
import { membersIn } from '#main/kit/json-members.ts';
import { parseTaskNotification } from '#main/local-cli-chat/activity/activity-values.ts';
import { mcpErrorCategory } from '#main/local-cli-chat/adapters/claude/claude-trace.ts';
import { parseLocalSlashCommand } from '#main/local-cli-chat/adapters/unified/claude/claude-local-commands.ts';
import { ClaudeMessageBlockLedger } from '#main/local-cli-chat/adapters/unified/claude/claude-message-block-ledger.ts';
import { isTerminalTaskNotification } from '#main/local-cli-chat/history/claude/claude-transcript.ts';
import { PathRedaction, pathStartOffset } from '#main/local-cli-chat/remote-projection/local-paths.ts';
import { storedFileName } from '#main/local-cli-chat/resources/resource-names.ts';
import { parseYamlObject } from '#main/local-cli-chat/skills/skill-manifest.ts';
import { questionAnswersOf } from '#pages/components/agent/timeline/activity-texts.ts';
import { compareTimes } from '#pages/messaging/service-time.ts';
import { isSafeSkinValue } from '#pages/skins/skin-definition.ts';
import { Answer } from '../programs/model-bridge/answer.ts';

type Read = (text: string) => unknown;

/** The reader may refuse the text. */
const refusing =
  (read: Read): Read =>
  (text) => {
    try {
      return read(text);
    } catch {
      return undefined;
    }
  };

/** Whoever reads text that others write stands here, with the filling, the beginning and the end that cost him most. */
const readers: [name: string, read: Read, filling: string, before?: string, after?: string][] = [
  ['credentials', redactCredentialText, 'ey-'],
  ['credentials in an address', redactCredentialText, '://'],
  ['a diff', diffLinesOf, '0', '@@ -'],
  ['local paths', (text) => PathRedaction.general.text(text), '\\', '', 'a'],
  ['the beginning of a local path', pathStartOffset, '~a-'],
  ['the head of a skill', refusing(parseYamlObject), '{'],
  ['the pieces of an answer', readBlocks, 'a'],
  ['the failure of a server', mcpErrorCategory, 'process'],
  ['the name of a file', storedFileName, '.', '', 'a'],
  ['a slash command', parseLocalSlashCommand, '\t', '/a', '\na'],
  ['the end of a task', parseTaskNotification, '<status>', '<task-notification>'],
  ['the end of a stored task', isTerminalTaskNotification, '<status>', '<task-notification>', '</task-notification>'],
  ['a folder that is known', (path) => PathRedaction.general.knowing({ path }), '/', '', 'a'],
  ['the name of a tool', readToolName, '-', 'a', '!a'],
  ['the members of a JSON text', (text) => [...membersIn(text)], '\\"', '["', '"]'],
  ['the pieces of a tool call', readToolCall, 'a', '{"a":"'],
  ['answers to questions', readQuestionAnswers, '("'],
  ['a value of a skin', isSafeSkinValue, 'a'],
  ['bold words', emStrongMask, '*', '中'],
  ['a time of the service', (time) => compareTimes(time, ''), '0', '.', 'x'],
];

/** An answer of as many pieces as the text has letters. */
function readBlocks(text: string): void {
  const blocks = Array.from(text, (_, index) => ({ type: 'text', text: `${index}` }));
  new ClaudeMessageBlockLedger().resolveAssistantBlocks('message-1', blocks);
}

function readToolName(name: string): void {
  new McpToolAliases('server', () => 'a'.repeat(43)).forAgent({ tools: [{ name }] });
}

/** A model that writes a call and words by turns. */
function readToolCall(input: string): void {
  const answer = new Answer();
  const call = { id: 'call-1', name: 'write', input: '' };
  Array.from(answer.tool(call));
  for (const piece of input) {
    Array.from(answer.toolInput(call, piece));
    Array.from(answer.text('a'));
  }
}

function readQuestionAnswers(outputSummary: string): void {
  const call = { itemId: 'item-1', turnId: 'turn-1', callId: 'call-1', status: 'completed' } as const;
  questionAnswersOf({ ...call, type: 'tool_call', toolName: 'AskUserQuestion', category: 'other', outputSummary });
}

const SHORT = 10_000;
const TIMES = 4;

test.each(readers)(
  '%s: the time grows with the length, not with its square (%#)',
  (_, read, filling, before = '', after = '') => {
    // The processor's own time, and the best of several: other work on the machine does not count.
    const millisecondsFor = (length: number): number => {
      const text = before + filling.repeat(length / filling.length) + after;
      const start = process.cpuUsage();
      read(text);
      const { user, system } = process.cpuUsage(start);
      return (user + system) / 1000;
    };
    const grows = (): boolean => millisecondsFor(TIMES * SHORT) < 2 * TIMES * millisecondsFor(SHORT) + 25;
    // A pattern is compiled when it is used for the second time.
    for (const length of [100, 100]) millisecondsFor(length);
    expect(grows() || grows() || grows()).toBe(true);
  },
);
