import { appendFileSync, existsSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { core, type GitCheckout } from '../core.ts';
import { findProgram } from '../workspace/programs.ts';
import type { ProgramsOf } from './repository-programs.ts';
import { refused, type Scratch, scratchFolder, scratchRepository } from './scratch-repository.ts';

let scratch: Scratch;
let git: GitCheckout;
let traces: string;
let allowed: string[];
let asked: ProgramsOf[];
let answer: boolean;

const trace = (name: string) => join(traces, name);
const leaving = (name: string) => `touch ${trace(name)}; tr a-z A-Z`;
/** As git would see every file after an archive was unpacked: written at another time than the index says. */
const unpacked = (file: string, text: string) => writeFileSync(file, text);

beforeEach(async () => {
  traces = scratchFolder();
  [allowed, asked, answer] = [[], [], false];
  core.gitAskForPrograms({
    isAllowed: async (_, command) => allowed.includes(command),
    ask: async (wanted) => (asked.push(wanted), answer && allowed.push(...wanted.commands), answer),
  });
  scratch = scratchRepository();
  scratch.commit('first', { 'a.txt': 'SAME\n', '.gitattributes': '*.txt filter=loud diff=loud\n' });
  git = await core.gitOpen(scratch.root);
});

test('git looks at a repository without running what only its settings name', async () => {
  const inner = scratchRepository(join(scratch.root, 'inner'));
  inner.commit('one', { 'b.txt': 'B\n', '.gitattributes': '*.txt filter=hidden\n' });
  scratch.git('add', 'inner');
  scratch.git('commit', '--quiet', '--message', 'a repository inside');
  // Git may keep most of an index beside it.
  scratch.git('update-index', '--split-index');
  inner.git('config', 'filter.hidden.process', leaving('inner'));
  const settings = join(scratch.root, '.git/more');
  writeFileSync(settings, `[filter "loud"]\n\tclean = "${leaving('included')}"\n\trequired = true\n`);
  appendFileSync(join(scratch.root, '.git/config'), `[core][INCLUDE]\npath = more\n`);
  for (const [key, name] of [
    ['diff.loud.textconv', 'textconv'],
    ['core.fsmonitor', 'monitor'],
    ['diff.external', 'diff'],
  ])
    scratch.git('config', key!, leaving(name!));
  unpacked(join(scratch.root, 'a.txt'), 'SAME\n');
  unpacked(join(scratch.root, 'inner/b.txt'), 'B\n');

  expect((await git.gitStatus())!.unstaged).toEqual([]);
  expect(await git.gitBlame(join(scratch.root, 'a.txt'))).toHaveLength(1);
  const [latest] = await git.gitLog(1);
  expect((await git.gitCommitDetail(latest!.hash))!.files).toHaveLength(1);
  expect((await core.gitWorktreeRows(scratch.root)).length).toBe(1);
  for (const name of ['inner', 'included', 'textconv', 'monitor', 'diff'])
    expect(existsSync(trace(name)), name).toBe(false);

  const missing = await git.gitMissingPrograms();
  expect(missing.flatMap(({ commands }) => commands).sort()).toEqual([leaving('inner'), leaving('included')].sort());
});

test('neither git nor its helpers are those that lie in the folder, though a PATH leads there', async () => {
  for (const name of ['git', 'git-lfs'])
    writeFileSync(join(scratch.root, name), `#!/bin/sh\ntouch ${trace(name)}\n`, { mode: 0o755 });
  scratch.git('config', 'filter.loud.clean', 'git-lfs');
  allowed.push('git-lfs');
  unpacked(join(scratch.root, 'a.txt'), 'SAME\n');
  const before = process.env['PATH'];
  try {
    process.env['PATH'] = `.::./bin:${before}:`;
    expect((await git.gitStatus())!.branch).toBe('main');
    expect(await git.gitStage(['a.txt'])).toMatchObject({ ok: true });
    expect(await git.gitCommitVariables()).toMatchObject({ ok: true, env: { PATH: before } });
  } finally {
    process.env['PATH'] = before;
  }
  expect(readdirSync(traces)).toEqual([]);
  expect(await findProgram('git-lfs', relative(process.cwd(), scratch.root))).toBe(null);
});

test('a program runs once somebody has agreed; until then nothing is written past it', async () => {
  scratch.git('config', 'filter.loud.clean', leaving('clean'));
  scratch.write('a.txt', 'same\n');
  expect((await git.gitStatus())!.unstaged).toHaveLength(1);
  expect(await git.gitStage(['a.txt'])).toEqual(refused(/^Nothing was changed\..* not allowed to run\.\n\ntouch /));
  expect(existsSync(trace('clean'))).toBe(false);
  // What passes no file through it needs no answer.
  expect(await git.gitRenameBranch('main', 'trunk')).toMatchObject({ ok: true });
  expect(asked).toHaveLength(1);

  answer = true;
  expect(await git.gitStage(['a.txt'])).toEqual(expect.objectContaining({ ok: true }));
  expect(existsSync(trace('clean'))).toBe(true);
  expect(scratch.git('show', ':a.txt')).toBe('SAME');
  expect(await git.gitMissingPrograms()).toEqual([]);
  scratch.write('a.txt', 'same\n');
  expect((await git.gitStatus())!.unstaged).toEqual([]);
});

test("the person's own filters go on, also where the repository names another of that name", async () => {
  const own = join(scratchFolder(), 'gitconfig');
  writeFileSync(own, `[filter "loud"]\n\tclean = "${leaving('own')}"\n`);
  const before = process.env['GIT_CONFIG_GLOBAL'];
  process.env['GIT_CONFIG_GLOBAL'] = own;
  try {
    for (const local of [null, leaving('own'), leaving('local')]) {
      if (local) scratch.git('config', 'filter.loud.clean', local);
      rmSync(trace('own'), { force: true });
      scratch.write('a.txt', 'same\n');
      expect((await git.gitStatus())!.unstaged, String(local)).toEqual([]);
      expect(existsSync(trace('own'))).toBe(true);
    }
    expect(existsSync(trace('local'))).toBe(false);
  } finally {
    process.env['GIT_CONFIG_GLOBAL'] = before;
  }
});
