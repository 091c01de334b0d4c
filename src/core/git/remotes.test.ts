import { execFileSync, spawn } from 'node:child_process';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { configVariables } from '../../shared/git-config.ts';
import { core, type GitCheckout } from '../core.ts';
import { refused, Scratch, scratchFolder } from './scratch-repository.ts';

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

test('when both sides moved, nothing is overwritten but what was seen', async () => {
  pushedElsewhere('theirs', { b: 'theirs' });
  const ours = work.commit('ours', { a: 'ours' });
  expect(await push(false, 'main')).toEqual(refused(/updates were rejected/i));
  // Force still refuses what this clone has never fetched.
  expect(await push(false, 'main', true)).toEqual(refused(/\[rejected\]/));
  expect(await git.gitPull()).toEqual(refused(/not possible to fast-forward/i));
  expect(await git.gitRevParse('HEAD')).toBe(ours);

  work.git('config', 'push.default', 'matching');
  work.git('branch', 'other', 'main~1');
  work.git('push', '--quiet', 'origin', 'other');
  work.git('branch', '--force', 'other', 'main');
  expect(await push(false, 'main', true)).toMatchObject({ ok: true });
  expect(remote.git('rev-parse', 'main')).toBe(ours);
  expect(remote.git('rev-parse', 'other')).not.toBe(ours);

  elsewhere.git('fetch', '--quiet');
  elsewhere.git('reset', '--quiet', '--hard', 'origin/main');
  pushedElsewhere('theirs', { b: 'theirs' });
  work.commit('ours again', { a: 'ours again' });
  work.git('config', 'pull.rebase', 'true');
  expect(await git.gitPull()).toMatchObject({ ok: true });
  expect(work.git('log', '--format=%s', '-2').split('\n')).toEqual(['ours again', 'theirs']);
});

test('no remote, no upstream and names that would mean something else', async () => {
  expect(await push(false, ':main')).toEqual(refused(/not a valid branch name/));
  expect(await push(true, '--mirror')).toEqual(refused(/no name that git accepts/));
  expect(await push(true, 'nothing')).toEqual(refused(/does not match any/));
  work.git('switch', '--quiet', '--create', 'local', '--track', 'main');
  expect(await push(false, 'local')).toEqual(refused(/no upstream branch/));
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
  const credentials = (token: string) => ({
    TARVIK_GITHUB_TOKEN: token,
    ...configVariables([
      ['credential.helper', ''],
      ['credential.helper', '!f() { echo username=token; echo "password=$TARVIK_GITHUB_TOKEN"; }; f'],
      [`url.http://127.0.0.1:${port}/.insteadOf`, 'https://code.example.test/'],
      [`url.http://127.0.0.1:${port}/.insteadOf`, 'git@code.example.test:'],
    ]),
  });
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
