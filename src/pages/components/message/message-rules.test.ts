/*
 * Checks the plain functions behind messages: marking mentions, accepting attachments, wording
 * system lines and telling days apart. Nothing is mounted here; values go in and the results are
 * compared. Only the locale and the clock are shared state, and the tests that need them set them
 * first.
 */
import { describe, expect, it, vi } from 'vitest';
import { translate, useLocale } from '#pages/messages/locale.ts';
import {
  attachmentMimeAllowList,
  isAttachmentTypeSupported,
  isFileAllowed,
  typeForAgents,
} from './attachment-rules.ts';
import { isMentioned, markMentions, partsByMention } from './mentions.ts';
import { formatLastReply, isOtherDay } from './message-presentation.ts';
import { formatSystemMessageText } from './system-message.ts';

describe('mentions', () => {
  // Where one name begins another, the longer one wins. Names are compared with the decoded text,
  // so "R&D" finds "R&amp;D", and the text comes out again with numeric entities. Links and code
  // keep what they hold.
  it.each([
    ['<p>@Ann and @Bo</p>', ['Ann'], '<p><span class="mention ui-mention">@Ann</span> and @Bo</p>'],
    ['<p>@Ann Lee</p>', ['Ann', 'Ann Lee'], '<p><span class="mention ui-mention">@Ann Lee</span></p>'],
    ['<p>@R&amp;D (1)</p>', ['R&D (1)'], '<p><span class="mention ui-mention">@R&#38;D (1)</span></p>'],
    [
      '<a href="https://x.org/@Ann">x.org/@Ann</a><code>@Ann</code>',
      ['Ann'],
      '<a href="https://x.org/@Ann">x.org/@Ann</a><code>@Ann</code>',
    ],
    ['<p>a &lt; b, @Ann</p>', ['Ann'], '<p>a &#60; b, <span class="mention ui-mention">@Ann</span></p>'],
  ])('are marked in words only: %s', (html, names, marked) => {
    expect(markMentions(html, names)).toBe(marked);
  });

  it('hold as long as the whole name stands there', () => {
    expect(['@Ann', '@Ann, please', '@Anna', '@An', '@Ann_2'].map((text) => isMentioned(text, 'Ann'))).toEqual([
      true,
      true,
      false,
      false,
      false,
    ]);
    // The plus signs and brackets mean something in a pattern and have to be taken literally. The
    // empty name must match nothing, or each lone "@" would be a mention.
    expect(partsByMention('hi @c++ (x)', ['c++ (x)', ''])).toEqual([
      { text: 'hi ', isMention: false },
      { text: '@c++ (x)', isMention: true },
    ]);
  });
});

it('takes files by their ending or type, and asks what the agents can read', () => {
  const file = (name: string, type = ''): File => new File(['x'], name, { type });
  // The first file has no type and passes by its ending, whatever its case; the last has no ending
  // and passes by its type.
  expect([file('A.PDF'), file('a.exe'), file('notes', 'text/plain')].map(isFileAllowed)).toEqual([true, false, true]);
  const slides = 'application/vnd.openxmlformats-officedocument.presentationml.presentation';
  expect(isAttachmentTypeSupported(slides, attachmentMimeAllowList('claude_code'))).toBe(false);
  expect(isAttachmentTypeSupported(slides, attachmentMimeAllowList('Codex'))).toBe(true);
  expect(isAttachmentTypeSupported('', attachmentMimeAllowList('codex'))).toBe(false);
  // The ending "ts" also belongs to a video format, so a TypeScript file can arrive as video/mp2t
  // and has to be turned into text. With neither type nor known ending, the general binary type is
  // left.
  const asRead = [file('a.ts', 'video/mp2t'), file('a.mp4', 'video/mp4'), file('a')].map(typeForAgents);
  expect(asRead).toEqual(['text/plain', 'video/mp4', 'application/octet-stream']);
});

it('writes lines of the system in the words of the catalog, and what it does not know as it is', () => {
  useLocale().setLocale('en');
  const line = (content?: string): string => formatSystemMessageText(content, translate);
  const added = JSON.stringify({ key: 'channel.memberAdded', params: { name: 'Otto', operatorName: 'Ann' } });
  expect(line(added)).toBe('Otto was added by Ann');
  // Every plain object inherits "toString", so a lookup that does not ask for own keys would find
  // a function here.
  expect(line('{"key":"toString"}')).toBe('{"key":"toString"}');
  expect(line('plain')).toBe('plain');
  expect(line()).toBe('');
});

it('parts days at the midnight of this computer', () => {
  // Months count from zero, so this is noon on 20 May in local time. The times below are made from
  // local hours too, which lets the test hold in whatever zone it runs.
  vi.useFakeTimers({ now: new Date(2026, 4, 20, 12) });
  const at = (day: number, hour: number, minute = 0): string => new Date(2026, 4, day, hour, minute).toISOString();
  expect(isOtherDay(at(20, 0, 0), at(19, 23, 59))).toBe(true);
  expect(isOtherDay(at(20, 23, 59), at(20, 0, 0))).toBe(false);
  expect(formatLastReply(at(19, 23), translate)).toMatch(/^Yesterday /);
  expect(formatLastReply(at(20, 1), translate)).toMatch(/^Today /);
  vi.useRealTimers();
});
