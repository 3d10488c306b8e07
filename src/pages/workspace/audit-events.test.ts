/*
 * Checks the CSV export, the filters and the grouping by day on events built in memory. The helper
 * `event` fills in a complete event, so a test names only the fields it is about. `everything` is
 * the filter that lets each event through, and a test overrides single parts of it.
 */
import { expect, it } from 'vitest';
import { auditCsv, filterEvents, groupByDay, type AuditEvent } from './audit-events.ts';

const event = (fields: Partial<AuditEvent>): AuditEvent => ({
  id: '',
  timestamp: '2026-06-03T11:02:41Z',
  actorName: 'Ann',
  actorType: 'human',
  action: 'sent',
  category: 'message',
  targetType: 'channel',
  targetName: 'Launch',
  ...fields,
});
const everything = { actors: [], actions: [], targets: [], days: undefined, search: '' };

it.each([
  ['Wrote a letter', 'Wrote a letter'],
  ['a, "b"\nc', '"a, ""b""\nc"'],
  ['one\rtwo', '"one\rtwo"'],
  ['=1+1', "'=1+1"],
  ['@SUM(A1,A2)', `"'@SUM(A1,A2)"`],
  ['+49 30', "'+49 30"],
  ['1 - 1 = 0', '1 - 1 = 0'],
  [undefined, ''],
  [null, ''],
])('%j becomes the field %j', (description, field) => {
  // Splits only at the line break after the heading, so a line break inside a quoted field stays
  // in its line. A plain split would tear the second case apart.
  const [, ...lines] = auditCsv([event({ description })]).split(/(?<=Description)\n/);
  expect(lines).toEqual([`2026-06-03T11:02:41Z,Ann,sent,channel:Launch,${field}`]);
});

it('a file holds 10,000 events and ends with the last one', () => {
  // 12,000 events go in; one heading and 10,000 events come out, which makes 10,001 lines.
  const lines = auditCsv(Array.from({ length: 12_000 }, () => event({}))).split('\n');
  expect([lines.length, lines[0]]).toEqual([10_001, 'Time,Actor,Action,Target,Description']);
  // A line break at the end of the file would make this last line empty.
  expect(lines.at(-1)).toMatch(/^2026/);
});

it('the filters hold together, and a day reaches to the first moment of the next', () => {
  const today = new Date(2026, 5, 3);
  // The parts are read as local time and the month counts from 0, so 5 is June. That keeps the
  // test independent of the time zone it runs in.
  const at = (...time: [number, number, number, number?]) => event({ timestamp: new Date(...time).toISOString() });
  const events = [at(2026, 5, 4), at(2026, 5, 4, 1), at(2026, 5, 3), at(2026, 5, 2, 23), event({ timestamp: 'soon' })];
  const found = (filters: object) =>
    filterEvents(events, { ...everything, ...filters }).map((one) => events.indexOf(one));
  // Midnight of 4 June still belongs to 3 June, one hour later does not. The timestamp "soon" is
  // no time and passes the range.
  expect(found({ days: [today, today] })).toEqual([0, 2, 4]);
  expect(found({ search: 'LAUNCH', actors: ['Ann', 'Bob'], actions: ['sent'], targets: ['channel'] })).toHaveLength(5);
  expect(found({ search: 'launch', targets: ['task'] })).toEqual([]);
  // Empty names must neither throw nor match, so the count stays at five.
  events.push(event({ actorName: null, targetName: null, description: null }));
  expect(found({ search: 'launch' })).toHaveLength(5);
});

it('events of one day that arrive apart stand in two groups', () => {
  const now = new Date(2026, 5, 3, 14, 30);
  // Negative minutes lie in the future: `ago(-5)` is 14:35 and reads "just now".
  const ago = (minutes: number) => event({ timestamp: new Date(now.getTime() - minutes * 60_000).toISOString() });
  const groups = groupByDay([ago(-5), ago(59), ago(24 * 60), ago(61)], now);
  const told = groups.map(({ label, entries }) => [label, ...entries.map(({ age }) => age)]);
  expect(told).toEqual([
    ['Today', 'just now', '59m ago'],
    ['Yesterday', '1d ago'],
    ['Today', '1h ago'],
  ]);
});
