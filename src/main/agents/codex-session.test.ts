import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { codexSessionOf } from './codex-session.ts';
import { agentContext } from './context.ts';

const folder = mkdtempSync(join(tmpdir(), 'tarvik-codex-'));
const script = join(folder, 'holds.js');
/** Holds files open, starts whoever is named behind it, and ends with them. */
writeFileSync(
  script,
  `const [files, ...more] = process.argv.slice(2);
  for (const file of files.split(',')) if (file.includes('/')) require('fs').openSync(file, 'a');
  if (!more.length) console.log('here');
  else require('child_process').spawn(process.execPath, [__filename, ...more], { stdio: 'inherit' });
  process.stdin.resume().on('end', () => process.exit());`,
);

const rollout = (session: string) => join(folder, `rollout-2027-01-01T09-39-52-${session}.jsonl`);

test('Codex tells its own conversation by what it has open: not that of a subagent, or of the server it shares', async () => {
  const [own, other, subagent] = [randomUUID(), randomUUID(), randomUUID()];
  writeFileSync(rollout(own), '');
  writeFileSync(rollout(subagent), '{"type":"session_meta","payload":{"source":{"subagent":{"thread_spawn":{}}}}}\n');
  const start = async (...args: string[]) => {
    const child = spawn(process.execPath, [script, ...args], { stdio: ['pipe', 'pipe', 'inherit'] });
    onTestFinished(() => void child.stdin.end());
    await new Promise((resolve) => child.stdout.once('data', resolve));
    return child.pid!;
  };
  const agent = await start('-', `${rollout(own)},${rollout(subagent)}`, rollout(other));
  expect(await codexSessionOf(agent)).toBe(own);
  const info = { last_token_usage: { total_tokens: 7 }, model_context_window: 100 };
  writeFileSync(rollout(own), JSON.stringify({ payload: { type: 'token_count', info } }));
  const asked = { agent: 'codex', pid: agent, cwd: folder };
  expect(await agentContext(asked, { claude: folder, codex: folder })).toMatchObject({ used: 7, total: 100 });
  expect(await codexSessionOf(await start('-', rollout(other), 'app-server'))).toBeNull();
});
