/*
 * Follows an account through sign-in, a start without the service, a sign-out during loading and a
 * change to another user, all on one `Desk`. What each step leaves behind is checked in several
 * places: the page, the disk, the running processes and the service's record of requests and
 * devices. The tests lean on each other: the stored sign-in of the first is what the second starts
 * with, and the `34%` set there is what must be gone after the sign-out. Faults set on the service
 * hold loads open or slow them down, so that a change of user falls in the middle of them.
 */
import { spawnSync } from 'node:child_process';
import { createHash, randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { Desk } from './desk.ts';
import { PATIENT } from './program.ts';

/* The life of one sign-in: each test goes on where the one before has ended. */

const EMAIL = 'ann@example.com';

let desk: Desk;

beforeAll(async () => {
  desk = await Desk.fresh();
});
beforeEach(({ onTestFailed, task }) => onTestFailed(() => desk.tellFailure(task.name)));
afterAll(() => desk?.close());

const part: Desk['workbench']['part'] = (...which) => desk.workbench.part(...which);
/**
 * Reads the process list anew at each call, so it can be polled both for a daemon that starts and
 * for one that ends.
 */
const daemons = (): string[] => desk.processes.filter((command) => command.includes('daemon/source'));
const callsTo = (path: string): number =>
  desk.surroundings.service.requests.filter((request) => request.path.endsWith(path)).length;

/**
 * Tabs until the element has the focus, which also proves that it can be reached by keyboard. The
 * loop ends only then.
 */
async function pressByKeyboard(skinId: string): Promise<void> {
  const target = part(skinId);
  await target.waitFor(PATIENT);
  while (!(await target.evaluate((element) => element === document.activeElement))) {
    await desk.page.keyboard.press('Tab');
  }
  await desk.page.keyboard.press('Enter');
}

async function signOut(): Promise<void> {
  await pressByKeyboard('localCliWorkspaceSidebar-account');
  // `End` must not be pressed before the menu has taken the focus, or the key would go elsewhere.
  // Signing out is the last item.
  await desk.page.locator('[role=menuitem]:focus').waitFor();
  await desk.page.keyboard.press('End');
  await desk.page.keyboard.press('Enter');
  await part('localCliWorkspaceSidebar-login').waitFor(PATIENT);
}

test('somebody signs in by keyboard alone, and neither a token nor an answer of the service lies readable on the disk', async () => {
  const { keyboard } = desk.page;
  await pressByKeyboard('localCliWorkspaceSidebar-login');
  // Typing goes to whatever has the focus, so each field must take it by itself before the text is
  // typed. The line break in the text presses Enter.
  await part('loginPanel-body').locator('input:focus').waitFor();
  await keyboard.type(`${EMAIL}\n`);
  await part('loginView-login-panel-otp-inputs').locator('input:focus').waitFor();
  await keyboard.type(`${desk.surroundings.signInCode(EMAIL)}\n`);
  await part('localCliDraftComposer-root').locator('textarea:focus').waitFor(PATIENT);
  await expect.poll(() => callsTo('/subscription/plans'), PATIENT).toBe(1);
  // The search runs after the quit, so that it also sees what the program writes while closing.
  expect(await desk.quit()).toBe(0);

  const { requests } = desk.surroundings.service;
  const { authorization } = requests.findLast(({ path }) => path.endsWith('/subscription/plans'))!.headers;
  // Takes what follows the last dot: of `Bearer a.b.c` that is `c`. Searching for this piece also
  // finds the token where it is stored without its prefix.
  const signature = authorization!.split('.').at(-1)!;
  // With `-e` before each text, a signature that begins with a hyphen is not taken for an option.
  const texts = ['-e', signature, '-e', EMAIL];
  const search = spawnSync('grep', ['-rlF', '--exclude-dir=node', ...texts, desk.profile], { encoding: 'utf8' });
  // `grep` ends with 1 when nothing matches and with 2 on an error, so a search that failed cannot
  // pass for one without findings.
  expect([search.status, search.stdout]).toEqual([1, '']);
});

test('he is still signed in at a start without the service, and all comes back when it does', async () => {
  const { service } = desk.surroundings;
  service.setOnline(false);
  await desk.start();
  await part('localCliWorkspaceSidebar-plan', { hasText: '--' }).waitFor(PATIENT);
  expect(daemons()).toEqual([]);

  service.setOnline(true);
  await part('localCliWorkspaceSidebar-account', { hasText: 'ann' }).waitFor(PATIENT);
  await part('localCliWorkspaceSidebar-plan', { hasText: '12%' }).waitFor(PATIENT);
  await part('localCliExecutionSelector-trigger', { hasText: 'Claude Sonnet 5' }).waitFor(PATIENT);
  await expect.poll(daemons, PATIENT).toHaveLength(1);

  const account = service.accountOf(EMAIL);
  await expect.poll(() => account.devices.map(({ status }) => status), PATIENT).toEqual(['online']);
  // Changes the figure at the service alone; the window still shows 12% until it hears that there
  // is news.
  account.credits.summary.fiveHourWindow.usedPercent = 34;
  // Pushes anew at each poll, so the check does not hang on a single message reaching a window
  // that is already listening.
  const creditsAfterNews = (): Promise<string> => {
    service.push('subscription', account.id, 'OnUsageSummaryChanged');
    return part('localCliWorkspaceSidebar-plan').innerText();
  };
  await expect.poll(creditsAfterNews, { ...PATIENT, interval: 250 }).toContain('34%');
});

test('a sign-out in the middle of the load leaves nothing, on screen or in the host', async () => {
  const { service } = desk.surroundings;
  // These answers never come, so the load begun by the reload is still open when the sign-out
  // happens.
  service.faults.set('GET /api/app/subscription/*', { ending: 'hang' });
  service.faults.set('GET /api/app/model-definitions', { ending: 'hang' });
  await desk.page.reload();
  await part('localCliWorkspaceSidebar-account', { hasText: 'ann' }).waitFor(PATIENT);
  await signOut();

  // The word boundaries keep a word such as "planned" from counting as the name.
  expect(await desk.page.locator('body').innerText()).not.toMatch(/\bann\b|34%|Sonnet/);
  expect(await desk.page.evaluate(() => localStorage.getItem('varlune_auth'))).toBeNull();
  await expect
    .poll(() => desk.page.evaluate(() => window.varlune?.localCliChat.getSnapshot()), PATIENT)
    .toMatchObject({ ok: false, error: { code: 'authentication_required' } });
  await expect.poll(daemons, PATIENT).toEqual([]);
  expect(existsSync(join(desk.home, '.varlune/daemon/machine-token'))).toBe(false);
});

test('whoever signs in while another one is at work finds nothing of his, and it waits for him', async () => {
  const { surroundings, workbench, page } = desk;
  const { service } = surroundings;
  // The hanging answers of the test before would hold up this sign-in as well.
  service.faults.clear();
  await workbench.signIn(EMAIL);
  await part('localCliExecutionSelector-trigger', { hasText: 'Claude Sonnet 5' }).waitFor(PATIENT);
  // Keeps Ann's agent at work while the other user signs in.
  await workbench.send('wait: 100000 say: Too late');
  await part('localCliWorkspaceSidebar-session', { hasText: 'Too late' }).waitFor(PATIENT);
  // What has not reached the agent yet would come back as a text.
  await expect.poll(() => JSON.stringify(surroundings.models.requests), PATIENT).toContain('Too late');
  await workbench.startNewChat();
  // Left unsent. The next user must not see it, and the end of the test expects it back.
  await workbench.composer.fill('A letter of Ann');
  await pressByKeyboard('localCliWorkspaceSidebar-account');
  // Slow answers stretch the change of user, so that anything left of Ann's would have time to
  // show.
  service.faults.set('GET /api/app/*', { delayMs: 2000, times: 20 });
  await page.getByRole('menuitem', { name: '设置' }).click();
  await part('settingsDialog-root').waitFor();

  // The browser comes back from the page of the other one's provider.
  const codeVerifier = randomUUID();
  // The service gets only the SHA-256 hash of the verifier; the page later shows the verifier
  // itself, which must match it.
  const granted = new URLSearchParams({
    redirect_uri: new URL('/auth/callback/google', page.url()).href,
    state: 'of this attempt',
    code_challenge: createHash('sha256').update(codeVerifier).digest('base64url'),
  });
  // The redirect is not followed, because the address in its `location` header is to be opened in
  // the program's page.
  const { headers } = await fetch(`${service.origin}/o/oauth2/v2/auth?${granted}`, { redirect: 'manual' });
  await page.evaluate(
    ([address, verifier]) => {
      // The state and the verifier must be in place before the page handles the callback address.
      sessionStorage.setItem('oauth_state', 'of this attempt');
      sessionStorage.setItem('oauth_code_verifier', verifier!);
      // `pushState` changes the address without a reload and fires no `popstate`, so the event is
      // sent by hand. What the page holds in memory of Ann thus survives up to this point and has
      // to be cleared by the program.
      history.pushState(null, '', address);
      dispatchEvent(new PopStateEvent('popstate'));
    },
    [headers.get('location')!, codeVerifier],
  );
  await part('localCliWorkspaceSidebar-account', { hasText: 'google' }).waitFor(PATIENT);
  await part('localCliExecutionSelector-trigger', { hasText: 'Claude Sonnet 5' }).waitFor(PATIENT);
  expect(await workbench.composer.inputValue()).toBe('');
  expect(await part('settingsDialog-root').count()).toBe(0);
  expect(await page.locator('body').innerText()).not.toMatch(/\bann\b/i);
  const snapshot = await page.evaluate(() => window.varlune!.localCliChat.getSnapshot());
  // The host, too, must not list Ann's running chat for the new user.
  expect(snapshot).toMatchObject({ ok: true, data: { runtimes: [] } });
  const { devices } = service.accountOf('google.user@example.com');
  await expect.poll(() => devices.map(({ status }) => status), PATIENT).toEqual(['online']);

  await signOut();
  await workbench.signIn(EMAIL);
  await expect.poll(() => workbench.composer.inputValue(), PATIENT).toBe('A letter of Ann');
});
