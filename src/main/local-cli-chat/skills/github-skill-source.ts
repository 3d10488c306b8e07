/*
 * Turns what the user typed into a checked description of a GitHub repository, then fetches it
 * with git and unpacks the wanted part into a temporary folder. Parsing comes first and refuses
 * anything outside the accepted forms with invalid_request, before a process is started. The fetch
 * then goes through a bare repository and a tar snapshot to a content folder, so no working tree
 * is checked out. The part to unpack is the whole tree, the folder named in the address, or the
 * folder found by the name of the skill.
 */
import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { removeTree } from '../../kit/folder-tree.ts';
import { runWithin } from '../../kit/unpack-archive.ts';
import { SkillOperationError } from './skill-error.ts';
import { MANIFEST, normalizedSkillName } from './skill-manifest.ts';
import { extractSkillArchive, inOwnFolder, type MaterialisedSource } from './skill-sources.ts';

export interface GitHubSkillSource {
  readonly displayName: string;
  readonly fetchUrl: string;
  readonly fetchRef: 'HEAD' | 'main';
  readonly subdirectory?: string;
  readonly skillName?: string;
}

const HOST = 'github.com';
const COMMAND = /^npx\s+skills\s+add\s+(https:\/\/\S+)\s+--skill\s+(\S+)$/;
const SCP_ADDRESS = /^git@github\.com:([^/]+)\/([^/]+?)(?:\.git)?$/i;
/**
 * Refuses empty names, "." and "..", a leading hyphen that a command could take for an option,
 * slashes and control characters. Spaces and letters of any script pass, unlike in
 * REPOSITORY_NAME.
 */
const PLAIN_SEGMENT = /^(?!\.{1,2}$)(?!-)[^/\\\0-\x1f\x7f]+$/;
const REPOSITORY_NAME = /^(?!\.{1,2}$)(?!-)[\w.-]+$/;
/**
 * Tested on the raw text, because the URL parser resolves such segments itself:
 * "tree/main/%2e%2e/x" would reach segmentsOf as "tree/x", with no trace of the step upwards.
 */
