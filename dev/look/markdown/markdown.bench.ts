import type { Page } from 'playwright-core';
import { withMarkdownPage } from './open-page.ts';
import { sample } from './sample.ts';

const LENGTH = 100_000;
/** At 200 increments a second. */
const INCREMENT = 50;
const LONG_FRAME_MS = 50;
const texts = {
  markdown: sample.repeat(Math.ceil(LENGTH / sample.length)),
  'a single list': '- The export job **starts twice** when a lease runs out: see `renewLease`.\n'.repeat(LENGTH / 70),
  'a single table': `| Run | What |\n| --- | --- |\n${'| Monday | The job **starts twice**: see `renewLease` |\n'.repeat(LENGTH / 50)}`,
};

/** What a reader sees while a long answer streams in. On a busy computer only the latter figures say something of us. */
export async function benchMarkdown(report: (what: string, ratio: number, goal?: number) => void): Promise<void> {
  await withMarkdownPage(async (page) => {
    for (const [what, text] of Object.entries(texts)) {
      const stopTrace = await traceTasks(page);
      const frames = await page.evaluate(({ source, increment }) => window.markdown.stream(source, increment), {
        source: text.slice(0, LENGTH),
        increment: INCREMENT,
      });
      const tasks = await stopTrace();
      const long = frames.filter((frame) => frame > LONG_FRAME_MS);
      report(`frames over ${LONG_FRAME_MS} ms while 100 kB of ${what} stream in, of all`, long.length / frames.length);
      report(`processor time of the longest one, of ${LONG_FRAME_MS} ms`, Math.max(...tasks) / LONG_FRAME_MS, 1);
    }
  });
}

interface TraceEvent {
  readonly name: string;
  readonly pid: number;
  readonly tid: number;
  /** Processor time in microseconds. */
  readonly tdur?: number;
}

/** The answer ends the recording and gives the processor time of every task that the page's thread has done. */
export async function traceTasks(page: Page): Promise<() => Promise<number[]>> {
  const session = await page.context().newCDPSession(page);
  const events: TraceEvent[] = [];
  session.on('Tracing.dataCollected', ({ value }) => events.push(...(value as unknown as TraceEvent[])));
  const traceConfig = { includedCategories: ['devtools.timeline', 'disabled-by-default-devtools.timeline'] };
  await session.send('Tracing.start', { traceConfig, transferMode: 'ReportEvents' });
  return async () => {
    const complete = new Promise((resolve) => session.once('Tracing.tracingComplete', resolve));
    await session.send('Tracing.end');
    await complete;
    const frame = events.find(({ name }) => name === 'FireAnimationFrame');
    const tasks = events.filter(({ name, pid, tid }) => name === 'RunTask' && pid === frame?.pid && tid === frame.tid);
    return tasks.map(({ tdur = 0 }) => tdur / 1000);
  };
}
