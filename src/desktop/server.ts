import { randomBytes, timingSafeEqual } from 'node:crypto';
import { createServer, type IncomingMessage, type Server as HttpServer, type ServerResponse } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { userAtOtherEnd } from './other-end.ts';

export type Answer = (request: IncomingMessage, response: ServerResponse, url: URL) => void | Promise<void>;
type Upgrade = (request: IncomingMessage, socket: Socket, head: Buffer, url: URL) => void;

const KEY_PARAMETER = 'key';
/** Both loopback addresses: browsers try the second one first, and whoever held it would be shown the key. */
const LOOPBACK = ['127.0.0.1', '::1'];
const PORTS_TRIED = 50;
/** Marks the second request of a window that had to wait for the secret. */
const ADMITTED = 'admitted';

/** For a host whose page a window opens on before it has the secret: what stands on a command line everybody knows. */
interface Doorstep {
  /** Whether a path may be seen by anybody on this machine. */
  isOpen(path: string): boolean;
  /** Settles once the window has the secret. */
  admitted(): Promise<unknown>;
}

/**
 * The one server of the program, on the loopback address. Other users and other programs of this machine can reach
 * it too, so each request has to show the launch's secret, and every host name only answers for itself.
 */
export class Server {
  #secret = randomBytes(32).toString('base64url');
  /** Keys that a browser trades for the secret, once, and who hears of it. */
  #keys = new Map<string, () => void>();
  /** The users of this machine who may come in: ourselves, and whoever had a key. */
  #users = new Set([process.getuid?.()]);
  #hosts = new Map<string, { answer: Answer; doorstep?: Doorstep }>();
  #upgrades = new Map<string, Upgrade>();
  #listening: HttpServer[] = [];
  #port = 0;

  /** Whether the browser is told to lead the domain here whatever the port, so that addresses have none. */
  #mapped = false;

  /** The program's own part of "localhost". */
  domain = '';

  /** @param name the program's */
  constructor(private name: string) {}

  get port(): number {
    return this.#port;
  }

