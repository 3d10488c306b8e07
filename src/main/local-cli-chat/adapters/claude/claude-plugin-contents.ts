import { readdir } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import { compareTexts } from '#app-shared/base/text.ts';
import { openWithoutLink, readBounded, realPathWithin, withoutWaiting } from '../../../kit/safe-files.ts';
import { isObject, isText, type JsonObject, objectIn, textIn } from '../../../kit/json.ts';

const componentKinds = ['commands', 'skills', 'agents', 'hooks', 'mcp', 'lsp'] as const;
export interface PluginComponents {
  kind: (typeof componentKinds)[number];
  names: string[];
}

const LONGEST_JSON = 1024 * 1024;
const MOST_ENTRIES = 200;

export const readPluginManifest = (folder: string): Promise<JsonObject> =>
  readPluginJson(folder, '.claude-plugin/plugin.json');

/** What a plugin brings, by kind; kinds of which it has nothing are left out. */
export async function scanClaudePluginComponents(folder: string, manifest: JsonObject): Promise<PluginComponents[]> {
  const found: Record<PluginComponents['kind'], Promise<string[]>> = {
    commands: namesInFolders(folder, 'commands', manifest),
    skills: skillNames(folder, manifest),
    agents: namesInFolders(folder, 'agents', manifest),
    hooks: namesInSettings(folder, 'hooks', 'hooks/hooks.json', manifest),
    mcp: namesInSettings(folder, 'mcpServers', '.mcp.json', manifest),
    lsp: namesInSettings(folder, 'lspServers', '.lsp.json', manifest),
  };
  const components: PluginComponents[] = [];
  for (const kind of componentKinds) {
    const names = [...new Set(await found[kind])].sort(compareTexts);
    if (names.length > 0) components.push({ kind, names });
  }
  return components;
}

async function skillNames(folder: string, manifest: JsonObject): Promise<string[]> {
  const names = await namesInFolders(folder, 'skills', manifest);
  if (names.length > 0 || !(await insidePlugin(folder, 'SKILL.md'))) return names;
  return [textIn(manifest.name) ?? basename(folder)];
}

/** The files of the kind's own folder and of those that the manifest adds. */
async function namesInFolders(
  folder: string,
  kind: 'commands' | 'skills' | 'agents',
  manifest: JsonObject,
): Promise<string[]> {
  const names: string[] = [];
  for (const path of [kind, ...[manifest[kind]].flat().filter(isText)]) {
    const place = await insidePlugin(folder, path);
    if (place?.endsWith('.md')) names.push(basename(place, '.md'));
    else if (place) names.push(...(await namesInFolder(folder, place, kind === 'skills')));
  }
  return names;
}

async function namesInFolder(plugin: string, folder: string, holdsSkills: boolean): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const names = entries.slice(0, MOST_ENTRIES).map(async (entry) => {
    if (entry.isFile() && entry.name.endsWith('.md')) return basename(entry.name, '.md');
    const isSkill =
      holdsSkills && entry.isDirectory() && (await insidePlugin(plugin, join(folder, entry.name, 'SKILL.md')));
    return isSkill ? entry.name : undefined;
  });
  return (await Promise.all(names)).filter(isText);
}

/** The keys of the settings in the kind's own file and of those that the manifest holds or names. */
async function namesInSettings(
  folder: string,
  member: 'hooks' | 'mcpServers' | 'lspServers',
  file: string,
  manifest: JsonObject,
): Promise<string[]> {
  const added = [manifest[member]].flat().map((source) => (isText(source) ? readPluginJson(folder, source) : source));
  const sources = await Promise.all([readPluginJson(folder, file), ...added]);
  return sources.filter(isObject).flatMap((source) => Object.keys(isObject(source[member]) ? source[member] : source));
}

/** An empty object when there is none, or none that may be read. */
async function readPluginJson(folder: string, path: string): Promise<JsonObject> {
  const place = await insidePlugin(folder, path);
  if (!place) return {};
  try {
    await using file = await openWithoutLink(place, withoutWaiting);
    return objectIn(JSON.parse((await readBounded(file, LONGEST_JSON)).toString('utf8')));
  } catch {
    return {};
  }
}

/** The real path, when it exists and lies in the plugin, links included. */
const insidePlugin = (folder: string, path: string): Promise<string | undefined> =>
  realPathWithin(folder, resolve(folder, path)).catch(() => undefined);
