import { existsSync, readFileSync } from 'node:fs';
import { extname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { bytesReply, type Reply } from '../kit/reply.ts';
import { type Routes, type ServiceCall, ServiceError } from './routes.ts';

const TYPES: Record<string, string> = { '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css' };

/** The page behind a pairing link, as `scripts/build.mjs` has left it. */
export const remotePageRoutes: Routes<ServiceCall> = {
  'GET /remote/': () => fileReply('index.html'),
  'GET /remote/{name}': ({ parameters }) => fileReply(parameters.name ?? ''),
};

function fileReply(name: string): Reply {
  const file = fileURLToPath(new URL(`../../dist/remote-page/${encodeURIComponent(name)}`, import.meta.url));
  const type = TYPES[extname(name)];
  if (!type || !existsSync(file)) throw new ServiceError(404, 'App:NotFound', `${name} is not part of the page.`);
  return bytesReply(readFileSync(file), `${type}; charset=utf-8`);
}
