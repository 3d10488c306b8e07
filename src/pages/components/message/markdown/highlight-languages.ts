const aliases = {
  typescript: ['typescript', 'ts'],
  tsx: ['tsx'],
  javascript: ['javascript', 'js'],
  jsx: ['jsx'],
  json: ['json'],
  bash: ['bash', 'sh', 'shell'],
  powershell: ['powershell', 'ps1'],
  python: ['python', 'py'],
  csharp: ['csharp', 'cs'],
  java: ['java'],
  go: ['go'],
  rust: ['rust'],
  sql: ['sql'],
  html: ['html'],
  css: ['css'],
  vue: ['vue'],
  yaml: ['yaml', 'yml'],
  markdown: ['markdown', 'md'],
  diff: ['diff'],
} as const;

export type HighlightLanguage = keyof typeof aliases;
export const highlightLanguages = Object.keys(aliases) as HighlightLanguage[];

export const highlightLanguageAliases: ReadonlyMap<string, HighlightLanguage> = new Map(
  highlightLanguages.flatMap((language) => aliases[language].map((alias) => [alias, language])),
);

/** What a fence names first: the "rust" of "rust,ignore". */
export const firstWordOf = (info: string): string =>
  info
    .trim()
    .toLowerCase()
    .split(/[\s,{]/, 1)[0] ?? '';

export const highlightLanguageFor = (info = ''): HighlightLanguage | undefined =>
  highlightLanguageAliases.get(firstWordOf(info));
