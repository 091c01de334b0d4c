/** For tests of what carries the chats: a played agent with files of its own, and somebody who hears what is told. */
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { expect } from 'vitest';
import type { ChatEvent } from '../../shared/chats.ts';
import { ChatFolders } from './chat-folders.ts';

const AGENTS = resolve(import.meta.dirname, '../../../scripts/selftest/agents');

/** The chats' folders, as one window has them. */
export const foldersIn = (root: string) => new ChatFolders(join(root, 'chats'), { trash: async () => {}, reveal() {} });

export function playAgent(name: 'claude' | 'codex') {
  const root = realpathSync(mkdtempSync(join(tmpdir(), `tarvik-${name}-`)));
  const home = join(root, 'home');
  mkdirSync(home);
  process.env[name === 'claude' ? 'CLAUDE_CONFIG_DIR' : 'CODEX_HOME'] = home;
  const program = join(root, name);
  writeFileSync(program, `#!/bin/sh\nexec '${process.execPath}' '${join(AGENTS, `${name}.js`)}' "$@"\n`);
  chmodSync(program, 0o755);
  return {
    root,
    home,
    program,
    folders: foldersIn(root),
    /** What it was started with, and what it was sent. */
    heard: (): any[] =>
      readFileSync(join(home, 'heard.jsonl'), 'utf8')
        .trim()
        .split('\n')
        .map((line) => JSON.parse(line)),
  };
}

/** Hears what a page would. */
export class Listener {
  #told = new Map<string, ChatEvent[][]>();

  readonly emit = (id: string, events: ChatEvent[]): void => void this.#told.set(id, [...this.batches(id), events]);

  batches(id: string): ChatEvent[][] {
    return this.#told.get(id) ?? [];
  }

  /** One chat as its page sees it. */
  to(id: string) {
    const events = () => this.batches(id).flat();
    const all = <K extends ChatEvent['kind']>(kind: K) =>
      events().filter((event): event is ChatEvent & { kind: K } => event.kind === kind);
    const texts = (kind: 'text' | 'delta') => all(kind).map(({ text }) => text);
    return {
      events,
      all,
      said: () => texts('text'),
      /** Its pieces, as they came. */
      streamed: () => texts('delta').join(''),
      /** A page that opens anew has heard nothing. */
      forget: () => this.#told.delete(id),
      /** Waits for so many events of a kind. */
      async until<K extends ChatEvent['kind']>(kind: K, count = 1) {
        await expect.poll(() => all(kind).length).toBeGreaterThanOrEqual(count);
        return all(kind);
      },
    };
  }
}
