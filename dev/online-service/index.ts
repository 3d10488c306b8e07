import type { Faults } from '../kit/faults.ts';
import { emptyReply, jsonReply, type Reply } from '../kit/reply.ts';
import { routeMatcher } from '../kit/route-pattern.ts';
import { type ReceivedRequest, startStandIn } from '../kit/stand-in-server.ts';
import { accountRoutes } from './account-routes.ts';
import { agentRoutes } from './agent-routes.ts';
import { type AgentTurnOptions, AgentTurns } from './agent-turns.ts';
import { attachmentFiles, attachmentRoutes } from './attachment-routes.ts';
import { createTestCertificates } from './certificates.ts';
import { channelHubMethods, channelRoutes } from './channel-routes.ts';
import { sitDown } from './colleague.ts';
import { connectorRoutes, mcpRoutes } from './connector-routes.ts';
import { furnishAccount, furnishWorkspace } from './furnish.ts';
import { Hubs } from './hubs.ts';
import { imBindingRoutes } from './im-binding-routes.ts';
import { daemonRoutes, MachineLinks, machineRoutes } from './machine-routes.ts';
import { messageRoutes, threadHubMethods } from './message-routes.ts';
import { messageStatusRoutes } from './message-status-routes.ts';
import { modelRoutes } from './model-routes.ts';
import { noticeRoutes } from './notice-routes.ts';
import { downloadRoutes, packageRoutes } from './package-routes.ts';
import { PaymentPages } from './payment-pages.ts';
import { People } from './people.ts';
import { promoRoutes } from './promo-routes.ts';
import type { Account } from './records/account.ts';
import type { Workspace } from './records/workspace.ts';
import { remotePageRoutes } from './remote-page.ts';
import { refundRoutes } from './refund-routes.ts';
import { Relay, type RelayOptions } from './relay.ts';
import { type AccountCall, type Routes, refusalReply, type ServiceCall, ServiceError } from './routes.ts';
import { type SignInCode, signInRoutes } from './sign-in.ts';
import { subscriptionRoutes } from './subscription-routes.ts';
import { templateRoutes } from './template-routes.ts';
import { type TokenOptions, type TokenReply, Tokens } from './tokens.ts';
import { upgradeRoutes } from './upgrade-routes.ts';
import { workspaceRoutes } from './workspace-routes.ts';

export interface OnlineServiceOptions extends TokenOptions, AgentTurnOptions {
  port?: number;
  /** HTTPS with a certificate of an authority made for this run; true when absent. */
  secure?: boolean;
  /** Where the service's own models answer. */
  modelsUrl?: string;
  relay?: Partial<RelayOptions>;
  /** Everybody finds a past and a colleague, who writes by himself. */
  isFurnished?: boolean;
  /** Addresses of one domain share a workspace, but for those that everybody can have. */
  shareDomains?: boolean;
  /** The mailbox of everybody who signs in. */
  onSignInCode?(sent: SignInCode): void;
}

export interface OnlineService {
  origin: string;
  /** The authority to trust, as PEM text; empty without HTTPS. */
  certificateAuthority: string;
  /** The records of an account, which is made when it is new. Change them and the service answers the change. */
  accountOf(email: string): Account;
  /** Gives the account a past: conversations, notices, payments, memories. */
  furnish(email: string): Account;
  /** From now on the second works in the workspace of the first. */
  shareWorkspace(email: string, otherEmail: string): Workspace;
  /** Tokens without the way through the code. */
  signIn(email: string): TokenReply;
  /** Refuses every refresh token of the account. */
  endSessions(email: string): void;
  /** Tells an event to the account's pages: `push('subscription', account.id, 'OnUsageSummaryChanged')`. */
  push: Hubs['push'];
  /** For the functions that change a record and tell it: `writeMessage(service.hubs, channel, …)`. */
  hubs: Hubs;
  /** Joins paired browsers with the program. */
  relay: Relay;
  /** The version that is offered to everybody who runs another one. */
  release: Release;
  requests: ReceivedRequest[];
  faults: Faults;
  setOnline(online: boolean): void;
  stop(): Promise<void>;
}

interface Release {
  latestVersion?: string;
  isMandatory?: boolean;
  releaseNotes?: string;
}

const REST_BASE = '/api/app';

