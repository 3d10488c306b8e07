/*
 * Sets the lint rules and, above all, which folder may import from which. Each barrier is an
 * override of the same import rule, built from regular expressions and a message that tells what
 * to do instead. The rooms of the chat and of the pages get theirs computed from ordered lists, so
 * moving a name within a list changes what it may import. Test files are exempt from the barriers.
 */
import { defineConfig, type OxlintOverride } from 'oxlint';

/**
 * Goes with the patterns for relative paths, which bar the way of writing an import and not always
 * its target.
 */
const NAMED = 'Reach another room by its # name.';

/** What the files may not import: the beginning of its name, and what to tell who does it all the same. */
const without = (files: string[], ...barriers: [regex: string, message: string][]): OxlintOverride => ({
  files,
  excludeFiles: ['**/*.test.ts'],
  rules: {
    'no-restricted-imports': ['error', { patterns: barriers.map(([regex, message]) => ({ regex, message })) }],
  },
});

/** An import by a path that leads into one of the folders. */
const pathTo = (...folders: string[]): string => String.raw`^(\.\./)+(${folders.join('|')})/`;

/**
 * The path pattern also names folders that the host may use: "../../shared-types/x.ts" is refused,
 * while "#shared-types/x.ts" passes.
 */
const forHost: [string, string][] = [
  ['^#(pages|dev)/', 'The host imports neither pages nor stand-ins.'],
  [pathTo('shared-types', 'app-shared', 'desktop', 'pages', 'preload', 'src', 'programs', 'dev', 'test'), NAMED],
];

/** The rooms of the local chat. Each may import those of the lines above it, and none beside or below it. */
const chatLayers = [
  ['adapters'],
  ['authentication', 'credential-resolution'],
  ['ipc', 'adapters/claude'],
  ['adapters/codex'],
  ['activity'],
  ['adapters/unified'],
  ['diagnostics'],
  ['contract'],
  ['history', 'runtime'],
  ['interaction', 'projects', 'resources'],
  ['LocalCliChatHost.ts', 'connectors', 'model-catalog', 'session-pins'],
  ['notifications', 'remote-workspace', 'skills'],
  ['local-plugins', 'remote-projection'],
  ['composition'],
];

/**
 * A later override replaces the options of the same rule instead of adding to them, so each room
 * has to repeat the barriers of the host.
 */
const chatRooms = chatLayers.flatMap((rooms, layer) =>
  rooms.map((room) => {
    // A room is barred from its neighbours and from all later lines: "ipc" may not import
    // "adapters/claude" or "adapters/codex", but may import "authentication".
    const barred = [...rooms, ...chatLayers.slice(layer + 1).flat()].filter((other) => other !== room);
    // The prefix becomes optional because a file inside adapters reaches its neighbour as
    // "../codex", others as "../adapters/codex".
    const names = barred.map((other) => other.replace('adapters/', '(adapters/)?'));
    // Files in adapters/claude match the entry of adapters too. The more specific entry wins
    // because it comes later, so "adapters" has to stay on an earlier line.
    const folder = `src/main/local-cli-chat/${room}`;
    // The plain path is for rooms that are a single file, such as LocalCliChatHost.ts. The end of
    // the pattern wants a slash or nothing more, so a longer name that merely begins like a room
    // isn't caught.
    return without([folder, `${folder}/**`], ...forHost, [
      String.raw`^\.\.?/(\.\./)*(${names.join('|')})(/|$)`,
      'This room of the chat lies above that one: have it handed what it needs.',
    ]);
  }),
);

const forPages: [string, string][] = [
  ['^(node:|#(desktop|main|dev)/)', 'Pages import only shared-types and app-shared.'],
  [pathTo('shared-types', 'app-shared', 'desktop', 'main', 'preload', 'src', 'programs', 'dev', 'test'), NAMED],
];

/** The rooms of the pages, from the ground up: what a line holds imports nothing of the lines below it. */
const pageFloors = [
  ['assets', 'kit', 'messages', 'platform'],
  ['auth'],
  ['client'],
  ['local-cli-chat', 'messaging', 'platform/desktop', 'skins', 'stores', 'workspace'],
  ['components', 'workers'],
  ['views'],
  ['router'],
];

