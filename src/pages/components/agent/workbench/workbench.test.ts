// @vitest-environment happy-dom
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import {
  type DirectoryEntry,
  errorResult,
  type ResourceDescriptor,
  succeeded,
} from '#shared-types/local-cli-chat/codecs.ts';
import { useLocalCliChatStore } from '#pages/local-cli-chat/index.ts';
import { startChatPage } from '#pages/local-cli-chat/testing/chat-page.ts';
import LocalCliFileWorkbench from './LocalCliFileWorkbench.vue';

// Each view is attached to the document's body, so it has to go after its test, or the next one
// would find its focus and elements there.
enableAutoUnmount(afterEach);

const session = { vendorType: 'claude_code', nativeSessionId: '1' } as const;
const modified = { status: 'modified', staged: false, unstaged: true, diffAvailable: true } as const;

/**
 * The path serves as the id too, which lets the host's answers below look a resource up directly
 * in `files`.
 */
const resourceOf = (path: string): ResourceDescriptor => ({
  resourceId: path,
  name: path.split('/').at(-1)!,
  displayPath: path,
  kind: 'file',
  preview: 'text',
  availability: 'available',
});

/** A workbench 620 pixels wide over a folder "/work" with these files. */
async function open(files: Record<string, string> = {}) {
  const { host } = await startChatPage();
  // The test DOM does no layout, so nothing would have a size. This observer tells a fixed one as
  // soon as something is observed; the tests on column width and on drawn rows depend on it.
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe: () => void;
      constructor(tell: (entries: object[]) => void) {
        this.observe = () => tell([{ contentRect: { width: 620, height: 280 } }]);
      }
      unobserve() {}
      disconnect() {}
    },
  );
  // Folders exist only through the paths of their files: for `/work`, the path `/work/src/app.ts`
  // gives `src`, which is no key of `files` and so a directory. The record is read anew on each
  // call, so a test changes the disk by changing its record.
  host.answers.listWorkingDirectoryEntries = ({ parentEntryId: folder = '' }) => {
    const below = Object.keys(files).filter((path) => path.startsWith(`${folder}/`));
    const names = new Set(below.map((path) => path.slice(folder.length + 1).split('/')[0]!));
    const items = [...names].map((name): DirectoryEntry => {
      const entryId = `${folder}/${name}`;
      const expandable = !(entryId in files);
      const entry = { entryId, name, expandable, hidden: false };
      return expandable ? { ...entry, kind: 'directory' } : { ...entry, kind: 'file', resource: resourceOf(entryId) };
    });
    return succeeded({ items, directoryRevision: '1' });
  };
  host.answers.getLocalTextPreview = ({ resourceId }) => {
    const content = files[resourceId];
    // Compared with undefined, since an empty file is there all the same.
    if (content === undefined) return succeeded({ status: 'unavailable', reason: 'missing' });
    return succeeded({ status: 'available', content, encoding: 'utf-8', sizeBytes: 1, lineCount: 1 });
  };
  host.answers.saveLocalTextFile = ({ resourceId, expectedContent, content }) => {
    // A save goes through only if the file still holds what the editor believes it holds;
    // otherwise nothing is written. Several tests below rest on this refusal.
    if (files[resourceId] !== expectedContent) return succeeded({ status: 'unavailable', reason: 'stale' });
    files[resourceId] = content;
    return succeeded({ status: 'saved', resource: resourceOf(resourceId) });
  };
  host.answers.listLocalResourceApplications = () =>
    succeeded({ status: 'available', applications: [], canUseSystemPicker: false });

  // Mounted only after the answers are in place, because the tree asks for its entries without
  // being told to.
  const view = mount(LocalCliFileWorkbench, {
    props: { session, activeGroup: 'workingDirectory' },
    attachTo: document.body,
  });
  await flushPromises();
  // Setting props waits for Vue's next update only; the flush also lets the host's answers arrive
  // and be drawn.
  const set = async (props: Parameters<typeof view.setProps>[0]): Promise<void> => {
    await view.setProps(props);
    await flushPromises();
  };
  // Gives undefined when there is no such button, which tests use to check that one is not
  // offered.
  const button = (name: string) =>
    view.findAll('button').find((each) => each.attributes('aria-label') === name || each.text() === name);
  return {
    host,
    view,
    set,
    button,
    async press(name: string): Promise<void> {
      await button(name)!.trigger('click');
      await flushPromises();
    },
    // Makes a new request object each time, so asking for the same path again still counts as a
    // changed prop.
    show: (path: string, more = {}) => set({ previewRequest: { resource: resourceOf(path), ...more } }),
    locate: (sourceText: string, line?: number) =>
      set({
        locationRequest: { pathReference: { sourceText, line }, trigger: document.body, workingDirectory: '/work' },
      }),
    part: (name: string) => view.find(`[data-skin-id="${name}"]`),
    rows: () => view.findAll('[role="treeitem"]').map((row) => row.text()),
    toasts: () => useUiFeedbackStore().toasts.map((toast) => toast.message),
  };
}

