import { execFileSync, spawn } from 'node:child_process';
import { createServer, type Server } from 'node:http';
import { type AddressInfo, createServer as createTcpServer, type Socket } from 'node:net';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { STOPPED } from '../../shared/git.ts';
import { configVariables } from '../../shared/git-config.ts';
import { core, type GitCheckout } from '../core.ts';
import { refused, Scratch, scratchFolder, scratchRepository } from './scratch-repository.ts';

let git: GitCheckout;
let remote: Scratch;
let work: Scratch;
let elsewhere: Scratch;

/** A bare repository with one commit, and two clones of it: ours, which is open, and somebody else's. */
beforeEach(async () => {
  const folder = new Scratch(scratchFolder());
  const inside = (name: string) => new Scratch(join(folder.root, name));
  [remote, work, elsewhere] = [inside('remote.git'), inside('work'), inside('elsewhere')];
  folder.git('init', '--quiet', '--bare', '--initial-branch=main', 'remote.git');
  folder.git('clone', '--quiet', 'remote.git', 'work');
  work.git('switch', '--quiet', '--create', 'main');
  work.commit('first', { a: 'a' });
  work.git('push', '--quiet', '--set-upstream', 'origin', 'main');
  folder.git('clone', '--quiet', 'remote.git', 'elsewhere');
  git = await core.gitOpen(work.root);
});

const pushedElsewhere = (subject: string, files = {}) => {
  const commit = elsewhere.commit(subject, files);
  elsewhere.git('push', '--quiet', 'origin', 'HEAD');
  return commit;
};
const push = (setUpstream: boolean, branch: string, force = false) =>
  git.gitPush(setUpstream, branch, undefined, force);

test('a branch travels: first push, fetch, pull, and nothing new', async () => {
  expect(await git.gitCreateBranch('fix/a', true, 'origin/main')).toMatchObject({ ok: true });
  expect(await git.gitStatus()).not.toHaveProperty('upstream');
  const first = work.commit('ours');
  expect(await git.gitFirstPush(50)).toMatchObject([{ hash: first }]);
  expect(await push(true, 'fix/a')).toMatchObject({ ok: true });
  expect(await git.gitStatus()).toMatchObject({ upstream: 'origin/fix/a', ahead: 0, behind: 0 });
  expect(remote.git('rev-parse', 'fix/a')).toBe(first);
  expect(await push(false, 'fix/a')).toEqual({ ok: true, output: expect.stringMatching(/everything up-to-date/i) });

  elsewhere.git('fetch', '--quiet');
  elsewhere.git('switch', '--quiet', 'fix/a');
  const theirs = pushedElsewhere('theirs');
  expect(await git.gitFetch()).toMatchObject({ ok: true });
  expect(await git.gitStatus()).toMatchObject({ ahead: 0, behind: 1 });
  expect(await git.gitPull()).toMatchObject({ ok: true });
  expect(await git.gitRevParse('HEAD')).toBe(theirs);
  expect(await git.gitPull()).toEqual({ ok: true, output: expect.stringMatching(/already up to date/i) });
});

test('a pull takes submodules along for whoever has set that, and leaves one that was changed', async () => {
  const library = scratchRepository();
  library.commit('old', { a: 'old' });
  elsewhere.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library.root, 'sub');
  pushedElsewhere('with a library');
  const sub = new Scratch(join(work.root, 'sub'));
  const stands = () => sub.git('log', '-1', '--format=%s');
  const bump = (subject: string) => {
    library.commit(subject, { a: subject });
    elsewhere.git('-C', 'sub', 'pull', '--quiet');
    pushedElsewhere(subject);
  };
  work.git('pull', '--quiet');
  work.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'update', '--init');

  bump('newer');
  expect(await git.gitPull()).toMatchObject({ ok: true });
  expect(stands()).toBe('old');
  work.git('submodule', '--quiet', 'update');
  work.git('config', 'submodule.recurse', 'true');
  bump('newest');
  expect(await git.gitPull()).toMatchObject({ ok: true });
  expect([stands(), work.git('status', '--porcelain')]).toEqual(['newest', '']);
  sub.write('own', 'mine');
  bump('last');
  expect(await git.gitPull()).toMatchObject({ ok: true });
  expect(stands()).toBe('newest');
});

test('a fetch goes on where a new branch takes the name of one that is gone', async () => {
  elsewhere.git('push', '--quiet', 'origin', 'main:topic');
  await git.gitFetch();
  elsewhere.git('push', '--quiet', 'origin', ':topic');
  elsewhere.git('push', '--quiet', 'origin', 'main:topic/a');
  expect(await git.gitFetch()).toMatchObject({ ok: true });
  expect(work.git('branch', '--remotes', '--format=%(refname:lstrip=3)').split('\n')).toEqual(['main', 'topic/a']);
});

