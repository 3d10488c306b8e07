import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { describe, expect, it } from 'vitest';
import { headingAnchor, assignHeadingAnchors } from './headings.ts';
import { isMarkdownBlock, type MarkdownBlock, type MarkdownDocument } from './markdown-document.ts';
import { parseMarkdownDocument, parseMarkdownWithin, reuseStablePrefix, unsettledLength } from './parse-markdown.ts';

const whole = { breaks: false, allowHorizontalRules: true, streaming: false };
const growing = { ...whole, streaming: true };
const parse = (source: string, options = whole): readonly MarkdownBlock[] =>
  parseMarkdownDocument(source, options).blocks;
const childrenOf = (block?: MarkdownBlock) => (block && 'children' in block ? block.children : []);

describe('markdown becomes blocks', () => {
  it.each([
    ['**结论：**中文', { type: 'strong', compatibility: 'cjkStrong', children: [{ type: 'text', text: '结论：' }] }],
    ['**Note:** next', { type: 'strong', children: [{ text: 'Note:' }] }],
    ['\\( a+b \\) holds', { type: 'math', expression: 'a+b', display: false }],
    ['$a+b$ stays', { type: 'text', text: '$a+b$ stays' }],
    ['100~200元，3~5个', { type: 'text', text: '100~200元，3~5个' }],
    ['[^1]: 来源', { type: 'text', text: '[^1]: 来源' }],
    ['~~old~~ new', { type: 'deletion', children: [{ text: 'old' }] }],
    ['~~《旧》~~新', { type: 'deletion', children: [{ text: '《旧》' }] }],
    ['用\\[ a+b \\]', { type: 'text', text: '用' }],
    ['<b>word</b>', { type: 'strong', raw: '<b>word</b>', children: [{ text: 'word' }] }],
    ['x <b class="x">word</b>', { type: 'text', text: 'x ' }],
    ['<BR/> x', { type: 'lineBreak' }],
    ['A &amp; B &lt;c&gt;', { type: 'text', text: 'A & B <c>' }],
    ['https://a.b/中文，然后（https://c.d）。', { type: 'link', href: 'https://a.b/中文' }],
    [
      ':codex-file-citation{path="/tmp/out/report.pdf" purpose="output"}',
      { type: 'link', href: '/tmp/out/report.pdf', fileCitation: true, children: [{ text: 'report.pdf' }] },
    ],
    [':codex-file-citation{path="/a" purpose="input"}', { type: 'text' }],
  ])('%s', (source, expected) => {
    expect(childrenOf(parse(source)[0])[0]).toMatchObject(expected);
  });

  it.each([
    ['$$\na\n\nb\n$$\n', { type: 'math', expression: 'a\n\nb', display: true, raw: '$$\na\n\nb\n$$\n' }],
    ['```mermaid\na', { type: 'code', language: 'mermaid', closed: false }],
    ['```mermaid\na\n```', { type: 'mermaid', source: 'a' }],
    [`\`\`\`mermaid\n${'a\n'.repeat(1001)}\`\`\``, { type: 'code', closed: true }],
    ['~~~math\nx\n~~~', { type: 'math', expression: 'x', display: true }],
    ['3. a\n4. b', { type: 'list', ordered: true, start: 3 }],
    ['- [x] done\n\n- rest', { items: [{ task: true, checked: true, children: [{ type: 'paragraph' }] }, {}] }],
    ['<script>alert(1)</script>', { type: 'text', text: '<script>alert(1)</script>' }],
  ])('%j', (source, expected) => {
    expect(parse(source)[0]).toMatchObject(expected);
  });

  it('needs no blanks beside bold words in Chinese', () => {
    const [paragraph] = parse('请看**《报告》**的第二章，**金额（元）**为 1，涨~~“5%”~~**8%**。（长+宽）*高，2 ** 3');
    const children = childrenOf(paragraph);
    const words = children.filter(({ type }) => type !== 'text').map((block) => childrenOf(block)[0]);
    expect(words).toMatchObject(['《报告》', '金额（元）', '“5%”', '8%'].map((text) => ({ text })));
    expect(children.at(-1)).toMatchObject({ text: '。（长+宽）*高，2 ** 3' });
  });

  it('takes markup for text, also for what stands behind it', () => {
    const [first, second] = parse('Use <a> or <pre>\n\nhttps://a.b &amp; more');
    expect(first).toMatchObject({ type: 'paragraph' });
    expect(childrenOf(second)).toMatchObject([{ type: 'link', href: 'https://a.b' }, { text: ' & more' }]);
  });

  it('leaves out the rules that nobody wants', () => {
    expect(parse('a\n\n---\n\nb', { ...whole, allowHorizontalRules: false }).map(({ type }) => type)).toEqual([
      'paragraph',
      'paragraph',
    ]);
  });

  it('gives every heading an anchor of its own', () => {
    const headings = parse('# Intro\n# Intro\n> ## Intro\n\n# Hello, World!\n# ?!');
    assignHeadingAnchors(headings);
    const anchors = [headings[0], headings[1], childrenOf(headings[2])[0], headings[3], headings[4]];
    expect(anchors.map((heading) => heading?.type === 'heading' && headingAnchor(heading))).toEqual([
      'intro',
      'intro-1',
      'intro-2',
      'hello-world',
      'section',
    ]);
  });
});

