/*
 * Words for a memory file: its size, age, name and kind. The translation is taken once for the
 * module, and its locale is read at each call, so the texts follow a change of language.
 */
import { formatDateTime } from '#pages/kit/date-format.ts';
import { useTranslation, type MessageKey } from '#pages/messages/locale.ts';
import type { MemoryFile } from '#pages/workspace/memory-file.ts';

const { t, locale } = useTranslation();

const minute = 60_000;
const hour = 60 * minute;
const day = 24 * hour;
const units = ['B', 'KB', 'MB', 'GB'] as const;

const isChinese = (): boolean => locale.value === 'zh-Hans';

export function sizeText(bytes: number | null | undefined): string {
  if (!Number.isFinite(bytes) || bytes! <= 0) return t('agentDetails.memory.sizeUnknown');
  // Ten powers of two make one unit: 1536 has a logarithm of about 10.58, which gives power 1 and
  // "1.5 KB". The cap keeps larger sizes in GB.
  const power = Math.min(Math.floor(Math.log2(bytes!) / 10), units.length - 1);
  const number = new Intl.NumberFormat(locale.value, { maximumFractionDigits: power === 0 ? 0 : 1 });
  return `${number.format(bytes! / 1024 ** power)} ${units[power]}`;
}

function ageText(time: string | null | undefined): string {
  // A time ahead of this clock counts as just now. NaN passes through the maximum, so the check
  // below still finds it.
  const age = Math.max(0, Date.now() - Date.parse(time ?? ''));
  if (Number.isNaN(age)) return t('agentDetails.memory.unknownTime');
  const [count, short, long] =
    age < hour
      ? ([Math.max(1, Math.floor(age / minute)), 'm', '分钟'] as const)
      : age < day
        ? ([Math.floor(age / hour), 'h', '小时'] as const)
        : ([Math.floor(age / day), 'd', '天'] as const);
  return isChinese() ? `${count} ${long}前` : `${count}${short} ago`;
}

export const moment = (time: string): string => formatDateTime(time) || t('agentDetails.memory.unknownTime');

export const nameOf = ({ displayName, path }: MemoryFile): string => displayName || path;
export const metaOf = ({ size, lastModifiedAt }: MemoryFile): string =>
  t('agentDetails.memory.fileMeta', { size: sizeText(size), time: ageText(lastModifiedAt) });

const kinds: Readonly<Record<string, MessageKey>> = {
  memory: 'agentDetails.memory.kind.memory',
  note: 'agentDetails.memory.kind.note',
  summary: 'agentDetails.memory.kind.summary',
  other: 'agentDetails.memory.kind.other',
};
/**
 * An unlisted kind is shown as it came, and an empty one as "File".
 */
export const kindOf = ({ kind }: MemoryFile): string => (kinds[kind] ? t(kinds[kind]) : kind || 'File');
