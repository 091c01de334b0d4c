import { randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { Socket } from 'node:net';
import { type WebSocket, WebSocketServer } from 'ws';
import { pack, Unpacker } from '../shared/packing.ts';
import { CLOSED_BY_ANOTHER, type Ends, LINE_PATH, SOCKET_PATH } from '../shared/wire.ts';
import type { Asker, Channels, Page } from './channels.ts';
import type { Host } from './host.ts';
import type { Server } from './server.ts';

type Handler = { kind: 'request' | 'message'; run: (asker: Asker, ...args: unknown[]) => unknown };

interface PageEvents {
  /** A page has begun to talk; what it says is heard after this. */
  opened(page: SocketPage): void;
  /** A page was closed, reloaded or lost. */
  gone(page: SocketPage): void;
  /** A shortcut of the menu was pressed. */
  chosen(index: number): void;
  /** The page wants an address opened outside. */
  link(address: string): void;
  /** Whether the browser prefers dark colours. */
  dark(dark: boolean): void;
}

/** The longest that a page may take to save before it is closed all the same. */
const LEAVE_LIMIT = 5_000;
/** The same where it also has to find out what would end with it, on a machine that may be busy with just that. */
const CLOSE_LIMIT = 15_000;

/** Every page's one connection, and the handlers that answer on it. */
export class Sockets implements Channels {
  #handlers = new Map<string, Handler>();
  #server = new WebSocketServer({ noServer: true, perMessageDeflate: false, maxPayload: 2 ** 30 });
  #tickets = new Map<string, (request: IncomingMessage, socket: Socket, head: Buffer) => void>();
  #pages = new Set<SocketPage>();
  #events: PageEvents;
  #lastId = 0;
  #held: [SocketPage, unknown[]][] | null = null;
  #isFree = (_channel: unknown): boolean => false;

  constructor(server: Server, events: PageEvents) {
    this.#events = events;
    server.upgrade('ui', SOCKET_PATH, (request, socket, head, url) => {
      const [path = '', query = ''] = (url.searchParams.get('page') ?? '').replace(/^\/index\.html$/, '/').split('?');
      const browser = /(?:Chrome|Firefox|Version)\/([\d.]+)/.exec(request.headers['user-agent'] ?? '')?.[1] ?? '';
      this.#server.handleUpgrade(request, socket, head, (opened) => this.#open(opened, path, query, browser));
    });
    server.upgrade('ui', LINE_PATH, (request, socket, head, url) => {
      const ticket = url.searchParams.get('ticket') ?? '';
      const hand = this.#tickets.get(ticket);
      this.#tickets.delete(ticket);
      if (hand) hand(request, socket, head);
      else socket.destroy();
    });
  }

  handle(channel: string, answer: Handler['run']): void {
    this.#add(channel, { kind: 'request', run: answer });
  }

  listen(channel: string, receive: Handler['run']): void {
    this.#add(channel, { kind: 'message', run: receive });
  }

  /** The page of the main window, when one is open: the newest, while another still leaves. */
  get main(): SocketPage | null {
    return [...this.#pages].findLast((page) => page.path === '/') ?? null;
  }

  #add(channel: string, handler: Handler): void {
    if (this.#handlers.has(channel)) throw new Error(`"${channel}" has a handler already.`);
    this.#handlers.set(channel, handler);
  }

  #open(socket: WebSocket, path: string, query: string, browser: string): void {
    // A reloaded page may speak before the end of the old one has been heard; any other brings its work to safety.
    const old = path === '/' ? this.main : null;
    void old?.leave().then(() => old.close(CLOSED_BY_ANOTHER));
    const page = new SocketPage(++this.#lastId, path, new URLSearchParams(query), browser, socket, (hand) => {
      const ticket = randomBytes(16).toString('base64url');
      this.#tickets.set(ticket, hand);
      return { ticket, forget: () => this.#tickets.delete(ticket) };
    });
    this.#pages.add(page);
    const unpacker = new Unpacker();
    socket.on('message', (data, binary) => {
      if (page.gone) return;
      try {
        const values = unpacker.take(binary ? (data as Buffer) : data.toString());
        if (values) this.#hear(page, values);
      } catch (error) {
        console.error('A message from the page could not be read:', error);
      }
    });
    socket.on('error', () => {});
    page.whenGone(() => {
      this.#pages.delete(page);
      this.#events.gone(page);
    });
    this.#events.opened(page);
  }

  /**
   * Lets what pages want of the handlers wait until then, so that a window can open while the program gets ready.
   * @param isFree whether a channel needs nothing of that
   */
  holdUntil(ready: Promise<unknown>, isFree: (channel: unknown) => boolean): void {
    this.#isFree = isFree;
    this.#held = [];
    const hear = () => {
      const held = this.#held ?? [];
      this.#held = null;
      for (const [page, values] of held) if (!page.gone) this.#hear(page, values);
    };
    void ready.then(hear, hear);
  }

  #hear(page: SocketPage, values: unknown[]): void {
    const [kind, ...rest] = values;
    if (this.#held && (kind === 'ask' || kind === 'tell') && !this.#isFree(rest[kind === 'ask' ? 1 : 0])) {
      this.#held.push([page, values]);
    } else if (kind === 'ask') {
      const [id, channel, args, folder] = rest as [number, string, unknown[], unknown];
      void this.#answer({ page, folder }, id, channel, args);
    } else if (kind === 'tell') {
      const [channel, args] = rest as [string, unknown[]];
      void this.#run('message', { page }, channel, args).catch((error) => console.error(`"${channel}" failed:`, error));
    } else if (kind === 'done') {
      const [id, value] = rest as [number, unknown];
      page.done(id, value);
    } else if (kind === 'choose') {
      this.#events.chosen(Number(rest[0]));
    } else if (kind === 'link') {
      this.#events.link(String(rest[0]));
    } else if (kind === 'dark') {
      this.#events.dark(rest[0] === true);
    }
  }

  async #answer(asker: Asker & { page: SocketPage }, id: number, channel: string, args: unknown[]): Promise<void> {
    const { page } = asker;
    try {
      page.post('answer', id, await this.#run('request', asker, channel, args));
    } catch (error) {
      page.post('fail', id, String(error));
    }
  }

  /** Runs the handler at once, so that what a page sends is begun in the order it was sent. */
  async #run(kind: Handler['kind'], asker: Asker, channel: string, args: unknown[]): Promise<unknown> {
    const handler = this.#handlers.get(channel);
    if (handler?.kind !== kind) throw new Error(`No handler registered for '${channel}'`);
    return handler.run(asker, ...args);
  }
}