describe('the tree', () => {
  test('opens the way to a place that a message names, and asks for its line', async () => {
    const { view, locate, rows, toasts } = await open({ '/work/src/app.ts': '', '/work/test/a.ts': '' });
    expect(rows()).toEqual(['work', 'src', 'test']);
    // Four places but three messages: the first two are missing below the folder, `/etc/hosts`
    // lies outside it, and `/work` is the folder itself, which is neither an error nor something
    // to preview.
    for (const place of ['src/none.ts', 'none/app.ts', '/etc/hosts', '/work']) await locate(place);
    expect(view.emitted('preview-resource')).toBeUndefined();
    const gone = 'This resource no longer exists.';
    expect(toasts()).toEqual([gone, gone, 'This resource is unavailable.']);
    await locate('src/app.ts:12:3', 12);
    // `src` was closed until now, so a selected row for `app.ts` shows that the folders on the way
    // were opened.
    expect(view.find('[role="treeitem"][aria-selected="true"]').text()).toBe('app.ts');
    expect(view.emitted('preview-resource')).toEqual([
      [{ resource: resourceOf('/work/src/app.ts'), line: 12, sourceGroup: 'workingDirectory' }],
    ]);
  });

  test('keeps a file that is gone as long as the user has unsaved text in it', async () => {
    const files: Record<string, string> = { '/work/sub/a.ts': 'first', '/work/z': '' };
    const { host, view, set, show, press, rows } = await open(files);
    // Rows for lost files are worked out from the chat store's working directory; with no session
    // chosen there would be no directory and no such row.
    await useLocalCliChatStore().selectSession({ session: host.addSession('in /work').ref });
    await show('/work/sub/a.ts');
    await press('Edit file');
    await view.find('textarea').setValue('mine');
    // This was the only file in `sub`, so the folder vanishes with it. The last folder still there
    // is `work`, and the row below it therefore bears the rest of the way, `sub/a.ts`.
    delete files['/work/sub/a.ts'];
    await set({ refreshRevision: 1 });
    expect(rows()).toEqual(['work', 'z', 'sub/a.ts']);
    await press('sub/a.ts');
    const [[request]] = view.emitted('preview-resource') as [[{ resource: ResourceDescriptor }]];
    // The test plays the page's part here: the workbench only asks for a preview, and shows it
    // once the request comes back as a prop.
    await set({ previewRequest: request });
    expect([view.find('textarea').element.value, view.text()]).toEqual([
      'mine',
      expect.stringContaining('This resource no longer exists.'),
    ]);
  });

  test('gives up the way to a place when the user chooses another file meanwhile', async () => {
    const { host, view, locate, press } = await open({ '/work/src/app.ts': '', '/work/b.ts': '' });
    const list = host.answers.listWorkingDirectoryEntries!;
    const slow = Promise.withResolvers<void>();
    host.answers.listWorkingDirectoryEntries = async (input, order) => {
      // Only the listing of `src` is held back, so the way to `app.ts` stays unfinished while the
      // rest of the tree still answers.
      if (input.parentEntryId === '/work/src') await slow.promise;
      return list(input, order);
    };
    await locate('src/app.ts');
    expect(view.text()).toContain('Loading preview');
    await press('b.ts');
    // The held listing arrives after the user's choice. The one event expected below is for
    // `b.ts`; a second one for `app.ts` would fail the match.
    slow.resolve();
    await flushPromises();
    expect(view.emitted('preview-resource')).toMatchObject([[{ resource: { name: 'b.ts' } }]]);
  });

  test('keeps its open folders over a refresh, and says when it cannot be read', async () => {
    const files: Record<string, string> = { '/work/src/a.ts': '' };
    const { host, view, set, press, rows } = await open(files);
    await press('src');
    // Added behind the tree's back: it can appear only if the refresh reads the open folder again,
    // not just the top.
    files['/work/src/b.ts'] = '';
    await set({ refreshRevision: 1 });
    expect(rows()).toEqual(['work', 'src', 'a.ts', 'b.ts']);
    // From here on the top folder fails too, so the rows go and a message takes their place.
    host.answers.listWorkingDirectoryEntries = () => errorResult('working_directory_missing');
    await set({ refreshRevision: 2 });
    expect([rows(), view.text()]).toEqual([[], expect.stringContaining('Files are unavailable for this session')]);
  });

  test('loses a folder that was deleted meanwhile, and tells of one that cannot be read', async () => {
    const files: Record<string, string> = { '/work/gone/a.ts': '', '/work/locked/b.ts': '', '/work/z': '' };
    const { host, view, press, rows } = await open(files);
    const list = host.answers.listWorkingDirectoryEntries!;
    // Both folders fail with the same error. What tells them apart is whether their parent still
    // lists them: `gone` has lost its only file and drops out of `/work`, while `locked` remains
    // there.
    host.answers.listWorkingDirectoryEntries = (input, order) =>
      /gone|locked/.test(input.parentEntryId ?? '') ? errorResult('working_directory_missing') : list(input, order);
    // Deleted only after the tree was drawn, so the row for `gone` can still be pressed.
    delete files['/work/gone/a.ts'];
    const isWarned = () => view.text().includes('Files are unavailable for this session');
    await press('gone');
    expect([rows(), isWarned()]).toEqual([['work', 'locked', 'z'], false]);
    await press('locked');
    expect([rows(), isWarned()]).toEqual([['work', 'locked', 'z'], true]);
  });

  test('draws a screenful of a large folder, and the keys reach all of it', async () => {
    const many = Array.from({ length: 2000 }, (_, n) => [`/work/big/${n}`, '']);
    const { view, rows } = await open({ ...Object.fromEntries(many), '/work/z': '' });
    const reached = [];
    // The first ArrowRight opens `big` and leaves the focus on it, the second enters it. End and
    // ArrowUp then reach `z` and `1999`, rows far from those drawn before, and ArrowLeft goes back
    // to the parent.
    for (const key of ['ArrowDown', 'ArrowRight', 'ArrowRight', 'End', 'ArrowUp', 'ArrowLeft', '7']) {
      await view.find('[role="tree"]').trigger('keydown', { key });
      await flushPromises();
      reached.push(document.activeElement?.textContent.trim());
    }
    expect(reached).toEqual(['big', 'big', '0', 'z', '1999', 'big', '7']);
    // With everything open the tree has 2003 rows; only those near the visible part may be in the
    // document.
    expect(rows().length).toBeLessThan(60);
  });

  test('grows as far as the file leaves it room', async () => {
    const { part } = await open();
    const divider = part('localCliFileWorkbench-overviewResizer');
    const widths = [];
    for (let count = 0; count < 20; count++) {
      await divider.trigger('keydown', { key: 'ArrowRight' });
      widths.push(divider.attributes('aria-valuenow'));
    }
    // The first width shows that one press widens the tree, the last where it stops in a workbench
    // of 620 pixels.
    expect([widths[0], widths.at(-1)]).toEqual(['230', '332']);
  });
});

