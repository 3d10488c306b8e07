/** What the service may leave out, or send as nothing: it counts as an empty text. */
type Words = string | null;

/** What the service tells of the things that agents and people have done. */
export interface AuditEvent {
  readonly id: string;
  readonly timestamp: string;
  readonly actorName?: Words;
  readonly actorType: string;
  readonly action: string;
  readonly category: string;
  readonly targetType: string;
  readonly targetName?: Words;
  readonly description?: Words;
  readonly meta?: Words;
  readonly context?: Readonly<Record<string, unknown>>;
  readonly changes?: Readonly<Record<string, { readonly before: unknown; readonly after: unknown }>>;
  readonly metadata?: unknown;
  readonly sourceMessageId?: string;
}

/**
 * An empty list sets no limit, and neither does an empty search. `days` must hold the local
 * midnight of its first and last day, because the filter adds a whole day to the last one.
 */
export interface AuditFilters {
  readonly actors: readonly string[];
  readonly actions: readonly string[];
  readonly targets: readonly string[];
  readonly days: readonly [first: Date, last: Date] | undefined;
  readonly search: string;
}

const minute = 60_000;
const hour = 60 * minute;
const day = 24 * hour;

export function filterEvents(events: readonly AuditEvent[], filters: AuditFilters): readonly AuditEvent[] {
  const search = filters.search.toLowerCase();
  const start = filters.days?.[0].getTime() ?? -Infinity;
  // With 3 June 00:00 as the last day the range ends at 4 June 00:00, that moment included.
  // Without days it stays Infinity.
  const end = (filters.days?.[1].getTime() ?? Infinity) + day;
  // A missing name is compared as an empty text, so it fails as soon as actual names are chosen.
  const isAmong = (chosen: readonly string[], value?: Words): boolean =>
    chosen.length === 0 || chosen.includes(value ?? '');
  return events.filter(({ timestamp, actorName, action, targetType, targetName, description }) => {
    // An unreadable timestamp gives NaN, for which both comparisons below are false. The range is
    // therefore tested in the negative: such an event stays in the list instead of vanishing.
    const time = Date.parse(timestamp);
    return (
      isAmong(filters.actors, actorName) &&
      isAmong(filters.actions, action) &&
      isAmong(filters.targets, targetType) &&
      !(time < start || time > end) &&
      [description, actorName, targetName].some((text) => (text ?? '').toLowerCase().includes(search))
    );
  });
}

/**
 * For an event whose timestamp cannot be read, the label is that raw timestamp, and time and age
 * are empty.
 */
export interface AuditDay {
  readonly label: string;
  readonly entries: readonly { readonly event: AuditEvent; readonly time: string; readonly age: string }[];
}

/** One group for each run of events of the same day. */
export function groupByDay(events: readonly AuditEvent[], now = new Date()): readonly AuditDay[] {
  const clock = new Intl.DateTimeFormat(undefined, { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' });
  const calendar = new Intl.DateTimeFormat();
  // Day 0 of a month is the last day of the one before, so on 1 June this gives 31 May.
  const yesterday = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1).toDateString();
  const groups: { label: string; entries: AuditDay['entries'][number][] }[] = [];
  for (const event of events) {
    const date = new Date(event.timestamp);
    // Formatting an invalid date would throw a RangeError, so each use of a formatter depends on
    // this.
    const isTime = !Number.isNaN(date.getTime());
    let label = isTime ? calendar.format(date) : event.timestamp;
    if (date.toDateString() === now.toDateString()) label = 'Today';
    else if (date.toDateString() === yesterday) label = 'Yesterday';
    // Only the last group is compared, so the order of the events is kept: Today, Yesterday, Today
    // gives three groups. For the first event there is no group yet, and one is opened.
    if (groups.at(-1)?.label !== label) groups.push({ label, entries: [] });
    const entry = {
      event,
      time: isTime ? clock.format(date) : '',
      age: isTime ? ageText(Number(now) - Number(date)) : '',
    };
    groups.at(-1)!.entries.push(entry);
  }
  return groups;
}

/**
 * Rounds down to the largest full unit: 59 minutes give "59m ago", 61 give "1h ago" and 47 hours
 * "1d ago". An age below zero, from a clock that runs behind, counts as "just now".
 */
function ageText(age: number): string {
  if (age < minute) return 'just now';
  if (age < hour) return `${Math.floor(age / minute)}m ago`;
  if (age < day) return `${Math.floor(age / hour)}h ago`;
  return `${Math.floor(age / day)}d ago`;
}

const longestExport = 10_000;

export function auditCsv(events: readonly AuditEvent[]): string {
  // Cuts before anything is formatted: the first 10,000 events in the given order are kept, and
  // the heading is not counted among them.
  const lines = events
    .slice(0, longestExport)
    .map(({ timestamp, actorName, action, targetType, targetName, description }) =>
      [timestamp, ...[actorName, action, `${targetType}:${targetName ?? ''}`, description].map(csvField)].join(','),
    );
  return ['Time,Actor,Action,Target,Description', ...lines].join('\n');
}

/** A spreadsheet would run a text that begins like a formula; behind an apostrophe it stays text. */
function csvField(words?: Words): string {
  const text = words ?? '';
  const harmless = /^[=+\-@\t\r\n]/.test(text) ? `'${text}` : text;
  return /[",\r\n]/.test(harmless) ? `"${harmless.replaceAll('"', '""')}"` : harmless;
}
