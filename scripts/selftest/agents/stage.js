/** For tests of what reads agents and types into them: the played Claude Code in a pseudo-terminal, and its screen. */
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import pty from '@lydell/node-pty';
import xterm from '@xterm/headless';

const SIZE = { cols: 80, rows: 24 };

/** @param {object} [faults] see ./claude.js */
export function openAgent(faults = {}) {
  const home = mkdtempSync(join(tmpdir(), 'tarvik-agent-'));
  writeFileSync(join(home, 'play.json'), JSON.stringify(faults));
  const terminal = new xterm.Terminal({ ...SIZE, allowProposedApi: true });
  const agent = pty.spawn(process.execPath, [join(import.meta.dirname, 'claude.js')], {
    ...SIZE,
    cwd: home,
    env: { ...process.env, CLAUDE_CONFIG_DIR: home },
  });
  let written = 0;
  /** How much of that it had read when it last drew. */
  let drawn = 0;
  agent.onData((text) => terminal.write(text, () => (drawn = heard('typed').join('').length)));
  let ended = false;
  agent.onExit(() => (ended = true));
  const heard = (kind) =>
    readFileSync(join(home, 'heard.jsonl'), 'utf8')
      .trim()
      .split('\n')
      .flatMap((line) => JSON.parse(line)[kind] ?? []);
  return {
    write(text) {
      written += text.length;
      agent.write(text);
    },
    /** Waits until its screen shows what came of all that was typed, however busy the machine is. */
    async answered() {
      while (drawn < written && !ended) await new Promise((resolve) => setTimeout(resolve, 5));
    },
    screen() {
      const { active } = terminal.buffer;
      const row = (_, at) => active.getLine(active.baseY + at)?.translateToString(true) ?? '';
      return { cols: SIZE.cols, lines: Array.from({ length: SIZE.rows }, row) };
    },
    /** What it noted of one kind: "took", "chose", "typed". */
    heard,
    end: () => agent.kill(),
    get ended() {
      return ended;
    },
  };
}
