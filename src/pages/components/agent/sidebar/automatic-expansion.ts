import { watch, type ComputedRef } from 'vue';
import type { SessionListEntry } from '#shared-types/local-cli-chat/codecs.ts';
import type { Ticket } from '#app-shared/base/scope.ts';
import { accountTicket } from '#pages/kit/account-scope.ts';
import { recentSessions, sessionKeyOf, useLocalCliChatStore } from '#pages/local-cli-chat/index.ts';
import { expansion, RECENT } from './expansion.ts';
import { selectorOf, type ProjectPresentation } from './project-presentation.ts';

const LISTS_AT_ONCE = 5;
const IN_USE_MS = 30 * 60_000;

interface Sidebar {
  readonly projects: ComputedRef<readonly ProjectPresentation[]>;
  readonly activeSessionKey: ComputedRef<string | undefined>;
}

interface List {
  readonly key: string;
  /** Among the projects. */
  readonly index: number;
  readonly sessions: readonly SessionListEntry[];
}

/**
 * Once after each sign-in, unfolds the list in which the user was last at work, unless he has unfolded one himself. Later
 * a chat that was opened from elsewhere, such as one that is made of an answer, unfolds its own.
 */
export function expandWhatIsInUse({ projects, activeSessionKey }: Sidebar): void {
  const chat = useLocalCliChatStore();
  let lastPass: Ticket | undefined;

  const isReady = (): boolean =>
    chat.projectCatalog.status === 'ready' && ['ready', 'error'].includes(chat.sessionListFor(recentSessions).status);
  watch(isReady, (ready) => ready && void expandOnce(), { immediate: true });
  watch(
    activeSessionKey,
    (key) => {
      const isPinned = chat.pinnedSessions.sessions.some(({ session }) => sessionKeyOf(session) === key);
      const holding = isPinned ? [] : listsWithActive();
      if (!holding.some((list) => expansion.expanded.value.has(list.key))) show(holding[0]);
    },
    { immediate: true },
  );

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
    show(listsWithActive()[0] ?? listInUse());
  }

  function show(list: List | undefined): void {
    if (!list) return;
    expansion.showProject(list.index);
    expansion.expand(list.key);
  }

  /** Also when another reading, begun before or meanwhile, is the one that counts. */
  async function loadOnce(project: ProjectPresentation): Promise<void> {
    const selector = selectorOf(project);
    const status = () => chat.sessionListFor(selector).status;
    if (['idle', 'error'].includes(status())) await chat.loadSessions(selector);
    if (status() !== 'loading') return;
    await new Promise((resolve) => watch(() => status() === 'loading', resolve, { once: true }));
  }

  function lists(): List[] {
    const ofProjects = projects.value.map((project, index) => ({
      key: `active:${project.groupKey}`,
      index,
      sessions: chat.sessionListFor(selectorOf(project)).items,
    }));
    return [...ofProjects, { key: RECENT, index: -1, sessions: chat.sessionListFor(recentSessions).items }];
  }

  function listsWithActive(): List[] {
    const key = activeSessionKey.value;
    return lists().filter(({ sessions }) => sessions.some(({ session }) => sessionKeyOf(session) === key));
  }

  function listInUse(): List | undefined {
    const now = Date.now();
    return lists()
      .map((list) => ({ ...list, time: Math.max(...list.sessions.map(timeOf).filter((time) => time <= now)) }))
      .filter(({ time }) => time >= now - IN_USE_MS)
      .toSorted((a, b) => b.time - a.time)[0];
  }
}

const timeOf = ({ updatedAt }: SessionListEntry): number => Date.parse(updatedAt ?? '');
