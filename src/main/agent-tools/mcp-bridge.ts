import { chmod, lstat, realpath, rm } from 'node:fs/promises';
import { createConnection, createServer, type Server, type Socket } from 'node:net';
import { basename } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { whileLocked } from '../../desktop/lock.ts';
import { isRecord } from '../../shared/is-record.ts';
import {
  type Answer,
  handleMessage,
  isId,
  Lines,
  parseMessage,
  success,
  type ToolResult,
} from '../../shared/mcp/protocol.ts';
import type { ToolName } from '../../shared/mcp/tools.ts';
import { HELLO_LINE, isHello, NEARNESS, OtherWindow } from './other-window.ts';

/** A line longer than this is none: whoever sends it is no agent. */
const MAX_LINE_BYTES = 4 * 2 ** 20;
/** How long (ms) the windows take at most to find the one that serves the agents now. */
const GATHERING_MS = 1_000;

/** Where an agent works, and the process through which it asks. */
export type AgentPlace = { cwd: string; pid: number };

/** Who asks. */
export interface McpCaller {
  /** The folder an agent works in, or null for a client that does not say. */
  cwd: string | null;
  /** It has ended or was stopped, and waits for no answer any more. */
  gone: AbortSignal;
}

/** What an agent waits for. */
interface Call {
  connection: Socket;
  id: unknown;
  /** Where the agent works, once that is known. */
  cwd: string | null;
  /** Its agent takes it back also when it has only waited for long, and then a yes still counts. */
  lasts: boolean;
  end: AbortController;
}

export interface McpBridgeOptions {
  socketPath: string;
  version: string;
  call(tool: ToolName, args: Record<string, unknown>, caller: McpCaller): Promise<ToolResult>;
  /** How near this window is to an agent: agents belong to the nearest one. */
  nearness(agent: AgentPlace): Promise<number>;
  /** Another window on this profile has ended. */
  windowEnded?(): void;
}

/** Serves the agents' relays on a socket that belongs to this user alone. */
export class McpBridge {
  #server: Server | null = null;
  #connections = new Set<Socket>();
  #calls = new Set<Call>();
  /** Those that came later: all agents come here, and theirs are passed on to them. */
  #others = new Set<OtherWindow>();
  /** Once the first has ended: until they are here, an agent of theirs would be taken for one of this window. */
  #gathering: Promise<unknown> = Promise.resolve();
  #isOver = false;

  constructor(private options: McpBridgeOptions) {}

  /** False: another Tarvik on this profile serves the agents already. */
  start(): Promise<boolean> {
    const { socketPath } = this.options;
    // Several may be about to take the place of one that has ended.
    return whileLocked(`${socketPath}.lock`, async () => !this.#isOver && (await this.#listen(socketPath)));
  }

  async #listen(socketPath: string): Promise<boolean> {
    const there = await lstat(socketPath).catch(() => null);
    if (there && process.getuid && there.uid !== process.getuid()) {
      throw new Error(`${socketPath} belongs to another user.`);
    }
    if (await answering(socketPath)) return false;
    // What a crash left there.
    await rm(socketPath, { force: true });
    const server = createServer((connection) => this.accept(connection));
    const listening = new Promise<void>((resolve, reject) => {
      // It may fail again later, for one connection; the others go on.
      server.on('error', reject);
      server.once('listening', resolve);
    });
    const mask = process.umask(0o177);
    try {
      server.listen(socketPath);
    } finally {
      process.umask(mask);
    }
    await listening;
    await chmod(socketPath, 0o600);
    this.#server = server;
    return true;
  }

