// @vitest-environment happy-dom
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils';
import { afterEach, expect, it, vi } from 'vitest';
import type { ResourceDescriptor } from '#shared-types/local-cli-chat/codecs.ts';
import { startTestPage } from '#pages/auth/testing.ts';
import { useLocalCliChatStore } from '#pages/local-cli-chat/index.ts';
import { getPlatformAdapter } from '#pages/platform/index.ts';
import { LocalCliMarkdownContent, MarkdownWarmUp } from './index.ts';

enableAutoUnmount(afterEach);
// However busy the machine is, no text here takes the lexer too long.
vi.spyOn(performance, 'now').mockReturnValue(0);

function show(source: string, streaming = false) {
  startTestPage();
  return mount(LocalCliMarkdownContent, {
    props: { source, partKey: 'part', mode: 'assistant', streaming },
    attachTo: document.body,
  });
}

it('keeps the elements of a growing text, the growing one too', async () => {
  const view = show('First.\n\nSame.\n\nSame.\n\n```ts\nconst a', true);
  const elements = () => [...view.element.querySelectorAll('p, pre')];
  const before = elements();
  const source = 'First.\n\nSame.\n\nSame.\n\n```ts\nconst a = 1;\n```\n\nLast.';
  await view.setProps({ source });
  expect(elements().slice(0, 4)).toEqual(before);
  expect(view.find('pre').text()).toBe('const a = 1;');
  await view.setProps({ streaming: false });
  expect(elements().slice(0, 4)).toEqual(before);
  await view.setProps({ partKey: 'other' });
  expect(elements()[0]).not.toBe(before[0]);
});

it('shows markup as text and fetches nothing by itself', async () => {
  const source = '<script>alert(1)</script>\n\n<img src="https://a.b/1"> ![secret](https://a.b/2) https://a.b/3';
  const view = show(source);
  expect(view.text()).toContain('<script>alert(1)</script>');
  expect(view.findAll('img, script, iframe')).toHaveLength(0);
  await view.get('button').trigger('click');
  expect(view.get('img').attributes('src')).toBe('https://a.b/2');
});

it('follows links without leaving the page', async () => {
  const view = show(
    '[web](https://a.b) [file](/src/a.ts:4) [out](sandbox:/out/a.md) [down](#end) [bad](x:y)\n\n# End\n# End',
  );
  const openExternal = vi.fn();
  Object.assign(getPlatformAdapter(), { openExternal });
  const links = view.findAll('a');
  expect(links.map((link) => link.text())).toEqual(['web', 'file', 'out', 'down']);
  for (const link of links) {
    const press = new MouseEvent('click', { bubbles: true, cancelable: true });
    link.element.dispatchEvent(press);
    expect(press.defaultPrevented).toBe(true);
  }
  expect(openExternal).toHaveBeenCalledExactlyOnceWith('https://a.b/');
  expect(view.emitted('locate-resource')).toEqual([
    [{ pathReference: { sourceText: '/src/a.ts:4', line: 4 }, trigger: links[1]!.element }],
    [
      {
        pathReference: { sourceText: '/out/a.md' },
        trigger: links[2]!.element,
        previewOnly: true,
        revealIfOutsideWorkingDirectory: true,
      },
    ],
  ]);
  expect(document.activeElement?.id).toBe('end');
});

it('copies a formula as it was written', async () => {
  // The typesetter draws nothing in another mode.
  Object.assign(document, { compatMode: 'CSS1Compat' });
  const view = show('So \\(a^2\\) is it.');
  await vi.waitFor(() => expect(view.find('.katex').exists()).toBe(true));
  getSelection()!.selectAllChildren(view.element);
  document.dispatchEvent(new Event('copy'));
  expect(view.text()).toBe('So \\(a^2\\) is it.');
  await vi.waitFor(() => expect(view.find('.katex').exists()).toBe(true));
});

it('copies code as it was written', async () => {
  const source = Array.from({ length: 250 }, (_, line) => `line ${line}`).join('\n');
  const view = show(`\`\`\`made-up ok!\n${source}\n\`\`\``);
  const writeText = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue();
  await view.get('[data-skin-id$="copy-button"]').trigger('click');
  await flushPromises();
  expect(writeText).toHaveBeenCalledWith(source);
  expect(view.get('code').element.textContent).toBe(source);
  expect(view.get('[data-skin-id$="-language"]').text()).toBe('</> made-upok');
  expect(view.get('[role=status]').text()).toBe('Copied');
});

it('makes room for the numbers of a list, and its boxes cannot be changed', () => {
  const view = show('98. a\n99. b\n100. c\n\ntext\n\n- [x] done');
  expect(view.get('ol').attributes()).toMatchObject({ start: '98', 'data-marker-digits': '3' });
  expect(view.get<HTMLInputElement>('input').element).toMatchObject({ checked: true, disabled: true, tabIndex: -1 });
});

it('shows a long final text although there is no worker', async () => {
  const view = show('word', true);
  const recordRendererDiagnostic = vi.fn();
  Object.assign(getPlatformAdapter(), { localCliChat: { recordRendererDiagnostic } });
  await view.setProps({ source: 'word '.repeat(8000) });
  await view.setProps({ source: `${'word '.repeat(8000)}**end**`, streaming: false });
  await flushPromises();
  expect(view.get('strong').text()).toBe('end');
  expect(view.emitted('content-rendered')).toBeDefined();
  const reason = { event: 'local_cli_markdown_worker_disabled', reason: 'construction_failed' };
  expect(recordRendererDiagnostic).toHaveBeenCalledExactlyOnceWith(expect.objectContaining(reason));
});

it('shows a picture that the agent made, and frees it', async () => {
  const view = show('![Chart](out/chart.png)');
  expect(view.text()).toBe('Chart');
  const data = { status: 'available', bytes: new Uint8Array([1]), mimeType: 'image/png' };
  const readLocalImage = vi.fn(async () => ({ ok: true, data }));
  Object.assign(useLocalCliChatStore(), { readLocalImage });
  HTMLImageElement.prototype.decode = async () => {};
  const revoke = vi.spyOn(URL, 'revokeObjectURL');
  const file = { resourceId: 'a', kind: 'image', name: 'chart.png', localPath: '/work/out/chart.png' } as const;
  const resources: ResourceDescriptor[] = [{ ...file, preview: 'image', availability: 'available' }];
  await view.setProps({ resources });
  await flushPromises();
  expect(readLocalImage).toHaveBeenCalledExactlyOnceWith('/work/out/chart.png', undefined);
  const url = view.get('img').attributes('src');
  expect(url).toMatch(/^blob:/);
  await view.get('img').trigger('error');
  expect(view.text()).toBe('Chart');
  expect(revoke).toHaveBeenCalledExactlyOnceWith(url);
});

it('warms up out of sight and leaves nothing behind', async () => {
  startTestPage();
  vi.stubGlobal('requestIdleCallback', setTimeout);
  const view = mount(MarkdownWarmUp);
  await vi.waitFor(() => expect(view.find('td').exists()).toBe(true));
  await vi.waitFor(() => expect(view.find('*').exists()).toBe(false));
  vi.unstubAllGlobals();
});