test('a branch that only the remote has is checked out by its plain name', async () => {
  elsewhere.git('switch', '--quiet', '--create', 'theirs');
  pushedElsewhere('theirs');
  await git.gitFetch();
  expect(await git.gitCheckout('theirs')).toMatchObject({ ok: true });
  expect(await git.gitStatus()).toMatchObject({ branch: 'theirs', upstream: 'origin/theirs' });
  await git.gitCheckout('main');
  await git.gitDeleteBranch('theirs', true);
  expect(await git.gitCreateBranch('theirs', false, 'origin/theirs')).toMatchObject({ ok: true });
  expect(work.git('rev-parse', '--abbrev-ref', 'theirs@{upstream}')).toBe('origin/theirs');
});

test('a remote branch is worked on in the local one that tracks it', async () => {
  elsewhere.git('push', '--quiet', 'origin', 'main:theirs/deep', 'main:free', 'main:taken');
  await git.gitFetch();
  work.git('branch', 'renamed', 'origin/free');
  work.git('branch', 'taken', 'origin/main');
  const cases: [ref: string, branch: string][] = [
    ['origin/theirs/deep', 'theirs/deep'],
    ['origin/main', 'main'],
    ['origin/free', 'renamed'],
  ];
  for (const [ref, branch] of cases) {
    expect(await git.gitCheckout(ref), ref).toMatchObject({ ok: true });
    expect(await git.gitStatus()).toMatchObject({ branch, detached: false, upstream: ref });
  }
  expect(await git.gitCheckout('origin/taken')).toEqual(refused(/taken is here already and tracks origin\/main/));
  expect(await git.gitStatus()).toMatchObject({ branch: 'renamed' });
});

describe('a push goes where "git push" would', () => {
  const at = (repository: Scratch, branch: string) =>
    repository.git('for-each-ref', '--format=%(objectname)', `refs/heads/${branch}`);
  let fork: Scratch;
  let first: string;
  let commit: string;
  beforeEach(() => {
    fork = new Scratch(join(remote.root, '../fork.git'));
    work.git('clone', '--quiet', '--bare', remote.root, fork.root);
    work.git('remote', 'add', 'fork', fork.root);
    first = work.git('rev-parse', 'HEAD');
    // As a terminal makes it: the new branch tracks main.
    work.git('checkout', '--quiet', '-b', 'fix/a', 'origin/main');
    commit = work.commit('fix');
  });

  test.each<[settings: string[], target: 'remote' | 'fork', branch: string, upstream: string]>([
    [[], 'remote', 'fix/a', 'origin/fix/a'],
    [['push.default=current'], 'remote', 'fix/a', 'origin/fix/a'],
    [['push.default=upstream'], 'remote', 'main', 'origin/main'],
    [['remote.pushDefault=fork'], 'fork', 'fix/a', 'origin/main'],
    [['branch.fix/a.pushRemote=fork', 'push.default=upstream'], 'fork', 'fix/a', 'origin/main'],
    [['remote.origin.push=refs/heads/*:refs/heads/ada/*'], 'remote', 'ada/fix/a', 'origin/main'],
  ])('with %j', async (settings, target, branch, upstream) => {
    for (const setting of settings) work.git('config', ...setting.split('='));
    for (const force of [false, true]) {
      expect(await push(false, 'fix/a', force)).toEqual({ ok: true, output: expect.anything() });
      expect(at({ remote, fork }[target], branch)).toBe(commit);
      expect(await git.gitStatus()).toMatchObject({ upstream });
      commit = work.commit('more');
    }
    if (target === 'remote') {
      elsewhere.git('fetch', '--quiet');
      elsewhere.git('checkout', '--quiet', '-B', branch, `origin/${branch}`);
      pushedElsewhere('theirs', { b: 'theirs' });
      await git.gitFetch();
      expect(await push(false, 'fix/a', true)).toEqual(refused(/updates were rejected/i));
    }
    if (branch !== 'main') expect([at(remote, 'main'), at(fork, 'main')]).toEqual([first, first]);
  });

  test('also when the only remote has another name', async () => {
    work.git('remote', 'remove', 'fork');
    work.git('remote', 'rename', 'origin', 'hub');
    work.git('switch', '--quiet', '--create', 'new');
    expect(await push(true, 'new')).toMatchObject({ ok: true });
    expect(await git.gitStatus()).toMatchObject({ upstream: 'hub/new', ahead: 0 });
  });
});

