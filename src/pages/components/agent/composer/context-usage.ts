/** How full the memory of an agent is, from what the agents tell of it. */
import type {
  ContextUsage,
  ContextUsageReport,
  RouteEvidence,
  UnifiedTurn,
} from '#shared-types/local-cli-chat/codecs.ts';
import type { LocaleCode } from '#pages/messages/locale.ts';

export interface ContextUsageDisplay {
  readonly usedTokens?: number;
  readonly totalTokens?: number;
  /** None for counts that are old or cannot be. */
  readonly percent?: number;
  /** What fills the memory, of agents that tell it: `data` may still be missing. */
  readonly details?: { readonly data?: ContextUsageReport };
}

const percentOf = (used: number | undefined, total: number | undefined): number | undefined =>
  used === undefined || !total ? undefined : (used / total) * 100;

/** Of a Claude Code session. A count above the window is believed only when the agent has just reported it. */
export function contextUsageDisplayOf(usage: ContextUsage | undefined): ContextUsageDisplay {
  const { count, report } = usage ?? {};
  const [usedTokens, totalTokens] = [count?.usedTokens, count?.windowTokens];
  const percent = count?.freshness === 'ready' ? percentOf(usedTokens, totalTokens) : undefined;
  const isReported = count?.source === 'native_report' && report?.freshness === 'ready';
  return {
    ...(usedTokens !== undefined && { usedTokens }),
    ...(totalTokens !== undefined && { totalTokens }),
    ...(percent !== undefined && (percent <= 100 || isReported) && { percent: Math.min(percent, 100) }),
    details: { ...(report?.data && { data: report.data }) },
  };
}

/** Of a Codex session, which tells it turn by turn: the newest count holds unless something has changed since. */
export function contextUsageFromTurns(
  turns: readonly UnifiedTurn[],
  applied: RouteEvidence | undefined,
  desired: RouteEvidence | undefined,
): ContextUsageDisplay {
  if (applied && desired && !isSameRoute(applied, desired)) return {};
  for (const turn of turns.toReversed()) {
    const { contextUsedTokens: usedTokens, contextWindowTokens } = turn.usage ?? {};
    const totalTokens =
      contextWindowTokens ?? (usedTokens === undefined ? undefined : applied?.maximumContextWindowTokens);
    if (turn.items.some(({ type }) => type === 'context_compaction')) return {};
    if (usedTokens !== undefined || totalTokens !== undefined) {
      const percent = percentOf(usedTokens, totalTokens);
      return percent !== undefined && ranOn(turn, applied) ? { usedTokens, totalTokens, percent } : {};
    }
    if (turn.origin !== 'local_command' && turn.status !== 'running') return {};
  }
  return {};
}

const isSameRoute = (a: RouteEvidence, b: RouteEvidence): boolean =>
  a.vendorType === b.vendorType &&
  a.supplierId === b.supplierId &&
  a.canonicalModelId === b.canonicalModelId &&
  a.maximumContextWindowTokens === b.maximumContextWindowTokens;

function ranOn({ turnRouteEvidence, actualModel }: UnifiedTurn, applied: RouteEvidence | undefined): boolean {
  if (!applied) return true;
  if (turnRouteEvidence) return isSameRoute(turnRouteEvidence, applied);
  const plain = (name: string): string => name.trim().toLowerCase();
  return !actualModel || plain(actualModel) === plain(applied.canonicalModelId);
}

/** Asked for with every word that streams in, and slow to make. */
const formats: Partial<Record<LocaleCode, Intl.NumberFormat>> = {};

/** As many digits as a small place holds. */
export function formatCompactTokenCount(count: number, locale: LocaleCode): string {
  const format = (formats[locale] ??= new Intl.NumberFormat(locale, { maximumFractionDigits: 1 }));
  return count < 1000 ? format.format(count) : `${format.format(count / 1000)}k`;
}
