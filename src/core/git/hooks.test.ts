import { chmodSync, existsSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { STOPPED } from '../../shared/git.ts';
import { core, type GitCheckout } from '../core.ts';
import { refused, type Scratch, scratchRepository } from './scratch-repository.ts';

let scratch: Scratch;
let git: GitCheckout;

beforeEach(async () => {
  scratch = scratchRepository();
  scratch.commit('first', { a: 'a' });
  scratch.git('switch', '--quiet', '--create', 'topic');
  scratch.commit('second', { a: 'topic', b: 'b' });
  git = await core.gitOpen(scratch.root);
});

const hook = (name: string, script: string) => {
  scratch.write(`.git/hooks/${name}`, `#!/bin/sh\n${script}\n`);
  chmodSync(join(scratch.root, '.git/hooks', name), 0o755);
};

test('a hook that hangs is stopped, and git finishes what it was doing', async () => {
  hook('post-checkout', 'touch .git/waits; sleep 600');
  expect(await git.gitCanStop()).toBe(false);
  const checkout = git.gitCheckout('main');
  const behind = git.gitStage(['new']);
  await expect.poll(() => existsSync(join(scratch.root, '.git/waits'))).toBe(true);
  scratch.write('new', 'new');
  expect(await git.gitCanStop()).toBe(true);
  await git.gitStop();
  expect(await checkout).toEqual(refused(new RegExp(`^${STOPPED}`)));
  expect(await behind).toMatchObject({ ok: true });
  expect(await git.gitStatus()).toMatchObject({ branch: 'main', staged: [{ path: 'new' }], unstaged: [] });
});

test('a hook that is stopped puts back what it has moved aside, before anybody goes on', async () => {
  expect(await git.gitCheckout('main')).toMatchObject({ ok: true });
  scratch.commit('clashes', { a: 'main' });
  expect(await git.gitMerge('topic')).toEqual(refused(/CONFLICT/));
  await git.gitStage(['a']);
  scratch.write('b', 'mine');
  const restore = `until [ "$n" ]; do sleep 0.05; done; sleep 0.5; echo mine > b`;
  hook('pre-commit', `trap n=1 INT; echo theirs > b; touch .git/waits; ${restore}; exit 1`);
  const refusal = (await git.gitContinueOperation()) as { error: string };
  const merge = git.gitContinueOperation(refusal.error);
  await expect.poll(() => existsSync(join(scratch.root, '.git/waits'))).toBe(true);
  await git.gitStop();
  expect(await merge).toEqual(refused(new RegExp(`^${STOPPED}`)));
  expect([scratch.read('b'), (await git.gitStatus())!.operation]).toEqual(['mine\n', 'merge']);
});

test('a switch that is done is told as done, with what git has to say about it', async () => {
  hook('post-checkout', 'echo no >&2; exit 1');
  expect(await git.gitCheckout('main')).toEqual({ ok: true, warning: expect.stringMatching(/^no$/m) });
  expect(await git.gitCreateBranch('new', true)).toEqual({ ok: true, warning: expect.stringMatching(/^no$/m) });
  expect(await git.gitCheckout('nowhere')).toMatchObject({ ok: false });
  hook('post-checkout', '');
  scratch.git('checkout', '--quiet', '--detach');
  const lost = scratch.commit('on no branch').slice(0, 7);
  expect(await git.gitCheckout('main')).toEqual({ ok: true, warning: expect.stringContaining(lost) });
});

test('what a hook leaves running keeps nobody waiting', async () => {
  hook('post-checkout', 'sleep 600 & echo $! > .git/left');
  expect(await git.gitCheckout('main')).toMatchObject({ ok: true });
  const left = Number(scratch.read('.git/left'));
  expect(process.kill(left, 0)).toBe(true);
  process.kill(left);
});
