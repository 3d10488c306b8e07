// @vitest-environment happy-dom
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { computed, effectScope } from 'vue';
import { setPlatformAdapter, type PlatformAdapter } from '#pages/platform/index.ts';
import { formatCurrency } from './currency-format.ts';
import * as dates from './date-format.ts';
import { followLink, localPathOf } from './links.ts';
import { extractMarkdownPreview, renderMarkdownHtml } from './markdown-html.ts';

// Only `Date` is faked, so timers and promises run as usual. Months count from 0: this is noon on
// 20 May 2026.
beforeAll(() => void vi.useFakeTimers({ now: new Date(2026, 4, 20, 12, 0), toFake: ['Date'] }));
afterAll(() => void vi.useRealTimers());

const minute = 60_000;
const ago = (minutes: number) => Date.now() - minutes * minute;

it('dates and times', () => {
  const relative = (minutes: number, locale: string) => dates.formatRelativeOrDate(ago(minutes), locale);
  // A time five minutes ahead counts as just now, as does 0.98 minutes, which is under 59 seconds.
  // 9999 minutes are 6.94 days and are cut off to 6.
  expect([-5, 0.98, 59, 61, 9999].map((minutes) => relative(minutes, 'en'))).toEqual([
    'just now',
    'just now',
    '59 min ago',
    '1h ago',
    '6d ago',
  ]);
  expect([0, 5, 61, 1440].map((minutes) => relative(minutes, 'zh-CN'))).toEqual([
    '刚刚',
    '5 分钟前',
    '1 小时前',
    '1 天前',
  ]);
  // Exactly seven days is no longer under a week, so the date is written.
  expect(relative(7 * 1440, 'en')).toBe('May 13, 2026');
  expect(dates.formatRecentDate(new Date(2026, 0, 3), 'en')).toBe('Jan 3');

  const chat = (date: Date, locale: string) => dates.formatChatTime(date, locale);
  expect(chat(new Date(2026, 4, 20, 8, 5), 'en')).toBe('08:05');
  expect(dates.formatMessageTime(new Date(2026, 4, 20, 8, 5), 'zh-Hans')).toBe('今天 08:05');
  // `zh-CN` gets Chinese for relative times, which look at the beginning of the locale, but
  // English here, where only `zh-Hans` counts.
  expect(chat(new Date(2026, 4, 19, 23, 30), 'zh-CN')).toBe('Yesterday 23:30');
  // A day ahead is neither today nor yesterday and is written as a date.
  expect(chat(new Date(2026, 4, 21, 9), 'en')).toBe('May 21 09:00');
  expect(chat(new Date(2024, 2, 2, 7, 1), 'zh-Hans')).toBe('2024年03月02日 07:01');
  expect(chat(new Date(2024, 2, 2, 7, 1), 'en')).toBe('Mar 02, 2024 07:01');

  const lastActive = (minutes: number) =>
    dates.formatLastActive(ago(minutes), (key, values) => `${key} ${values?.n ?? ''}`);
  expect(lastActive(180)).toBe('agent.lastActive.hoursAgo 3');
  for (const format of [dates.formatDate, dates.formatRelativeOrDate, dates.formatChatTime]) {
    expect([format(''), format(undefined), format('soon')]).toEqual(['', '', '']);
  }
});

it('what was written today is of yesterday when the page is still open the next morning', () => {
  // `followCalendar` registers its clean-up with the active scope; `page.stop()` below removes its
  // timer and listener.
  const page = effectScope();
  page.run(dates.followCalendar);
  // A computed keeps its text until something it has read is triggered. Moving the clock does not
  // do that; the focus event does, by way of `followCalendar`.
  const written = computed(() => dates.formatMessageTime(new Date(2026, 4, 20, 8, 5), 'en'));
  expect(written.value).toBe('Today 08:05');
  vi.setSystemTime(new Date(2026, 4, 21, 7));
  window.dispatchEvent(new Event('focus'));
  expect(written.value).toBe('Yesterday 08:05');
  page.stop();
  // Back to the day that the other cases count from.
  vi.setSystemTime(new Date(2026, 4, 20, 12));
});

it('money', () => {
  expect(formatCurrency(20, '', { locale: 'en', compact: true })).toBe('$20');
  expect(formatCurrency(20.5, 'USD', { locale: 'en', compact: true })).toBe('$20.50');
  // No options are given, so the locale comes from `useLocale`; the malformed code leads to the
  // plain form.
  expect(formatCurrency(3, '??')).toBe('3.00 ??');
});

it('a short cell of a table is marked, so that it is not broken after each sign', () => {
  const html = renderMarkdownHtml('|项目|说明|\n|-|-|\n|**数据库** `x`|这是一个很长的说明文字|');
  // Markup does not keep a cell from being short; only the long text in the last one stays
  // unmarked.
  expect(html.match(/<t[hd]\b[^>]*>/g)).toEqual([
    '<th class="short">',
    '<th class="short">',
    '<td class="short">',
    '<td>',
  ]);
});

