/*
 * Counts calls per capability and keeps the state of the latest one. `begin` opens a call under
 * its tool use id, `settle` or `settleAll` closes it, and `summary` lists the groups by display
 * name. Each recorded change raises the revision of the counter that is passed in, by which a
 * caller can notice it.
 */
import type { CapabilityInvocation } from '#shared-types/local-cli-chat/activity.ts';
import type { ActivityCounter } from './activity-records.ts';
import { normalizeActivityText, TITLE } from './activity-values.ts';

interface Call {
  at?: string;
  status: NonNullable<CapabilityInvocation['lastStatus']>;
}

interface Group {
  capabilityKey: string;
  displayName: string;
  calls: number;
  latest: Call;
}

/** How often each skill, or each MCP server, was called. */
export class CapabilityInvocations {
  readonly #counter: ActivityCounter;
  readonly #groups = new Map<string, Group>();
  /**
   * Ids stay here after their call has settled, so a call that is read twice is counted once.
   */
  readonly #seen = new Set<string>();
  readonly #running = new Map<string, Call>();

  constructor(counter: ActivityCounter) {
    this.#counter = counter;
  }

  begin(toolUseId: string, key: string | undefined, name: string | undefined, at?: string): void {
    const capabilityKey = normalizeActivityText(key, TITLE);
    const displayName = normalizeActivityText(name, TITLE);
    if (!capabilityKey || !displayName || this.#seen.has(toolUseId)) return;
    this.#seen.add(toolUseId);
    const latest: Call = { at, status: 'running' };
    // The same object stands in `#running` and as `latest` in the group. `settle` therefore
    // changes the status that `summary` shows without looking for the group; with a copy here the
    // group would stay at `running`.
    this.#running.set(toolUseId, latest);
    const group = this.#groups.get(capabilityKey) ?? { capabilityKey, displayName, calls: 0, latest };
    this.#groups.set(capabilityKey, { ...group, calls: group.calls + 1, latest });
    this.#counter.revision++;
  }

  settle(toolUseId: string, hasFailed: boolean): void {
    const call = this.#running.get(toolUseId);
    if (!call) return;
    this.#running.delete(toolUseId);
    call.status = hasFailed ? 'failed' : 'completed';
    this.#counter.revision++;
  }

  settleAll(hasFailed: boolean): void {
    for (const toolUseId of this.#running.keys()) this.settle(toolUseId, hasFailed);
  }

  summary(): CapabilityInvocation[] {
    return [...this.#groups.values()]
      .sort((a, b) => a.displayName.localeCompare(b.displayName))
      .map(({ capabilityKey, displayName, calls, latest: { at, status } }) => ({
        capabilityKey,
        displayName,
        invocationCount: calls,
        ...(at && { lastInvokedAt: at }),
        lastStatus: status,
      }));
  }
}
