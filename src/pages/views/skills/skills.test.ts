// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from 'vitest';
import { createApp, type Component } from 'vue';
import { useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import type { LocalCliChatBridge } from '#shared-types/local-cli-chat/bridge.ts';
import { errorResult, succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type { RecommendedSkill, SkillImportSession, SkillInventoryItem, SkillSource } from '#shared-types/skills.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { startTestPage } from '#pages/auth/testing.ts';
import { apiClient } from '#pages/client/index.ts';
import { type PlatformAdapter, setPlatformAdapter } from '#pages/platform/index.ts';
import { recommendedSkillCards } from '#pages/stores/skills/recommended-skills.ts';
import { useLocalCliSkillsStore } from '#pages/stores/skills/skills.ts';
import LocalCliSkillManagementView from './LocalCliSkillManagementView.vue';
import LocalCliSkillSourceDialog from './LocalCliSkillSourceDialog.vue';

/**
 * The name serves as the id and returns in the description, where the tests look for it.
 */
const skill = (name: string, source: SkillSource = { kind: 'native_existing' }): SkillInventoryItem => ({
  skillId: name,
  name,
  description: `Does ${name}`,
  source,
  icon: { kind: 'default' },
});
/**
 * The result of an inspection: two candidates, both ready and without conflicts, so no installed
 * skill has to be replaced.
 */
const review: SkillImportSession = {
  importSessionId: 'import',
  mode: 'import',
  source: { kind: 'folder', selectedFolderCount: 1 },
  candidates: ['a', 'b'].map((name) => ({
    candidateId: name,
    displayName: name,
    name,
    description: '',
    source: { kind: 'folder', displayName: name },
    status: 'ready',
  })),
  conflictNames: [],
  expiresAt: '2030-01-01T00:00:00Z',
};
/**
 * Answers an import as well as a removal. It reports one success at a time, so two removals have
 * to add up to two.
 */
const done = succeeded({ succeeded: 1, failed: 0, failures: [] });

/**
 * Installs a fake host. Its listing reads names at every call, so a test that adds to its own
 * array changes the next listing. Each listing also carries a new revision, r1, r2 and so on,
 * which shows on which list a later request was based. The recommended import has no answer here;
 * the test that needs one supplies it.
 */
function startHost(names: string[] = []) {
  startTestPage();
  vi.spyOn(useAuthStore(), 'ensureLocalCliAuthentication').mockResolvedValue(true);
  let revision = 0;
  const host = {
    listSkills: vi.fn<LocalCliChatBridge['listSkills']>(async () =>
      succeeded({ items: names.map((name) => skill(name)), inventoryRevision: `r${++revision}` }),
    ),
    inspectFolderImport: vi.fn<LocalCliChatBridge['inspectFolderImport']>(async () => succeeded(review)),
    inspectRecommendedImport: vi.fn<LocalCliChatBridge['inspectRecommendedImport']>(),
    inspectGitHubImport: vi.fn<LocalCliChatBridge['inspectGitHubImport']>(async () => succeeded(review)),
    commitSkillImport: vi.fn<LocalCliChatBridge['commitSkillImport']>(async () => done),
    cancelSkillImport: vi.fn<LocalCliChatBridge['cancelSkillImport']>(async () => succeeded(undefined)),
    removeSkill: vi.fn<LocalCliChatBridge['removeSkill']>(async () => done),
  };
  setPlatformAdapter({ localCliChat: host } as unknown as PlatformAdapter);
  return host;
}

/**
 * Mounted in the document itself, because part looks there. The app is returned so that a test can
 * close it early.
 */
function show(component: Component, props = {}) {
  const app = createApp(component, props);
  app.mount(document.body.appendChild(document.createElement('div')));
  onTestFinished(() => app.unmount());
  return app;
}
const part = (id: string) => document.querySelector<HTMLElement>(`[data-skin-id="${id}"]`);
/**
 * Waits for the element first, since dialogs and their parts appear only after the host has
 * answered.
 */
const press = async (id: string) => (await vi.waitUntil(() => part(id))).click();
const told = () => useUiFeedbackStore().toasts.map(({ message }) => message);

it('a refused import stays for another try', async () => {
  const host = startHost();
  const close = vi.fn<() => void>();
  show(LocalCliSkillSourceDialog, { onClose: close });
  await press('localCliSkillSourceDialog-drop-zone');
  // Drops the first candidate, 'a', which leaves 'b' to be imported.
  await press('localCliSkillSourceDialog-refuse-button');
  // Refuses the first commit only; the next one gets the usual success.
  host.commitSkillImport.mockResolvedValueOnce(errorResult('skill_operation_in_progress'));
  await press('confirmDialog-confirm');
  await vi.waitFor(() => expect(told()).toEqual([expect.stringContaining('Another Skill operation is in progress.')]));
  // The message alone does not prove that the operation is over. Only after its end does it mean
  // something that the dialog was not closed and the session not cancelled.
  await vi.waitFor(() => expect(useLocalCliSkillsStore().operating).toBe(false));
  expect([close.mock.calls.length, host.cancelSkillImport.mock.calls.length]).toEqual([0, 0]);

  // The button stays busy until the refused attempt has settled, so the second press waits for
  // that.
  await vi.waitFor(() => expect(part('confirmDialog-confirm')?.ariaBusy).not.toBe('true'));
  await press('confirmDialog-confirm');
  await vi.waitFor(() => expect(close).toHaveBeenCalledOnce());
  const [first, second] = host.commitSkillImport.mock.calls.map(([request]) => request);
  // The retry uses the same session and the same choice, with 'a' still left out. Its operation id
  // is new, so the host can tell the two attempts apart.
  expect(second).toMatchObject({ importSessionId: 'import', candidateIds: ['b'], replaceCandidateIds: [] });
  expect(second!.operationId).not.toBe(first!.operationId);
});

it('what was imported is in view, whatever was searched for before', async () => {
  const names = ['old'];
  const host = startHost(names);
  // Adds to the array that the listing reads, so the import shows up in the next inventory.
  host.commitSkillImport.mockImplementation(async () => (names.push('new'), done));
  vi.spyOn(useAuthStore(), 'isAuthenticated', 'get').mockReturnValue(true);
  show(LocalCliSkillManagementView, { sidebarCollapsed: false });
  await vi.waitUntil(() => useLocalCliSkillsStore().inventory);
  // This search does not match 'new', so the imported skill would stay hidden if the search stayed
  // in force.
  useLocalCliSkillsStore().query = 'old';
  for (const id of ['localCliSkillManagementView-import-button', 'localCliSkillSourceDialog-drop-zone'])
    await press(id);
  await vi.waitUntil(() => part('localCliSkillSourceDialog-candidates'));
  await press('confirmDialog-confirm');
  await vi.waitFor(() => expect(part('localCliSkillManagementView-root')!.textContent).toContain('Does new'));
});

it('an import that the host no longer has is over', async () => {
  const host = startHost();
  const close = vi.fn<() => void>();
  show(LocalCliSkillSourceDialog, { onClose: close });
  await press('localCliSkillSourceDialog-drop-zone');
  await vi.waitUntil(() => part('localCliSkillSourceDialog-candidates'));
  // Unlike a host that is busy, an expired session cannot be used for another try, so the dialog
  // closes along with the message.
  host.commitSkillImport.mockResolvedValueOnce(errorResult('skill_import_session_expired'));
  await press('confirmDialog-confirm');
  await vi.waitFor(() => expect(close).toHaveBeenCalledOnce());
  expect(told()).toEqual([expect.stringContaining('This import expired. Inspect the source again.')]);
});

it('the page shows what an agent has written since the last look', async () => {
  const names = ['old'];
  const host = startHost(names);
  // A copy on purpose: names is what has been written, known is what the host last read. A listing
  // without reload keeps answering from the copy.
  let known = names.slice();
  host.listSkills.mockImplementation(async ({ reload }) => {
    if (reload) known = names.slice();
    return succeeded({ items: known.map((name) => skill(name)), inventoryRevision: known.join() });
  });
  // The first look comes before 'new' is added. The page therefore opens on a loaded inventory and
  // sees the second skill only if it asks for a reload.
  await useLocalCliSkillsStore().load();
  names.push('new');
  show(LocalCliSkillManagementView, { sidebarCollapsed: false });
  await vi.waitFor(() => expect(useLocalCliSkillsStore().inventory?.items).toHaveLength(2));
});

it('an upgrade that meets another list than the shown one succeeds at the next try', async () => {
  const host = startHost();
  const source: SkillSource = {
    kind: 'recommended',
    displayName: 'pdf.zip',
    recommendedSkillId: 'pdf',
    installedPackageRevision: 3,
  };
  // Set by the test and not counted up by each listing, so the host's list changes exactly when
  // the test says so.
  let revision = 1;
  host.listSkills.mockImplementation(async () =>
    succeeded({ items: [skill('pdf', source)], inventoryRevision: `r${revision}` }),
  );
  // Package revision 4 is offered while 3 is installed, which makes this an upgrade.
  const offer = { id: 'pdf', name: 'pdf', packageFileName: 'pdf.zip', packageFileSize: 1, packageRevision: 4 };
  const dates = { sortOrder: 0, publishedAt: review.expiresAt, creationTime: review.expiresAt };
  vi.spyOn(apiClient, 'get').mockResolvedValue({ items: [{ ...offer, ...dates }] });
  vi.spyOn(useAuthStore(), 'isAuthenticated', 'get').mockReturnValue(true);
  show(LocalCliSkillManagementView, { sidebarCollapsed: false });
  await vi.waitUntil(() => useLocalCliSkillsStore().inventory);
  // The host moves on to r2 while the page still holds r1, so the first attempt goes out with an
  // outdated revision.
  revision = 2;
  const recommended = [...document.querySelectorAll('button')].find(({ textContent }) =>
    /Recommended/.test(textContent),
  );
  recommended!.click();
  // Accepts a replacement only if it was based on r2, and refuses the first press for that reason.
  host.inspectRecommendedImport.mockImplementation(async ({ replacement }) =>
    replacement?.inventoryRevision === 'r2' ? succeeded(review) : errorResult('skill_inventory_changed'),
  );
  await press('localCliSkillManagementView-recommended-action');
  // The refusal has to make the page load the list again. The second press waits until r2 has
  // arrived and the button is enabled.
  await vi.waitFor(() => expect(useLocalCliSkillsStore().inventory?.inventoryRevision).toBe('r2'));
  await vi.waitFor(() =>
    expect(part('localCliSkillManagementView-recommended-action')?.hasAttribute('disabled')).toBe(false),
  );
  await press('localCliSkillManagementView-recommended-action');
  await vi.waitFor(() => expect(host.commitSkillImport).toHaveBeenCalledOnce());
});

it('what is found after the dialog was closed is given up', async () => {
  const host = startHost();
  const found = Promise.withResolvers<Awaited<ReturnType<LocalCliChatBridge['inspectFolderImport']>>>();
  // Holds the answer back until the dialog is gone.
  host.inspectFolderImport.mockReturnValueOnce(found.promise);
  const dialog = show(LocalCliSkillSourceDialog);
  await press('localCliSkillSourceDialog-drop-zone');
  await vi.waitFor(() => expect(host.inspectFolderImport).toHaveBeenCalled());
  dialog.unmount();
  found.resolve(succeeded(review));
  // The inspection has opened a session under this id. With no dialog left to confirm it, it has
  // to be cancelled at the host.
  await vi.waitFor(() => expect(host.cancelSkillImport.mock.calls).toEqual([[{ importSessionId: 'import' }]]));
});

it('what fails after the dialog was closed is not told', async () => {
  const host = startHost();
  const failing = Promise.withResolvers<Awaited<ReturnType<LocalCliChatBridge['inspectGitHubImport']>>>();
  host.inspectGitHubImport.mockReturnValueOnce(failing.promise);
  const dialog = show(LocalCliSkillSourceDialog);
  const field = (await vi.waitUntil(() => part('localCliSkillSourceDialog-repository'))) as HTMLInputElement;
  field.value = 'https://github.com/an';
  // The first event hands over the text, the second starts the lookup as leaving the field does.
  for (const type of ['input', 'change']) field.dispatchEvent(new Event(type));
  await vi.waitFor(() => expect(host.inspectGitHubImport).toHaveBeenCalled());
  dialog.unmount();
  failing.resolve(errorResult('skill_source_unavailable'));
  // That nothing happens cannot be waited for. One turn of the timer queue gives a message the
  // time to appear before the toasts are checked.
  await new Promise((resolve) => setTimeout(resolve));
  expect(told()).toEqual([]);
});

it('an address is looked up once, by Enter or by leaving the field, and again after a failure', async () => {
  const host = startHost();
  // Only the first lookup fails; the later ones find the review.
  host.inspectGitHubImport.mockResolvedValueOnce(errorResult('skill_source_unavailable'));
  show(LocalCliSkillSourceDialog);
  const field = (await vi.waitUntil(() => part('localCliSkillSourceDialog-repository'))) as HTMLInputElement;
  field.value = ' https://github.com/ann/tools ';
  field.dispatchEvent(new Event('input'));
  // While text is being composed with an input method, Enter confirms the composition and must not
  // start a lookup.
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', isComposing: true }));
  expect(host.inspectGitHubImport).not.toHaveBeenCalled();
  // In a browser, Enter in an edited field sends a change event after the key, so both together
  // may cause one lookup only.
  const enter = () => {
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }));
    field.dispatchEvent(new Event('change'));
  };
  enter();
  await vi.waitFor(() => expect(told()).toHaveLength(1));
  // A failed address may be asked for again, which makes the second request. The third Enter meets
  // an address already found and adds none. The spaces typed around it are not sent.
  enter();
  await vi.waitFor(() => expect(part('localCliSkillSourceDialog-candidates')).toBeTruthy());
  enter();
  const request = [{ repositoryUrl: 'https://github.com/ann/tools' }];
  expect(host.inspectGitHubImport.mock.calls).toEqual([request, request]);
});

