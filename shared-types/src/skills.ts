/** The records of the skills operations: installed skills, imports, their failures, and the recommended skills. */
import {
  absentValue,
  booleanValue,
  checkedFirst,
  defineCodec,
  listOf,
  objectValue,
  record,
  refined,
  refuse,
  within,
} from './codec.ts';
import type { Codec, Infer, Validator } from './codec.ts';
import { membersOf } from './extension-values.ts';
import {
  choice,
  filled,
  filledRecord,
  formBy,
  ignoringMembers,
  knownMembers,
  withMembers,
  withoutMembers,
} from './record-rules.ts';
import { errorCategories } from './local-cli-chat/errors.ts';

const SKILL_LIST_MAXIMUM = 20000;

// ---- Single values: texts are measured in code points ----

const text =
  (maximum: number, minimum = 1): Validator<string> =>
  (value) => {
    if (typeof value !== 'string') refuse('expected string');
    if (value.length < minimum || exceeds(value, maximum)) refuse(`expected ${minimum}..${maximum} code points`);
    return value;
  };

function exceeds(value: string, maximum: number): boolean {
  if (value.length <= maximum) return false;
  return value.length > 2 * maximum || Array.from(value).length > maximum;
}

const textMatching = (maximum: number, matches: (value: string) => boolean, reason: string): Validator<string> =>
  refined(text(maximum), (value) => {
    if (!matches(value)) refuse(reason);
  });

const opaqueId = textMatching(
  128,
  (value) => /^[A-Za-z0-9][A-Za-z0-9._~-]*$/.test(value),
  'expected opaque identifier',
);

const dateTime = textMatching(
  64,
  (value) => /^\d{4}-\d{2}-\d{2}T/.test(value) && !Number.isNaN(Date.parse(value)),
  'expected ISO 8601 date',
);

const count =
  (maximum = Number.MAX_SAFE_INTEGER): Validator<number> =>
  (value) => {
    if (!Number.isSafeInteger(value) || (value as number) < 0 || (value as number) > maximum) {
      refuse(`expected integer from 0 to ${maximum}`);
    }
    return value as number;
  };

const nullOr =
  <T>(validate: Validator<T>): Validator<T | null> =>
  (value) =>
    value === null ? null : validate(value);

const list = <T>(element: Validator<T>) => listOf(element, SKILL_LIST_MAXIMUM);

const distinctIds = refined(list(opaqueId), refuseRepeated);

function refuseRepeated(ids: readonly string[]): void {
  if (new Set(ids).size !== ids.length) refuse('candidate identifiers must be unique');
}

// ---- Installed skills ----

const recommendedOrigin = {
  displayName: text(2048),
  recommendedSkillId: opaqueId,
  installedPackageRevision: count(),
};

const skillSource = knownMembers(
  ['kind'],
  Object.keys(recommendedOrigin),
  formBy('kind', {
    native_existing: record({ kind: choice('native_existing') }),
    folder: record({ kind: choice('folder'), displayName: text(2048) }),
    archive: record({ kind: choice('archive'), displayName: text(2048) }),
    github: record({ kind: choice('github'), displayName: text(2048) }),
    recommended: record({ kind: choice('recommended'), ...recommendedOrigin }),
  }),
);
export type SkillSource = Infer<typeof skillSource>;
export type ImportableSkillSource = Exclude<SkillSource, { kind: 'native_existing' }>;

const importableSkillSource: Validator<ImportableSkillSource> = (value) => {
  const source = skillSource(value);
  if (source.kind === 'native_existing') refuse('native source is not importable', '.kind');
  return source;
};

const skillIcon = knownMembers(
  ['kind'],
  ['url'],
  formBy('kind', {
    default: withoutMembers(['url'], 'default icon has no custom fields', record({ kind: choice('default') })),
    custom: withMembers(['url'], 'custom icon requires url', record({ kind: choice('custom'), url: text(2048) })),
  }),
);
export type SkillIcon = Infer<typeof skillIcon>;

const skillInventoryItem = record({
  skillId: opaqueId,
  name: text(512),
  description: text(8192),
  source: skillSource,
  icon: skillIcon,
});
export interface SkillInventoryItem extends Infer<typeof skillInventoryItem> {}

