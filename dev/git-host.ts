import { execFileSync, spawnSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { startStandIn } from './kit/stand-in-server.ts';

export interface GitHost {
  /** Variables with which git asks this host in place of the true one. */
  environment: Record<string, string>;
  /** Publishes files as the newest state of "OWNER/NAME". */
  publish(repository: string, files: Record<string, string>): void;
  stop(): Promise<void>;
}

/** A host of public repositories on this computer. */
export async function startGitHost(folder: string): Promise<GitHost> {
  const backend = join(execFileSync('git', ['--exec-path'], { encoding: 'utf8' }).trim(), 'git-http-backend');
  const server = await startStandIn({
    answer({ method, path, query, headers, body }) {
      const { stdout } = spawnSync(backend, {
        input: Buffer.isBuffer(body) ? body : '',
        env: {
          PATH: process.env.PATH,
          GIT_PROJECT_ROOT: folder,
          GIT_HTTP_EXPORT_ALL: '1',
          REQUEST_METHOD: method,
          PATH_INFO: path,
          QUERY_STRING: String(query),
          CONTENT_TYPE: headers['content-type'],
          HTTP_CONTENT_ENCODING: headers['content-encoding'],
          HTTP_GIT_PROTOCOL: String(headers['git-protocol'] ?? ''),
        },
      });
      const end = stdout.indexOf('\r\n\r\n');
      const lines = stdout.subarray(0, end).toString().split('\r\n');
      const answered = Object.fromEntries(lines.map((line) => line.split(': ') as [string, string]));
      return { status: parseInt(answered.Status ?? '200'), headers: answered, body: stdout.subarray(end + 4) };
    },
  });
  return {
    environment: {
      GIT_CONFIG_COUNT: '1',
      GIT_CONFIG_KEY_0: `url.${server.origin}/.insteadOf`,
      GIT_CONFIG_VALUE_0: 'https://github.com/',
    },
    publish(repository, files) {
      const place = join(folder, `${repository}.git`);
      const git = (...args: string[]) =>
        execFileSync('git', ['-c', 'user.name=Ann', '-c', 'user.email=ann@example.com', ...args], { cwd: place });
      for (const [path, content] of Object.entries(files)) {
        mkdirSync(dirname(join(place, path)), { recursive: true });
        writeFileSync(join(place, path), content);
      }
      git('init', '--quiet', '--initial-branch=main');
      git('add', '--all');
      git('commit', '--quiet', '--message', 'Skills');
    },
    stop: () => server.stop(),
  };
}
