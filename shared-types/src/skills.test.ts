import { describe, expect, it } from 'vitest';
import * as skills from './skills.ts';

const item = {
  skillId: 'skill-1',
  name: 'review',
  description: 'Reviews a change',
  source: { kind: 'native_existing' },
  icon: { kind: 'default' },
};
const undescribed = {
  candidateId: 'c1',
  displayName: 'review',
  source: { kind: 'github', displayName: 'acme/skills' },
  status: 'ready',
  name: 'review',
};
const candidate = { ...undescribed, description: 'Reviews a change' };
const session = {
  candidates: [candidate],
  importSessionId: 's1',
  mode: 'import',
  source: { kind: 'folder', selectedFolderCount: 1 },
  conflictNames: [],
  expiresAt: '2026-12-26T10:00:00Z',
};
const recommended = {
  id: 'r1',
  name: 'review',
  packageFileName: 'review.zip',
  packageFileSize: 10,
  packageRevision: 2,
  sortOrder: 0,
  publishedAt: '2026-12-26T10:00:00Z',
  creationTime: '2026-12-26T10:00:00Z',
};

const inventory = (change: object) => ({ ok: true, data: { items: [{ ...item, ...change }], inventoryRevision: 'r' } });
const inspection = (change: object) => ({ ok: true, data: { ...session, ...change } });
const inspected = (change: object) => inspection({ candidates: [{ ...candidate, ...change }] });

const {
  skillInventoryResultCodec: inventoryCodec,
  skillImportInspectionResultCodec: inspectionCodec,
  skillImportOutcomeResultCodec: outcomeCodec,
  skillVoidResultCodec: voidCodec,
} = skills;

describe('skill records', () => {
  it.each([
    ['a name is measured in code points', inventoryCodec, inventory({ name: '🛠'.repeat(512) })],
    ['an empty search query', skills.listSkillsInputCodec, { query: '' }],
    ['a failure', inventoryCodec, { ok: false, error: { category: 'tool', message: 'm', retryable: true } }],
    ['an empty answer', voidCodec, { ok: true, data: undefined }],
    ['a closed picker', skills.optionalSkillImportInspectionResultCodec, { ok: true, data: undefined }],
    [
      'no description from the service',
      skills.recommendedSkillCatalogCodec,
      { items: [{ ...recommended, description: null }] },
    ],
  ])('accepts %s', (_what, codec, value) => {
    expect(codec.parse(value)).toStrictEqual(value);
  });

  it('leaves the origin of a recommendation out of a folder import', () => {
    const parsed = inspectionCodec.parse(
      inspection({ source: { kind: 'folder', selectedFolderCount: 1, recommendedSkillId: '-' } }),
    );
    expect(parsed).toStrictEqual(inspection({ source: { kind: 'folder', selectedFolderCount: 1 } }));
  });

  it('takes a folder import without a request for an empty one', () => {
    expect(skills.inspectFolderImportInputCodec.parse(undefined)).toStrictEqual({});
    expect(skills.inspectFolderImportInputCodec.parse(null)).toStrictEqual({});
  });

  it.each([
    [inventoryCodec, inventory({ name: '🛠'.repeat(513) }), '$.items[0].name: expected 1..512 code points'],
    [inventoryCodec, inventory({ description: '' }), '$.items[0].description: expected 1..8192 code points'],
    [inventoryCodec, inventory({ skillId: '-a' }), '$.items[0].skillId: expected opaque identifier'],
    [inventoryCodec, inventory({ skillId: 'a'.repeat(129) }), '$.items[0].skillId: expected 1..128 code points'],
    [
      inventoryCodec,
      inventory({ source: { kind: 'native_existing', displayName: 'x' } }),
      '$.items[0].source.displayName: unknown field',
    ],
    [
      inventoryCodec,
      inventory({ source: { kind: 'recommended', displayName: 'x', installedPackageRevision: 1 } }),
      '$.items[0].source.recommendedSkillId: required field',
    ],
    [
      inventoryCodec,
      inventory({ source: { kind: 'disk' } }),
      '$.items[0].source.kind: expected native_existing or folder or archive or github or recommended',
    ],
    [inventoryCodec, inventory({ icon: { kind: 'custom' } }), '$.items[0].icon: custom icon requires url'],
    [
      inventoryCodec,
      inventory({ icon: { kind: 'default', url: 'x' } }),
      '$.items[0].icon: default icon has no custom fields',
    ],
    [inspectionCodec, inspection({ expiresAt: '2026-12-26' }), '$.expiresAt: expected ISO 8601 date'],
    [
      inspectionCodec,
      inspection({ candidates: [candidate, candidate] }),
      '$.candidates: candidate identifiers must be unique',
    ],
    [
      inspectionCodec,
      inspection({ candidates: [{ ...undescribed, status: 'conflict' }] }),
      '$.candidates[0]: ready candidate requires name and description',
    ],
    [inspectionCodec, inspected({ status: 'failed' }), '$.candidates[0]: failed candidate has no metadata fields'],
    [inspectionCodec, inspected({ reason: 'duplicate_name' }), '$.candidates[0].reason: unknown field'],
    [
      inspectionCodec,
      inspected({ source: { kind: 'native_existing' } }),
      '$.candidates[0].source.kind: native source is not importable',
    ],
    [
      outcomeCodec,
      { ok: true, data: { succeeded: 0, failed: 2, failures: [{ name: 'x', reason: 'install_failed' }] } },
      '$.failed: must equal failures length',
    ],
    [voidCodec, { ok: true }, '$: successful result requires only data'],
    [voidCodec, { ok: false, error: {}, data: 1 }, '$: failed result requires only error'],
    [voidCodec, { ok: 1 }, '$.ok: expected boolean'],
    [voidCodec, { ok: true, data: 1 }, '$.data: expected no value'],
    [
      skills.commitSkillImportInputCodec,
      { candidateIds: ['a', 'a'], replaceCandidateIds: [], operationId: 'o', importSessionId: 's' },
      '$.candidateIds: candidate identifiers must be unique',
    ],
    [skills.listSkillsInputCodec, { reload: undefined }, '$.reload: expected boolean'],
    [
      skills.recommendedSkillCatalogCodec,
      { items: [{ ...recommended, description: '' }] },
      '$.description: expected 1..8192 code points',
    ],
  ])('refuses with the place and the reason: case %#', (codec, value, message) => {
    expect(codec.safeParse(value)).toMatchObject({ success: false, error: { message } });
  });
});
