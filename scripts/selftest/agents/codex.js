/** Plays Codex for tests, on the same screen and by the same words as ./claude.js; its home is CODEX_HOME or ~/.codex. */
import { randomUUID } from 'node:crypto';
import { appendFileSync, mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { play } from './screen.js';
import { manageCodexServers } from './servers.js';

const home = process.env.CODEX_HOME || join(homedir(), '.codex');
const now = new Date();
const day = [now.getFullYear(), now.getMonth() + 1, now.getDate()].map((part) => String(part).padStart(2, '0'));
const rollout = join(home, 'sessions', ...day, `rollout-${randomUUID()}.jsonl`);
const write = (file, line) => appendFileSync(file, JSON.stringify(line) + '\n');

mkdirSync(join(rollout, '..'), { recursive: true });
const files = {
  faults: {},
  hear: (what) => write(join(home, 'heard.jsonl'), { pid: process.pid, ...what }),
  begin: () => write(rollout, { type: 'session_meta', payload: { cwd: process.cwd() } }),
  end() {},
  note() {
    write(rollout, { type: 'turn_context', payload: { model: 'gpt-5-codex' } });
    const info = { last_token_usage: { total_tokens: 9_000 }, model_context_window: 272_000 };
    write(rollout, { type: 'event_msg', payload: { type: 'token_count', info } });
  },
  noteSubagent() {},
};
const args = process.argv.slice(2);
files.hear({ args, cwd: process.cwd() });
if (args[0] === 'mcp') manageCodexServers(args, home);
else
  play(files, {
    head: ['>_ Codex', 'model: gpt-5-codex'],
    bullet: '•',
    pointer: '›',
    working: (seconds) => `• Working (${seconds}s • esc to interrupt)`,
    footer: '  ? for shortcuts   98% context left',
    way: '  Press enter to confirm or esc to cancel',
  });
