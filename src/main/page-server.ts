import { readFile } from 'node:fs/promises';
import { extname, join, posix } from 'node:path';
import type { PageRequest, PageResponse } from '#desktop/index.ts';
import { LOCAL_MEDIA_PATH } from '#shared-types/local-cli-chat/local-resources.ts';
import { isMissingFile } from './kit/errors.ts';

export interface PageServerOptions {
  /** The built pages. */
  folder: string;
  /** What the pages may reach beside their own origin. */
  serviceOrigin: string;
}

export const RESOURCE_SCHEME = 'local-cli-resource';

const NOT_FOUND: PageResponse = { status: 404, headers: {}, body: '' };

const TYPES: Readonly<Record<string, string>> = {
  '.css': 'text/css',
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript',
  '.json': 'application/json',
  '.mp3': 'audio/mpeg',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  '.webp': 'image/webp',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
};

/** Serves the built pages, and the pictures that other parts of the host have for them. */
export class PageServer {
  readonly #options: PageServerOptions;
  readonly #policy: string;
  #answerResource = async (_request: PageRequest): Promise<PageResponse | undefined> => undefined;

  constructor(options: PageServerOptions) {
    this.#options = options;
    this.#policy = contentPolicy(options.serviceOrigin);
  }

  readonly serve = async (request: PageRequest): Promise<PageResponse> => {
    // A player asks for parts of a file only at a web address.
    const isResource =
      request.url.protocol === `${RESOURCE_SCHEME}:` || request.url.pathname.startsWith(LOCAL_MEDIA_PATH);
    if (isResource) return (await this.#answerResource(request)) ?? NOT_FOUND;
    return this.#servePage(request);
  };

  readonly serveResources = (answer: (request: PageRequest) => Promise<PageResponse | undefined>): void => {
    this.#answerResource = answer;
  };

  /** A path without an extension is a view of the one page. */
  async #servePage({ url }: PageRequest): Promise<PageResponse> {
    const { folder, serviceOrigin } = this.#options;
    const path = posix.normalize(decodeURIComponent(url.pathname).replaceAll('\\', '/'));
    const file = extname(path) === '' ? '/index.html' : path;
    try {
      const content = await readFile(join(folder, file));
      const headers = {
        'content-type': TYPES[extname(file)] ?? 'application/octet-stream',
        'cache-control': file.startsWith('/assets/') ? 'max-age=31536000, immutable' : 'no-store',
      };
      if (extname(file) !== '.html') return { status: 200, headers, body: content };
      const page = content.toString('utf8').replaceAll('%SERVICE_ORIGIN%', serviceOrigin);
      // A host name in a link can carry a secret: it is not looked up for being shown.
      const guards = { 'content-security-policy': this.#policy, 'x-dns-prefetch-control': 'off' };
      return { status: 200, headers: { ...headers, ...guards }, body: page };
    } catch (error) {
      if (isMissingFile(error)) return NOT_FOUND;
      throw error;
    }
  }
}

/** Scripts come from the program alone; pictures may come from anywhere secure, as messages show them. */
function contentPolicy(serviceOrigin: string): string {
  const hubs = serviceOrigin.replace(/^http/, 'ws');
  return [
    "default-src 'self'",
    "script-src 'self' 'wasm-unsafe-eval'",
    "style-src 'self' 'unsafe-inline'",
    `img-src 'self' data: blob: https: ${serviceOrigin} ${RESOURCE_SCHEME}:`,
    `media-src 'self' data: blob: https: ${serviceOrigin}`,
    "font-src 'self' data:",
    `connect-src 'self' data: blob: ${serviceOrigin} ${hubs} https://accounts.google.com`,
    "worker-src 'self' blob:",
    "frame-src 'self' blob: data:",
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
  ].join('; ');
}
