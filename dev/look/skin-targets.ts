import { globSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { parse } from 'vue/compiler-sfc';
import namedTargets from './named-targets.json' with { type: 'json' };

/** component → target id → the element's class, and its host kind unless the element is the component's own markup. */
export type SkinTargetList = Record<string, Record<string, string>>;

const pages = fileURLToPath(new URL('../../src/pages/', import.meta.url));
export const skinTargetListPath = join(pages, 'skins/targets.json');

const targetId = /^[a-z][A-Za-z0-9]*(?:-[a-z][A-Za-z0-9]*)+$/;

interface MarkupNode {
  readonly type: number;
  readonly tag?: string;
  readonly props?: readonly MarkupProperty[];
  readonly children?: readonly MarkupNode[];
  readonly branches?: readonly MarkupNode[];
}
interface MarkupProperty {
  readonly name: string;
  readonly value?: { readonly content: string };
  readonly arg?: { readonly content?: string };
  readonly exp?: { readonly loc: { readonly source: string } };
}

/** The targets that the markup of the pages carries, beside those that skins may count on whatever the markup. */
export function readSkinTargets(): SkinTargetList {
  const found = new Map<string, { component: string; place: string }>();
  for (const [component, ids] of Object.entries<Record<string, string>>(namedTargets)) {
    for (const [id, place] of Object.entries(ids)) found.set(id, { component, place });
  }
  for (const file of globSync('**/*.vue', { cwd: pages }).toSorted()) {
    const component = file.replaceAll('\\', '/').replace(/\.vue$/, '');
    const root = parse(readFileSync(join(pages, file), 'utf8')).descriptor.template?.ast as MarkupNode | undefined;
    for (const { id, place } of root ? targetsBelow(root, '', file) : []) {
      if (!found.has(id)) found.set(id, { component, place });
    }
  }
  const list: SkinTargetList = {};
  for (const [id, { component, place }] of [...found].toSorted(([a], [b]) => (a < b ? -1 : 1))) {
    (list[component] ??= {})[id] = place;
  }
  return Object.fromEntries(Object.entries(list).toSorted(([a], [b]) => (a < b ? -1 : 1)));
}

function targetsBelow(node: MarkupNode, outerClass: string, file: string): { id: string; place: string }[] {
  const attribute = (name: string) => node.props?.find((property) => property.name === name)?.value?.content;
  const className = attribute('class')?.trim().split(/\s+/)[0] || outerClass;
  const place = /^Ui[A-Z]/.test(node.tag ?? '') ? `${className || 'ui-control'} control-kit-root` : className;
  const ids = (node.props ?? []).flatMap((property) => idsOf(property, file));
  return [
    ...ids.map((id) => ({ id, place })),
    ...(node.children ?? []).flatMap((child) => targetsBelow(child, className, file)),
  ];
}

function idsOf({ name, value, arg, exp }: MarkupProperty, file: string): string[] {
  if (name === 'data-skin-id') return [checkedId(value?.content ?? '', file)];
  if (name !== 'bind' || arg?.content !== 'data-skin-id' || !exp) return [];
  const texts = [...exp.loc.source.matchAll(/(['"`])([^'"`]*)\1/g)].map((match) => match[2] ?? '');
  return texts.filter((text) => text.includes('-')).map((text) => checkedId(text, file));
}

function checkedId(id: string, file: string): string {
  if (targetId.test(id)) return id;
  throw new Error(`${file}: "${id}" is no skin target id (camelCase, then parts behind hyphens, written out in full)`);
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  writeFileSync(skinTargetListPath, `${JSON.stringify(readSkinTargets(), null, 2)}\n`);
}
