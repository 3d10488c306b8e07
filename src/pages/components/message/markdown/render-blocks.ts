/** Blocks become elements one by one, never through a text of HTML: markup in an answer stays text. */
import { h, type FunctionalComponent, type VNodeChild } from 'vue';
import type { ResourceDescriptor } from '#shared-types/local-cli-chat/codecs.ts';
import { isShortCell } from '#pages/kit/short-cell.ts';
import { translate } from '#pages/messages/locale.ts';
import { blockKeys } from './block-keys.ts';
import { blockWeight, LONGEST_LINE } from './block-weight.ts';
import { codePartsOf } from './code-parts.ts';
import { assignHeadingAnchors, blockPlainText, headingAnchor } from './headings.ts';
import LocalCliMarkdownCodeBlock from './LocalCliMarkdownCodeBlock.vue';
import LocalCliMarkdownImage from './LocalCliMarkdownImage.vue';
import LocalCliMarkdownLink from './LocalCliMarkdownLink.vue';
import LocalCliMarkdownMath from './LocalCliMarkdownMath.vue';
import LocalCliMarkdownMermaid from './LocalCliMarkdownMermaid.vue';
import {
  fnv1aHash,
  type ListBlock,
  type ListItem,
  type MarkdownBlock,
  type MarkdownTableCell,
  type TableBlock,
} from './markdown-document.ts';
import { resolveMarkdownImageSource } from './markdown-images.ts';
import type { PathLocationRequest } from './markdown-links.ts';

/** What the blocks of one message need of it. The same object for as long as the message is shown. */
export interface MarkdownSurroundings {
  readonly resources: readonly ResourceDescriptor[];
  readonly workingDirectory?: string;
  readonly locate: (request: PathLocationRequest) => void;
  readonly rendered: () => void;
}

/** Some blocks of a document with their keys. The same object for as long as they stay the same. */
export type MarkdownSection = readonly { readonly block: MarkdownBlock; readonly key: string }[];

const BLOCKS_IN_SECTION = 24;
const SECTIONS_A_FRAME = 8;
const WEIGHT_A_FRAME = 2000;

/**
 * A long answer in pieces, so that neither we nor the browser go through what has not changed. `previous`: the sections
 * of the same part before.
 */
export function markdownSectionsOf(
  blocks: readonly MarkdownBlock[],
  partKey: string,
  previous: readonly MarkdownSection[] = [],
): MarkdownSection[] {
  assignHeadingAnchors(blocks);
  const keys = blockKeys(partKey, blocks);
  const sections: MarkdownSection[] = [];
  for (let start = 0, end = 0; start < blocks.length; start = end) {
    end = endOfFrame(blocks, start, BLOCKS_IN_SECTION, blockWeight);
    const section = blocks.slice(start, end).map((block, index) => ({ block, key: keys[start + index]! }));
    const before = previous[sections.length];
    const isSame =
      before?.length === section.length &&
      section.every(({ block, key }, index) => before[index]!.block === block && before[index]!.key === key);
    sections.push(isSame ? before : section);
  }
  return sections;
}

/** How many sections are on the screen one frame after `drawn` of them were. */
export const nextSectionCount = (sections: readonly MarkdownSection[], drawn: number): number =>
  endOfFrame(sections, drawn, SECTIONS_A_FRAME, (section) =>
    section.reduce((weight, { block }) => weight + blockWeight(block), 0),
  );

function endOfFrame<Item>(items: readonly Item[], start: number, most: number, weigh: (item: Item) => number): number {
  let end = start;
  for (let weight = 0; end < Math.min(items.length, start + most) && weight < WEIGHT_A_FRAME; end++) {
    weight += weigh(items[end]!);
  }
  return end;
}

interface InSurroundings {
  readonly surroundings: MarkdownSurroundings;
}

/** Neither a section nor a block is drawn again while its inputs are those of the time before. */
export const MarkdownSectionView: FunctionalComponent<InSurroundings & { section: MarkdownSection }> = ({
  section,
  surroundings,
}) =>
  h(
    'div',
    { class: 'ui-prose' },
    section.map(({ block, key }) => h(MarkdownBlockView, { key, block, blockKey: key, surroundings })),
  );
MarkdownSectionView.props = ['section', 'surroundings'];

const MarkdownBlockView: FunctionalComponent<InSurroundings & { block: MarkdownBlock; blockKey: string }> = ({
  block,
  blockKey,
  surroundings,
}) => {
  const content = renderMarkdownBlock(block, blockKey, surroundings);
  // Only markup is text without a paragraph of its own: it stands as written, line by line.
  return block.type === 'text' ? h('p', { class: 'markup', ...skinned('paragraph') }, [content]) : content;
};
MarkdownBlockView.props = ['block', 'blockKey', 'surroundings'];

const plainTags = {
  paragraph: 'p',
  strong: 'strong',
  emphasis: 'em',
  deletion: 'del',
  blockquote: 'blockquote',
  underline: 'u',
  keyboard: 'kbd',
  subscript: 'sub',
  superscript: 'sup',
} as const;

const skinned = (role: string) => ({ 'data-skin-id': `localCliMarkdownContent-${role}` });

