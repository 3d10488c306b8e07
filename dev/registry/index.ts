import { createHash } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Faults } from '../kit/faults.ts';
import { bytesReply, jsonReply } from '../kit/reply.ts';
import { type ReceivedRequest, startStandIn } from '../kit/stand-in-server.ts';
import { packTarball, readFromTarball } from './tarball.ts';

export interface Manifest {
  name: string;
  version: string;
  /** Replaces what the registry tells about the tarball, a false digest for instance. */
  dist?: { integrity?: string };
  [field: string]: unknown;
}

export interface Registry {
  /** For `npm --registry`. */
  url: string;
  /** Packs and offers a version, and points the tag to it. */
  publish(manifest: Manifest, files?: Record<string, string>, tag?: string): void;
  /** Takes a version back; the tags still name it. */
  unpublish(name: string, version: string): void;
  requests: ReceivedRequest[];
  /** Routes are "GET /NAME" ("GET /@SCOPE%2fNAME") for what is known of a package, "GET *.tgz" for its files. */
  faults: Faults;
  stop(): Promise<void>;
}

interface Package {
  tags: Record<string, string>;
  versions: Map<string, { manifest: Manifest; tarball: Buffer }>;
}

/** An npm registry with the packages that a test publishes, and with the packed ones (".tgz") of a folder. */
export async function startRegistry({ folder }: { folder?: string } = {}): Promise<Registry> {
  const packages = new Map<string, Package>();

  const offer = (manifest: Manifest, tarball: Buffer, tag = 'latest'): void => {
    const entry: Package = packages.get(manifest.name) ?? { tags: {}, versions: new Map() };
    entry.tags[tag] = manifest.version;
    entry.versions.set(manifest.version, { manifest, tarball });
    packages.set(manifest.name, entry);
  };

  const { origin, requests, faults, stop } = await startStandIn({
    answer({ path }) {
      const [name = '', file] = decodeURIComponent(path.slice(1)).split('/-/');
      const found = packages.get(name);
      if (!found) return jsonReply(404, { error: 'Not found' });
      if (!file) return jsonReply(200, describe(name, found, origin));
      const wanted = [...found.versions.values()].find(({ manifest }) => file === fileName(manifest));
      return wanted ? bytesReply(wanted.tarball) : jsonReply(404, { error: 'Not found' });
    },
  });

  for (const file of folder ? readdirSync(folder) : []) {
    if (!folder || !file.endsWith('.tgz')) continue;
    const tarball = readFileSync(join(folder, file));
    offer(JSON.parse(readFromTarball(tarball, 'package.json')) as Manifest, tarball);
  }
  return {
    url: `${origin}/`,
    publish(manifest, files = {}, tag) {
      offer(manifest, packTarball({ 'package.json': JSON.stringify(manifest), ...files }), tag);
    },
    unpublish: (name, version) => void packages.get(name)?.versions.delete(version),
    requests,
    faults,
    stop,
  };
}

const fileName = ({ name, version }: Manifest): string => `${name.split('/').at(-1)}-${version}.tgz`;

const describe = (name: string, { tags, versions }: Package, origin: string) => ({
  name,
  'dist-tags': tags,
  versions: Object.fromEntries(
    [...versions].map(([version, { manifest, tarball }]) => [
      version,
      {
        ...manifest,
        dist: {
          tarball: `${origin}/${name}/-/${fileName(manifest)}`,
          integrity: `sha512-${createHash('sha512').update(tarball).digest('base64')}`,
          ...manifest.dist,
        },
      },
    ]),
  ),
});
