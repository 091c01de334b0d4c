/** The files that Codex keeps: a rollout for each conversation, in the folder of the day on which that began. */
import { randomUUID } from 'node:crypto';
import {
  appendFileSync,
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

const HOME = process.env.CODEX_HOME || join(homedir(), '.codex');

export class CodexFiles {
  home = HOME;
  #sessions = join(this.home, 'sessions');

  constructor() {
    mkdirSync(this.#sessions, { recursive: true });
  }

  /** What it should do wrong: see codex.js. */
  get faults() {
    const file = join(this.home, 'play.json');
    return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {};
  }

  hear(what) {
    write(join(this.home, 'heard.jsonl'), { pid: process.pid, ...what });
  }

  /** A conversation that is written down with its first message. */
  create(cwd) {
    const now = new Date();
    const day = [now.getFullYear(), now.getMonth() + 1, now.getDate()].map((part) => String(part).padStart(2, '0'));
    const id = randomUUID();
    return new Rollout(join(this.#sessions, ...day, `rollout-${now.getTime()}-${id}.jsonl`), { id, cwd });
  }

  /** The one that began last comes first. */
  get conversations() {
    const files = readdirSync(this.#sessions, { recursive: true }).filter((name) => name.endsWith('.jsonl'));
    return files
      .sort()
      .reverse()
      .map((name) => new Rollout(join(this.#sessions, name)));
  }

  find(id) {
    return this.conversations.find((conversation) => conversation.id === id);
  }
}

class Rollout {
  #lines;
  /** Whoever is in a conversation holds its file open. */
  #held = null;

  constructor(file, meta) {
    this.file = file;
    this.#lines = meta
      ? [{ type: 'session_meta', payload: meta }]
      : readFileSync(file, 'utf8')
          .trim()
          .split('\n')
          .map((line) => JSON.parse(line));
    Object.assign(this, this.#lines[0].payload);
  }

  /** Only one program writes into a conversation: false while another one is in it. */
  enter() {
    const lock = this.#lock;
    const holder = existsSync(lock) ? Number(readFileSync(lock, 'utf8')) : process.pid;
    if (holder !== process.pid && isRunning(holder)) return false;
    mkdirSync(join(lock, '..'), { recursive: true });
    writeFileSync(lock, `${process.pid}`);
    if (existsSync(this.file)) this.#held ??= openSync(this.file, 'a');
    return true;
  }

  leave() {
    rmSync(this.#lock, { force: true });
    if (this.#held !== null) closeSync(this.#held);
    this.#held = null;
  }

  get #lock() {
    return join(HOME, 'thread-writer-locks', this.id);
  }

  keep(type, payload) {
    const line = { type, payload };
    if (!existsSync(this.file)) {
      mkdirSync(join(this.file, '..'), { recursive: true });
      write(this.file, this.#lines[0]);
    }
    this.#lines.push(line);
    write(this.file, line);
    this.#held ??= openSync(this.file, 'a');
  }

  /** What was said in a terminal. */
  note(prompt, answer) {
    const turnId = randomUUID();
    this.keep('turn_context', { model: 'gpt-5-codex' });
    this.keep('item', { turnId, type: 'userMessage', id: randomUUID(), content: [{ type: 'text', text: prompt }] });
    this.keep('item', { turnId, type: 'agentMessage', id: randomUUID(), text: answer });
    const info = { last_token_usage: { total_tokens: 9_000 }, model_context_window: 272_000 };
    this.keep('event_msg', { type: 'token_count', info });
  }

  /** As the server tells it. */
  tell(withTurns = false) {
    const turns = new Map();
    for (const { type, payload } of this.#lines) {
      if (type === 'name') this.name = payload;
      if (type === 'turn') turns.get(payload.id).status = payload.status;
      if (type !== 'item') continue;
      const { turnId, ...item } = payload;
      if (!turns.has(turnId)) turns.set(turnId, { id: turnId, status: 'completed', items: [] });
      turns.get(turnId).items.push(item);
    }
    const [first] = [...turns.values()].flatMap(({ items }) => items);
    const preview = first?.content.map(({ text = '' }) => text).join('') ?? '';
    const { id, cwd, name = null } = this;
    return { id, cwd, name, preview, turns: withTurns ? [...turns.values()] : [] };
  }
}

const write = (file, line) => appendFileSync(file, JSON.stringify(line) + '\n');

function isRunning(pid) {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
