/** `npm run bench -- [names]`: what our own pieces take beside something known, as ratios in one table. */
import type { Report } from './report.ts';

/**
 * Each entry imports its module when it is called, so a run with names does not load the benches
 * left out.
 */
const benches: Record<string, (report: Report) => unknown> = {
  codecs: async (report) => (await import('./codecs.ts')).benchCodecs(report),
  conversion: async (report) =>
    (await import('#main/local-cli-chat/adapters/unified/conversion.bench.ts')).benchConversion(report),
  reducer: async (report) => (await import('#main/local-cli-chat/runtime/reducer.bench.ts')).benchReducer(report),
  events: async (report) => (await import('./events.ts')).benchEvents(report),
  host: async (report) => (await import('./host.ts')).benchHost(report),
  history: async (report) => (await import('#main/local-cli-chat/history/history.bench.ts')).benchHistory(report),
  folder: async (report) =>
    (await import('#main/local-cli-chat/resources/working-directory.bench.ts')).benchWorkingDirectory(report),
  remote: async (report) => (await import('./remote-access.ts')).benchRemoteAccess(report),
  store: async (report) => (await import('#pages/local-cli-chat/store.bench.ts')).benchChatStore(report),
  window: async (report) => (await import('./window.ts')).benchWindow(report),
  markdown: async (report) => (await import('#dev/look/markdown/markdown.bench.ts')).benchMarkdown(report),
};

const chosen = process.argv.slice(2);
/**
 * Unknown names are gathered and refused before the first bench starts, so a slip in the last name
 * costs no long run.
 */
const unknown = chosen.filter((name) => !(name in benches));
if (unknown.length > 0)
  throw new Error(`No bench is called ${unknown.join()}. There are: ${Object.keys(benches).join()}`);

const rows: string[][] = [];
for (const [name, bench] of Object.entries(benches)) {
  // Without names everything runs. The order is that of the table above, whatever the order of the
  // names.
  if (chosen.length > 0 && !chosen.includes(name)) continue;
  console.error(`${name} …`);
  await bench((what, ratio, goal) => {
    // The ratio is compared before it is rounded: 1.004 against a goal of 1 prints as 1.00 with
    // OVER 1.00. A ratio equal to its goal still passes, and without a goal the column stays
    // empty.
    const verdict = goal === undefined ? '' : `${ratio <= goal ? 'of' : 'OVER'} ${goal.toFixed(2)}`;
    rows.push([name, ratio.toFixed(2), verdict, what]);
  });
}
// The table waits for the last bench. Progress goes to stderr, so stdout holds the table alone.
for (const [name = '', ratio = '', verdict = '', what] of rows) {
  console.log(`${name.padEnd(11)}${ratio.padStart(7)}  ${verdict.padEnd(10)}${what}`);
}