describe('a text that grows', () => {
  it('keeps none of its earlier states in memory', () => {
    setFlagsFromString('--expose-gc');
    const collectGarbage = runInNewContext('gc') as () => void;
    const usedBytes = (): number => {
      collectGarbage();
      return process.memoryUsage().heapUsed;
    };
    const before = usedBytes();
    let source = '';
    let document: MarkdownDocument | undefined;
    for (let line = 0; line < 1000; line++) {
      source += `This is line ${line} of the answer.\n\n`;
      document = parseMarkdownDocument(source, growing, document);
    }
    expect(usedBytes() - before).toBeLessThan(6_000_000);
    expect(document?.blocks).toHaveLength(1000);
  });

  const answer = [
    '# Title\n\nSome **bold** text, a [link](https://a.b) and `code`.\n\n',
    '1. one\n\n2. two\n   more\n\n3. three\n\n> quote\n> more\n\n',
    '```ts\nconst a = 1;\n\nlet b;\n```\n\nText\nheading\n---\n\n- a\n  - b\n\n  para\n- c\n\n',
    '| a | b |\n|---|---|\n| 1 | 2 |\n\n$$\nx\n\ny\n$$\n\n<b>\n\nbold\n\n</b>\n\n\r\nEnd \\(a\\)\r\n\r\n***\n\nlast\n',
  ].join('');

  it('means at every length what it means as a whole', () => {
    let document: MarkdownDocument | undefined;
    for (let length = 1; length <= answer.length; length++) {
      const source = answer.slice(0, length);
      document = parseMarkdownDocument(source, growing, document);
      expect(document.blocks, source).toEqual(parse(source));
    }
  });

  it.each([
    ['list', '', (index: number) => `- **${index}** [x](y)\n${index % 9 ? '' : '  - [ ] inner\n  more\n'}`],
    ['list with blank lines', '', (index: number) => `${index + 3}. item ${index}\n\n`],
    ['list that gets blank lines', '', (index: number) => `* item ${index}\n${index < 300 ? '' : '\n'}`],
    ['table', '| a | b |\n|---|:-:|\n', (index: number) => `| ${index} | \`b\` |\n`],
  ])('reads and makes only the end of a long %s', (_, head, part) => {
    const text = `${head}${Array.from({ length: 400 }, (_item, index) => part(index)).join('')}\n--- \n\nEnd`;
    let document: MarkdownDocument | undefined;
    let longest = 0;
    for (let length = 1; length < text.length + 40; length += 41) {
      const source = text.slice(0, length);
      longest = Math.max(longest, unsettledLength(source, growing, document));
      document = parseMarkdownDocument(source, growing, document);
      if (length % 5 === 0) expect(document.blocks, source.slice(-60)).toEqual(parse(source));
    }
    expect(longest).toBeLessThan(text.length / 2);
    const final = parseMarkdownDocument(text, whole, document);
    expect(final.blocks).toEqual(parse(text));
    expect(final.blocks[0]).toBe(document?.blocks[0]);
  });

  it.each([
    [
      'closed formulas, tags and types',
      'x: Map<string, T[]>\n\n$$\na\n$$\n\n```ts\nlet a: { [b: string]: T<c> };\n```\n\n',
      false,
    ],
    ['a formula without an end', 'a $$ b\n\n', true],
    ['an address', '[a]: https://a.b\n\n', true],
  ])('is read once more at its end with %s: %j', (_, source, isReadAgain) => {
    const document = parseMarkdownDocument(`${source}Text\n\nmore`, growing);
    expect(unsettledLength(`${source}Text\n\nmore text`, whole, document) > source.length).toBe(isReadAgain);
  });

  it('keeps the blocks that are finished', () => {
    const before = parseMarkdownDocument('one\n\ntwo', growing);
    const after = parseMarkdownDocument('one\n\ntwo and more\n\nthree', growing, before);
    expect(after.stablePrefixLength).toBe(1);
    expect(after.blocks[0]).toBe(before.blocks[0]);
  });

  it('links what stood there before its address came', () => {
    const before = parseMarkdownDocument('See [docs].\n\nEnd', growing);
    const source = 'See [docs].\n\nEnd\n\n[docs]: https://a.b';
    const after = reuseStablePrefix(parseMarkdownDocument(source, whole), before);
    expect(after.stablePrefixLength).toBe(0);
    expect(after.blocks[0]).toMatchObject({ children: [{}, { type: 'link', href: 'https://a.b' }, {}] });
  });
});

