import { tameBrowser } from './browser-habits.ts';
import { sayThatItEnded } from './ended.ts';
import { perform } from './duties.ts';
import { lineOver } from '../shared/line.ts';
import { pack, Unpacker } from '../shared/packing.ts';
import { CLOSED_BY_ANOTHER, LINE_PATH, SOCKET_PATH, type Shortcut, type Wire } from '../shared/wire.ts';

type Listener = (...values: any[]) => void;

/** How long to wait before each attempt to reach the main process again. */
const RETRIES_MS = [100, 200, 400, 800, 1_500, 3_000, 6_000];

/**
 * Listeners by channel. One that leaves or joins during a push does not disturb it. What comes before a channel has
 * ever had a listener waits for the first: the connection stands before the page's own scripts run.
 */
class Listeners {
  #lists = new Map<string, Set<{ run: Listener }>>();
  #early = new Map<string, unknown[][]>();

  add(channel: string, run: Listener): () => void {
    const entry = { run };
    const list = this.#lists.get(channel) ?? new Set();
    this.#lists.set(channel, list.add(entry));
    const early = this.#early.get(channel);
    this.#early.delete(channel);
    // Ahead of the next push, but not before the caller has its answer.
    if (early) queueMicrotask(() => early.forEach((values) => this.call(channel, values)));
    return () => void list.delete(entry);
  }

  call(channel: string, values: unknown[]): void {
    if (!this.#lists.has(channel)) {
      this.#early.set(channel, [...(this.#early.get(channel) ?? []), values]);
      return;
    }
    for (const { run } of [...(this.#lists.get(channel) ?? [])]) {
      try {
        run(...values);
      } catch (error) {
        // One listener's mistake is not the next one's.
        reportError(error);
      }
    }
  }
}

/** The page's end of its connection to the main process; made once, by the first script of the page. */
export function connect(): Wire {
  const address = (path: string, query: Record<string, string>) =>
    `${location.origin.replace(/^http/, 'ws')}${path}?${new URLSearchParams(query)}`;
  const waiting = new Map<number, { channel: string; resolve(value: unknown): void; reject(error: Error): void }>();
  const pushes = new Listeners();
  const lines = new Listeners();
  const early: unknown[][] = [];
  let lastId = 0;
  let shortcuts: Shortcut[] = [];

  // The key has done its work: it should stand neither in the address bar nor in the history.
  if (location.search.includes('key=')) history.replaceState(null, '', location.pathname);

  const { platform, window: kind } = document.documentElement.dataset;
  let socket: WebSocket;

  /** False: nobody will ever hear of it. */
  const post = (message: unknown[]): boolean => {
    if (socket.readyState === WebSocket.CONNECTING) early.push(message);
    else if (socket.readyState === WebSocket.OPEN) for (const frame of pack(message)) socket.send(frame);
    return socket.readyState <= WebSocket.OPEN;
  };

  const receive = ([kind, ...rest]: any[]) => {
    if (kind === 'answer' || kind === 'fail') {
      const [id, value] = rest;
      const question = waiting.get(id);
      waiting.delete(id);
      if (kind === 'answer') question?.resolve(value);
      else question?.reject(new Error(`Error invoking remote method '${question.channel}': ${value}`));
    } else if (kind === 'push') {
      const [channel, payload] = rest;
      pushes.call(channel, payload);
    } else if (kind === 'line') {
      const [channel, payload, ticket] = rest;
      const direct = new WebSocket(address(LINE_PATH, { ticket }));
      direct.onopen = () => lines.call(channel, [lineOver(direct), ...payload]);
    } else if (kind === 'shortcuts') {
      shortcuts = rest[0];
    } else if (kind === 'do') {
      const [id, duty, args] = rest;
      void perform(duty, args).then((value) => post(['done', id, value]));
    }
  };

  /** Answers whether the main process let the page in. */
  const open = () =>
    new Promise<boolean>((resolve) => {
      socket = new WebSocket(address(SOCKET_PATH, { page: location.pathname + location.search }));
      socket.binaryType = 'arraybuffer';
      const unpacker = new Unpacker();
      let isIn = false;
      socket.onopen = () => {
        isIn = true;
        for (const message of early.splice(0)) post(message);
        resolve(true);
      };
      socket.onmessage = ({ data }) => {
        const message = unpacker.take(typeof data === 'string' ? data : new Uint8Array(data));
        if (message) receive(message);
      };
      socket.onclose = ({ code }) => {
        for (const { channel, reject } of waiting.values()) {
          reject(new Error(`Error invoking remote method '${channel}': Error: The connection has ended.`));
        }
        waiting.clear();
        if (!isIn) return resolve(false);
        // Dialogs lie over the page, and nobody answers them now.
        void perform('dropDialogs', []);
        // A browser of the person's own may show a page of an earlier start, which must not come between.
        if (code === CLOSED_BY_ANOTHER || kind !== 'own') sayThatItEnded(code === CLOSED_BY_ANOTHER);
        else void comeBack();
      };
    });

  /**
   * The main process may well be there: a browser that loses its network process drops every connection. What stands
   * in the page is saved over a new one, and the page begins anew, for much that it was told of is lost.
   */
  const comeBack = async () => {
    for (const pause of RETRIES_MS) {
      await new Promise((resolve) => setTimeout(resolve, pause));
      if (!(await open())) continue;
      if ((await perform('leave', ['page'])) !== false) location.reload();
      return;
    }
    sayThatItEnded(false);
  };
  void open().then((isIn) => isIn || sayThatItEnded(false));

  tameBrowser({
    mac: platform === 'darwin',
    shortcuts: () => shortcuts,
    choose: (index) => post(['choose', index]),
    openLink: kind === 'own' ? (url) => post(['link', url]) : null,
  });

  const dark = matchMedia('(prefers-color-scheme: dark)');
  dark.onchange = () => post(['dark', dark.matches]);
  post(['dark', dark.matches]);
  document.documentElement.dataset.theme ??= dark.matches ? 'dark' : 'light';

  return {
    request: (channel, args, folder) =>
      new Promise((resolve, reject) => {
        if (socket.readyState > WebSocket.OPEN) {
          reject(new Error(`Error invoking remote method '${channel}': Error: The connection has ended.`));
          return;
        }
        const id = ++lastId;
        waiting.set(id, { channel, resolve, reject });
        post(['ask', id, channel, args, folder]);
      }),
    tell: (channel, args) => post(['tell', channel, args]),
    listen: (channel, receive) => pushes.add(channel, receive),
    listenForLines: (channel, receive) => lines.add(channel, receive),
  };
}