describe('a file', () => {
  test('is shown as what it is', async () => {
    const { host, view, show, part, button } = await open({
      '/work/notes.md': '# Title\n![far](https://example.com/a.png)<script>x</script>',
      '/work/page.html': '<img src="https://example.com/a.png">',
      '/work/Makefile': 'one\ntwo\n',
      '/work/logo.svg': '<svg xmlns="http://www.w3.org/2000/svg"/>',
    });
    const tabs = () => view.findAll('[data-skin-id="localCliFilePreview-tabs"] button').map((tab) => tab.text());
    await show('/work/notes.md');
    const page = part('localCliFilePreview-markdown');
    // The heading is rendered, but neither the remote picture nor the script from the file may
    // reach the page.
    expect([tabs(), page.find('h1').text(), page.find('img, script').exists()]).toEqual([
      ['Preview', '.md'],
      'Title',
      false,
    ]);
    await show('/work/page.html');
    // The policy in the document allows no source at all, so the picture that the page names is
    // not fetched.
    expect(view.find('iframe').attributes()).toMatchObject({
      sandbox: '',
      srcdoc: expect.stringContaining("default-src 'none'"),
    });
    await show('/work/logo.svg');
    // An SVG comes as text, yet is shown as a picture through a data address, with its source on
    // the second tab.
    expect([tabs(), part('localCliFilePreview-image').attributes('src')]).toEqual([
      ['Preview', '.svg'],
      expect.stringMatching(/^data:image\/svg\+xml,%3Csvg/),
    ]);
    await show('/work/Makefile', { line: 99 });
    expect([tabs(), part('localCliFilePreview-lineMarker').attributes('aria-label')]).toEqual([[], '2']);

    // The message, whether a reload is offered, and whether opening in another program is barred.
    // An unsupported type offers no reload, since reading it again would change nothing; a missing
    // file cannot be opened either.
    const state = (name: string) => [
      part('localCliFilePreview-statusText').text(),
      button('Reload preview') !== undefined,
      button(`Open ${name}`)!.element.disabled,
    ];
    await show('/work/report.docx');
    expect(state('report.docx')).toEqual(['Previewing docx files is not currently supported', false, false]);
    await show('/work/talk.avi');
    // The test DOM plays no video, so the failure is sent by hand.
    await view.find('video').trigger('error');
    expect(state('talk.avi')).toEqual(['A preview is not available for this resource.', true, false]);
    host.answers.getLocalTextPreview = () => succeeded({ status: 'unavailable', reason: 'not_text' });
    await show('/work/bill.pdf');
    expect(state('bill.pdf')).toEqual(['This file is not valid UTF-8 text.', true, false]);
    host.answers.getLocalTextPreview = () => succeeded({ status: 'unavailable', reason: 'missing' });
    await show('/work/gone.ts');
    expect(state('gone.ts')).toEqual(['This resource no longer exists.', true, true]);
  });

  test('leads to a line that it has only since it was shown', async () => {
    const files: Record<string, string> = { '/work/a.ts': 'one' };
    const { show } = await open(files);
    const ways: (string | null)[] = [];
    // Notes the line number of each element that is scrolled to, in place of a scroll that could
    // not be seen here.
    vi.spyOn(Element.prototype, 'scrollIntoView').mockImplementation(function (this: Element) {
      ways.push(this.getAttribute('aria-label'));
    });
    await show('/work/a.ts', { line: 1 });
    files['/work/a.ts'] = 'one\ntwo\nthree';
    await show('/work/a.ts', { line: 3 });
    expect(ways.at(-1)).toBe('3');
  });

  test('that another program does not open is a failure, unless the user has thought better of it', async () => {
    const { host, show, press, toasts } = await open({ '/work/a.ts': '' });
    await show('/work/a.ts');
    for (const reason of ['cancelled', 'denied'] as const) {
      host.answers.openLocalResource = () => succeeded({ status: 'unavailable', reason });
      await press('Open a.ts');
    }
    // Two refusals but one message: `cancelled` was the user's own wish and stays silent.
    expect(toasts()).toEqual(['The resource action could not be completed.']);
  });

  test('is shown as its agent has left it, but not under the hands of the user', async () => {
    const files: Record<string, string> = { '/work/a.ts': 'first' };
    const { view, show, set, press, part, toasts } = await open(files);
    await show('/work/a.ts');
    files['/work/a.ts'] = 'second';
    await set({ refreshRevision: 1 });
    expect(part('localCliFilePreview-content').text()).toContain('second');
    await press('Edit file');
    await view.find('textarea').setValue('mine');
    // The draft was begun on `second`, so the save expects that text, finds `third`, and is
    // refused with one message.
    files['/work/a.ts'] = 'third';
    await set({ refreshRevision: 2 });
    await press('Save file');
    expect([files['/work/a.ts'], toasts().length]).toEqual(['third', 1]);
    await press('Cancel edit');
    // Leaving the editor with unsaved text asks first; this is the user's yes.
    useUiFeedbackStore().resolveActiveConfirm(true);
    await flushPromises();
    expect(part('localCliFilePreview-content').text()).toContain('third');
  });

  test('is read again when its agent ends while an earlier version is still on its way', async () => {
    const files: Record<string, string> = { '/work/a.ts': 'first' };
    const { host, show, set, part } = await open(files);
    const read = host.answers.getLocalTextPreview!;
    const slow = Promise.withResolvers<void>();
    host.answers.getLocalTextPreview = async (...asked) => {
      // Read before the wait, so the late answer still holds `first`, as a slow host's would.
      const answer = await read(...asked);
      await slow.promise;
      return answer;
    };
    await show('/work/a.ts');
    files['/work/a.ts'] = 'second';
    // The first read is still under way. If this refresh were dropped for that reason, `first`
    // would stay on show for good.
    await set({ refreshRevision: 1 });
    slow.resolve();
    await flushPromises();
    expect(part('localCliFilePreview-content').text()).toContain('second');
  });

  test('keeps what the user has written while it was being saved', async () => {
    const { host, view, show, press } = await open({ '/work/a.ts': 'first', '/work/b.ts': '' });
    const save = host.answers.saveLocalTextFile!;
    const slow = Promise.withResolvers<void>();
    host.answers.saveLocalTextFile = async (...asked) => {
      // The host writes at once and only its answer is late, which leaves a gap for the user to go
      // on typing.
      const answer = await save(...asked);
      await slow.promise;
      return answer;
    };
    await show('/work/a.ts');
    await press('Edit file');
    await view.find('textarea').setValue('second');
    await press('Save file');
    // Going to another file and back checks that the draft outlives the change of preview while
    // the save is pending.
    await show('/work/b.ts');
    await show('/work/a.ts');
    await view.find('textarea').setValue('third');
    // The answer now speaks of `second`, which is no longer what the editor holds; it must neither
    // close the editor nor replace `third`.
    slow.resolve();
    await flushPromises();
    expect(view.find('textarea').element.value).toBe('third');
  });

  test('is never saved over what the user has not seen, and never costs him his text', async () => {
    const files: Record<string, string> = { '/work/a.md': 'first', '/work/b.md': 'other' };
    const { view, show, press, button, toasts } = await open(files);
    const mine = () => view.find('textarea').element.value;
    await show('/work/a.md');
    await press('Edit file');
    await view.find('textarea').setValue('mine');
    files['/work/a.md'] = 'theirs';
    await press('Save file');
    // Pressed twice on purpose: the first refusal must not make the new content count as seen, or
    // the second press would overwrite it.
    await press('Save file');
    expect([files['/work/a.md'], mine(), toasts()[0]]).toEqual([
      'theirs',
      'mine',
      'This file changed externally. Reload it before saving.',
    ]);

    // A file from the `products` group is offered without editing, and the other file's draft must
    // not show up in it.
    await show('/work/b.md', { sourceGroup: 'products' });
    expect([view.find('textarea').exists(), button('Edit file')]).toEqual([false, undefined]);
    delete files['/work/a.md'];
    await show('/work/a.md');
    // With the file gone the text can still be read and copied, but there is nothing to save it
    // over.
    expect([mine(), button('Save file')!.element.disabled]).toEqual(['mine', true]);

    files['/work/a.md'] = 'theirs';
    await press('Refresh file workbench');
    // Once the file's present text has been put before the user, saving over it is his own
    // decision, and the next press goes through.
    expect(view.text()).toMatch(/The file now holds the text below.*theirs/s);
    await press('Save file');
    // One `saved` event in all, so the two refused attempts reported none.
    expect([files['/work/a.md'], view.find('textarea').exists(), view.emitted('saved')?.length]).toEqual([
      'mine',
      false,
      1,
    ]);
  });
});

