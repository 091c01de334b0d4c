import { createReadStream } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { extname, resolve, sep } from 'node:path';
import { pipeline } from 'node:stream/promises';

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
};

interface PageFolder {
  /** The built pages. */
  folder: string;
  /** A classic script that runs before every page's own. */
  script: string;
  /** What the pages may load, as a content security policy. */
  policy: string;
  /** Attributes of the root element, known to the page before its own scripts run. They may tell of a person's work. */
  facts(): Record<string, string>;
  /** What is seen until then, as a style sheet. */
  ground?(): string;
  /** The same for "index.html", as elements that its own script removes. */
  sketch?(): string;
}

const SCRIPT_PATH = '/.bridge.js';
const FACTS_PATH = '/.facts.js';

/** What is built is the same for everybody. */
export const tellsOfNobody = (path: string): boolean => path !== FACTS_PATH;

/** Serves the built pages, and nothing beside them. */
export function servePages(
  pages: PageFolder,
): (request: IncomingMessage, response: ServerResponse, url: URL) => Promise<void> {
  const folder = resolve(pages.folder);
  return async (request, response, url) => {
    const fail = (status: number, text: string) => {
      response.writeHead(status, { 'content-type': 'text/plain; charset=utf-8' });
      response.end(text);
    };
    if (request.method !== 'GET' && request.method !== 'HEAD') return fail(405, 'Not available.');
    // To a browser any port of our domain is the same site: a page there could run our scripts, and hear what they tell.
    response.setHeader('cross-origin-resource-policy', 'same-origin');
    if (url.pathname === FACTS_PATH) {
      response.writeHead(200, { 'content-type': TYPES['.js'], 'cache-control': 'no-store' });
      response.end(`for (const [name, value] of Object.entries(${JSON.stringify(pages.facts())}))
        document.documentElement.setAttribute(name, value);`);
      return;
    }
    let wanted: string;
    try {
      wanted = decodeURIComponent(url.pathname).replace(/^\/+/, '') || 'index.html';
    } catch {
      return fail(403, 'Not available.');
    }
    const path = url.pathname === SCRIPT_PATH ? pages.script : resolve(folder, wanted);
    if (path !== pages.script && !path.startsWith(folder + sep)) return fail(403, 'Not available.');
    const facts = await stat(path).catch(() => null);
    if (!facts?.isFile()) return fail(404, 'Not found.');

    const type = TYPES[extname(path).toLowerCase()] ?? 'application/octet-stream';
    response.setHeader('content-type', type);
    response.setHeader('x-content-type-options', 'nosniff');
    if (extname(path) === '.html') {
      const scripts = [FACTS_PATH, SCRIPT_PATH].map((script) => `<script src="${script}"></script>`);
      const sketch = wanted === 'index.html' && pages.sketch ? `<div id="sketch">${pages.sketch()}</div>` : '';
      const text = (await readFile(path, 'utf8'))
        .replace(/<head[^>]*>/i, (tag) => `${tag}<style>${pages.ground?.() ?? ''}</style>`)
        // In the head they would hold back the first picture as well.
        .replace(/<body[^>]*>/i, (tag) => tag + sketch + scripts.join(''));
      response.setHeader('content-security-policy', pages.policy);
      response.setHeader('referrer-policy', 'no-referrer');
      response.setHeader('cache-control', 'no-store');
      response.end(request.method === 'HEAD' ? undefined : text);
      return;
    }
    // Built assets carry a fingerprint in their name. The browser keeps their compiled form only with the file.
    const fingerprinted = path.startsWith(resolve(folder, 'assets') + sep);
    const tag = `"${facts.size.toString(36)}-${facts.mtimeMs.toString(36)}"`;
    response.setHeader('cache-control', fingerprinted ? 'max-age=31536000, immutable' : 'no-cache');
    response.setHeader('etag', tag);
    if (request.headers['if-none-match'] === tag) {
      response.writeHead(304).end();
      return;
    }
    response.setHeader('content-length', facts.size);
    if (request.method === 'HEAD') response.end();
    else await pipeline(createReadStream(path), response).catch(() => response.destroy());
  };
}
