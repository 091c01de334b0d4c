/** The files that Claude Code keeps: a record for each running process, transcripts, and those of subagents. */
import { randomUUID } from 'node:crypto';
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  watch,
  writeFileSync,
} from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

const MODEL = 'claude-opus-4-6';

const said = (text, usage) => {
  const message = {
    id: `msg_${randomUUID()}`,
    role: 'assistant',
    model: MODEL,
    content: [{ type: 'text', text }],
    usage,
  };
  return { type: 'assistant', message };
};

/** The real one goes on where the disk is full, too. */
const unlessFull = (write) => {
  try {
    write();
  } catch (error) {
    if (error.code !== 'ENOSPC') throw error;
  }
};

export class ClaudeFiles {
  home = process.env.CLAUDE_CONFIG_DIR || join(homedir(), '.claude');
  cwd = process.cwd();
  startedAt = Date.now();
  entrypoint = 'cli';
  #record = join(this.home, 'sessions', `${process.pid}.json`);
  #used = 12_000;
  #isLeaving = false;

  constructor(args) {
    const named = args.findIndex((arg) => arg === '--resume' || arg === '--session-id');
    this.session = (named >= 0 && args[named + 1]) || randomUUID();
    mkdirSync(this.home, { recursive: true });
  }

  get faults() {
    try {
      return JSON.parse(readFileSync(join(this.home, 'play.json'), 'utf8'));
    } catch {
      return {};
    }
  }

  get usualMode() {
    try {
      return JSON.parse(readFileSync(join(this.home, 'settings.json'), 'utf8')).permissions.defaultMode;
    } catch {
      return 'default';
    }
  }

  hear(what) {
    const line = JSON.stringify({ pid: process.pid, ...what }) + '\n';
    unlessFull(() => appendFileSync(join(this.home, 'heard.jsonl'), line));
  }

  /** From here on a conversation runs in this process. */
  begin() {
    mkdirSync(join(this.home, 'sessions'), { recursive: true });
    this.#writeRecord();
    watch(this.home, (_, name) => name === 'move' && this.#move());
  }

  /** Ends the program, which first puts its things in order: until then it is in its conversation. */
  async leave() {
    if (this.#isLeaving) return;
    this.#isLeaving = true;
    const { lingers } = this.faults;
    if (lingers) {
      await sleep(lingers);
      this.keep(said('Last words'));
    }
    rmSync(this.#record, { force: true });
    this.hear({ ended: this.session });
    process.exit();
  }

  /** Goes on in another conversation, which begins with that order. */
  clear(uuid) {
    this.session = randomUUID();
    this.#writeRecord();
    this.keep({ type: 'user', uuid, message: { role: 'user', content: '<command-name>/clear</command-name>' } });
  }

  #writeRecord() {
    const { cwd, session: sessionId, startedAt } = this;
    const record = JSON.stringify({ pid: process.pid, sessionId, cwd, startedAt, updatedAt: Date.now() });
    unlessFull(() => writeFileSync(this.#record, record));
  }

  #move() {
    let orders = '';
    try {
      orders = readFileSync(join(this.home, 'move'), 'utf8');
    } catch {
      // It has been taken away again.
    }
    const [from, to] = orders.split('\n');
    if (from !== process.cwd() || !to) return;
    this.cwd = to;
    this.#writeRecord();
  }

  /** It stays in the folder that it was begun in. */
  get #conversation() {
    const folder = this.#begunIn ?? join(this.home, 'projects', process.cwd().replace(/[^a-z0-9]/gi, '-'));
    mkdirSync(folder, { recursive: true });
    return join(folder, this.session);
  }

  get #begunIn() {
    const projects = join(this.home, 'projects');
    const folders = existsSync(projects) ? readdirSync(projects) : [];
    return folders
      .map((folder) => join(projects, folder))
      .find((folder) => existsSync(join(folder, `${this.session}.jsonl`)));
  }

  /** Whether anything was said in this conversation, in whatever folder. */
  get isBegun() {
    return this.#begunIn !== undefined;
  }

  /** Adds lines to the transcript. */
  keep(...lines) {
    const { session: sessionId, entrypoint } = this;
    const common = { sessionId, cwd: process.cwd(), entrypoint, isSidechain: false };
    const written = lines.map((line) => JSON.stringify({ ...common, ...line }) + '\n');
    appendFileSync(`${this.#conversation}.jsonl`, written.join(''));
  }

  note(prompt, answer) {
    this.#used += 1_000;
    const usage = { input_tokens: 10, cache_read_input_tokens: this.#used, output_tokens: 90 };
    this.keep({ type: 'user', message: { role: 'user', content: prompt } }, said(answer, usage), {
      type: 'last-prompt',
      lastPrompt: prompt,
    });
  }

  noteSubagent({ id, type, description, parent, finished }) {
    const folder = join(this.#conversation, 'subagents');
    mkdirSync(folder, { recursive: true });
    const meta = {
      agentType: type,
      description,
      ...(parent && { parentAgentId: parent }),
      ...(finished && { finished }),
    };
    writeFileSync(join(folder, `agent-${id}.meta.json`), JSON.stringify(meta));
    const line = { type: 'user', isSidechain: true, message: { role: 'user', content: description } };
    appendFileSync(join(folder, `agent-${id}.jsonl`), JSON.stringify(line) + '\n');
  }
}
