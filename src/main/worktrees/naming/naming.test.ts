import { chmodSync, existsSync, mkdtempSync, readFileSync, realpathSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { isProgram } from '../../../core/workspace/programs.ts';
import { WorktreeNamer } from './namer.ts';

const DESCRIPTION = 'Retry the login when it times out';

let folder: string;
beforeEach(() => void (folder = realpathSync(mkdtempSync(join(tmpdir(), 'naming-')))));

/** Installs a program that keeps what it was asked, and then does as the shell script says. */
function install(agent: string, script: string): void {
  const keep = `ls -A . > "${folder}/seen"; cat > "${folder}/asked-$(ls "${folder}" | grep -c asked)"`;
  writeFileSync(join(folder, agent), `#!/bin/sh\necho $$ > "${folder}/pid"\n${keep}\n${script}\n`);
  chmodSync(join(folder, agent), 0o755);
}
const asked = (turn: number) => readFileSync(join(folder, `asked-${turn}`), 'utf8');
const namer = (limit?: number) =>
  new WorktreeNamer(
    async (name) => ((await isProgram(join(folder, name))) ? join(folder, name) : null),
    join(folder, 'empty'),
    limit,
  );
const suggest = (by: WorktreeNamer, more: object = {}) =>
  by.suggest(
    { description: DESCRIPTION, agent: '', examples: ['feat/a'], taken: ['feat/a', 'main'], ...more },
    async () => 'claude',
  );
const says = (answer: object) => `printf '%s' '${JSON.stringify(answer)}'`;
const named = (branch: string, name = 'Retry login') => says({ structured_output: { branch, name } });

async function runs(): Promise<boolean> {
  await expect.poll(() => existsSync(join(folder, 'asked-0'))).toBe(true);
  return existsSync(`/proc/${readFileSync(join(folder, 'pid'), 'utf8').trim()}`);
}

test('a worktree is named in the way of the project, and asked for again when git would refuse the name', async () => {
  install(
    'claude',
    `if [ -e "${folder}/asked-1" ]; then ${named('feat/retry', 'Retry the\nlogin.')}; else ${named('feat/my try')}; fi`,
  );
  expect(await suggest(namer())).toEqual({ ok: true, branch: 'feat/retry', name: 'Retry the login' });
  expect(asked(0)).toMatch(/branches:\n- feat\/a\n\nTaken branches:\n- main\n\nThe work:\n<<<\nRetry .*\n>>>$/);
  // Nothing that came with a repository has a say.
  expect(readFileSync(join(folder, 'seen'), 'utf8')).toBe('');
  expect(asked(1)).toContain('"feat/my try" was refused: A branch name has no spaces. Use dashes. Pick another.');
});

// prettier-ignore
test.each([
  ['twice a name that cannot be', named('main'), 'Claude Code gave no name git takes.'],
  ['a name too long', named('a'.repeat(61)), 'Claude Code gave no name git takes.'],
  ['no name', says({ result: '{"branch": ""}' }), 'Claude Code gave no name.'],
  ['a refusal', `${says({ is_error: true, result: 'Not signed in.\nmore' })}; exit 1`, 'Not signed in.'],
  ['nonsense', 'echo hello', 'Claude Code gave no answer.'],
  ['only an error', 'echo; echo "Out of credit." >&2; echo >&2; exit 2', 'Claude Code gave no answer.'],
  ['nothing', 'echo "Out of credit." >&2; echo >&2; exit 2', 'Out of credit.'],
  ['silence', 'exit 3', 'Claude Code stopped without an answer.'],
])('an agent that answers with %s', async (_, script, error) => {
  install('claude', script);
  expect(await suggest(namer())).toEqual({ ok: false, error });
});

test('an agent that never answers is ended, as is one that nobody waits for any more', async () => {
  install('claude', 'trap "" TERM; exec sleep 600');
  const short = namer(500);
  expect(await suggest(short)).toEqual({ ok: false, error: 'Naming took too long.' });
  await expect.poll(runs).toBe(false);

  const long = namer();
  const [first, second] = [suggest(long), suggest(long)];
  expect(await first).toEqual({ ok: false, error: 'Stopped.' });
  await expect.poll(runs).toBe(true);
  long.cancel();
  expect(await second).toEqual({ ok: false, error: 'Stopped.' });
  await expect.poll(runs).toBe(false);
});

test('the agent wanted is asked when it is installed, else another one', async () => {
  expect(await suggest(namer())).toEqual({ ok: false, error: 'Naming needs Claude Code or Codex.' });
  install(
    'codex',
    `while [ "$1" != --output-last-message ]; do shift; done; echo '{"branch":"by-codex","name":""}' > "$2"`,
  );
  expect(await suggest(namer())).toEqual({ ok: true, branch: 'by-codex', name: '' });
  install('claude', named('by-claude'));
  expect(await suggest(namer())).toMatchObject({ branch: 'by-claude' });
  expect(await suggest(namer(), { agent: 'codex' })).toMatchObject({ branch: 'by-codex' });
  expect(await suggest(namer(), { description: '  ' })).toEqual({ ok: false, error: 'Nothing to name.' });
  expect(await namer().suggest({ description: 'x' }, async () => null)).toEqual({
    ok: false,
    error: 'This folder is not a git repository.',
  });
});