const DOT_SEGMENT = /(?:^|[/\\])(?:\.|%2e){1,2}(?=[/\\?#]|$)/i;

const refused = (): never => {
  throw new SkillOperationError('invalid_request');
};

/** Takes the address of a repository, of a folder or "SKILL.md" on its main branch, or the command that installs a skill. */
export function parseGitHubSkillSource(text: string): GitHubSkillSource {
  const trimmed = text.trim();
  // Without a match the array is empty, so the address falls back to the whole text and skillName
  // stays undefined.
  const [, address = trimmed, skillName] = COMMAND.exec(trimmed) ?? [];
  if (address.startsWith('-') || DOT_SEGMENT.test(address)) refused();
  if (skillName !== undefined && !PLAIN_SEGMENT.test(skillName)) refused();

  const scp = SCP_ADDRESS.exec(address);
  const url = scp ? undefined : (URL.parse(address) ?? refused());
  // The scp form captures just owner and repository, so `rest` is empty for it. For a URL, `rest`
  // holds what follows, such as tree, main and the folders.
  const [owner = '', repositoryName = '', ...rest] = scp ? scp.slice(1) : segmentsOf(url!);
  const repository = repositoryName.replace(/\.git$/, '');
  if (![owner, repository].every((name) => REPOSITORY_NAME.test(name))) refused();
  const isHttps = url?.protocol === 'https:';
  // A folder can be named in an https address alone, and not together with a skill name, as both
  // would choose what to unpack.
  if (rest.length > 0 && (!isHttps || skillName !== undefined)) refused();
  const displayName = `${owner}/${repository}`;
  // The fetch address is rebuilt from the checked names instead of passing the typed text to git.
  // For "o/r/tree/main/skills/pdf" the result has displayName "o/r", fetchRef "main" and
  // subdirectory "skills/pdf"; plain "o/r" gets "HEAD", the default branch whatever its name.
  return {
    displayName,
    fetchUrl: isHttps ? `https://${HOST}/${displayName}.git` : `git@${HOST}:${displayName}.git`,
    fetchRef: rest.length > 0 ? 'main' : 'HEAD',
    ...(rest.length > 0 && { subdirectory: subdirectoryIn(rest) }),
    ...(skillName !== undefined && { skillName }),
  };
}

function segmentsOf({ protocol, hostname, port, username, password, search, hash, pathname }: URL): string[] {
  const user = protocol === 'ssh:' ? 'git' : '';
  const isAccepted = ['https:', 'ssh:'].includes(protocol) && hostname.toLowerCase() === HOST && username === user;
  if (!isAccepted || password || port || search || hash) refused();
  // Splitting comes before decoding. An encoded slash, "%2F", therefore stays within its segment,
  // where PLAIN_SEGMENT refuses it, instead of making two segments.
  const segments = pathname
    .replace(/^\/+|\/+$/g, '')
    .split('/')
    .map(decodedSegment);
  return segments.every((segment) => PLAIN_SEGMENT.test(segment)) ? segments : refused();
}

function decodedSegment(segment: string): string {
  // decodeURIComponent throws on a malformed escape such as "%zz".
  try {
    return decodeURIComponent(segment);
  } catch {
    return refused();
  }
}

/** Of "tree/main/FOLDER" and "blob/main/FOLDER/SKILL.md". */
function subdirectoryIn([kind, branch, ...path]: readonly string[]): string {
  const folders = kind === 'blob' && path.at(-1) === MANIFEST ? path.slice(0, -1) : path;
  // slice makes a new array, so `folders !== path` holds exactly when the manifest's name was cut
  // off. A "blob" address of another file is refused that way.
  const isAccepted = kind === 'tree' || (kind === 'blob' && folders !== path);
  return isAccepted && branch === 'main' && folders.length > 0 ? folders.join('/') : refused();
}

// ---- Git ----

const TIME_LIMIT_MS = 180_000;
const MOST_LISTED_BYTES = 8 * 1024 * 1024;
/** Together with the snapshot that is made of it. */
const MOST_REPOSITORY_BYTES = 1024 * 1024 * 1024;

export function fetchGitHubSkillSource(
  text: string,
  temporaryDirectory: string,
  signal: AbortSignal,
): Promise<MaterialisedSource> {
  const { displayName, fetchUrl, fetchRef, subdirectory, skillName } = parseGitHubSkillSource(text);
  return inOwnFolder(temporaryDirectory, 'github', async (folder) => {
    const repository = join(folder, 'repository.git');
    const noHooks = join(folder, 'empty-hooks');
    const snapshot = join(folder, 'snapshot.tar');
    await mkdir(noHooks);
    // Becomes "-c", setting, "-c", setting and so on, and is passed with each command run in the
    // repository, so these values override the user's own git configuration.
    const hardening = [
      `core.hooksPath=${noHooks}`,
      'protocol.file.allow=never',
      'protocol.ext.allow=never',
      'http.followRedirects=false',
      // Git for Windows would give each script line ends that no shell takes.
      'core.autocrlf=false',
      'core.eol=lf',
    ].flatMap((setting) => ['-c', setting]);

    /** Nothing may run longer or write more than it should. */
    const git = async (...args: string[]): Promise<string> => {
      const result = await runWithin(folder, MOST_REPOSITORY_BYTES, {
        file: 'git',
        args,
        // Windows looks for programs in the current folder first.
        cwd: dirname(process.execPath),
        env: environment(),
        timeoutMs: TIME_LIMIT_MS,
        maximumBytes: MOST_LISTED_BYTES,
        stopWhenFull: true,
        signal,
      });
      // A list that was cut short could hide a second folder of the same name, so it counts as a
      // failure and not as a shorter answer.
      if (result.truncated) throw new SkillOperationError('skill_resource_limit_exceeded');
      if (result.end === 'exited' && result.code === 0) return result.stdout.toString();
      throw new SkillOperationError('skill_source_unavailable', { cause: result.error ?? result.stderr.toString() });
    };
    const inRepository = (...args: string[]): Promise<string> => git('-C', repository, ...hardening, ...args);

    // Has to come first and without inRepository, since "-C" needs the folder to exist.
    await git('init', '--bare', repository);
    // Brings one commit without its history. It is known as FETCH_HEAD, which the two commands
    // below read.
    await inRepository('fetch', '--depth=1', '--no-tags', fetchUrl, fetchRef);
    // With "-z" git separates the paths by NUL and leaves unusual characters unquoted, so they can
    // be compared and passed on as they are.
    const listed = skillName && (await inRepository('ls-tree', '-r', '--name-only', '-z', 'FETCH_HEAD'));
    const exportedPath = skillName && listed ? findSkillDirectory(listed.split('\0'), skillName) : subdirectory;
    const exported = exportedPath === undefined ? [] : ['--', exportedPath];
    await inRepository('archive', '--format=tar', `--output=${snapshot}`, 'FETCH_HEAD', ...exported);

    const content = join(folder, 'content');
    await extractSkillArchive(snapshot, content, { kind: 'tar', signal });
    // What remains in the folder is the unpacked content and the empty hooks folder.
    for (const path of [repository, snapshot]) await removeTree(path);
    const source = { kind: 'github', displayName } as const;
    return { folder, starts: [{ path: content, source }], source };
  });
}

/** The only folder of that name that holds a skill. */
function findSkillDirectory(paths: readonly string[], skillName: string): string {
  const sought = normalizedSkillName(skillName);
  const found = paths
    .map((path) => path.split('/'))
    .filter((names) => names.at(-1) === MANIFEST && names.every((name) => PLAIN_SEGMENT.test(name)))
    .filter((names) => normalizedSkillName(names.at(-2) ?? '') === sought);
  const [only, another] = found;
  // No match and several matches end alike: with "a/pdf/SKILL.md" and "b/pdf/SKILL.md" there is no
  // telling which "pdf" was meant.
  if (!only || another) throw new SkillOperationError('skill_no_candidates');
  return only.slice(0, -1).join('/');
}

/** Variables that name a repository would lead git to that one. */
function environment(): NodeJS.ProcessEnv {
  // GIT_DIR, GIT_COMMON_DIR and GIT_OBJECT_DIRECTORY are among those left out; a variable such as
  // GIT_SSH_COMMAND is passed on.
  const names = Object.keys(process.env).filter(
    (name) => !/^GIT_(?:.*DIR|.*DIRECTOR(?:Y|IES)|WORK_TREE|INDEX_FILE)$/.test(name),
  );
  // Makes git fail instead of waiting for a user name or password on a terminal. It stands last so
  // that it wins over an inherited value.
  return { ...Object.fromEntries(names.map((name) => [name, process.env[name]])), GIT_TERMINAL_PROMPT: '0' };
}
