import { watch, type ComputedRef } from 'vue';
import type { SessionListEntry } from '#shared-types/local-cli-chat/codecs.ts';
import type { Ticket } from '#app-shared/base/scope.ts';
import { accountTicket } from '#pages/kit/account-scope.ts';
import { recentSessions, sessionKeyOf, useLocalCliChatStore } from '#pages/local-cli-chat/index.ts';
import { RECENT, type createExpansion } from './expansion.ts';
import { selectorOf, type ProjectPresentation } from './project-presentation.ts';

const LISTS_AT_ONCE = 5;
const IN_USE_MS = 30 * 60_000;

interface Sidebar {
  readonly projects: ComputedRef<readonly ProjectPresentation[]>;
  readonly expansion: ReturnType<typeof createExpansion>;
  readonly activeSessionKey: ComputedRef<string | undefined>;
}

/**
 * Once after each sign-in, unfolds the list in which the user was last at work, unless he has unfolded one himself.
 */
export function expandWhatIsInUse({ projects, expansion, activeSessionKey }: Sidebar): void {
  const chat = useLocalCliChatStore();
  let lastPass: Ticket | undefined;

  const isReady = (): boolean =>
    chat.projectCatalog.status === 'ready' && ['ready', 'error'].includes(chat.sessionListFor(recentSessions).status);
  watch(isReady, (ready) => ready && void expandOnce(), { immediate: true });

  async function expandOnce(): Promise<void> {
    if (lastPass?.isCurrent) return;
    const account = (lastPass = accountTicket());
    const untouched = expansion.expanded.value;
    const isWanted = (): boolean => account.isCurrent && expansion.expanded.value === untouched;
    if (untouched.size > 0) return;

    const candidates = projects.value.filter(({ count }) => count > 0);
    for (let start = 0; start < candidates.length; start += LISTS_AT_ONCE) {
      await Promise.all(candidates.slice(start, start + LISTS_AT_ONCE).map(loadOnce));
      if (!isWanted()) return;
    }
    const key = listInUse();
    if (key !== undefined) expansion.expand(key);
  }

  async function loadOnce(project: ProjectPresentation): Promise<void> {
    const selector = selectorOf(project);
    if (['idle', 'error'].includes(chat.sessionListFor(selector).status)) await chat.loadSessions(selector);
  }

  function listInUse(): string | undefined {
    const lists = [
      { key: RECENT, index: -1, sessions: chat.sessionListFor(recentSessions).items },
      ...projects.value.map((project, index) => ({
        key: `active:${project.groupKey}`,
        index,
        sessions: chat.sessionListFor(selectorOf(project)).items,
      })),
    ];
    const holdsActive = lists
      .toSorted((a, b) => Number(a.key === RECENT) - Number(b.key === RECENT))
      .find(({ sessions }) => sessions.some(({ session }) => sessionKeyOf(session) === activeSessionKey.value));
    const now = Date.now();
    const latest = lists
      .map((list) => ({ ...list, time: Math.max(...list.sessions.map(timeOf).filter((time) => time <= now)) }))
      .filter(({ time }) => time >= now - IN_USE_MS)
      .toSorted((a, b) => b.time - a.time)[0];
    const chosen = holdsActive ?? latest;
    if (chosen) expansion.showProject(chosen.index);
    return chosen?.key;
  }
}

const timeOf = ({ updatedAt }: SessionListEntry): number => Date.parse(updatedAt ?? '');
