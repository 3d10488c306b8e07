/*
 * Works out who is in a group, who could be, and how a changed selection is carried out.
 * Membership records are joined with agent records by id, and both lists put required members
 * ahead of others of their kind. A selection dialog starts from the candidates and their baseline;
 * computeMembershipChanges then reduces what was staged and touched to additions and removals, and
 * applyMembershipChanges makes them through functions it is handed. Nothing is kept between calls.
 */
import type { ChannelMember } from '#pages/messaging/records.ts';
import { compareTimes } from '#pages/messaging/service-time.ts';
import type { CloudAgent, Placement } from '#pages/workspace/records.ts';
import type { WorkspaceMachine } from '#pages/workspace/workspace-api.ts';

/** One line of a group's members. */
export interface GroupMemberRow {
  readonly id: string;
  readonly memberType: ChannelMember['memberType'];
  readonly role: string;
  readonly name: string;
  readonly avatarUrl?: string | null;
  readonly defaultAvatarType?: number | null;
  readonly description?: string | null;
  readonly isCurrentUser: boolean;
  readonly isMain: boolean;
  /** The group cannot do without this member. */
  readonly isFixed: boolean;
  /**
   * People are always alive here; an agent's status has gone through normalizePlacementStatus.
   */
  readonly status: Placement['placementStatus'];
  /**
   * Set in the current user's own row alone, and there only for an owner with an active machine.
   */
  readonly machineName?: string;
  readonly machineOs?: string;
  readonly vendorType?: CloudAgent['vendorType'];
  readonly workStatus?: CloudAgent['workStatus'];
}

/**
 * What the membership records cannot tell: who is looking, and which words stand in where a name
 * is missing.
 */
export interface MemberContext {
  readonly currentUserId: string | null;
  readonly currentUserName: string;
  readonly currentUserAvatarUrl?: string | null;
  readonly humanDescription: string;
  readonly unknownHumanName: string;
  readonly unknownAgentName: string;
}

/** An agent that is or may become a member. */
export interface AgentCandidate extends Partial<
  Pick<
    CloudAgent,
    'avatarUrl' | 'defaultAvatarType' | 'description' | 'archiveStatus' | 'vendorType' | 'placementStatus'
  >
> {
  readonly id: string;
  readonly name: string;
  /**
   * An agent that has not joined gets the role member.
   */
  readonly role: string;
  readonly isMain: boolean;
  readonly isFixed: boolean;
  readonly isCurrentMember: boolean;
  readonly workStatus?: CloudAgent['workStatus'];
}

export interface MembershipChanges {
  readonly toAdd: readonly string[];
  readonly toRemove: readonly string[];
}

/**
 * Required are the human owner and an agent with the role admin. A human admin is not, nor is an
 * agent called owner.
 */
export const isRequiredGroupMember = ({ memberType, role }: Pick<ChannelMember, 'memberType' | 'role'>): boolean =>
  memberType === 'human' ? role === 'owner' : memberType === 'agent' && role === 'admin';

const shownStatuses: readonly string[] = ['placed', 'spawning', 'alive', 'killing', 'gone'];
/**
 * Anything outside the list, null and undefined included, becomes placed: standby is shown as
 * placed, killing stays as it is.
 */
export const normalizePlacementStatus = (status: string | null | undefined): Placement['placementStatus'] =>
  shownStatuses.includes(status ?? '') ? (status as Placement['placementStatus']) : 'placed';

export function buildGroupMemberRows(
  members: readonly ChannelMember[],
  agents: readonly CloudAgent[],
  machines: readonly WorkspaceMachine[],
  context: MemberContext,
): GroupMemberRow[] {
  const known = new Map(agents.map((agent) => [agent.id, agent]));

  // An empty memberName counts as missing, like an absent one. The avatar is known for the current
  // user alone.
  function personRow({ memberId: id, memberName, role }: ChannelMember) {
    const isCurrentUser = id === context.currentUserId;
    const machine = isCurrentUser && role === 'owner' ? ownerMachineOf(machines, id) : undefined;
    return {
      name: memberName || (isCurrentUser ? context.currentUserName : context.unknownHumanName),
      avatarUrl: isCurrentUser ? context.currentUserAvatarUrl : undefined,
      description: context.humanDescription,
      isCurrentUser,
      isMain: false,
      status: 'alive',
      machineName: machine?.machineName,
      machineOs: machine?.os,
    } as const;
  }

  // The agent's own record goes before the membership, whose name may be older. An agent without a
  // record still gets a row, from memberName and agentStatus.
  function agentRow({ memberId, memberName, agentStatus }: ChannelMember) {
    const agent = known.get(memberId);
    return {
      name: agent?.name || memberName || context.unknownAgentName,
      avatarUrl: agent?.avatarUrl,
      defaultAvatarType: agent?.defaultAvatarType,
      description: agent?.description,
      isCurrentUser: false,
      isMain: agent?.isMain ?? false,
      status: normalizePlacementStatus(agent?.placementStatus ?? agentStatus),
      vendorType: agent?.vendorType,
      workStatus: agent?.workStatus,
    };
  }

  // Members of any other type are dropped, so that the choice below between two kinds is complete.
  const rows = members
    .filter(({ memberType }) => memberType === 'human' || memberType === 'agent')
    .map((member): GroupMemberRow => {
      const { memberId: id, memberType, role } = member;
      const shown = memberType === 'human' ? personRow(member) : agentRow(member);
      return { id, memberType, role, isFixed: isRequiredGroupMember(member), ...shown };
    });
  // People come before agents, then the required, then the main agent, then by name. Each
  // comparison decides only when those before it gave 0.
  return rows.toSorted(
    (a, b) =>
      first(a.memberType === 'human', b.memberType === 'human') ||
      first(a.isFixed, b.isFixed) ||
      first(a.isMain, b.isMain) ||
      byName(a, b),
  );
}

