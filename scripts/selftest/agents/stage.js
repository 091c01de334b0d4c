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
  agent.onData((text) => terminal.write(text));
  let ended = false;
  agent.onExit(() => (ended = true));
  const heard = () =>
    readFileSync(join(home, 'heard.jsonl'), 'utf8')
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line));
  return {
    write: (text) => agent.write(text),
    screen() {
      const { active } = terminal.buffer;
      const row = (_, at) => active.getLine(active.baseY + at)?.translateToString(true) ?? '';
      return { cols: SIZE.cols, lines: Array.from({ length: SIZE.rows }, row) };
    },
    /** What it noted of one kind: "took", "chose", "typed". */
    heard: (kind) => heard().flatMap((entry) => entry[kind] ?? []),
    end: () => agent.kill(),
    get ended() {
      return ended;
    },
  };
}
