import { execFileSync, spawn } from 'node:child_process';
import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { chromium, type Locator } from 'playwright-core';
import { traceTasks } from '#dev/look/markdown/markdown.bench.ts';
import { idOf, storeSession } from '#main/local-cli-chat/history/history.bench.ts';
import { SessionOwnershipStore } from '#main/local-cli-chat/history/session-ownership.ts';
import { type RunningProgram, startProgram } from '../workbench/program.ts';
import { startSurroundings, type Surroundings } from '../workbench/surroundings.ts';
import { Workbench } from '../workbench/workbench.ts';
import type { Report } from './report.ts';

const EMAIL = 'ann@example.com';
/** Two of three stored messages become an item of their own. */
const ITEMS = 5000;
const KEYS = 60;

/** What the user waits for in the real window, with the real agent. */
export async function benchWindow(report: Report): Promise<void> {
  for (const script of ['build.mjs', 'make-script-runtime.mjs']) {
    execFileSync(process.execPath, [`scripts/${script}`], { stdio: 'ignore' });
  }
  const surroundings = await startSurroundings();
  const profile = join(surroundings.folder, 'profile');
  try {
    await setUp(surroundings, profile);
    await storeLongConversation(surroundings, profile);
    await benchStart(report, surroundings, profile);
  } finally {
    await surroundings.stop();
  }
}

/** The first start installs the agents, and somebody signs in. */
async function setUp(surroundings: Surroundings, profile: string): Promise<void> {
  const program = await startProgram(surroundings, profile);
  const workbench = new Workbench(program.page, surroundings);
  await workbench.part('localCliWorkspaceSidebar-login').waitFor({ timeout: 100_000 });
  await workbench.signIn(EMAIL);
  await workbench.speakEnglish();
  await quit(program);
}

async function quit({ page, ended }: RunningProgram): Promise<void> {
  void page.evaluate(() => window.desktopApi?.quitApp()).catch(() => {});
  await ended;
}

async function storeLongConversation({ folder, service }: Surroundings, profile: string): Promise<void> {
  const transcripts = join(profile, 'home/.claude/projects/-work');
  await mkdir(transcripts, { recursive: true });
  await storeSession(transcripts, 1, (ITEMS / 3) * 4);
  const session = { vendorType: 'claude_code', nativeSessionId: idOf(1) } as const;
  await new SessionOwnershipStore(join(profile, 'home/.config/Varlune')).mutate(service.accountOf(EMAIL).id, () => ({
    version: 3,
    revision: 1,
    sessions: [{ session, workingDirectory: folder, createdAt: 1, lastActivityAt: 1, creditExhaustions: [] }],
  }));
}

async function benchStart(report: Report, surroundings: Surroundings, profile: string): Promise<void> {
  const bare = await millisecondsOf(async () => {
    const browser = await chromium.launch({
      executablePath: '/usr/bin/chromium',
      headless: false,
      args: ['--no-sandbox'],
      env: { ...surroundings.environment } as Record<string, string>,
    });
    const page = await browser.newPage();
    await page.evaluate(() => new Promise(requestAnimationFrame));
    return () => browser.close();
  });
  const start = performance.now();
  const program = await startProgram(surroundings, profile, ['npm', 'start', '--']);
  program.page.setDefaultTimeout(10_000);
  const workbench = new Workbench(program.page, surroundings);
  await program.page.waitForSelector('[data-skin-id="localCliDraftComposer-input"]:not([readonly])');
  report('from npm start to a composer to type in, beside a bare Chromium window', (performance.now() - start) / bare);
  try {
    await benchWorkbench(report, surroundings, profile, program, workbench);
  } catch (error) {
    await program.page.screenshot({ path: 'dist/bench.png' });
    throw error;
  } finally {
    await quit(program);
  }
}

