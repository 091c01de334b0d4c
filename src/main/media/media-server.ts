import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { parseRange } from './byte-range.ts';
import { isRevision, parseMediaAddress } from './media-addresses.ts';

interface Source {
  isAllowed(path: string): boolean;
  mimeOf(path: string): string | null;
  readRevision(path: string, revision: string): Promise<Uint8Array | null>;
}

/** Answers the pages' requests for pictures, videos and sounds, whole or in parts. */
export function serveMedia(source: Source) {
  return async (request: IncomingMessage, response: ServerResponse, url: URL): Promise<void> => {
    const refuse = (status: number, text: string) => {
      response.writeHead(status, { 'content-type': 'text/plain; charset=utf-8' });
      response.end(text);
    };
    const asked = parseMediaAddress(url);
    if (!asked || !source.isAllowed(asked.path)) return refuse(403, 'Not available.');
    const mime = source.mimeOf(asked.path);
    if (mime === null) return refuse(415, 'Not media.');

    let size: number;
    let read: (range?: { start: number; end: number }) => Readable;
    if (asked.revision !== null) {
      const bytes = isRevision(asked.revision) ? await source.readRevision(asked.path, asked.revision) : null;
      if (!bytes) return refuse(404, 'Not found.');
      size = bytes.length;
      read = (range) => Readable.from([range ? bytes.subarray(range.start, range.end + 1) : bytes]);
    } else {
      const facts = await stat(asked.path).catch(() => null);
      if (!facts) return refuse(404, 'Not found.');
      if (!facts.isFile()) return refuse(404, 'Not a file.');
      size = facts.size;
      read = (range) => createReadStream(asked.path, range);
    }

    const range = parseRange(request.headers.range, size);
    if (range === 'unsatisfiable') {
      response.writeHead(416, { 'content-range': `bytes */${size}` }).end();
      return;
    }
    response.setHeader('content-type', mime);
    response.setHeader('accept-ranges', 'bytes');
    response.setHeader('cache-control', 'no-cache');
    // A drawing may hold scripts; opened by itself it must be no page of ours.
    response.setHeader('content-security-policy', "default-src 'none'; style-src 'unsafe-inline'; sandbox");
    response.setHeader('x-content-type-options', 'nosniff');
    if (request.method === 'HEAD' || range === 'whole') {
      response.writeHead(200, { 'content-length': size });
      if (request.method === 'HEAD') response.end();
      else await send(read(), response);
      return;
    }
    response.writeHead(206, {
      'content-length': range.end - range.start + 1,
      'content-range': `bytes ${range.start}-${range.end}/${size}`,
    });
    await send(read(range), response);
  };
}

/** A player that jumps or closes leaves its request in the middle: that is no failure. */
async function send(content: Readable, response: ServerResponse): Promise<void> {
  await pipeline(content, response).catch(() => response.destroy());
}
