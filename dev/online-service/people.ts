import { addMember, openChannel } from './channel-members.ts';
import { type Account, createAccount } from './records/account.ts';
import { stableId } from './records/ids.ts';
import {
  createDirectChannel,
  createWorkspace,
  mainAgentOf,
  personAsMember,
  type Workspace,
} from './records/workspace.ts';
import type { Teller } from './telling.ts';

/** Where everybody has an address: who shares one does not share a workspace. */
const PUBLIC_DOMAINS = new Set(
  ['gmail', 'googlemail', 'outlook', 'hotmail', 'live', 'yahoo', 'icloud', 'proton', 'qq', '163', '126', 'example']
    .map((name) => `${name}.com`)
    .concat('proton.me', 'wechat.example.com'),
);

/** Everybody who has ever come, and who works with whom. */
export class People {
  readonly #hubs: Teller;
  readonly #shareDomains: boolean;
  readonly #accounts = new Map<string, Account>();
  readonly #workspaces = new Map<string, Workspace>();

  constructor(hubs: Teller, { shareDomains }: { shareDomains: boolean }) {
    this.#hubs = hubs;
    this.#shareDomains = shareDomains;
  }

  get all(): Account[] {
    return [...this.#accounts.values()];
  }

  get workspaces(): Workspace[] {
    return [...this.#workspaces.values()];
  }

  byId = (id: string): Account | undefined => this.all.find((account) => account.id === id);

  accountOf(email: string): Account {
    const known = this.#accounts.get(email);
    if (known) return known;
    const domain = email.split('@')[1] ?? '';
    const key = this.#shareDomains && !PUBLIC_DOMAINS.has(domain) ? domain : email;
    const workspace = this.#workspaces.get(key) ?? createWorkspace(key);
    this.#workspaces.set(key, workspace);
    const account = createAccount(email, workspace);
    this.#accounts.set(email, account);
    this.#join(workspace, account);
    return account;
  }

  knows = (email: string): boolean => this.#accounts.has(email);

  /** Somebody else in the same workspace, who has no address that could be anybody's. */
  colleagueOf(email: string): Account {
    const colleague = this.accountOf(`noor+${stableId(email).slice(0, 8)}@example.com`);
    colleague.profile.displayName = 'Noor';
    this.shareWorkspace(email, colleague.profile.email);
    return colleague;
  }

  /** The second leaves his own workspace for that of the first. */
  shareWorkspace(email: string, otherEmail: string): Workspace {
    const { workspace } = this.accountOf(email);
    const other = this.accountOf(otherEmail);
    if (other.workspace === workspace) return workspace;
    other.workspace.people = other.workspace.people.filter((account) => account !== other);
    other.workspace = workspace;
    this.#join(workspace, other);
    return workspace;
  }

  /** Somebody new is in every group and talks with the main agent. The first one owns it all. */
  #join(workspace: Workspace, account: Account): void {
    const role = workspace.people.length === 0 ? 'owner' : 'member';
    workspace.people.push(account);
    for (const channel of workspace.channels)
      if (channel.type !== 'dm') addMember(this.#hubs, channel, { ...personAsMember(account), role });
    const agent = mainAgentOf(workspace);
    if (agent) openChannel(this.#hubs, workspace.channels, createDirectChannel(account, agent));
  }
}
