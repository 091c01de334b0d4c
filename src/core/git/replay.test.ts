import { beforeEach, expect, test } from 'vitest';
import { core, type GitCheckout } from '../core.ts';
import { refused, type Scratch, scratchRepository } from './scratch-repository.ts';

const FIRST = '#42 make it two\n\n## Why\n\n# Notes';
const SECOND = '#43 add g\n\nand more\n#hash';
let scratch: Scratch;
let git: GitCheckout;

/** main and topic clash in f. */
beforeEach(async () => {
  scratch = scratchRepository();
  scratch.commit('base', { f: 'one' });
  scratch.git('switch', '--quiet', '--create', 'topic');
  scratch.commit(FIRST, { f: 'two' });
  scratch.commit(SECOND, { g: 'g' });
  scratch.git('switch', '--quiet', 'main');
  scratch.commit('#41', { f: 'three' });
  git = await core.gitOpen(scratch.root);
});

const message = (ref = 'HEAD') => scratch.git('log', '-1', '--format=%B', ref).trimEnd();
const settle = () => {
  scratch.write('f', 'settled');
  scratch.git('add', 'f');
};
const inShell = (...args: string[]) => scratch.git('-c', 'core.editor=true', '-c', 'sequence.editor=true', ...args);
const stopsInShell = (...args: string[]) => expect(() => inShell(...args)).toThrow();
const goesOn = async () => expect(await git.gitContinueOperation()).toMatchObject({ ok: true });

test('whatever begins with "#" stays in the message of what is replayed, folded and settled', async () => {
  scratch.git('switch', '--quiet', 'topic');
  const [first, second] = [scratch.git('rev-parse', 'HEAD~1'), scratch.git('rev-parse', 'HEAD')];
  expect(await git.gitRebaseInteractive('HEAD~2', `pick ${first}\nsquash ${second}\n`)).toMatchObject({ ok: true });
  expect(message()).toBe(`${FIRST}\n\n${SECOND}`);
  scratch.git('reset', '--quiet', '--hard', second);

  expect(await git.gitRebase('main')).toEqual(refused(/CONFLICT/));
  settle();
  await goesOn();
  expect([message('HEAD~1'), message()]).toEqual([FIRST, SECOND]);

  scratch.git('switch', '--quiet', 'main');
  expect(await git.gitCherryPick(first)).toEqual(refused(/CONFLICT/));
  settle();
  await goesOn();
  expect(message()).toBe(FIRST);
});

test.each([
  ['#', 'strip'],
  [';', 'scissors'],
])('the remarks of git in "%s" are in no message, whoever began and whoever ends', async (sign, cleanup) => {
  scratch.git('config', 'core.commentChar', sign);
  scratch.git('config', 'commit.cleanup', cleanup);
  const merged = "Merge branch 'topic'";
  const mine = `${sign} mine\n\n${sign} Conflicts:\n\n${sign} none`;
  stopsInShell('merge', '-m', mine, 'topic');
  settle();
  await goesOn();
  expect(message()).toBe(mine);
  scratch.git('reset', '--quiet', '--hard', 'HEAD^');

  stopsInShell('merge', 'topic');
  settle();
  await goesOn();
  expect(message()).toBe(merged);

  scratch.git('reset', '--quiet', '--hard', 'HEAD^');
  expect(await git.gitMerge('topic')).toEqual(refused(/CONFLICT/));
  expect(scratch.read('.git/MERGE_MSG')).toMatch(new RegExp(`\n${sign} Conflicts:\n${sign}\tf\n$`));
  settle();
  inShell('commit', '--quiet');
  expect(message()).toBe(merged);

  scratch.git('reset', '--quiet', '--hard', 'HEAD^');
  stopsInShell('cherry-pick', 'topic~1');
  settle();
  await goesOn();
  expect(message()).toBe(FIRST);
});

test('commits that are folded together in a shell, in any language, and go on here keep what was written', async () => {
  scratch.git('switch', '--quiet', 'topic');
  scratch.commit('#45 clashes', { f: 'four' });
  const [first, second, third] = ['HEAD~2', 'HEAD~1', 'HEAD'].map((ref) => scratch.git('rev-parse', ref));
  const list = `printf "pick ${second}\\nsquash ${third}\\nfixup ${first}\\n" >`;
  process.env['LANGUAGE'] = 'de';
  process.env['LC_ALL'] = 'C.UTF-8';
  stopsInShell('-c', `sequence.editor=f() { ${list} "$1"; }; f`, 'rebase', '--interactive', 'HEAD~3');
  delete process.env['LANGUAGE'];
  delete process.env['LC_ALL'];
  for (let stop = 0; stop < 3 && (await git.gitStatus())!.operation; stop++) {
    settle();
    await goesOn();
  }
  expect(message()).toBe(`${SECOND}\n\n#45 clashes`);
});