// By the flanking rules of CommonMark, `**` after punctuation and right before a letter does not
// close, which hits Chinese text written without blanks. The fourth row holds what must stay as
// typed: markers with blanks inside, a power and single stars.
it.each([
  ['**注意：**本周', '<b>注意：</b>本周'],
  ['请看**《报告》**的第二章，**金额（元）**为 1。', '请看<b>《报告》</b>的第二章，<b>金额（元）</b>为 1。'],
  ['**甲**、乙，**丙**是：*丁*。~~旧：~~新', '<b>甲</b>、乙，<b>丙</b>是：<em>丁</em>。<s>旧：</s>新'],
  ['他说 ** 不 ** 是 2**3，（长*宽）*高', '他说 ** 不 ** 是 2**3，（长*宽）*高'],
  ['[^1]: 来源', '[^1]: 来源'],
])('Chinese needs no blanks: %s', (text, html) => {
  // The rows write `<b>` to stay short; here it becomes the `<strong>` that is rendered.
  expect(renderMarkdownHtml(text)).toBe(`<p>${html.replaceAll(/(<\/?)b>/g, '$1strong>')}</p>\n`);
});

it('HTML from foreign markdown holds no markup, no request and no way out of the page', () => {
  const picture = '/api/app/attachment/0b0d5a4e-1111-4222-8333-123456789abc/content';
  const html = renderMarkdownHtml(
    `<script>x</script> [web](https://a.example/?q=1) [file](C:\\docs\\a.md) [page](other.html) [js](javascript:x)
:codex-file-citation{path="/tmp/out.txt" purpose="output"} ![far](https://b.example/a.png) ![near](${picture})`,
  );
  const page = document.createElement('div');
  page.innerHTML = html;
  // The script arrives as text that can be read, not as an element.
  expect([page.querySelector('script'), page.textContent]).toEqual([
    null,
    expect.stringContaining('<script>x</script>'),
  ]);
  // The relative page and the `javascript:` address yield no link. The citation becomes one, named
  // after the last part of its path.
  expect([...page.querySelectorAll('a')].map((link) => [link.getAttribute('href'), link.textContent])).toEqual([
    ['https://a.example/?q=1', 'web'],
    ['C:\\docs\\a.md', 'file'],
    ['/tmp/out.txt', 'out.txt'],
  ]);
  // Of the two pictures only the one with the service's own path becomes an image.
  expect([...page.querySelectorAll('img')].map((image) => image.getAttribute('alt'))).toEqual(['near']);
  expect(renderMarkdownHtml(`![near](${picture})`, { allowImages: false })).toBe('<p>near</p>\n');

  const lines = 'https://x.example/a.png\n```\nhttps://x.example/a.png\n```';
  // Even with `renderImageUrls`, an address on another host gives a link and no image, and inside
  // a code block it stays text.
  page.innerHTML = renderMarkdownHtml(lines, { renderImageUrls: true });
  expect(page.querySelector('img')).toBeNull();
  expect([page.querySelector('a')?.textContent, page.querySelector('code')?.textContent]).toEqual([
    'https://x.example/a.png',
    'https://x.example/a.png\n',
  ]);
  // The picture goes into its own fields and leaves nothing in the text; heading, emphasis and
  // code lose their marks.
  expect(extractMarkdownPreview(`# Head\n\nSome *text* ![near](${picture})\n\n    code`)).toEqual({
    imageUrl: picture,
    imageAlt: 'near',
    text: 'Head\nSome text\ncode',
  });
});

it('a picture is not fetched from another host that has the path of the service', () => {
  const path = '/api/app/attachment/0b0d5a4e-1111-4222-8333-123456789abc/content';
  expect(renderMarkdownHtml(`![](https://b.example${path})`)).not.toContain('<img');
});

// Both inputs are small beside what they would become. Each of the 700 tables has 200 columns and
// 200 rows with one written cell, so filling up the rows makes 28 million cells. In the second,
// 5000 links would each repeat an address of 100,000 letters, about 500 million characters.
it.each([
  ['tables of unwritten cells', `${'|a'.repeat(200)}\n${'|-'.repeat(200)}\n${'|b\n'.repeat(200)}\n`.repeat(700)],
  ['a long address, many times', `[a]: https://a.b/${'c'.repeat(100_000)}\n\n${'[a] '.repeat(5000)}`],
])('a file of %s is shown as written', (_, text) => {
  // The comparison happens outside of `toBe`, so that a failure does not print two huge texts.
  expect(renderMarkdownHtml(`<i>\n\n${text}`) === `<pre>&lt;i&gt;\n\n${text}</pre>`).toBe(true);
});

it('a link opens outside of the page', () => {
  const openExternal = vi.fn();
  const revealLocalPath = vi.fn(async () => true);
  setPlatformAdapter({ openExternal, revealLocalPath } as unknown as PlatformAdapter);
  // Tells whether `followLink` has kept the browser from following the link itself.
  const press = (address: string) => {
    const link = document.createElement('a');
    link.setAttribute('href', address);
    link.addEventListener('click', followLink);
    const event = new MouseEvent('click', { bubbles: true, cancelable: true });
    link.dispatchEvent(event);
    return event.defaultPrevented;
  };
  const addresses = [
    'https://a.example/',
    'file:///C:/My%20docs/a.md',
    'sandbox:/mnt/a',
    '/docs/a.md',
    'a.md',
    '//host/a',
  ];
  // The click is stopped for each address, also for `a.md` and `//host/a`, which reach neither
  // function of the adapter.
  expect(addresses.map(press)).toEqual(addresses.map(() => true));
  expect(openExternal.mock.calls).toEqual([['https://a.example/']]);
  // The file address loses its scheme and the slash before the drive, and `%20` becomes a blank;
  // `sandbox:` is cut off.
  expect(revealLocalPath.mock.calls.flat()).toEqual(['C:/My docs/a.md', '/mnt/a', '/docs/a.md']);
  expect(localPathOf('mailto:x')).toBeUndefined();
});