/** The one that the user has linked last. */
export const ownerMachineOf = (machines: readonly WorkspaceMachine[], userId: string): WorkspaceMachine | undefined =>
  machines
    .filter(({ isActive, ownerUserId }) => isActive && ownerUserId === userId)
    .toSorted((a, b) => compareTimes(b.associatedAt, a.associatedAt))[0];

export function buildAgentCandidates(
  agents: readonly CloudAgent[],
  members: readonly ChannelMember[],
  unknownAgentName: string,
) {
  const known = new Map(agents.map((agent) => [agent.id, agent]));
  // Keeps the order in which the members came, which is also the order of the baseline ids
  // returned below.
  const joined = new Map(
    members.filter(({ memberType }) => memberType === 'agent').map((member) => [member.memberId, member]),
  );
  const active = agents.filter(({ archiveStatus }) => archiveStatus !== 'archived').map(({ id }) => id);
  // The set joins both sources without duplicates. With writer, lead and idle active and writer,
  // gone and lead joined, the ids are writer, lead, idle, gone. An archived agent that is a member
  // comes back in through the joined ones.
  const candidates = Array.from(new Set([...active, ...joined.keys()]), (id): AgentCandidate => {
    const [agent, member] = [known.get(id), joined.get(id)];
    // Either side may be missing: a member without an agent record, or an agent that has not
    // joined. At least one is there, since the id came from one of the two maps.
    return {
      id,
      name: agent?.name || member?.memberName || unknownAgentName,
      avatarUrl: agent?.avatarUrl,
      defaultAvatarType: agent?.defaultAvatarType,
      description: agent?.description,
      role: member?.role ?? 'member',
      isMain: agent?.isMain ?? false,
      isFixed: member !== undefined && isRequiredGroupMember(member),
      isCurrentMember: member !== undefined,
      archiveStatus: agent?.archiveStatus,
      vendorType: agent?.vendorType,
      placementStatus: agent?.placementStatus,
      workStatus: agent?.workStatus,
    };
  });
  return {
    agents: candidates.toSorted(
      (a, b) =>
        first(a.isFixed, b.isFixed) ||
        first(a.isCurrentMember, b.isCurrentMember) ||
        first(a.isMain, b.isMain) ||
        byName(a, b),
    ),
    baselineSelectedIds: [...joined.keys()],
    fixedAgentIds: [...joined.values()].filter(isRequiredGroupMember).map(({ memberId }) => memberId),
  };
}

/** Only what the user has touched changes, and only when it did not end where it began. */
export function computeMembershipChanges(
  baselineIds: readonly string[],
  stagedIds: readonly string[],
  touchedIds: readonly string[],
  fixedIds: readonly string[],
): MembershipChanges {
  const [baseline, staged, fixed] = [new Set(baselineIds), new Set(stagedIds), new Set(fixedIds)];
  // A repeated touch counts once, or the same agent would be added twice. The order of first touch
  // is kept and becomes the order of the calls.
  const touched = [...new Set(touchedIds)];
  // With the baseline a and b, staged b and c, and all three touched, c is added and a removed. A
  // fixed member is never removed, even when it is no longer staged.
  return {
    toAdd: touched.filter((id) => staged.has(id) && !baseline.has(id)),
    toRemove: touched.filter((id) => baseline.has(id) && !staged.has(id) && !fixed.has(id)),
  };
}

/** One after the other, up to the first that fails. Answers whether all are made. */
export async function applyMembershipChanges(
  { toAdd, toRemove }: MembershipChanges,
  {
    add,
    remove,
    refresh,
  }: Record<'add' | 'remove', (id: string) => Promise<unknown>> & { refresh(): Promise<unknown> },
): Promise<boolean> {
  try {
    // Additions all come before removals, and each call waits for the one before. A failure
    // therefore leaves the changes already made in place and skips the rest.
    for (const id of toAdd) await add(id);
    for (const id of toRemove) await remove(id);
    return true;
  } catch {
    // Some changes may have been made, so the caller's view is brought up to date. A failure of
    // the refresh itself is swallowed, since the answer is false either way.
    await refresh().catch(() => {});
    return false;
  }
}

/**
 * Negative when only a is true, which sorts a ahead; 0 when both are alike, which hands over to
 * the next comparison.
 */
const first = (a: boolean, b: boolean): number => Number(b) - Number(a);
/**
 * The id decides between equal names, so that namesakes keep a fixed order.
 */
const byName = (a: { id: string; name: string }, b: { id: string; name: string }): number =>
  a.name.localeCompare(b.name) || a.id.localeCompare(b.id);