export function renderMarkdownBlock(block: MarkdownBlock, key: string, surroundings: MarkdownSurroundings): VNodeChild {
  const inside = (blocks: readonly MarkdownBlock[]) => renderChildren(blocks, key, surroundings);

  switch (block.type) {
    case 'text':
      if (block.text.length <= LONGEST_LINE) return block.text;
      return codePartsOf(block.text).map(({ text }) => h('span', { class: 'text-part' }, text));
    case 'heading':
      return h(
        `h${block.depth}`,
        {
          key,
          id: headingAnchor(block),
          class: 'local-cli-markdown-content__heading',
          tabindex: -1,
          ...skinned(`heading${block.depth}`),
        },
        inside(block.children),
      );
    case 'list':
      return renderList(block, key, surroundings);
    case 'table':
      return renderTable(block, key, surroundings);
    case 'link': {
      const { href, title, fileCitation, children } = block;
      const props = { key, href, title, fileCitation, onLocateResource: surroundings.locate };
      return h(LocalCliMarkdownLink, props, () => inside(children));
    }
    case 'image': {
      const { src, alt, title } = block;
      const source = resolveMarkdownImageSource(src, surroundings.resources, surroundings.workingDirectory);
      const shown = { direct: 'src', resource: 'resource', unavailable: undefined } as const;
      return h(LocalCliMarkdownImage, { key, alt, title, ...(shown[source.kind] && source) });
    }
    case 'inlineCode':
      return h('code', { key, ...skinned('inlineCode') }, block.text);
    case 'code': {
      const { text: source, language, closed } = block;
      return h(LocalCliMarkdownCodeBlock, { key, source, language, closed });
    }
    case 'math': {
      const { expression, raw, display } = block;
      return h(LocalCliMarkdownMath, { key, expression, raw, display, onContentRendered: surroundings.rendered });
    }
    case 'mermaid': {
      const diagramId = `varlune-local-cli-mermaid-${fnv1aHash(key)}`;
      return h(LocalCliMarkdownMermaid, { key, source: block.source, diagramId });
    }
    case 'lineBreak':
      return h('br', { key });
    case 'horizontalRule':
      return h('hr', { key, ...skinned('horizontalRule') });
    default:
      return h(plainTags[block.type], { key, ...skinned(block.type) }, inside(block.children));
  }
}

const renderChildren = (blocks: readonly MarkdownBlock[], key: string, surroundings: MarkdownSurroundings) =>
  blocks.map((child, index) => renderMarkdownBlock(child, `${key}:${child.type}:${index}`, surroundings));

function renderList({ ordered, start, items }: ListBlock, key: string, surroundings: MarkdownSurroundings): VNodeChild {
  const rendered = items.map((item, index) => {
    const itemKey = `${key}:item:${index}`;
    return h(ListItemView, { key: itemKey, item, itemKey, surroundings });
  });
  if (!ordered) return h('ul', { key, ...skinned('unorderedList') }, rendered);
  const first = start ?? 1;
  const digits = String(Math.max(first, first + items.length - 1)).length;
  return h('ol', { key, start, 'data-marker-digits': Math.min(digits, 6), ...skinned('orderedList') }, rendered);
}

/** Of a list or a table that grows, only the items and rows are drawn again that are new. */
const ListItemView: FunctionalComponent<InSurroundings & { item: ListItem; itemKey: string }> = ({
  item: { task, checked, children },
  itemKey,
  surroundings,
}) => {
  const state = { type: 'checkbox', checked, disabled: true, 'aria-label': translate('common.done') };
  const box = task && h('input', { ...state, tabindex: -1, ...skinned('checkbox') });
  const content = [box || undefined, ...renderChildren(children, itemKey, surroundings)];
  return h('li', { class: { task }, ...skinned('listItem') }, content);
};
ListItemView.props = ['item', 'itemKey', 'surroundings'];

function renderTable({ header, rows }: TableBlock, key: string, surroundings: MarkdownSurroundings): VNodeChild {
  const row = (rowKey: string, cells: readonly MarkdownTableCell[], isHeader = false) =>
    h(TableRowView, { key: rowKey, cells, rowKey, isHeader, surroundings });
  const body = rows.map((cells, index) => row(`${key}:row:${index}`, cells));
  return h('div', { key, class: 'table', tabindex: 0, ...skinned('tableArea') }, [
    h('table', { key: `${key}:table`, ...skinned('table') }, [
      h('thead', skinned('tableHead'), [row(`${key}:head`, header, true)]),
      h('tbody', skinned('tableBody'), body),
    ]),
  ]);
}

const isShort = (blocks: readonly MarkdownBlock[]): boolean => isShortCell(blocks.map(blockPlainText).join(''));

const TableRowView: FunctionalComponent<
  InSurroundings & { cells: readonly MarkdownTableCell[]; rowKey: string; isHeader: boolean }
> = ({ cells, rowKey, isHeader, surroundings }) =>
  h(
    'tr',
    skinned('tableRow'),
    cells.map(({ align, children }, index) => {
      const key = `${rowKey}:cell:${index}`;
      const props = { key, scope: isHeader ? 'col' : undefined, 'data-align': align ?? undefined };
      return h(
        isHeader ? 'th' : 'td',
        { ...props, class: isShort(children) ? 'short' : undefined, ...skinned('tableCell') },
        renderChildren(children, key, surroundings),
      );
    }),
  );
TableRowView.props = ['cells', 'rowKey', 'isHeader', 'surroundings'];
