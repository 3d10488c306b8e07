// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest';
import { errorResult } from '#shared-types/local-cli-chat/errors.ts';
import { reply, startTestPage } from '#pages/auth/testing.ts';
import { getPlatformAdapter, setPlatformAdapter, type PlatformAdapter } from '#pages/platform/index.ts';
import { synchronizeOfficialModelCatalog as synchronize, useModelDefinitions } from './official-models.ts';
import { useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';

/**
 * A definition as the service words it, with values that the catalog for the host changes on the
 * way: the blank description is trimmed to nothing and left out, the nulls become undefined, and
 * the ftp icon address does not reach the host. Pass `more` to override single fields.
 */
const model = (modelId: string, more: object = {}) => ({
  vendorType: 'claude_code',
  modelId,
  displayName: modelId,
  description: '  ',
  rate: null,
  provider: 'Maker',
  modelGroup: 'Group',
  reasoningEfforts: [],
  defaultReasoningEffort: null,
  iconKey: null,
  iconUrl: 'ftp://service/icon.png',
  ...more,
});
/**
 * The null output limit and the empty release date stand for values the service does not know;
 * neither is part of the record that the host gets.
 */
const specification = (modelId: string, more: object = {}) => ({
  modelId,
  provider: 'Maker',
  aliases: [],
  maximumContextWindowTokens: 1_000_000,
  maximumOutputTokens: null,
  releaseDate: '',
  ...more,
});

function open() {
  const { service, requests } = startTestPage();
  const lists = { models: [model('one')], specifications: [specification('one')] };
  // The handlers look at `lists` on each request, so a test can swap its arrays after `open()` and
  // before it synchronizes.
  service['GET /api/app/model-definitions'] = () => ({ items: lists.models });
  service['GET /api/app/model-specifications'] = () => ({ items: lists.specifications });
  const replaceServerModelCatalog = vi.fn(async (_catalog: object) => ({ ok: true }));
  // Any `modelSettings` other than the unsupported bridge counts as a host with a catalog, so this
  // one method is enough for `handOver` to call it.
  setPlatformAdapter({
    ...getPlatformAdapter(),
    modelSettings: { replaceServerModelCatalog },
  } as unknown as PlatformAdapter);
  // A failed reading logs its error, which the tests here bring about on purpose.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  return { service, requests, lists, replaceServerModelCatalog };
}
const unavailable = () => reply(503);

it('asks the service once for each sign-in, and again when forced', async () => {
  const { requests } = open();
  // The second call finds the first one's reading under the same sign-in and shares its promise.
  expect(await Promise.all([synchronize('a', 1), synchronize('a', 1)])).toEqual([true, true]);
  expect(await synchronize('a', 1)).toBe(true);
  // One reading makes two requests, definitions and specifications. The new generation and the
  // forced call add two each, hence six at the end.
  expect(requests).toHaveLength(2);
  expect(await synchronize('a', 2)).toBe(true);
  expect(await synchronize('a', 2, true)).toBe(true);
  expect(requests).toHaveLength(6);
});

it('remembers a failure until it is forced, but not when the host has the models already', async () => {
  const { service, requests } = open();
  const answer = service['GET /api/app/model-definitions']!;
  service['GET /api/app/model-definitions'] = unavailable;
  // The second call gets the remembered result of the first, so the count stays at the two
  // requests of one reading.
  expect([await synchronize('a', 1), await synchronize('a', 1)]).toEqual([false, false]);
  expect(requests).toHaveLength(2);
  service['GET /api/app/model-definitions'] = answer;
  expect(await synchronize('a', 1, true)).toBe(true);
  service['GET /api/app/model-definitions'] = unavailable;
  // The forced reading fails, but `served` still names this sign-in from the success before. The
  // unforced call checks that first and answers true, without looking at the failed reading.
  expect([await synchronize('a', 1, true), await synchronize('a', 1)]).toEqual([false, true]);
});

it('a forced reading takes the place of one that runs', async () => {
  const { replaceServerModelCatalog } = open();
  // The forced call replaces `latest` while the first still waits for the service. The first then
  // finds itself outdated and returns false before it hands anything over, so the host is called
  // once.
  expect(await Promise.all([synchronize('a', 1), synchronize('a', 1, true)])).toEqual([false, true]);
  expect(replaceServerModelCatalog).toHaveBeenCalledOnce();
});

it('leaves out what the host would refuse the whole catalog for', async () => {
  const { lists, replaceServerModelCatalog } = open();
  // One model is trimmed and then cut from 200 to 128 characters. The other two fail the codec,
  // one for its empty provider and one for its vendor.
  lists.models = [
    model('one', { description: ` ${'x'.repeat(200)}`, rate: '2x' }),
    model('two', { provider: '' }),
    model('three', { vendorType: 'other' }),
  ];
  lists.specifications = [specification('one'), specification('two', { maximumContextWindowTokens: 0 })];
  await synchronize('a', 1);
  const { vendorType, provider, modelGroup, reasoningEfforts } = model('one');
  const kept = { vendorType, provider, modelGroup, reasoningEfforts, modelId: 'one', displayName: 'one', rate: '2x' };
  expect(replaceServerModelCatalog.mock.calls[0]![0]).toEqual({
    models: [{ ...kept, description: 'x'.repeat(128) }],
    specifications: [{ modelId: 'one', provider, aliases: [], maximumContextWindowTokens: 1_000_000 }],
  });
  // The pages get the definitions unfiltered, so the vendor that the host's catalog leaves out is
  // still found here.
  expect(useModelDefinitions().getModelsForVendor('other')).toHaveLength(1);
});

it('keeps the windows of the models when the service does not tell them', async () => {
  const { service, replaceServerModelCatalog } = open();
  const windows = () => replaceServerModelCatalog.mock.lastCall![0] as { specifications: object[] };
  await synchronize('a', 1);
  // A failure of the specifications alone does not fail the reading; the ones known from before
  // are handed over again.
  service['GET /api/app/model-specifications'] = unavailable;
  await synchronize('a', 1, true);
  expect(windows().specifications).toHaveLength(1);
  // Another account empties the known specifications before its reading begins, so nothing of the
  // first account is passed on.
  await synchronize('b', 1);
  expect(windows().specifications).toEqual([]);
});

it('tells the user once that his providers cannot be read', async () => {
  const { replaceServerModelCatalog } = open();
  replaceServerModelCatalog.mockResolvedValue(errorResult('model_catalog_unavailable'));
  // The second call is forced because an unforced one would return the remembered failure and
  // never reach the host again.
  expect([await synchronize('ada', 1), await synchronize('ada', 1, true)]).toEqual([false, false]);
  expect(useUiFeedbackStore().toasts).toMatchObject([{ message: expect.stringContaining('cannot be read') }]);
});
