/** The programs that the window is compared with, each by itself. */
import { spawn } from 'node:child_process';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { chromium } from 'playwright-core';
import { findBrowser } from '#desktop/chromium/program.ts';
import type { Desk } from '../workbench/desk.ts';

export interface AgentAlone {
  readonly name: string;
  /** Until it says that its session has begun. */
  readonly readyMs: number;
  readonly firstTextMs: number;
  readonly memory: number;
}

/** Until an empty window has drawn its first frame. */
export async function bareWindowMs({ surroundings }: Desk): Promise<number> {
  const start = performance.now();
  const browser = await chromium.launch({
    executablePath: findBrowser(process.env),
    headless: false,
    args: ['--no-sandbox'],
    env: { DISPLAY: surroundings.environment.DISPLAY! },
  });
  await (await browser.newPage()).evaluate(() => new Promise(requestAnimationFrame));
  const time = performance.now() - start;
  await browser.close();
  return time;
}

/** The agents that the program has installed, called as from a terminal for one answer of the same models. */
export async function agentsAlone(desk: Desk): Promise<[claude: AgentAlone, codex: AgentAlone]> {
  const { url } = desk.surroundings.models;
  const provider = `{name="Workshop",base_url="${url}/v1",env_key="KEY",wire_api="responses"}`;
  const settings = ['model="gpt-5.2"', 'model_provider="workshop"', `model_providers.workshop=${provider}`];
  const claude = {
    name: 'Claude Code',
    program: 'claude-code/versions/*/bin/claude',
    args: ['-p', '--output-format=stream-json', '--include-partial-messages', '--verbose'],
    env: { ANTHROPIC_BASE_URL: url, ANTHROPIC_API_KEY: 'no-key' },
    text: 'text_delta',
  };
  const codex = {
    name: 'Codex',
    program: 'codex/versions/*/lib/**/vendor/**/codex',
    args: ['exec', '--json', ...settings.flatMap((one) => ['-c', one])],
    env: { KEY: 'no-key' },
    text: 'agent_message',
  };
  // The first start of an agent in a home folder sets it up.
  for (const call of [claude, codex]) await answerOnce(desk, call);
  return [await answerOnce(desk, claude), await answerOnce(desk, codex)];
}

interface Call {
  readonly name: string;
  readonly program: string;
  readonly args: readonly string[];
  readonly env: NodeJS.ProcessEnv;
  /** Stands in the first line that holds a piece of the answer. */
  readonly text: string;
}

async function answerOnce({ home, project }: Desk, { name, program, args, env, text }: Call): Promise<AgentAlone> {
  const found = globSync(join(home, '.varlune/managed-cli', program), { withFileTypes: true });
  const file = found.find((entry) => !entry.isDirectory());
  if (!file) throw new Error(`${name} is not installed`);
  const start = performance.now();
  const agent = spawn(join(file.parentPath, file.name), [...args, 'say: This is the answer.'], {
    cwd: project,
    stdio: ['ignore', 'pipe', 'ignore'],
    env: { PATH: process.env.PATH, HOME: home, ...env },
    timeout: 60_000,
  });
  let [readyMs, firstTextMs, memory] = [0, 0, 0];
  for await (const line of createInterface(agent.stdout)) {
    readyMs ||= performance.now() - start;
    if (firstTextMs > 0) continue;
    memory = Math.max(memory, memoryOf(agent.pid!));
    if (line.includes(text)) firstTextMs = performance.now() - start;
  }
  if (firstTextMs === 0) throw new Error(`${name} says nothing`);
  return { name, readyMs, firstTextMs, memory };
}

/** Resident, in kilobytes; 0 for a process that has ended. */
export function memoryOf(pid: number): number {
  try {
    return Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1] ?? 0);
  } catch {
    return 0;
  }
}
