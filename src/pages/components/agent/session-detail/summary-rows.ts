/** The rows of the session's summary: its files, its work, and what it can use. */
import type {
  SessionActivitySummary,
  SessionCapabilitySummary,
  SessionGitSummary,
} from '#shared-types/local-cli-chat/codecs.ts';
import { skinIconAssets, type SkinIconAsset } from '#pages/assets/icons/index.ts';
import type { DetailLoadState } from '#pages/local-cli-chat/index.ts';
import { useTranslation } from '#pages/messages/locale.ts';

const { t } = useTranslation();

export type LoadStatus = DetailLoadState<unknown>['status'];
export type SessionDetailPane = 'plan' | 'subagents' | 'background_tasks' | 'skills' | 'mcp' | 'plugins';
export type SectionStatuses = Readonly<Partial<Record<'skills' | 'mcp' | 'plugins', LoadStatus>>>;

export interface SummaryRow {
  readonly key: string;
  readonly label: string;
  readonly icon: SkinIconAsset;
  readonly text?: string;
  /** What came, and what went. */
  readonly figures?: readonly [string, string];
  /** What the row opens. */
  readonly pane?: SessionDetailPane;
  readonly count?: number;
  readonly progress?: { readonly completed: number; readonly total: number; readonly text: string };
}

// ---- Environment ----

export function environmentRows(
  git: SessionGitSummary | undefined,
  codeChanges: { readonly added: number; readonly removed: number } | undefined,
): SummaryRow[] {
  if (!git || git.state === 'not_git') return [];
  const branch = {
    key: 'branch',
    label: t('localCliChat.sessionSummary.currentBranch'),
    icon: skinIconAssets.gitMerge,
  };
  if (git.historicalBranchFallback) {
    const text = t('localCliChat.sessionSummary.historicalBranch', { branch: git.historicalBranchFallback });
    return [{ ...branch, text }];
  }
  if (git.state !== 'ready') return [];
  const { codeAdded = codeChanges?.added ?? 0, codeRemoved = codeChanges?.removed ?? 0 } = git;
  return [
    {
      key: 'difference',
      label: t('localCliChat.sessionSummary.commitDifference'),
      icon: skinIconAssets.gitChange,
      figures: [`+${codeAdded}`, `-${codeRemoved}`],
    },
    {
      ...branch,
      text:
        git.branch ?? (git.detachedCommit && t('localCliChat.sessionSummary.detached', { commit: git.detachedCommit })),
    },
    {
      key: 'upstream',
      label: t('localCliChat.sessionSummary.upstream'),
      icon: skinIconAssets.gitDatabase,
      text: git.upstream ?? t('localCliChat.sessionSummary.noUpstream'),
    },
    {
      key: 'relation',
      label: t('localCliChat.sessionSummary.branchRelation'),
      icon: skinIconAssets.gitCommit,
      ...relation(git),
    },
  ];
}

/** Without an upstream there is nothing to compare with. */
function relation({ upstream, ahead = 0, behind = 0 }: SessionGitSummary): Pick<SummaryRow, 'text' | 'figures'> {
  if (upstream === undefined) return none();
  if (ahead === 0 && behind === 0) return { text: t('localCliChat.sessionSummary.upToDate') };
  return { figures: [`+${ahead}`, `-${behind}`] };
}

// ---- Work ----

const none = (): Pick<SummaryRow, 'text'> => ({ text: t('localCliChat.sessionSummary.none') });

export function workRows(summary: SessionActivitySummary | undefined): SummaryRow[] {
  const { plan, subagents = [], backgroundTasks = [] } = summary ?? {};
  const running = subagents.filter(({ status }) => status === 'running').length;
  const pending = backgroundTasks.filter(({ status }) => status === 'running' || status === 'scheduled').length;
  return [
    {
      key: 'plan',
      label: t('localCliChat.sessionSummary.plan'),
      icon: skinIconAssets.flagFly,
      ...(plan?.totalCount ? { pane: 'plan', progress: planProgress(plan) } : none()),
    },
    {
      key: 'subagents',
      label: t('localCliChat.sessionSummary.subagents'),
      icon: skinIconAssets.subAgent,
      ...(subagents.length > 0 ? { pane: 'subagents', count: running } : none()),
    },
    {
      key: 'background_tasks',
      label: t('localCliChat.sessionSummary.backgroundTasks'),
      icon: skinIconAssets.subTask,
      ...(backgroundTasks.length > 0 ? { pane: 'background_tasks', count: pending } : none()),
    },
  ];
}

function planProgress({ steps, completedCount: completed, totalCount: total }: SessionActivitySummary['plan']) {
  const isRunning = completed < total && steps.some(({ status }) => status === 'in_progress');
  const key = isRunning ? 'planProgressRunning' : 'planProgress';
  return { completed, total, text: t(`localCliChat.sessionSummary.${key}`, { completed, total }) };
}

// ---- Context ----

export function contextRows(
  capabilities: SessionCapabilitySummary | undefined,
  statusOf: (section: keyof SectionStatuses) => LoadStatus,
): SummaryRow[] {
  const sections = [
    ['skills', skinIconAssets.infoTools, capabilities?.skills.availableCount],
    ['mcp', skinIconAssets.infoMcp, capabilities?.mcp.entries.length],
    ['plugins', skinIconAssets.infoPlug, capabilities?.plugins.availableCount],
  ] as const;
  return sections.map(([section, icon, count]) => {
    const isKnown = statusOf(section) === 'ready' && capabilities?.sectionStates?.[section] !== 'unavailable';
    return {
      key: section,
      label: t(`localCliChat.sessionSummary.${section}`),
      icon,
      ...(isKnown && count ? { pane: section, count } : none()),
    };
  });
}