describe('a text made to do harm', () => {
  it.each([
    ['links', '[a](b) '.repeat(2000)],
    ['a formula', `$$${'a+'.repeat(20_000)}$$`],
    ['a code span', `\`${'a '.repeat(20_000)}\``],
    ['lists in a list', `- a\n${'  - b\n'.repeat(200)}`.repeat(50).trim()],
  ])('is shown as written where it is too much to draw: %s', (_, source) => {
    expect(parse(`Before\n\n${source}\n\nAfter`)).toMatchObject([
      { type: 'paragraph' },
      { type: 'code', text: expect.stringContaining(source) },
      { type: 'paragraph' },
    ]);
  });

  it.each([
    ['cells that are not written', `${'|a'.repeat(3000)}\n${'|-'.repeat(3000)}\n${'|b\n'.repeat(5000)}`],
    ['a long address, many times', `[a]: https://a.b/${'c'.repeat(10_000)}\n\n${'[a] '.repeat(500)}`],
    ['a name that every object has', '&constructor;'],
  ])('does not grow by %s', (_, source) => {
    const json = JSON.stringify(parse(source));
    expect(json.length).toBeLessThan(20 * source.length);
    expect(json).not.toContain('function');
  });

  it('keeps all its words when only its beginning is drawn, also while it grows', () => {
    const source = 'a\n\n'.repeat(60_000);
    const document = parseMarkdownDocument(`${source}b`, growing, parseMarkdownDocument(source, growing));
    expect(document.blocks.at(-1)?.type).toBe('code');
    expect(document.blocks.map(({ raw }) => raw.trim()).join('\n\n')).toBe(`${source}b`);
  });

  it('is given up when it takes too long', () => {
    expect(parseMarkdownWithin(20, '**a。**'.repeat(5000), whole)).toBeUndefined();
  });

  it.each(['>'.repeat(30_000), '> - '.repeat(2000), '- a\n'.repeat(5000), '<b>'.repeat(5000), '[a]('.repeat(300)])(
    'is shown, whatever it nests: %.8s',
    (source) => {
      const blocks = parse(source);
      expect(blocks.length).toBeGreaterThan(0);
      expect(blocks.every(isMarkdownBlock)).toBe(true);
    },
  );
});

it.each([
  { type: 'text', raw: 'a', text: 'a', extra: 1 },
  { type: 'heading', raw: '', depth: 7, children: [] },
  { type: 'strong', raw: '', children: [], compatibility: 'other' },
  { type: 'table', raw: '', header: [{ align: 'top', children: [] }], rows: [] },
  { type: 'listItem', raw: '', task: false, checked: false, children: [] },
  { type: 'paragraph', raw: '', children: [{ type: 'text', raw: '' }] },
])('refuses a block that is none: $type', (block) => {
  expect(isMarkdownBlock(block)).toBe(false);
});