const publicSkillInventory = record({ items: list(skillInventoryItem), inventoryRevision: opaqueId });
export interface PublicSkillInventory extends Infer<typeof publicSkillInventory> {}

// ---- Imports ----

export const skillReplacementTarget = record({ skillId: opaqueId, inventoryRevision: opaqueId });
export interface SkillReplacementTarget extends Infer<typeof skillReplacementTarget> {}

const skillImportSource = knownMembers(
  ['kind'],
  ['selectedFolderCount', ...Object.keys(recommendedOrigin)],
  formBy('kind', {
    folder: ignoringMembers(
      ['recommendedSkillId', 'installedPackageRevision'],
      filledRecord({
        kind: choice('folder'),
        selectedFolderCount: count(SKILL_LIST_MAXIMUM),
        displayName: filled(text(2048)),
      }),
    ),
    archive: record({ kind: choice('archive'), displayName: text(2048) }),
    github: record({ kind: choice('github'), displayName: text(2048) }),
    recommended: record({ kind: choice('recommended'), ...recommendedOrigin }),
  }),
);
export type SkillImportSource = Infer<typeof skillImportSource>;

const candidateOrigin = { candidateId: opaqueId, displayName: text(2048), source: importableSkillSource };
const installableCandidate = <Status extends 'ready' | 'conflict'>(status: Status) =>
  checkedFirst(
    candidateOrigin,
    withMembers(
      ['name', 'description'],
      'ready candidate requires name and description',
      record({ status: choice(status), ...candidateOrigin, name: text(512), description: text(8192) }),
    ),
  );

const skillImportCandidate = knownMembers(
  ['candidateId', 'displayName', 'source', 'status'],
  ['name', 'description', 'reason'],
  formBy('status', {
    ready: installableCandidate('ready'),
    conflict: installableCandidate('conflict'),
    failed: checkedFirst(
      candidateOrigin,
      withoutMembers(
        ['name', 'description'],
        'failed candidate has no metadata fields',
        membersOf({
          status: choice('failed'),
          ...candidateOrigin,
          reason: choice('invalid_skill', 'invalid_manifest_frontmatter', 'duplicate_name'),
        }),
      ),
    ),
  }),
);
export type SkillImportCandidate = Infer<typeof skillImportCandidate>;

const skillImportSession = record({
  candidates: refined(list(skillImportCandidate), (candidates) =>
    refuseRepeated(candidates.map(({ candidateId }) => candidateId)),
  ),
  importSessionId: opaqueId,
  mode: choice('import', 'replace'),
  source: skillImportSource,
  conflictNames: list(text(512)),
  expiresAt: dateTime,
});
export interface SkillImportSession extends Infer<typeof skillImportSession> {}

const skillImportFailure = record({
  name: text(2048),
  reason: choice(
    'invalid_skill',
    'invalid_manifest_frontmatter',
    'duplicate_name',
    'name_conflict_skipped',
    'target_changed',
    'install_failed',
    'remove_failed',
  ),
});
export interface SkillImportFailure extends Infer<typeof skillImportFailure> {}

const skillImportOutcome = refined(
  record({
    succeeded: count(SKILL_LIST_MAXIMUM),
    failed: count(SKILL_LIST_MAXIMUM),
    failures: list(skillImportFailure),
  }),
  ({ failed, failures }) => {
    if (failed !== failures.length) refuse('must equal failures length', '.failed');
  },
);
export interface SkillImportOutcome extends Infer<typeof skillImportOutcome> {}

// ---- Answers ----

/** The codes that a page can word; it shows any other one as unknown. */
export const skillErrorCodes = [
  'skill_inventory_changed',
  'skill_import_session_invalid',
  'skill_import_session_expired',
  'skill_source_unavailable',
  'skill_archive_unsupported',
  'skill_resource_limit_exceeded',
  'skill_no_candidates',
  'skill_operation_in_progress',
  'skill_recovery_failed',
  'recommended_skill_unavailable',
  'recommended_skill_revision_stale',
  'recommended_skill_download_failed',
  'recommended_skill_upgrade_name_changed',
  'invalid_request',
  'authentication_required',
  'unsupported_capability',
  'invalid_bridge_response',
] as const;
export type SkillErrorCode = (typeof skillErrorCodes)[number];