test('when both sides moved, nothing is overwritten but what this branch has seen', async () => {
  const theirs = pushedElsewhere('theirs', { b: 'theirs' });
  const ours = work.commit('ours', { a: 'ours' });
  expect(await push(false, 'main')).toEqual(refused(/updates were rejected/i));
  // Force still refuses what this clone has never fetched, and what it has only fetched.
  expect(await push(false, 'main', true)).toEqual(refused(/stale info/));
  expect(await git.gitPull()).toEqual(refused(/^(hint.*\n|\s)*fatal: not possible to fast-forward/i));
  expect(await git.gitRevParse('HEAD')).toBe(ours);
  expect(await push(false, 'main', true)).toEqual(refused(/updates were rejected: .* has never held/i));
  expect(await git.gitCanForce('main')).toBe(false);
  expect(remote.git('rev-parse', 'main')).toBe(theirs);

  work.git('config', 'pull.rebase', 'true');
  expect(await git.gitPull()).toMatchObject({ ok: true });
  expect(work.git('log', '--format=%s', '-2').split('\n')).toEqual(['ours', 'theirs']);
  expect(await git.gitPull()).toEqual({ ok: true, output: expect.stringMatching(/already up to date/i) });
  work.git('config', 'push.default', 'matching');
  work.git('push', '--quiet', 'origin', 'main~1:refs/heads/other');
  work.git('branch', 'other', 'main');
  work.git('commit', '--quiet', '--amend', '--message', 'ours, said better');
  expect(await git.gitCanForce('main')).toBe(true);
  expect(await push(false, 'main', true)).toMatchObject({ ok: true });
  expect(remote.git('log', '--format=%s', 'main').split('\n')).toEqual(['ours, said better', 'theirs', 'first']);
  expect(remote.git('rev-parse', 'other')).toBe(theirs);
});

test('a rewritten branch replaces commits of others once they are picked onto it', async () => {
  work.commit('ours', { a: 'ours' });
  await push(false, 'main');
  elsewhere.git('pull', '--quiet');
  const theirs = pushedElsewhere('theirs', { b: 'theirs' });
  const later = pushedElsewhere('later', { c: 'later' });
  work.git('commit', '--quiet', '--amend', '--message', 'ours, said better');
  await git.gitFetch();
  work.git('cherry-pick', theirs);
  expect(await push(false, 'main', true)).toEqual(refused(/updates were rejected/i));
  work.git('cherry-pick', later);
  expect(await push(false, 'main', true)).toMatchObject({ ok: true });
  expect(remote.git('log', '--format=%s', 'main').split('\n')).toEqual([
    'later',
    'theirs',
    'ours, said better',
    'first',
  ]);
});

test('a branch that is gone on the remote is not up to date', async () => {
  work.git('switch', '--quiet', '--create', 'topic');
  work.commit('ours');
  await push(true, 'topic');
  elsewhere.git('push', '--quiet', 'origin', ':topic');
  expect(await git.gitPull()).toEqual(refused(/^origin no longer has the branch topic\.$/));
  // Whoever fetches something else in a shell has not made it gone.
  work.git('switch', '--quiet', 'main');
  work.git('branch', '--quiet', '--track', 'other', 'origin/main');
  await git.gitFetch();
  work.git('fetch', '--quiet', 'origin', 'main:from-elsewhere');
  work.write('.git/FETCH_HEAD', '');
  expect(await git.gitPull(undefined, 'main')).toMatchObject({ ok: true });
});

test('a pull that stops at conflicts says so before all else', async () => {
  pushedElsewhere('theirs', { a: 'theirs' });
  work.commit('ours', { a: 'ours' });
  work.git('config', 'pull.rebase', 'false');
  expect(await git.gitPull()).toEqual(refused(/^Auto-merging a\nCONFLICT/));
  expect(await git.gitStatus()).toMatchObject({ operation: 'merge', conflicted: [{ path: 'a' }] });
});

test('a remote that never answers holds up nobody, and can be left', async () => {
  const asked: Socket[] = [];
  const silent = createTcpServer((socket) => asked.push(socket.on('error', () => {})));
  await new Promise<void>((resolve) => silent.listen(0, '127.0.0.1', resolve));
  const { port } = silent.address() as AddressInfo;
  work.git('remote', 'set-url', 'origin', `http://127.0.0.1:${port}/remote.git`);
  const waiting = [git.gitPull(), git.gitFetch(), push(false, 'main')];
  await expect.poll(() => asked.length).toBe(3);

  work.write('a', 'changed');
  expect(await git.gitStage(['a'])).toMatchObject({ ok: true });
  expect(await git.gitCreateBranch('meanwhile', true)).toMatchObject({ ok: true });
  await git.gitStop();
  expect(await Promise.all(waiting)).toEqual(Array(3).fill(refused(new RegExp(`^${STOPPED}`))));
  for (const socket of asked) socket.destroy();
  silent.close();
});