/**
 * The last floor has nothing above it, so the general entry for pages is enough there. Unlike the
 * rooms of the chat, those on one floor may import each other.
 */
const pageRooms = pageFloors.slice(0, -1).map((rooms, floor) => {
  const higher = pageFloors.slice(floor + 1).flat();
  // Catches both spellings, "#pages/views/" and "../views/". As platform/desktop also matches
  // platform, its entry has to come later here as well.
  return without(
    rooms.map((room) => `src/pages/${room}/**`),
    ...forPages,
    [
      String.raw`^(#pages|\.\.(/\.\.)*)/(${higher.join('|')})/`,
      'That room of the pages stands on this one: have it hand over what is needed.',
    ],
  );
});

/**
 * In the overrides the wide entries for src/main and src/pages stand before those of their rooms;
 * the other way round they would undo them. For shared-types, the pattern "^[^.]" refuses any
 * import that doesn't begin with a dot, packages and # names alike.
 */
export default defineConfig({
  plugins: ['typescript', 'import', 'unicorn', 'oxc', 'vue', 'promise'],
  categories: { correctness: 'error' },
  ignorePatterns: ['dist', 'node_modules', '**/fixtures/**'],
  rules: {
    eqeqeq: ['error', 'always', { null: 'ignore' }],
    'no-var': 'error',
    'prefer-const': 'error',
    'typescript/no-explicit-any': 'error',
    'typescript/no-floating-promises': 'error',
    'typescript/no-misused-promises': ['error', { checksVoidReturn: false }],
    'typescript/await-thenable': 'error',
    'typescript/consistent-type-imports': 'error',
    'typescript/restrict-template-expressions': 'off',
    'typescript/unbound-method': 'off',
    'typescript/no-empty-object-type': 'off',
    'typescript/no-redundant-type-constituents': 'off',
    'no-control-regex': 'off',
    'no-await-in-loop': 'off',
    'no-unused-vars': ['error', { argsIgnorePattern: '^_', caughtErrors: 'none' }],
    'import/no-cycle': 'error',
  },
  overrides: [
    without(
      ['shared-types/**'],
      ['^[^.]', 'shared-types is pure: it imports nothing from outside itself.'],
      [pathTo('app-shared', 'src', 'programs', 'dev', 'test'), 'shared-types imports nothing from outside itself.'],
    ),
    without(
      ['app-shared/**'],
      ['^(node:|#(desktop|main|pages|dev)/)', 'app-shared serves host and pages: it imports only shared-types.'],
      [pathTo('shared-types', 'src', 'programs', 'dev', 'test'), NAMED],
    ),
    without(
      ['src/desktop/**'],
      ['^#(main|pages|dev)/', 'The desktop shell imports only app-shared and shared-types.'],
      [pathTo('shared-types', 'app-shared', 'main', 'pages', 'preload', 'src', 'programs', 'dev', 'test'), NAMED],
    ),
    without(['src/main/**'], ...forHost),
    ...chatRooms,
    without(
      ['src/preload/**'],
      ['^(node:|#(app-shared|desktop|main|pages|dev)/)', 'The bridge imports only shared-types.'],
      [pathTo('shared-types', 'app-shared', 'desktop', 'main', 'pages', 'src', 'programs', 'dev', 'test'), NAMED],
    ),
    without(['src/pages/**'], ...forPages),
    ...pageRooms,
    without(
      ['programs/**'],
      ['^#(desktop|main|pages|dev)/', 'A companion program imports only app-shared and shared-types.'],
      [pathTo('shared-types', 'app-shared', 'src', 'dev', 'test'), NAMED],
    ),
    without(
      ['dev/**'],
      ['^#(desktop|main|pages)/', 'Stand-ins know only the contract, never the program.'],
      [pathTo('shared-types', 'app-shared', 'src', 'programs', 'test'), NAMED],
    ),
    { files: ['**/*.test.ts', 'test/**'], rules: { 'typescript/no-non-null-assertion': 'off' } },
  ],
});