type Hand = (request: IncomingMessage, socket: Socket, head: Buffer) => void;

export class SocketPage implements Page {
  gone = false;
  #whenGone = new Set<() => void>();
  #forget = new Set<() => void>();
  #waiting = new Map<number, (value: unknown) => void>();
  #lastId = 0;

  constructor(
    readonly id: number,
    readonly path: string,
    readonly query: URLSearchParams,
    readonly browser: string,
    private socket: WebSocket,
    private ticket: (hand: Hand) => { ticket: string; forget: () => void },
  ) {
    socket.on('close', () => this.#end());
  }

  whenGone(listener: () => void): void {
    this.#whenGone.add(listener);
  }

  send(channel: string, ...payload: unknown[]): void {
    this.post('push', channel, payload);
  }

  keepUp(): Promise<unknown> {
    return this.ask('hear');
  }

  introduce(host: Host, channel: string, ...payload: unknown[]): void {
    this.post('line', channel, payload, this.#ticketFor(host, channel, payload));
  }

  streamFrom(host: Host, channel: string, ...payload: unknown[]): string {
    return `${LINE_PATH}?ticket=${this.#ticketFor(host, channel, payload)}`;
  }

  #ticketFor(host: Host, channel: string, payload: unknown[]): string {
    const { ticket, forget } = this.ticket((request, socket, head) => {
      this.#forget.delete(forget);
      host.take(request, socket, head, channel, payload);
    });
    this.#forget.add(forget);
    return ticket;
  }

  ask(duty: string, ...args: unknown[]): Promise<unknown> {
    if (this.gone) return Promise.resolve(null);
    const id = ++this.#lastId;
    this.post('do', id, duty, args);
    return new Promise((resolve) => this.#waiting.set(id, resolve));
  }

  done(id: number, value: unknown): void {
    this.#waiting.get(id)?.(value);
    this.#waiting.delete(id);
  }

  /** Lets the page save its work, and waits for that as long as anybody should. False: it could not, and says so. */
  async leave(ends: Ends = 'page'): Promise<boolean> {
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise((resolve) => (timer = setTimeout(resolve, ends === 'window' ? CLOSE_LIMIT : LEAVE_LIMIT)));
    const done = await Promise.race([this.ask('leave', ends), late]);
    clearTimeout(timer);
    return done !== false;
  }

  /** Ends the connection for a reason that the page can tell the person. */
  close(code: number): void {
    this.socket.close(code);
    this.#end();
  }

  post(...message: unknown[]): void {
    if (this.gone) return;
    for (const frame of pack(message)) this.socket.send(frame);
  }

  #end(): void {
    if (this.gone) return;
    this.gone = true;
    for (const forget of this.#forget) forget();
    for (const id of [...this.#waiting.keys()]) this.done(id, null);
    for (const listener of this.#whenGone) listener();
  }
}