async function benchWorkbench(
  report: Report,
  surroundings: Surroundings,
  profile: string,
  { page, pid }: RunningProgram,
  workbench: Workbench,
): Promise<void> {
  const idle = await memoryOf(pid);

  await page.getByText('work', { exact: true }).click();
  const opened = await workbench.session('Look into the parser').evaluate(async (row: HTMLElement) => {
    const start = performance.now();
    row.click();
    const timeline = '[data-skin-id="localCliHistoryTimeline-local-cli-history-turn"]';
    while (!document.querySelector(timeline)?.textContent.includes('one line at a time')) {
      await new Promise(requestAnimationFrame);
    }
    return performance.now() - start;
  });
  report(`opening a conversation of ${ITEMS} items, of 1 s`, opened / 1000, 1);

  await workbench.part('localCliWorkspaceSidebar-newChat').click();
  const first = await firstText(workbench, 'say: This is the first answer.', 'This is the first answer.');
  const alone = await agentAlone(surroundings, profile);
  report('from Enter to the first text of a new chat, beside the agent alone in a terminal', first / alone.ms);
  const next = await firstText(workbench, 'say: This is the next answer.', 'This is the next answer.');
  report('from Enter to the first text of a next message, beside the same', next / alone.ms);

  const stopTrace = await traceTasks(page);
  await workbench.send('pour: 100000');
  await page.waitForFunction(() => document.body.innerText.includes('Duplicate invoices'));
  await workbench.part('localCliDraftComposer-send', { hasText: '' }).waitFor();
  await page.waitForTimeout(11_000);
  const tasks = await stopTrace();
  report(
    'processor time of the longest frame while 100 kB of markdown stream in, of 50 ms',
    Math.max(...tasks) / 50,
    1,
  );

  await page.evaluate(startSessions, ['slow: 300', 'slow: 300', 'slow: 300', ...Array<string>(6).fill('say: Ready.')]);
  report('memory of the host when idle, beside the agent', idle / alone.memory);
  report('memory of the host with ten sessions, beside the agent', (await memoryOf(pid)) / alone.memory);

  await workbench.composer.click();
  const keys = await page.evaluate(typeKeys, KEYS);
  report('typing a key while three sessions stream, of 16 ms', median(keys) / 16, 1);

  await workbench.part('localCliWorkspaceSidebar-account').click();
  await page.getByRole('menuitem', { name: 'Appearance' }).click();
  report('another skin, of 100 ms', (await choice(page.getByRole('menuitemradio', { name: 'Dark' }))) / 100, 1);
  await page.getByRole('menuitem', { name: 'Language' }).click();
  report('another language, of 100 ms', (await choice(page.getByRole('menuitemradio', { name: '中文' }))) / 100, 1);
}

async function firstText({ page, composer }: Workbench, typed: string, text: string): Promise<number> {
  await composer.fill(typed);
  const start = performance.now();
  await composer.press('Enter');
  const answer = page.getByText(text, { exact: true });
  await answer.waitFor();
  return performance.now() - start;
}

/** The agent as the program has installed it, with the same model. */
async function agentAlone({ environment, models }: Surroundings, profile: string) {
  const home = join(profile, 'home');
  const start = performance.now();
  const agent = spawn(
    join(home, '.varlune/managed-cli/claude-code/versions/2.1.277/bin/claude'),
    ['-p', 'say: This is the first answer.', '--output-format=stream-json', '--include-partial-messages', '--verbose'],
    {
      cwd: home,
      stdio: ['ignore', 'pipe', 'ignore'],
      env: { ...environment, HOME: home, ANTHROPIC_BASE_URL: models.url, ANTHROPIC_API_KEY: 'key' },
    },
  );
  let [ms, memory] = [0, 0];
  for await (const chunk of agent.stdout) {
    if (ms > 0 || !String(chunk).includes('text_delta')) continue;
    ms = performance.now() - start;
    memory = await memoryOf(agent.pid!);
  }
  if (ms === 0) throw new Error('The agent says nothing');
  return { ms, memory };
}

async function memoryOf(pid: number): Promise<number> {
  const status = await readFile(`/proc/${pid}/status`, 'utf8');
  return Number(/VmRSS:\s+(\d+)/.exec(status)?.[1]);
}

async function millisecondsOf(work: () => Promise<() => Promise<unknown>>): Promise<number> {
  const start = performance.now();
  const end = await work();
  const time = performance.now() - start;
  await end();
  return time;
}

const median = (times: readonly number[]): number => times.toSorted((a, b) => a - b)[times.length >> 1]!;

// ---- Inside the page ----

/** Until the page stands as it will be drawn. */
const choice = (item: Locator): Promise<number> =>
  item.evaluate(async (element: HTMLElement) => {
    const start = performance.now();
    element.click();
    await new Promise((resolve) => setTimeout(resolve));
    document.body.getBoundingClientRect();
    return performance.now() - start;
  });

async function typeKeys(count: number): Promise<number[]> {
  const times: number[] = [];
  while (times.length < count) {
    const start = performance.now();
    document.execCommand('insertText', false, 'a');
    await Promise.resolve().then(() => {});
    document.body.getBoundingClientRect();
    times.push(performance.now() - start);
    await new Promise(requestAnimationFrame);
  }
  return times;
}

async function startSessions(texts: string[]): Promise<void> {
  const chat = window.varlune!.localCliChat;
  const model = { supplierId: 'default:claude_code', modelId: 'claude-sonnet-5', permissionMode: 'ask' } as const;
  await Promise.all(
    texts.map(async (text) => {
      const draft = await chat.createDraftSession({
        operationId: crypto.randomUUID(),
        persistenceMode: 'persistent',
        ...model,
      });
      if (!draft.ok) throw new Error(draft.error.message);
      const { draftId } = draft.data;
      const sent = await chat.submitMessage({ operationId: crypto.randomUUID(), draftId, text, resourceIds: [] });
      if (!sent.ok) throw new Error(sent.error.message);
    }),
  );
}
