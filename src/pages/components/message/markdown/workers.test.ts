import { describe, expect, it } from 'vitest';
import { ManualClock, settled } from '#app-shared/base/manual-clock.ts';
import { highlightCode } from '../../../workers/highlight-code.ts';
import { highlightLanguageFor, highlightLanguages } from './highlight-languages.ts';
import { rebuildsSource, type HighlightRequest } from './highlight-messages.ts';
import { MarkdownHighlightClient } from './markdown-highlight-client.ts';
import { MarkdownWorkerScheduler, type MarkdownScheduleResult } from './markdown-worker-scheduler.ts';
import { parseMarkdownDocument } from './parse-markdown.ts';
import type { MarkdownParseRequest } from './parse-messages.ts';

/** Workers that answer when the test says so. */
function fakeWorkers<Request>() {
  const requests: Request[] = [];
  const workers: Worker[] = [];
  const create = () => {
    const worker = { postMessage: (request: Request) => void requests.push(request), terminate() {} };
    workers.push(worker as unknown as Worker);
    return workers.at(-1)!;
  };
  const answer = (data: unknown) => workers.at(-1)!.onmessage!({ data } as MessageEvent);
  return { requests, workers, create, answer };
}

describe('the parse worker', () => {
  function open() {
    const { create, ...fake } = fakeWorkers<MarkdownParseRequest>();
    const clock = new ManualClock();
    const reports: string[] = [];
    const scheduler = new MarkdownWorkerScheduler({ create, clock, report: (_, reason) => reports.push(reason) });
    const results: Record<string, MarkdownScheduleResult['status']> = {};
    const schedule = (partKey: string, source: string, streaming = true) => {
      const options = { breaks: false, allowHorizontalRules: true, streaming };
      void scheduler
        .schedule({ partKey, source, options })
        .then(({ status }) => (results[`${partKey}:${source.slice(0, 9)}`] = status));
    };
    const reply = async () => {
      const { requestId, source, options } = fake.requests.at(-1)!;
      fake.answer({ requestId, status: 'parsed', document: parseMarkdownDocument(source, options) });
      await settled();
    };
    return { ...fake, clock, reports, results, schedule, reply };
  }

  it('has one text at a time: of each part the latest, finished ones first', async () => {
    const { requests, results, schedule, reply } = open();
    schedule('a', 'a1');
    schedule('a', 'a2');
    schedule('a', 'a3');
    schedule('b', 'b1', false);
    for (let count = 0; count < 3; count++) await reply();
    expect(requests.map(({ source }) => source)).toEqual(['a1', 'b1', 'a3']);
    expect(results).toEqual({ 'a:a1': 'parsed', 'a:a2': 'superseded', 'a:a3': 'parsed', 'b:b1': 'parsed' });
  });

  it('makes room for finished texts and refuses streaming ones', async () => {
    const { results, reports, schedule } = open();
    for (let part = 0; part <= 16; part++) schedule(`${part}`, 'x');
    schedule('late', 'x');
    schedule('final', 'x', false);
    schedule('huge', 'x'.repeat(4_194_305), false);
    await settled();
    expect(results).toEqual({ 'late:x': 'rejected', '1:x': 'superseded', 'huge:xxxxxxxxx': 'fallback' });
    expect(reports).toEqual(['single_source_oversize']);
  });

  it.each([
    { requestId: 'markdown-1', status: 'error' },
    { requestId: 'markdown-2', status: 'error' },
    { requestId: 'markdown-1', status: 'parsed', document: { source: 'other', blocks: [], stablePrefixLength: 0 } },
    { requestId: 'markdown-1', status: 'parsed', document: { source: 'a', blocks: [{}], stablePrefixLength: 0 } },
  ])('is used no more after a wrong answer: %j', async (wrong) => {
    const { requests, results, schedule, answer } = open();
    schedule('a', 'a');
    schedule('b', 'b', false);
    answer(wrong);
    schedule('c', 'c');
    await settled();
    expect(results).toEqual({ 'a:a': 'fallback', 'b:b': 'fallback', 'c:c': 'fallback' });
    expect(requests).toHaveLength(1);
  });

  it('is replaced when a text keeps it busy without end', async () => {
    const { clock, workers, results, schedule, reply } = open();
    schedule('a', 'endless');
    schedule('b', 'b');
    await clock.advance(5000);
    await reply();
    expect(results).toEqual({ 'a:endless': 'fallback', 'b:b': 'parsed' });
    expect(workers).toHaveLength(2);
  });
});

describe('the highlight worker', () => {
  function open() {
    const { create, ...fake } = fakeWorkers<HighlightRequest>();
    const clock = new ManualClock();
    const client = new MarkdownHighlightClient({ create, clock });
    const reply = (text?: string) => {
      const { requestId, source } = fake.requests.at(-1)!;
      fake.answer({ requestId, status: 'highlighted', lines: [[{ role: 'text', text: text ?? source }]] });
    };
    return { ...fake, clock, client, reply };
  }

  it('is asked once for the same code, and never for what it cannot colour', async () => {
    const { client, requests, reply } = open();
    const answers = [client.highlight('a', 'ts x'), client.highlight('a', 'typescript')];
    reply();
    answers.push(client.highlight('a', 'ts'), client.highlight('a', 'cobol'), client.highlight('a'));
    answers.push(client.highlight('x'.repeat(100_001), 'ts'), client.highlight('\n'.repeat(5000), 'ts'));
    const results = (await Promise.all(answers)).map(({ status }) => status);
    expect(results.join(' ')).toBe('highlighted highlighted highlighted plain plain plain plain');
    expect(requests).toHaveLength(1);
  });

  it('has one more life, and a new one for every success', async () => {
    const { client, clock, workers, reply } = open();
    const status = async (source: string, act: () => unknown) => {
      const answer = client.highlight(source, 'ts');
      await act();
      return (await answer).status;
    };
    expect(await status('a', () => reply('not a'))).toBe('error');
    expect(await status('b', () => reply())).toBe('highlighted');
    expect(await status('c', () => clock.advance(15_000))).toBe('error');
    expect(await status('d', () => reply('not d'))).toBe('error');
    expect(await status('e', () => {})).toBe('error');
    expect(workers).toHaveLength(3);
  });

  it.each(highlightLanguages)('colours %s and changes nothing', (language) => {
    const sources = [
      '// a\nconst x = `${1}` as Foo;\r\n\nclass A extends B { }\n',
      '<template>\n  <a :b="1">&amp;</a>\n</template>\n<script>let a = 1</script>\n<style>a { b: c }</style>',
      '# a\nkey: "value"\n- [b](http://c)\n+ d\nselect * from t where a = \'b\' -- c\n"\u2028',
    ];
    const lines = sources.map((source) => highlightCode(source, language));
    expect(lines.map((each, index) => rebuildsSource(each, sources[index]!))).toEqual([true, true, true]);
    expect(lines.flat(2).some(({ role }) => role !== 'text')).toBe(true);
  });

  it('finds the language in what a fence says', () => {
    const languages = ['ts title="a"', 'rust,ignore', 'JS{1}', ' py', 'text', ''].map(highlightLanguageFor);
    expect(languages).toEqual(['typescript', 'rust', 'javascript', 'python', undefined, undefined]);
  });
});
