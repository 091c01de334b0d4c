import { randomBytes, timingSafeEqual } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';

export type Answer = (request: IncomingMessage, response: ServerResponse, url: URL) => void | Promise<void>;
export type Upgrade = (request: IncomingMessage, socket: Socket, head: Buffer, url: URL) => void;

const KEY_PARAMETER = 'key';

/**
 * The one server of the program, on the loopback address. Other users and other programs of this machine can reach
 * it too, so each request has to show the launch's secret, and every host name only answers for itself.
 */
export class Server {
  #secret = randomBytes(32).toString('base64url');
  /** Keys that a browser trades for the secret; those that stood on a command line work once. */
  #keys = new Map<string, { once: boolean }>();
  #hosts = new Map<string, Answer>();
  #upgrades = new Map<string, Upgrade>();
  #http = createServer((request, response) => void this.#answer(request, response));
  #port = 0;

  /** The program's own part of "localhost". */
  readonly domain: string;

  /**
   * @param name the program's
   * @param mapped whether the browser is told to lead the domain here whatever the port, so that addresses have none
   */
  constructor(
    private name: string,
    readonly mapped: boolean,
  ) {
    this.domain = `${name.toLowerCase()}.localhost`;
    this.#http.on('upgrade', (request, socket, head) => this.#upgrade(request, socket as Socket, head));
    // Pages keep idle connections, and a large video is read at the pace of its player.
    this.#http.requestTimeout = 0;
  }

  get port(): number {
    return this.#port;
  }

  /** Listens on the wanted port, or on any free one when somebody else has it. */
  async listen(wanted: number): Promise<void> {
    const listen = (port: number) =>
      new Promise<void>((resolve, reject) => {
        this.#http.once('error', reject);
        this.#http.listen(port, '127.0.0.1', () => {
          this.#http.off('error', reject);
          resolve();
        });
      });
    await listen(wanted).catch((error: NodeJS.ErrnoException) => {
      if (wanted === 0 || (error.code !== 'EADDRINUSE' && error.code !== 'EACCES')) throw error;
      return listen(0);
    });
    this.#port = (this.#http.address() as AddressInfo).port;
  }

  /** Ends every connection; sockets that were handed to hosts end with them. */
  close(): void {
    this.#http.close();
    this.#http.closeAllConnections();
  }

  /** "http://ui.tarvik.localhost", with the port unless the browser is led here without one. */
  origin(host: string): string {
    return `http://${host}.${this.domain}${this.mapped ? '' : `:${this.#port}`}`;
  }

  /** An address that lets a browser in. */
  invitation(host: string, { once }: { once: boolean }): string {
    const key = randomBytes(24).toString('base64url');
    this.#keys.set(key, { once });
    return `${this.origin(host)}/?${KEY_PARAMETER}=${key}`;
  }

  serve(host: string, answer: Answer): void {
    this.#hosts.set(host, answer);
  }

  /** Sockets of the pages of one host; other pages and other programs never get this far. */
  upgrade(host: string, path: string, accept: Upgrade): void {
    this.#upgrades.set(`${host} ${path}`, accept);
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = this.#url(request);
    const answer = url && this.#hosts.get(this.#name(url));
    if (!url || !answer || !(this.#knows(request) || this.#letIn(url, response))) {
      response.writeHead(403, { 'content-type': 'text/plain; charset=utf-8' });
      response.end('Not available. Open the address that was printed last.');
      return;
    }
    try {
      await answer(request, response, url);
    } catch (error) {
      console.error(`${request.method} ${url.pathname} failed:`, error);
      if (!response.headersSent) response.writeHead(500);
      response.end();
    }
  }

  #upgrade(request: IncomingMessage, socket: Socket, head: Buffer): void {
    // Whoever asked may be gone before he is answered.
    socket.on('error', () => socket.destroy());
    const url = this.#url(request);
    const accept = url && this.#upgrades.get(`${this.#name(url)} ${url.pathname}`);
    // A socket is open to pages of any origin, whatever the browser's other rules say: the origin must be its own.
    if (!url || !accept || !this.#knows(request) || request.headers.origin !== url.origin) {
      const body = `Refused: not sent by a ${this.name} page.`;
      socket.end(`HTTP/1.1 403 Forbidden\r\nContent-Length: ${body.length}\r\nConnection: close\r\n\r\n${body}`);
      return;
    }
    accept(request, socket, head, url);
  }

  /** The address asked for, when it is one of ours: a foreign name that leads here is no way in. */
  #url(request: IncomingMessage): URL | null {
    const host = request.headers.host?.toLowerCase() ?? '';
    const suffix = `.${this.domain}${this.mapped ? '' : `:${this.#port}`}`;
    if (!/^[a-z]+$/.test(host.slice(0, -suffix.length)) || !host.endsWith(suffix)) return null;
    const address = `http://${host}${request.url}`;
    return URL.canParse(address) && new URL(address).host === host ? new URL(address) : null;
  }

  #name(url: URL): string {
    return url.hostname.slice(0, -this.domain.length - 1);
  }

  /** The port is in the name, for cookies know none: two programs would throw each other out. */
  get #cookie(): string {
    return `${this.domain.split('.')[0]}-${this.#port}`;
  }

  #knows(request: IncomingMessage): boolean {
    const name = `${this.#cookie}=`;
    const cookie = request.headers.cookie?.split('; ').find((entry) => entry.startsWith(name));
    return cookie !== undefined && same(cookie.slice(name.length), this.#secret);
  }

  #letIn(url: URL, response: ServerResponse): boolean {
    const key = url.searchParams.get(KEY_PARAMETER) ?? '';
    const found = this.#keys.get(key);
    if (!found) return false;
    if (found.once) this.#keys.delete(key);
    const scope = `Domain=${this.domain}; Path=/; HttpOnly; SameSite=Strict`;
    response.setHeader('set-cookie', `${this.#cookie}=${this.#secret}; ${scope}`);
    return true;
  }
}

function same(given: string, secret: string): boolean {
  const [a, b] = [Buffer.from(given), Buffer.from(secret)];
  return a.length === b.length && timingSafeEqual(a, b);
}
