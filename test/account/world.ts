/** One account, a page that may miss anything, and others who change it meanwhile. */
import { archiveAgent, placeAgent, setWork, tellAgentChange } from '#dev/online-service/agent-placement.ts';
import { type OnlineService, startOnlineService } from '#dev/online-service/index.ts';
import { writeNotice } from '#dev/online-service/notice-routes.ts';
import { planOf } from '#dev/online-service/records/plans.ts';
import { subscribe } from '#dev/online-service/subscription-routes.ts';
import { assert, historiesOf, on, settled, type World } from '#pages/kit/testing/histories.ts';
import { pass, stopTime } from '#pages/kit/testing/manual-time.ts';
import { line, setOnline } from './line.ts';
import { openPage, type Page, type PageStorage } from './page.ts';

/** What has just begun waits too. */
async function after(ms: number): Promise<void> {
  await settled();
  await pass(ms);
  await settled();
}

const people = ['ann@our.team', 'bob@example.com'];

function createWorld(): World {
  let isLineBad = false;
  let requests = 0;
  line.fateOf = () => {
    requests += 1;
    const chance = isLineBad ? (requests * 7919) % 100 : 100;
    const end = (['lost', 'answer lost', 'busy'] as const)[Math.floor(chance / 7)];
    return { before: 5, after: isLineBad ? (requests * 104_729) % 3000 : 5, end };
  };
  let code = '';
  const storage: PageStorage = new Map();
  let service: OnlineService;
  let page: Page;

  async function begin(): Promise<void> {
    stopTime();
    service = await startOnlineService({
      secure: false,
      agentsAnswer: false,
      accessTokenSeconds: 600,
      onSignInCode: (sent) => (code = sent.code),
    });
    page = openPage(storage);
    await signIn(people[0]!);
  }
  let begun: Promise<void> | undefined;

  async function signIn(email: string): Promise<void> {
    if (page.auth.isAuthenticated) return;
    const work = page.auth.sendOtp(email).then((isSent) => isSent && page.auth.loginWithOtp(email, code));
    void work.catch(() => {});
    await after(isLineBad ? 7000 : 500);
  }

  /** Whose page it is, or else the first. */
  const account = () =>
    service.accountOf(people.find((email) => service.accountOf(email).id === page.auth.userId) ?? people[0]!);
  const agents = () => account().workspace.agents.filter(({ archiveStatus }) => archiveStatus === 'active');
  const tell = (event: string): void => service.push('subscription', account().id, event);

  const steps: World['steps'] = {
    wait: [10, (pick) => after(pick * 300)],
    waitLong: [1, (pick) => after(pick * 60_000)],
    line: [2, (pick) => void (isLineBad = pick % 2 === 0)],
    offline: [0.5, () => setOnline(false)],
    online: [1.5, () => setOnline(true)],
    dropHubs: [1, () => service.hubs.drop()],
    endSessions: [0.5, () => people.forEach(service.endSessions)],
    signOut: [0.5, () => void page.auth.logout()],
    signIn: [3, (pick) => signIn(people[pick % 2]!)],

    place: [2, (pick) => withAgent(pick, (agent) => placeAgent(service.hubs, account().workspace, agent, 'gone'))],
    work: [2, (pick) => withAgent(pick, (agent) => setWork(service.hubs, account().workspace, agent, 'thinking'))],
    archive: [1, (pick) => withAgent(pick, (agent) => archiveAgent(service.hubs, account().workspace, agent))],
    rename: [1, (pick) => withAgent(pick, rename)],
    write: [3, () => void writeNotice(service.hubs, account(), { titleTextEn: 'News', messageTextEn: '' })],
    readAll: [1, () => void page.notices.markVisibleRead().catch(() => {})],
    buy: [1, (pick) => buy(pick % 2 === 0 ? 'plus-monthly' : 'max-monthly')],
    spend: [1, spend],
  };

  const withAgent = (pick: number, act: (agent: ReturnType<typeof agents>[number]) => unknown): void =>
    on(agents().slice(1), pick, act);
  function rename(agent: ReturnType<typeof agents>[number]): void {
    agent.name = `${agent.name}+`;
    tellAgentChange(service.hubs, account().workspace, agent, 'updated');
  }
  function buy(planType: string): void {
    subscribe(account(), planOf(planType)!, 1);
    tell('OnSubscriptionChanged');
  }
  function spend(): void {
    account().credits.summary.remainingQuota -= 1;
    tell('OnUsageSummaryChanged');
  }

  /** Everything is well again for a while. Then a page that is opened anew shows nothing else. */
  async function settle(): Promise<void> {
    isLineBad = false;
    setOnline(true);
    page.notice('online');
    // Until a token that the service does not renew has run out, too.
    await after(700_000);
    const shown = viewOf(page);
    const kept = new Map(storage);
    await closePage();
    for (const [key, value] of kept) storage.set(key, value);
    page = openPage(storage);
    await after(10_000);
    const anew = viewOf(page);
    await closePage();
    await service.stop();
    for (const [part, value] of Object.entries(shown))
      assert(value === anew[part], `${part} is ${value} instead of ${anew[part]}`);
  }

  async function closePage(): Promise<void> {
    let isClosed = false;
    void page.close().then(() => (isClosed = true));
    await after(1000);
    assert(isClosed, 'the account does not end');
  }

  const afterBegin = (act: (pick: number) => unknown) => async (pick: number) => {
    await (begun ??= begin());
    await act(pick);
  };
  const entries = Object.entries(steps).map(([name, [weight, act]]) => [name, [weight, afterBegin(act)]] as const);
  return { steps: Object.fromEntries(entries), check: () => {}, settle: async () => afterBegin(settle)(0) };
}

export const { play, findFailure } = historiesOf(createWorld);

function viewOf({ user, account, subscription, notices, workspace, agents }: Page): Record<string, string | undefined> {
  const { creditSummary, creditSummaryError } = account;
  const rows = agents.agents.map(({ name, placementStatus, workStatus }) => [name, placementStatus, workStatus]);
  const news = notices.visibleItems.map(({ id, readAt }) => [id, readAt !== null]);
  const parts = {
    profile: user.profile?.email,
    plan: subscription.currentSubscription?.planType,
    credits: [creditSummary?.remainingQuota, creditSummaryError],
    workspace: workspace.workspace?.id,
    agents: rows,
    archived: agents.archivedAgents.map(({ name }) => name),
    notices: [notices.unreadCount, news],
  };
  return Object.fromEntries(Object.entries(parts).map(([part, value]) => [part, JSON.stringify(value)]));
}