  /** Serves the agents of this window through the one that they all reach, and takes its place once that has ended. */
  async follow(): Promise<void> {
    do {
      const line = createConnection(this.options.socketPath);
      // What an agent may say is longer in the first one's words.
      this.accept(line, Infinity);
      line.write(HELLO_LINE);
      await new Promise((resolve) => line.once('close', resolve));
      if (!this.#isOver) this.options.windowEnded?.();
      this.#gathering = sleep(GATHERING_MS, undefined, { ref: false });
    } while (!this.#isOver && !(await this.start()));
  }

  async stop(): Promise<void> {
    this.#isOver = true;
    const server = this.#server;
    this.#server = null;
    for (const connection of this.#connections) connection.destroy();
    this.#connections.clear();
    // It takes its file along first: by now another Tarvik may have put its own there.
    if (server) await new Promise((resolve) => server.close(resolve));
  }

  /** Somebody has stopped the agents that are at work in folders of this name. */
  withdraw(name: string): void {
    this.#end(({ cwd }) => cwd !== null && basename(cwd) === name);
  }

  #end(isMeant: (call: Call) => boolean): void {
    for (const call of this.#calls) if (isMeant(call)) call.end.abort();
  }

  accept(connection: Socket, longest = MAX_LINE_BYTES): void {
    const { version } = this.options;
    const lines = new Lines();
    let place: Promise<AgentPlace | null> = Promise.resolve(null);
    let other: OtherWindow | null = null;
    this.#connections.add(connection);
    connection.setEncoding('utf8');
    connection.on('close', () => {
      this.#connections.delete(connection);
      if (other && this.#others.delete(other) && !this.#isOver) this.options.windowEnded?.();
      this.#end((call) => call.connection === connection);
    });
    connection.on('error', () => connection.destroy());

    const answer = (given: Answer | null) => {
      if (given && !connection.destroyed) connection.write(`${JSON.stringify(given)}\n`);
    };
    const handle = (line: string) => {
      if (other) return other.hear(line);
      if (line.trim() === '') return;
      const parsed = parseMessage(line);
      if ('failure' in parsed) return answer(parsed.failure);
      const told = placeToldIn(parsed.message);
      if (told !== null) return void (place = resolvePlace(told));
      if (isHello(parsed.message)) return void this.#others.add((other = new OtherWindow(connection)));
      const { id, method, params } = parsed.message;
      const about = method === NEARNESS ? placeIn(params) : null;
      if (about && isId(id)) return void this.options.nearness(about).then((nearness) => answer(success(id, nearness)));
      if (method === 'notifications/cancelled' && isRecord(params))
        this.#end((call) => call.connection === connection && call.id === params['requestId'] && !call.lasts);
      const from = place;
      const call = async (tool: ToolName, args: Record<string, unknown>) => {
        const made: Call = { connection, id, cwd: null, lasts: isOfCodex(params), end: new AbortController() };
        this.#calls.add(made);
        const agent = await from;
        const { cwd, end } = Object.assign(made, { cwd: agent?.cwd ?? null });
        const nearest = await this.#nearest(agent);
        return nearest.call(tool, args, { cwd, gone: end.signal }).finally(() => this.#calls.delete(made));
      };
      void handleMessage(parsed.message, call, version).then(answer);
    };
    let unfinished = 0;
    connection.on('data', (text: string) => {
      const ended = lines.take(text);
      for (const line of ended) handle(line);
      unfinished = ended.length > 0 ? Buffer.byteLength(lines.rest) : unfinished + Buffer.byteLength(text);
      if (unfinished > longest && !other) connection.destroy();
    });
  }

  /** The window to which an agent belongs; this one, unless another is nearer. */
  async #nearest(agent: AgentPlace | null): Promise<Pick<McpBridgeOptions, 'call'>> {
    await this.#gathering;
    if (agent === null || this.#others.size === 0) return this.options;
    const windows = [this.options, ...this.#others];
    const nearness = await Promise.all(windows.map((window) => window.nearness(agent)));
    return windows[nearness.indexOf(Math.max(...nearness))]!;
  }
}

function answering(path: string): Promise<boolean> {
  return new Promise((resolve) => {
    const probe = createConnection(path);
    probe.once('connect', () => {
      probe.destroy();
      resolve(true);
    });
    probe.once('error', () => resolve(false));
  });
}

/** Where a relay says that it works: with its first line, and whenever that has moved. */
const placeToldIn = (value: unknown) => (isRecord(value) && value['tarvik'] === 'mcp' ? placeIn(value) : null);

const placeIn = (value: unknown): AgentPlace | null =>
  isRecord(value) && typeof value['cwd'] === 'string' ? { cwd: value['cwd'], pid: Number(value['pid']) } : null;

const isOfCodex = (params: unknown) =>
  isRecord(params) && isRecord(params['_meta']) && 'x-codex-turn-metadata' in params['_meta'];

const resolvePlace = async ({ cwd, pid }: AgentPlace) => ({ cwd: await realpath(cwd).catch(() => cwd), pid });