it('several skills go one after another, each by the list that the one before has left', async () => {
  const host = startHost(['a', 'b']);
  const store = useLocalCliSkillsStore();
  await store.load();
  // Not awaited, so that the forced load below falls into the middle of the removal.
  const removal = store.remove(store.inventory!.items);
  await store.load({ force: true });
  expect(await removal).toBe(true);
  // The first removal goes by r1, the second by the list fetched after it, r2, and one more
  // listing gives r3. The forced load has thus added no listing of its own.
  const revisions = host.removeSkill.mock.calls.map(([{ skillId, inventoryRevision }]) => [skillId, inventoryRevision]);
  expect(revisions).toEqual([
    ['a', 'r1'],
    ['b', 'r2'],
  ]);
  expect([store.inventory!.inventoryRevision, told()]).toEqual(['r3', ['2 succeeded, 0 failed']]);
});

it('skills are found by name or description, and one is replaced in the state that the page has seen', async () => {
  const host = startHost(['PDF tools', 'words']);
  const store = useLocalCliSkillsStore();
  await store.load();
  // ' pdf ' shows that spaces and case do not matter. 'does W' matches the description "Does
  // words" but not "Does PDF tools"; 'o' occurs in both.
  const found = [' pdf ', 'does W', 'o', 'none'].map((query) => {
    store.query = query;
    return store.filteredSkills.map(({ name }) => name);
  });
  expect(found).toEqual([['PDF tools'], ['words'], ['PDF tools', 'words'], []]);

  const [pdf] = store.inventory!.items;
  const replacement = { skillId: 'PDF tools', inventoryRevision: 'r1' };
  expect(await store.replace(pdf!, 'folder')).toEqual(review);
  // Without an address nothing reaches the host: the GitHub requests below hold just the call that
  // follows.
  await store.replace(pdf!, 'github');
  await store.replace(pdf!, 'github', 'https://github.com/ann/tools');
  expect(host.inspectFolderImport.mock.calls).toEqual([[{ replacement }]]);
  expect(host.inspectGitHubImport.mock.calls).toEqual([
    [{ repositoryUrl: 'https://github.com/ann/tools', replacement }],
  ]);
});

it('a recommendation knows what is installed of it, and one that was withdrawn can still be removed', () => {
  const offered = (id: string) => ({ id, name: id, packageRevision: 4 }) as RecommendedSkill;
  const from = (recommendedSkillId: string, installedPackageRevision: number): SkillSource => ({
    kind: 'recommended',
    displayName: `${recommendedSkillId}.ZIP`,
    recommendedSkillId,
    installedPackageRevision,
  });
  // Against the offered revision 4, 'pdf' at 3 is outdated and 'words' at 4 is not. 'old' comes
  // from a recommendation that is no longer offered.
  const inventory = [skill('pdf', from('pdf', 3)), skill('words', from('words', 4)), skill('old', from('gone', 1))];
  const cards = recommendedSkillCards([offered('new'), offered('pdf'), offered('words')], inventory);
  // The cards keep the order of the offer, and the withdrawn one comes last. It is called 'gone'
  // after its source, not 'old' after the installed skill, and counts as installed but not as
  // outdated.
  expect(cards.map(({ name, installed, outdated }) => [name, installed.length, outdated?.name])).toEqual([
    ['new', 0, undefined],
    ['pdf', 1, 'pdf'],
    ['words', 1, undefined],
    ['gone', 1, undefined],
  ]);
});
