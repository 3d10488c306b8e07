import { execFileSync } from 'node:child_process';
import * as fs from 'node:fs';
import { join, dirname } from 'node:path';
import { tmpdir } from 'node:os';
import { expect, test } from 'vitest';
import { LocalResourceRegistry } from './local-resource-registry.ts';
import { WorkingDirectoryTree } from './working-directory-tree.ts';

const session = { vendorType: 'claude_code', nativeSessionId: 's' } as const;
function rng(seed: number) { return (n: number) => { seed = (seed * 48271) % 2147483647; return seed % n; }; }

test('random repositories', { timeout: 600_000 }, async () => {
  const base = fs.mkdtempSync(join(tmpdir(), 'ztree-'));
  const failures: string[] = [];
  for (let seed = Number(process.env.FROM ?? 1); seed < Number(process.env.FROM ?? 1) + Number(process.env.COUNT ?? 40) && failures.length < 5; seed++) {
    const r = rng(seed * 7919 + 3);
    const top = join(base, `r${seed}`);
    const sub = r(4) === 0 ? 'inner dir' : '';
    fs.mkdirSync(join(top, sub), { recursive: true });
    const git = (...args: string[]) => execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', '-c','core.quotePath=false', ...args], { cwd: top, stdio: ['ignore', 'pipe', 'pipe'] }).toString();
    git('init', '-q');
    const names = ['a', 'b.txt', 'ü x', 'dir', 'd2', '-x', '[id]', 'README.md', '"q"', 'a\\b', ' lead'];
    const some = () => Array.from({ length: 1 + r(3) }, () => names[r(names.length)]!).join('/');
    const log: string[] = [];
    const attempt = (name: string, act: () => void) => { try { act(); log.push(name); } catch {} };
    const write = (p: string) => attempt(`write ${p}`, () => { fs.mkdirSync(dirname(join(top, sub, p)), { recursive: true }); fs.writeFileSync(join(top, sub, p), Array.from({ length: 1 + r(5) }, () => `line ${r(9)}\n`).join('') + (r(6) === 0 ? 'no newline' : '')); });
    for (let i = 0; i < 8; i++) write(some());
    attempt('commit', () => { git('add', '-A'); git('commit', '-qm', 'x'); });
    const tracked = () => git('ls-files', '-z').split('\0').filter(Boolean);
    for (let i = 0; i < 8; i++) {
      const files = tracked();
      const f = files[r(files.length || 1)] ?? 'x';
      const kind = r(9);
      if (kind < 2) write(some());
      else if (kind === 2) attempt(`rm ${f}`, () => fs.rmSync(join(top, f)));
      else if (kind === 3) attempt(`rmdir ${dirname(f)}`, () => { if (dirname(f) !== '.' && dirname(f) !== sub) fs.rmSync(join(top, dirname(f)), { recursive: true }); });
      else if (kind === 4) attempt(`git mv ${f}`, () => { const t = join(sub, some()); fs.mkdirSync(dirname(join(top, t)), { recursive: true }); git('mv', '--', f, t); log.push(`  to ${t}`); });
      else if (kind === 5) attempt('add', () => git('add', '-A'));
      else if (kind === 6) attempt(`edit ${f}`, () => fs.appendFileSync(join(top, f), 'more\n'));
      else if (kind === 7) attempt(`link`, () => fs.symlinkSync(['dir', '..', 'a', '/etc'][r(4)]!, join(top, sub, some())));
      else attempt(`add ${f}`, () => git('add', '--', f));
    }
    const root = join(top, sub);
    const resources = new LocalResourceRegistry({ storageDirectory: join(base, 'store') });
    const tree = new WorkingDirectoryTree({ resources, homeDirectory: '/nowhere', resolveWorkingDirectory: async () => root });
    const porcelain = git('status', '--porcelain=v1', '-z', '--untracked-files=all').split('\0');
    const status = new Map<string, { x: string; y: string; prev?: string }>();
    for (let i = 0; i < porcelain.length; i++) {
      const rec = porcelain[i]!; if (rec.length < 4) continue;
      const [x, y] = [rec[0]!, rec[1]!]; const path = rec.slice(3).replace(/\/$/, '');
      const entry: any = { x, y };
      if ('RC'.includes(x) || 'RC'.includes(y)) entry.prev = porcelain[++i];
      status.set(path, entry);
    }
    const nameOf = ({ x, y }: any) => x === '?' ? 'untracked' : 'U'.includes(x) || 'U'.includes(y) || x + y === 'AA' || x + y === 'DD' ? 'conflicted' : (x + y).includes('R') ? 'renamed' : (x + y).includes('C') ? 'copied' : (x + y).includes('A') ? 'added' : (x + y).includes('D') ? 'deleted' : 'modified';
    const bad = (text: string) => failures.push(`seed ${seed}: ${text}\n   ${log.join('; ')}`);
    const walk = async (parentEntryId: string | undefined, path: string, depth: number): Promise<void> => {
      const listed = await tree.listEntries({ session, ...(parentEntryId && { parentEntryId }) }, 1);
      if (!listed.ok) return void bad(`list ${path}: ${listed.error.code}`);
      if (!parentEntryId) return walk(listed.data.items[0]!.entryId, sub, depth);
      const expected = new Map<string, string>();
      const abs = join(top, path);
      const onDisk = fs.existsSync(abs) && fs.lstatSync(abs).isDirectory() ? fs.readdirSync(abs, { withFileTypes: true }).filter((e) => !(path === '' && e.name === '.git')) : [];
      const pre = path ? `${path}/` : '';
      for (const e of onDisk) {
        const own = status.get(pre + e.name); const below = [...status].find(([p]) => p.startsWith(`${pre}${e.name}/`))?.[1];
        const mark = e.isSymbolicLink() ? '' : own && !(e.isDirectory() && nameOf(own) === 'deleted') ? nameOf(own) : below || own ? 'modified' : '';
        expected.set(e.name, `${e.isSymbolicLink() ? 'symlink' : e.isDirectory() ? 'directory' : 'file'} ${mark}`);
      }
      for (const [p, s] of status) {
        if (!p.startsWith(pre)) continue;
        const [name, ...more] = p.slice(pre.length).split('/');
        if (!name || expected.has(name)) continue;
        if (nameOf(s) === 'untracked') continue;
        expected.set(name, more.length ? 'directory deleted' : `file ${nameOf(s)}`);
      }
      const items = listed.data.items.filter((i) => !(path === '' && i.name === '.git'));
      const shown = new Map(items.map((i) => [i.name, `${i.kind} ${i.git?.status ?? ''}`]));
      const a = JSON.stringify([...shown].sort()); const b = JSON.stringify([...expected].sort());
      if (a !== b) bad(`in "${path}" shown ${a}\n     wanted ${b}`);
      for (const item of items) {
        if (item.git?.diffAvailable) {
          const diff = await tree.getDiff({ session, entryId: item.entryId }, 1);
          if (!diff.ok || diff.data.status !== 'available') { bad(`no diff for ${pre + item.name} (${JSON.stringify(status.get(pre + item.name))}): ${JSON.stringify(diff)}`); continue; }
        }
        if (item.kind === 'directory' && depth < 5) await walk(item.entryId, pre + item.name, depth + 1);
      }
    };
    await walk(undefined, '', 0);
    fs.rmSync(top, { recursive: true, force: true });
  }
  fs.rmSync(base, { recursive: true, force: true });
  expect(failures.join('\n')).toBe('');
});