test('of two diffs the one asked for last is shown; one that fails can be asked for again', async () => {
  const { host, view, set, press, part, button } = await open();
  const slow = Promise.withResolvers<void>();
  // The answer for `a` waits on `slow`, so it comes in only after `b` has been asked for and has
  // failed.
  host.answers.getWorkingDirectoryDiff = async () =>
    slow.promise.then(() => succeeded({ status: 'available', diff: '@@\n+late', added: 1, removed: 0 }));
  await set({ diffPreviewRequest: { entryId: 'a', name: 'a', git: modified, resource: resourceOf('/work/a') } });
  expect(button('Source')).toBeDefined();
  const answer = host.answers.getWorkingDirectoryDiff;
  host.answers.getWorkingDirectoryDiff = () => errorResult('request_failed');
  await set({
    diffPreviewRequest: { entryId: 'b', name: 'b', git: { ...modified, status: 'renamed', previousPath: 'old' } },
  });
  slow.resolve();
  await flushPromises();
  // The late diff of `a` must not replace the failure of `b`. `Source` is missing because the
  // request for `b` names no resource.
  expect([part('localCliDiffPreview-stateText').text(), button('Source')]).toEqual([
    'This resource is unavailable.',
    undefined,
  ]);
  // `slow` is resolved by now, so the same answer comes without delay and the reload can succeed.
  host.answers.getWorkingDirectoryDiff = answer;
  await press('Reload preview');
  expect(part('localCliDiffPreview-meta').text()).toMatch(/Renamed.*\+1 \/ -0.*Previous path: old/s);
  expect(view.find('.ui-add').text()).toContain('+late');
});
