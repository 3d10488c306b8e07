import { join } from 'node:path';
import {
  booleanValue,
  defineCodec,
  exactly,
  identifierValue,
  type Infer,
  integerValue,
  listOf,
  record,
  refined,
  refuse,
  type Validator,
} from '#shared-types/codec.ts';
import { AccountStore } from '../../kit/account-store.ts';

export const LONGEST_PROJECT_NAME = 100;

const trimmed = (maximum: number): Validator<string> => {
  const identifier = identifierValue(maximum);
  return (value) => identifier(typeof value === 'string' ? value.trim() : value);
};

const distinct = (values: readonly string[]): void => {
  if (new Set(values).size < values.length) refuse('expected distinct entries');
};

const storedProject = refined(
  record({
    id: trimmed(64),
    name: trimmed(LONGEST_PROJECT_NAME),
    /** The first is the project's main directory. */
    rootPaths: refined(listOf(trimmed(4096)), (paths) => {
      if (paths.length === 0) refuse('must not be empty');
      distinct(paths);
    }),
    createdAt: integerValue(),
    updatedAt: integerValue(),
    pinned: booleanValue(),
    hidden: booleanValue(),
  }),
  ({ createdAt, updatedAt }) => {
    if (updatedAt < createdAt) refuse('expected times in order', '.updatedAt');
  },
);
export interface StoredProject extends Infer<typeof storedProject> {}

const projectDocument = defineCodec(
  record({
    version: exactly(1, 'unknown version'),
    revision: integerValue(),
    projects: refined(listOf(storedProject, Infinity), (projects) => distinct(projects.map(({ id }) => id))),
  }),
);
export interface ProjectDocument extends Infer<typeof projectDocument> {}

export type ProjectStore = AccountStore<ProjectDocument>;

export const createProjectStore = (userDataDirectory: string): ProjectStore =>
  new AccountStore({
    folder: join(userDataDirectory, 'local-cli', 'projects'),
    parse: projectDocument.parse,
    empty: () => ({ version: 1, revision: 0, projects: [] }),
    whenInvalid: 'fail',
  });
