import { randomUUID } from 'node:crypto';
import { globSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { removeClaudeSessionLeftovers } from './claude-session-leftovers.ts';

test('what one session has left is removed, and nothing of another', async ({ onTestFinished }) => {
  const home = mkdtempSync(join(tmpdir(), 'leftovers-'));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const [ended, other] = [randomUUID(), randomUUID()];
  const filesOf = (id: string) => [
    `.claude/projects/-work/${id}/subagents/agent-1.meta.json`,
    `.claude/tasks/${id}/1.json`,
    `claude-${process.getuid?.()}/-work/${id}/tasks/1.json`,
  ];
  for (const file of [ended, other].flatMap(filesOf)) {
    mkdirSync(dirname(join(home, file)), { recursive: true });
    writeFileSync(join(home, file), '');
  }
  for (const id of ['', '..', ended]) await removeClaudeSessionLeftovers(id, { home, temporary: home });
  expect(globSync(['.claude/**/*.json', '**/*.json'], { cwd: home }).sort()).toEqual(filesOf(other));
});