  /** Listens on the wanted port, or on any free one when somebody else has it. */
  async listen(wanted: number, { mapped }: { mapped: boolean }): Promise<void> {
    this.#mapped = mapped;
    this.domain = `${this.name.toLowerCase()}.localhost`;
    // Once we have ended, anybody may answer at the port: what a browser was given there is no part of the next address.
    if (!mapped) this.domain = `${randomBytes(4).toString('hex')}.${this.domain}`;
    for (let port = wanted, tries = 1; !(await this.#hold(port)); port = 0, tries++) {
      if (tries === PORTS_TRIED) throw new Error('No port of this machine is free.');
    }
  }

  /** False: somebody else has the port on one of the addresses. */
  async #hold(wanted: number): Promise<boolean> {
    this.#port = wanted;
    for (const address of LOOPBACK) {
      const server = createServer((request, response) => void this.#answer(request, response));
      server.on('upgrade', (request, socket, head) => this.#upgrade(request, socket as Socket, head));
      // Pages keep idle connections, and a large video is read at the pace of its player.
      server.requestTimeout = 0;
      const reason = await new Promise<string | undefined>((resolve) => {
        server.once('error', (error: NodeJS.ErrnoException) => resolve(error.code ?? error.message));
        server.listen(this.#port, address, () => resolve(undefined));
      });
      if (!reason) {
        this.#listening.push(server);
        this.#port = (server.address() as AddressInfo).port;
      } else if (this.#listening.length && ['EADDRNOTAVAIL', 'EAFNOSUPPORT'].includes(reason)) {
        // A machine without the second address has nobody on it either.
        break;
      } else if (reason === 'EADDRINUSE' || reason === 'EACCES') {
        this.close();
        return false;
      } else throw new Error(`The port ${this.#port} of ${address} cannot be used (${reason}).`);
    }
    return true;
  }

  /** Ends every connection; sockets that were handed to hosts end with them. */
  close(): void {
    for (const server of this.#listening.splice(0)) {
      server.close();
      server.closeAllConnections();
    }
  }

  /** "http://ui.tarvik.localhost", with the port unless the browser is led here without one. */
  origin(host: string): string {
    return `http://${host}.${this.domain}${this.#mapped ? '' : `:${this.#port}`}`;
  }

  /** An address that lets one browser in; `used` hears when it has. */
  invitation(host: string, used: () => void): string {
    const key = randomBytes(24).toString('base64url');
    this.#keys.set(key, used);
    return `${this.origin(host)}/?${KEY_PARAMETER}=${key}`;
  }

  /** The secret as a cookie, for a browser that takes it from us directly. */
  get pass() {
    // With the point it is for all our hosts.
    const domain = `.${this.domain}`;
    return { name: this.#cookie, value: this.#secret, domain, path: '/', httpOnly: true, sameSite: 'Strict' };
  }

  serve(host: string, answer: Answer, doorstep?: Doorstep): void {
    this.#hosts.set(host, { answer, doorstep });
  }

  /**
   * Sockets of the pages of one host; other pages and other programs never get this far. A plain request comes as its
   * socket too, which then has to be answered by hand.
   */
  upgrade(host: string, path: string, accept: Upgrade): void {
    this.#upgrades.set(`${host} ${path}`, accept);
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = this.#url(request);
    const { answer, doorstep } = (url && this.#hosts.get(this.#name(url))) ?? {};
    // A key is used up also by a browser that needs none.
    const invited = url !== null && this.#letIn(url, request, response);
    const accept = url && this.#upgrades.get(`${this.#name(url)} ${url.pathname}`);
    const isOpen = url !== null && !accept && doorstep?.isOpen(url.pathname) === true;
    if (!url || !answer || !(isOpen || invited || this.#knows(request))) {
      if (url && doorstep && !accept && !url.searchParams.has(ADMITTED)) {
        await doorstep.admitted();
        // Only a new request shows what the window was given meanwhile.
        response.writeHead(307, { location: `${url.pathname}?${ADMITTED}`, 'cache-control': 'no-store' }).end();
        return;
      }
      response.writeHead(403, { 'content-type': 'text/plain; charset=utf-8' });
      response.end('Not available. Open the address that was printed last.');
      return;
    }
    // A server that has not read all of the request keeps what it read it with, and falls over that as it closes.
    if (accept) return void setImmediate(accept, request, request.socket, Buffer.alloc(0), url);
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
    const suffix = `.${this.domain}${this.#mapped ? '' : `:${this.#port}`}`;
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

  /**
   * The secret alone does not do: a browser tells its cookies to every port of our domain, so to any user whose page
   * it can be led to.
   */
  #knows(request: IncomingMessage): boolean {
    const user = userAtOtherEnd(request.socket);
    if (user === null || (user !== undefined && !this.#users.has(user))) return false;
    const name = `${this.#cookie}=`;
    const cookie = request.headers.cookie?.split('; ').find((entry) => entry.startsWith(name));
    return cookie !== undefined && same(cookie.slice(name.length), this.#secret);
  }

  #letIn(url: URL, request: IncomingMessage, response: ServerResponse): boolean {
    const key = url.searchParams.get(KEY_PARAMETER) ?? '';
    const used = this.#keys.get(key);
    if (!used) return false;
    this.#keys.delete(key);
    const user = userAtOtherEnd(request.socket);
    if (user !== null) this.#users.add(user);
    const { name, value, domain, path, sameSite } = this.pass;
    response.setHeader(
      'set-cookie',
      `${name}=${value}; Domain=${domain}; Path=${path}; HttpOnly; SameSite=${sameSite}`,
    );
    used();
    return true;
  }
}

function same(given: string, secret: string): boolean {
  const [a, b] = [Buffer.from(given), Buffer.from(secret)];
  return a.length === b.length && timingSafeEqual(a, b);
}