const skillError = filledRecord({
  category: choice(...errorCategories),
  code: filled(text(128)),
  message: text(8192),
  retryable: booleanValue(),
});
export interface SkillError extends Infer<typeof skillError> {}

export type SkillResultEnvelope<T> = { ok: true; data: T } | { ok: false; error: SkillError };

function skillResultCodec<T>(data: Validator<T>): Codec<SkillResultEnvelope<T>> {
  return defineCodec(
    knownMembers(['ok'], ['data', 'error'], (value): SkillResultEnvelope<T> => {
      const answer = objectValue(value);
      const holdsOnly = (member: string, other: string) =>
        Object.hasOwn(answer, member) && !Object.hasOwn(answer, other);
      if (within('.ok', () => booleanValue()(answer.ok))) {
        if (!holdsOnly('data', 'error')) refuse('successful result requires only data');
        return { ok: true, data: within('.data', () => data(answer.data)) };
      }
      if (!holdsOnly('error', 'data')) refuse('failed result requires only error');
      return { ok: false, error: within('.error', () => skillError(answer.error)) };
    }),
  );
}

/** A payload reports its failures from a root of its own. */
const skillPayloadCodec = <T>(payload: Validator<T>) => skillResultCodec(defineCodec(payload).parse);

export const skillInventoryResultCodec = skillPayloadCodec(publicSkillInventory);
export const skillImportInspectionResultCodec = skillPayloadCodec(skillImportSession);
export const recommendedSkillImportInspectionResultCodec = skillImportInspectionResultCodec;
/** Without data when the user closed the picker. */
export const optionalSkillImportInspectionResultCodec = skillPayloadCodec((value) =>
  value === undefined ? undefined : skillImportSession(value),
);
export const skillImportOutcomeResultCodec = skillPayloadCodec(skillImportOutcome);
export const skillVoidResultCodec = skillResultCodec(absentValue());

// ---- Requests ----

const replacement = filled(skillReplacementTarget);

export const listSkillsInputCodec = defineCodec(
  filledRecord({ query: filled(text(200, 0)), reload: filled(booleanValue()) }),
);

const inspectFolderImportInput = filledRecord({ replacement });
export const inspectFolderImportInputCodec = defineCodec((value) => inspectFolderImportInput(value ?? {}));

export const inspectGitHubImportInputCodec = defineCodec(filledRecord({ repositoryUrl: text(2048), replacement }));

export const inspectRecommendedImportInputCodec = defineCodec(
  filledRecord({ recommendedSkillId: opaqueId, packageRevision: count(), replacement }),
);

export const commitSkillImportInputCodec = defineCodec(
  record({
    candidateIds: distinctIds,
    replaceCandidateIds: distinctIds,
    operationId: opaqueId,
    importSessionId: opaqueId,
  }),
);

export const cancelSkillImportInputCodec = defineCodec(record({ importSessionId: opaqueId }));

export const removeSkillInputCodec = defineCodec(
  record({ operationId: opaqueId, skillId: opaqueId, inventoryRevision: opaqueId }),
);

// ---- What the online service tells of recommended skills ----

const packageOfSkill = { packageFileName: text(2048), packageFileSize: count(), packageRevision: count() };

export const recommendedSkillPackageCodec = defineCodec(
  record({ id: opaqueId, ...packageOfSkill, downloadUrl: text(4096), expiresAt: dateTime }),
);
export interface RecommendedSkillPackage extends Infer<typeof recommendedSkillPackageCodec> {}

const recommendedSkill = filledRecord({
  id: opaqueId,
  name: text(512),
  description: filled(nullOr(text(8192))),
  iconUrl: filled(nullOr(text(2048))),
  ...packageOfSkill,
  sortOrder: count(),
  publishedAt: dateTime,
  creationTime: dateTime,
});
export interface RecommendedSkill extends Infer<typeof recommendedSkill> {}

export const recommendedSkillCatalogCodec = defineCodec(record({ items: list(defineCodec(recommendedSkill).parse) }));
export interface RecommendedSkillCatalog extends Infer<typeof recommendedSkillCatalogCodec> {}