/** The online service on this computer: any e-mail address can sign in and has a plan and credits. */
export async function startOnlineService(options: OnlineServiceOptions = {}): Promise<OnlineService> {
  const {
    port,
    secure = true,
    shareDomains = false,
    isFurnished = false,
    modelsUrl = 'http://127.0.0.1:1',
    onSignInCode = () => {},
  } = options;
  const certificates = secure ? createTestCertificates('localhost') : undefined;
  const tokens = new Tokens(options);
  const hubs: Hubs = new Hubs({
    'messaging Heartbeat': () => ({ ok: true }),
    ...channelHubMethods((accountId) => channelsOf(accountId)),
    ...threadHubMethods((accountId) => channelsOf(accountId)),
  });
  const people: People = new People(hubs, { shareDomains });
  const channelsOf = (accountId: string) => people.byId(accountId)?.workspace.channels ?? [];
  const colleagues: (() => void)[] = [];
  const furnish = (email: string): Account => {
    const account = people.accountOf(email);
    const { workspace } = account;
    if (workspace.auditLog.length === 0) {
      const colleague = people.colleagueOf(email);
      furnishWorkspace(hubs, workspace, colleague);
      if (isFurnished) colleagues.push(sitDown(hubs, colleague));
    }
    furnishAccount(hubs, account);
    return account;
  };
  const accountOf = (email: string): Account =>
    isFurnished && !people.knows(email) ? furnish(email) : people.accountOf(email);
  const agentTurns = new AgentTurns(hubs, options);
  const payments = new PaymentPages();
  const release: Release = {};

  const signedIn = ({ headers, query }: ReceivedRequest): Account | undefined => {
    const token = headers.authorization?.replace('Bearer ', '') ?? query.get('access_token');
    const email = token && tokens.verify(token);
    return email ? accountOf(email) : undefined;
  };

  const openRoutes = routeTable<ServiceCall>({
    ...signInRoutes(tokens, onSignInCode),
    ...downloadRoutes,
    ...mcpRoutes((key) => people.all.some(({ apiKey }) => apiKey === key)),
    [`GET ${REST_BASE}/client-version/check`]: ({ query }) => updateFor(query.get('current_version') ?? '', release),
    ...daemonRoutes,
    ...attachmentFiles((id) =>
      people.workspaces.flatMap(({ uploads }) => uploads).find(({ attachmentId }) => attachmentId === id),
    ),
    ...payments.routes,
    ...remotePageRoutes,
  });
  const restRoutes = routeTable<AccountCall>({
    ...accountRoutes(tokens),
    ...modelRoutes,
    ...subscriptionRoutes,
    ...upgradeRoutes,
    ...connectorRoutes,
    ...refundRoutes,
    ...workspaceRoutes,
    ...channelRoutes,
    ...messageRoutes,
    ...messageStatusRoutes,
    ...attachmentRoutes,
    ...templateRoutes,
    ...agentRoutes,
    ...machineRoutes,
    ...noticeRoutes,
    ...imBindingRoutes,
    ...promoRoutes,
    ...packageRoutes,
  });

  const standIn = await startStandIn({
    port,
    certificate: certificates,
    answer(request, response) {
      const { method, path, query, headers, body } = request;
      if (hubs.isFor(path)) return hubs.answer(request, response, signedIn(request)?.id);
      const call = { query, headers, origin: standIn.origin, modelsUrl, hubs, agentTurns, paymentLink };
      return inServiceFrame(() => {
        const open = openRoutes(method, path);
        if (open) return open.route({ ...call, parameters: open.parameters }, body as never);
        const account = signedIn(request);
        if (!account) return emptyReply(401);
        const found = path.startsWith(REST_BASE) && restRoutes(method, path.slice(REST_BASE.length));
        if (!found) throw new ServiceError(404, 'App:NotFound', `${method} ${path} is not known.`);
        return found.route({ ...call, parameters: found.parameters, account }, body as never);
      });
    },
  });
  const relay = new Relay({ accountOf: (token) => tokens.verify(token), ...options.relay });
  const machineLinks = new MachineLinks(hubs, accountOf);
  standIn.server.on('upgrade', (request, socket, head) => {
    const { pathname } = new URL(request.url ?? '/', 'http://localhost');
    const taker = [relay, machineLinks].find(({ isFor }) => isFor(pathname)) ?? hubs;
    taker.accept(request, socket, head);
  });

  const paymentLink: ServiceCall['paymentLink'] = (payment) => standIn.origin + payments.pathFor(payment);

  return {
    ...standIn,
    certificateAuthority: certificates?.authority ?? '',
    accountOf,
    furnish,
    shareWorkspace: (email, otherEmail) => people.shareWorkspace(email, otherEmail),
    signIn: (email) => tokens.signIn(email),
    endSessions: (email) => tokens.revoke(email),
    push: (...event) => hubs.push(...event),
    hubs,
    relay,
    release,
    stop() {
      agentTurns.stop();
      for (const goHome of colleagues) goHome();
      hubs.stop();
      relay.stop();
      return standIn.stop();
    },
  };
}

function routeTable<Call>(routes: Routes<Call>) {
  const table = Object.entries(routes).map(([pattern, route]) => ({ fits: routeMatcher(pattern), route }));
  return (method: string, path: string) => {
    for (const { fits, route } of table) {
      const parameters = fits(method, path);
      if (parameters) return { route, parameters };
    }
    return undefined;
  };
}

async function inServiceFrame(answer: () => unknown): Promise<Reply> {
  try {
    const value = await answer();
    if (value === undefined) return emptyReply();
    return isReply(value) ? value : jsonReply(200, value);
  } catch (error) {
    if (!(error instanceof ServiceError)) throw error;
    const { status, code, message, data } = error;
    return refusalReply(status, code, message, data);
  }
}

const isReply = (value: unknown): value is Reply =>
  typeof value === 'object' && value !== null && 'status' in value && 'headers' in value && 'body' in value;

const updateFor = (currentVersion: string, { latestVersion = currentVersion, ...release }: Release) => ({
  hasUpdate: latestVersion !== currentVersion,
  isMandatory: false,
  mandatoryMessage: null,
  latestVersion,
  currentVersion,
  releaseNotes: '',
  downloadUrl: '',
  fileName: '',
  fileSize: 0,
  fileHashSha256: null,
  fileHashSha512: null,
  publishedAt: new Date().toISOString(),
  ...release,
});