test('no remote, no upstream and names that would mean something else', async () => {
  expect(await push(false, ':main')).toEqual(refused(/not a valid branch name/));
  expect(await push(true, '--mirror')).toEqual(refused(/no name that git accepts/));
  expect(await push(true, 'nothing')).toEqual(refused(/does not match any/));
  work.git('switch', '--quiet', '--create', 'local', '--track', 'main');
  expect(await git.gitPull()).toEqual({ ok: true, output: expect.stringMatching(/already up to date/i) });
  expect(await push(false, 'local')).toMatchObject({ ok: true });
  expect(await git.gitStatus()).toMatchObject({ upstream: 'origin/local' });
  work.git('remote', 'remove', 'origin');
  expect(await git.gitFetch()).toEqual(refused(/no such remote/i));
  expect(await push(true, 'local')).toEqual(refused(/does not appear to be a git repository[^]*access rights/));
  work.git('switch', '--quiet', 'main');
  expect(await git.gitPull()).toEqual(refused(/no tracking information/i));
});

/** Serves the bare repository over HTTP to whoever knows the password. */
function serve(password: string): Promise<Server> {
  const program = join(execFileSync('git', ['--exec-path'], { encoding: 'utf8' }).trim(), 'git-http-backend');
  const server = createServer((request, response) => {
    const sent = Buffer.from(request.headers.authorization?.split(' ')[1] ?? '', 'base64').toString();
    if (sent !== `token:${password}`) {
      response.writeHead(401, { 'WWW-Authenticate': 'Basic realm="git"' }).end();
      return;
    }
    const url = new URL(request.url!, 'http://localhost');
    const backend = spawn(program, {
      env: {
        PATH: process.env['PATH'],
        GIT_PROJECT_ROOT: join(remote.root, '..'),
        GIT_HTTP_EXPORT_ALL: '1',
        REMOTE_USER: 'token',
        REQUEST_METHOD: request.method,
        PATH_INFO: url.pathname,
        QUERY_STRING: url.search.slice(1),
        CONTENT_TYPE: request.headers['content-type'] ?? '',
        HTTP_CONTENT_ENCODING: request.headers['content-encoding'] ?? '',
      },
    });
    request.pipe(backend.stdin);
    const answer: Buffer[] = [];
    backend.stdout.on('data', (chunk) => answer.push(chunk));
    backend.on('close', () => {
      const all = Buffer.concat(answer);
      const end = all.indexOf('\r\n\r\n');
      const headers = all
        .subarray(0, end)
        .toString()
        .split('\r\n')
        .map((line) => line.split(': ') as [string, string]);
      const status = headers.find(([name]) => name === 'Status')?.[1] ?? '200';
      response.writeHead(parseInt(status), Object.fromEntries(headers)).end(all.subarray(end + 4));
    });
  });
  return new Promise((resolve) => server.listen(0, '127.0.0.1', () => resolve(server)));
}

let server: Server | undefined;
afterEach(() => {
  server?.closeAllConnections();
  server?.close();
});

test('a remote that asks for a password gets the one handed over, and nobody is asked', async () => {
  server = await serve('secret');
  const { port } = server.address() as AddressInfo;
  work.git('remote', 'set-url', 'origin', `https://code.example.test/remote.git`);
  // The developer's own helper would answer first if ours did not clear it.
  work.git('config', 'credential.helper', '!echo username=token; echo password=old; :');
  const credentials = (token: string) =>
    configVariables([
      ['credential.helper', ''],
      ['credential.helper', `!f() { echo username=token; echo password=${token}; }; f`],
      [`url.http://127.0.0.1:${port}/.insteadOf`, 'https://code.example.test/'],
      [`url.http://127.0.0.1:${port}/.insteadOf`, 'git@code.example.test:'],
    ]);
  const commit = work.commit('over the wire', { a: 'x' });
  expect(await git.gitPush(false, 'main', credentials('secret'), false)).toMatchObject({ ok: true });
  expect(remote.git('rev-parse', 'main')).toBe(commit);
  expect(await git.gitFetch(credentials('secret'))).toMatchObject({ ok: true });

  const answer = await git.gitFetch(credentials('stale'));
  expect(answer).toEqual(refused(/authentication failed/i));
  expect(JSON.stringify(answer)).not.toContain('stale');
  work.git('remote', 'set-url', 'origin', `http://127.0.0.1:${port}/remote.git`);
  work.git('config', '--unset', 'credential.helper');
  expect(await git.gitFetch()).toEqual(refused(/could not read username/i));
});
