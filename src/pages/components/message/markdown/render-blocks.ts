/** Blocks become elements one by one, never through a text of HTML: markup in an answer stays text. */
import { h, type FunctionalComponent, type VNodeChild } from 'vue';
import type { ResourceDescriptor } from '#shared-types/local-cli-chat/codecs.ts';
import { blockKeys } from './block-keys.ts';
import { assignHeadingAnchors, headingAnchor } from './headings.ts';
import LocalCliMarkdownCodeBlock from './LocalCliMarkdownCodeBlock.vue';
import LocalCliMarkdownImage from './LocalCliMarkdownImage.vue';
import LocalCliMarkdownLink from './LocalCliMarkdownLink.vue';
import LocalCliMarkdownMath from './LocalCliMarkdownMath.vue';
import LocalCliMarkdownMermaid from './LocalCliMarkdownMermaid.vue';
import {
  fnv1aHash,
  type ListBlock,
  type MarkdownBlock,
  type MarkdownTableCell,
  type TableBlock,
} from './markdown-document.ts';
import { resolveMarkdownImageSource } from './markdown-images.ts';
import type { PathLocationRequest } from './markdown-links.ts';

/** What the blocks of one message need of it. The same object for as long as the message is shown. */
export interface MarkdownSurroundings {
  readonly resources: readonly ResourceDescriptor[];
  readonly locate: (request: PathLocationRequest) => void;
  readonly rendered: () => void;
}

/** A block whose inputs are those of the time before is not even compared with its elements. */
const MarkdownBlockView: FunctionalComponent<{
  block: MarkdownBlock;
  blockKey: string;
  surroundings: MarkdownSurroundings;
}> = ({ block, blockKey, surroundings }) => renderMarkdownBlock(block, blockKey, surroundings);
MarkdownBlockView.props = ['block', 'blockKey', 'surroundings'];

export function renderMarkdownBlocks(
  blocks: readonly MarkdownBlock[],
  partKey: string,
  surroundings: MarkdownSurroundings,
): VNodeChild[] {
  assignHeadingAnchors(blocks);
  const keys = blockKeys(partKey, blocks);
  return blocks.map((block, index) => {
    const blockKey = keys[index]!;
    return h(MarkdownBlockView, { key: blockKey, block, blockKey, surroundings });
  });
}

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
  const inside = (blocks: readonly MarkdownBlock[], parentKey = key) =>
    blocks.map((child, index) => renderMarkdownBlock(child, `${parentKey}:${child.type}:${index}`, surroundings));

  switch (block.type) {
    case 'text':
      return block.text;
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
      return renderList(block, key, inside);
    case 'table':
      return renderTable(block, key, inside);
    case 'link': {
      const { href, title, fileCitation, children } = block;
      const props = { key, href, title, fileCitation, onLocateResource: surroundings.locate };
      return h(LocalCliMarkdownLink, props, () => inside(children));
    }
    case 'image': {
      const { src, alt, title } = block;
      const source = resolveMarkdownImageSource(src, surroundings.resources);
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

type RenderChildren = (blocks: readonly MarkdownBlock[], parentKey?: string) => VNodeChild[];

function renderList({ ordered, start, items }: ListBlock, key: string, inside: RenderChildren): VNodeChild {
  const rendered = items.map(({ task, checked, children }, index) => {
    const itemKey = `${key}:item:${index}`;
    const box = task && h('input', { type: 'checkbox', checked, disabled: true, tabindex: -1, ...skinned('checkbox') });
    const props = { key: itemKey, class: { task }, ...skinned('listItem') };
    return h('li', props, [box || undefined, ...inside(children, itemKey)]);
  });
  if (!ordered) return h('ul', { key, ...skinned('unorderedList') }, rendered);
  const first = start ?? 1;
  const digits = String(Math.max(first, first + items.length - 1)).length;
  return h('ol', { key, start, 'data-marker-digits': Math.min(digits, 6), ...skinned('orderedList') }, rendered);
}

function renderTable({ header, rows }: TableBlock, key: string, inside: RenderChildren): VNodeChild {
  const row = (rowKey: string, tag: 'th' | 'td', cells: readonly MarkdownTableCell[]) =>
    h(
      'tr',
      { key: rowKey, ...skinned('tableRow') },
      cells.map(({ align, children }, index) => {
        const cellKey = `${rowKey}:cell:${index}`;
        const scope = tag === 'th' ? 'col' : undefined;
        return h(
          tag,
          { key: cellKey, scope, 'data-align': align ?? undefined, ...skinned('tableCell') },
          inside(children, cellKey),
        );
      }),
    );
  const body = rows.map((cells, index) => row(`${key}:row:${index}`, 'td', cells));
  return h('div', { key, class: 'table', tabindex: 0, ...skinned('tableArea') }, [
    h('table', { key: `${key}:table`, ...skinned('table') }, [
      h('thead', skinned('tableHead'), [row(`${key}:head`, 'th', header)]),
      h('tbody', skinned('tableBody'), body),
    ]),
  ]);
}
