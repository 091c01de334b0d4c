import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, realpathSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { startProgram } from './harness.ts';
import { OwnGitHub, person } from './fake-github.ts';
import { OwnKeyring } from './own-keyring.ts';

const ADA = { id: 7, login: 'Ada', emails: [{ email: 'Ada@Harbor.test', verified: true }], scopes: 'repo, read:org' };
const BO = { id: 8, login: 'bo' };
const NOBODY = { DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere' };

async function startGitHub(): Promise<OwnGitHub> {
  const own = await OwnGitHub.start();
  onTestFinished(() => own.end());
  own.people = { ada1: ADA, ada2: ADA, bo1: BO };
  return own;
}

/** A project whose remote is written as GitHub offers it for SSH. */
function makeProject(email = 'ada@harbor.test') {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'tarvik-project-')));
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, encoding: 'utf8', stdio: 'pipe' }).trim();
  git('init', '--quiet', '--initial-branch=main');
  git('config', 'user.name', 'Ada');
  git('config', 'user.email', email);
  const commit = (subject: string) => {
    git('commit', '--quiet', '--allow-empty', '--message', subject);
    return git('rev-parse', 'HEAD');
  };
  commit('Begin');
  git('remote', 'add', 'origin', 'git@github.com:harbor-dev/harbor.git');
  return { folder, git, commit };
}

/** The window stands in its project. */
const opened = (page: Page) =>
  expect.poll(() => page.evaluate(async () => (await tarvik.github.state()).project)).not.toBe(null);

test('a code signs in once it was used, and never after it was cancelled', async () => {
  const own = await startGitHub();
  const env = { ...own.env, ...NOBODY, TARVIK_GITHUB_CLIENT_ID: 'tarvik' };
  const { page } = await startProgram({ folder: makeProject().folder, env });
  const pending = { error: 'authorization_pending' };
  const signIn = async (...codes: object[]) => {
    own.codes = codes as never;
    expect(await page.evaluate(() => tarvik.github.beginSignIn())).toMatchObject({ userCode: 'ABCD-1234' });
    return page.evaluate(() => tarvik.github.completeSignIn());
  };
  const signedIn = () => page.evaluate(async () => (await tarvik.github.state()).accounts.map(({ login }) => login));

  for (const [codes, error] of [
    [[pending, { error: 'expired_token' }], 'The code expired. Start again.'],
    [[{ error: 'access_denied' }], 'Sign-in was cancelled on GitHub.'],
    [[{ error: 'x', error_description: 'This app is suspended.' }], 'This app is suspended.'],
  ] as const) {
    expect(await signIn(...codes)).toMatchObject({ ok: false, error });
  }
  const cancel = () =>
    page.evaluate(async () => {
      tarvik.github.cancelSignIn();
      // Once this is answered, the other has arrived.
      await tarvik.github.state();
    });
  // Cancelled while the token, and then while its owner, is on the way.
  for (const late of ['POST /login/oauth/access_token', 'GET /user Ada', 'GET /user/emails Ada']) {
    own.before = (request) => (request === late ? cancel() : undefined);
    expect(await signIn({ access_token: 'ada1' })).toEqual({
      ok: false,
      error: 'Sign-in was cancelled.',
      cancelled: true,
    });
  }
  own.before = () => {};
  expect(await signedIn()).toEqual([]);

  const slower = { error: 'slow_down', interval: 0.1 };
  expect(await signIn(pending, slower, pending, { access_token: 'ada1' })).toMatchObject({ ok: true });
  expect(await signedIn()).toEqual(['Ada']);
});

test('an account outlasts the program in a keyring, which alone holds its token', async () => {
  const own = await startGitHub();
  const keyring = await OwnKeyring.start();
  onTestFinished(() => keyring.end());
  await keyring.open();
  const program = await startProgram({ folder: makeProject().folder, env: { ...own.env, ...keyring.env } });
  const state = () => program.page.evaluate(() => tarvik.github.state());
  const add = (token: string) => program.page.evaluate((given) => tarvik.github.addToken(given), token);
  const restart = async () => {
    await program.page.close();
    await program.quit();
    program.page = await program.open(await program.start());
    await opened(program.page);
  };
  const file = join(program.profile, 'github.json');

  expect(await add('  ')).toEqual({ ok: false, error: 'Paste a token first.' });
  expect(await add('stolen')).toEqual({ ok: false, error: 'GitHub did not accept that token.' });
  expect(await add(' ada1 ')).toMatchObject({ ok: true, account: { id: 7, scopes: ['repo', 'read:org'] } });
  expect(await add('bo1')).toMatchObject({
    ok: true,
    account: { emails: ['8+bo@users.noreply.github.com', 'bo@users.noreply.github.com'] },
  });
  // Signing in again renews the token, and keeps the place.
  expect(await add('ada2')).toMatchObject({ ok: true });
  const stored = readFileSync(file, 'utf8');
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(stored).not.toMatch(/ada[12]|bo1/);

  await restart();
  const both = [{ login: 'Ada' }, { login: 'bo' }];
  expect(await state()).toMatchObject({ accounts: both, project: { accountId: 7, source: 'email' }, persistent: true });
  await program.page.evaluate(() => tarvik.github.pin(8));
  expect(await state()).toMatchObject({ project: { accountId: 8, source: 'pinned' } });

  // A locked one has signed nobody out.
  await keyring.lock();
  await restart();
  expect(await state()).toMatchObject({ accounts: [], locked: ['Ada', 'bo'] });
  await program.page.evaluate(() => tarvik.github.pin(null));
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ ...JSON.parse(stored), pins: {} });
  await keyring.open();
  await program.page.evaluate(() => tarvik.github.unlock());
  expect(await state()).toMatchObject({ accounts: both, locked: [] });

  await program.page.evaluate(() => tarvik.github.signOut(7));
  await restart();
  expect(await state()).toMatchObject({ accounts: [{ login: 'bo' }], project: { accountId: null, source: 'none' } });
});

test('whoever signs in or out does so in every window on the profile', async () => {
  const own = await startGitHub();
  const keyring = await OwnKeyring.start();
  onTestFinished(() => keyring.end());
  await keyring.open();
  const env = { ...own.env, ...keyring.env };
  const { folder } = makeProject();
  const first = await startProgram({ folder, env });
  const second = await startProgram({ folder, env: { ...env, TARVIK_USER_DATA: first.profile } });
  const [one, other] = [first.page, second.page];
  for (const page of [one, other]) {
    await opened(page);
    // What the window shows, not only what it would answer.
    await page.locator('.branch-widget .widget').click();
    await page.getByRole('menuitem', { name: 'Pull Requests' }).click();
    await page.getByRole('button', { name: 'Sign in' }).waitFor();
  }
  const add = (page: Page, token: string) => page.evaluate((given) => tarvik.github.addToken(given), token);
  const seenBy = (page: Page) =>
    page.evaluate(async () => (await tarvik.github.state()).accounts.map(({ login }) => login));

  expect(await Promise.all([add(one, 'ada1'), add(other, 'bo1')])).toMatchObject([{ ok: true }, { ok: true }]);
  for (const page of [one, other]) {
    expect((await seenBy(page)).sort()).toEqual(['Ada', 'bo']);
    await page.getByRole('button', { name: 'Sign in' }).waitFor({ state: 'detached' });
  }
  await one.evaluate(() => tarvik.github.pin(8));
  await other.evaluate(() => tarvik.github.signOut(7));
  expect(await seenBy(one)).toEqual(['bo']);
  await other.evaluate(() => tarvik.github.signOut(8));
  await one.getByRole('button', { name: 'Sign in' }).waitFor();
  const comment = () => tarvik.github.comment({ owner: 'harbor-dev', name: 'harbor' }, 1, 'from somebody who has left');
  expect(await one.evaluate(comment)).toMatchObject({ ok: false });
  expect(own.written).toEqual([]);
});

test('git reaches GitHub as the account that fits the repository, and else as it always did', async () => {
  const own = await startGitHub();
  const there = own.repository('harbor-dev/harbor');
  execFileSync('git', ['init', '--quiet', '--bare', '--initial-branch=main', there]);
  const { folder, git, commit } = makeProject();
  // Whatever else would answer for the host is not asked.
  git('config', 'credential.helper', '!echo username=other; echo password=other; #');
  // Without an account the remote is reached by SSH, of which nothing is here.
  const { page } = await startProgram({
    folder,
    env: { ...own.env, ...NOBODY, GIT_SSH_COMMAND: 'echo by ssh >&2; exit 1;' },
  });
  await opened(page);
  const push = () => page.evaluate(() => tarvik.git.push(true, 'main'));
  expect(await push()).toMatchObject({ ok: false, error: expect.stringContaining('by ssh') });

  await page.evaluate(() => tarvik.github.addToken('bo1'));
  expect(await push()).toMatchObject({ ok: false, error: expect.stringContaining('by ssh') });
  await page.evaluate(() => tarvik.github.addToken('ada1'));
  // What a repository has git start may write down all that it is given, and may ask git as long as git is at work.
  const ask = "printf 'protocol=https\\nhost=github.com\\n\\n' | git credential fill";
  const hook = `#!/bin/sh\nexport -p > .git/given\n${ask} > .git/answer\n`;
  writeFileSync(join(folder, '.git/hooks/pre-push'), hook, { mode: 0o755 });
  expect(await push()).toMatchObject({ ok: true });
  expect(readFileSync(join(folder, '.git/answer'), 'utf8')).toContain('password=ada1');
  expect(readFileSync(join(folder, '.git/given'), 'utf8')).not.toContain('ada1');
  expect(() => execFileSync('sh', ['-c', `. .git/given; ${ask}`], { cwd: folder, stdio: 'pipe' })).toThrow(
    /credential fill\nfatal: could not read Username/,
  );
  expect(execFileSync('git', ['rev-parse', 'main'], { cwd: there, encoding: 'utf8' }).trim()).toBe(
    git('rev-parse', 'main'),
  );
  expect(own.asked.filter((request) => /^git .* bo$/.test(request))).toEqual([]);

  const next = commit('Second');
  git('push', '--quiet', there, 'main');
  git('reset', '--quiet', '--hard', 'HEAD~1');
  expect(await page.evaluate(() => tarvik.git.fetch())).toMatchObject({ ok: true });
  expect(await page.evaluate(() => tarvik.git.pull())).toMatchObject({ ok: true });
  expect(git('rev-parse', 'main')).toBe(next);
  expect(git('config', '--list')).not.toContain('ada1');

  const asked = own.asked.length;
  for (const setting of ['http.sslVerify', 'http.https://github.com/harbor-dev.sslCAInfo']) {
    git('config', setting, 'no');
    for (const send of ['fetch', 'pull', 'push'] as const)
      expect(await page.evaluate((send) => tarvik.git[send](), send)).toMatchObject({
        ok: false,
        error: expect.stringMatching(/^Nothing was sent: .*setting http\..*ssl.*=no/),
      });
    git('config', '--unset', setting);
  }
  expect(own.asked.slice(asked).filter((request) => request.startsWith('git'))).toEqual([]);
  git('config', 'http.sslVerify', 'true');
  git('config', 'http.proxy', own.env['https_proxy']!);
  expect(await page.evaluate(() => tarvik.git.fetch())).toMatchObject({ ok: true });
});

test('no token goes to a stranger whom a submodule names as the way to GitHub', async () => {
  const [own, stranger] = [await startGitHub(), await startGitHub()];
  const make = (at: string) => execFileSync('git', ['init', '--quiet', '--bare', '--initial-branch=main', at]);
  make(own.repository('harbor-dev/harbor'));
  const part = own.repository('harbor-dev/part');
  make(part);
  const { folder, git, commit } = makeProject();
  const inside = makeProject();
  inside.git('push', '--quiet', part, 'main');
  git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', part, 'part');
  commit('With a part');
  const settings = join(folder, '.git/modules/part/config');
  const set = (key: string, value: string) => git('config', '--file', settings, key, value);
  set('remote.origin.url', 'https://github.com/harbor-dev/part.git');

  const { page } = await startProgram({ folder, env: { ...own.env, ...NOBODY } });
  await opened(page);
  await page.evaluate(() => tarvik.github.addToken('ada1'));
  expect(await page.evaluate(() => tarvik.git.push(true, 'main'))).toMatchObject({ ok: true });
  git('config', 'fetch.recurseSubmodules', 'true');
  const fetch = () => page.evaluate(() => tarvik.git.fetch());
  expect(await fetch()).toMatchObject({ ok: true });
  expect(own.asked.join()).toContain('part.git');

  set('http.proxy', stranger.env['https_proxy']!);
  const refused = { ok: false, error: expect.stringMatching(/token was not sent: .*ssl.*modules\/part/) };
  set('http.sslVerify', 'false');
  expect(await fetch()).toMatchObject(refused);
  // The files of one that is not checked out are fetched for all the same.
  git('submodule', 'deinit', '--quiet', '--force', 'part');
  expect(await fetch()).toMatchObject(refused);
  expect(stranger.asked.filter((request) => request.includes('ada'))).toEqual([]);
});

test('the cards of worktrees show the pull requests of their branches, by the sign-ins of gh', async () => {
  const own = await startGitHub();
  own.hasStacks = false;
  own.people['stranger1'] = { id: 9, login: 'stranger', isStranger: true };
  const { folder, git } = makeProject();
  const bin = mkdtempSync(join(tmpdir(), 'tarvik-gh-'));
  const hosts = {
    'github.com': ['ada', 'stranger'].map((login) => ({ login, state: 'success', active: login !== 'ada' })),
  };
  const gh = `#!/bin/sh\nprintf '%s\\n' "$*" >> '${bin}/asked'\ncase "$*" in
    'auth status --json hosts --hostname github.com') echo '${JSON.stringify({ hosts })}' ;;
    'auth token --hostname github.com --user '*) echo "$6"1 ;;
    *) exit 1 ;;\nesac\n`;
  writeFileSync(join(bin, 'gh'), gh, { mode: 0o755 });
  const branches = ['done', 'again', 'open'].map((name) => {
    git('worktree', 'add', '--quiet', '-b', name, `${folder}-${name}`);
    return name;
  });
  const headRefOid = git('rev-parse', 'main');
  // Its name was taken for something new after the merge.
  execFileSync('git', [
    '-C',
    `${folder}-again`,
    'commit',
    '--quiet',
    '--amend',
    '--allow-empty',
    '--message',
    'Something new',
  ]);
  for (const [at, headRefName] of branches.entries()) {
    const merged = { state: 'MERGED', closedAt: new Date(0).toISOString() };
    const more = headRefName === 'open' ? {} : merged;
    own.pull(at + 1, `Berths ${headRefName}`, { headRefName, headRefOid, author: person('ada'), ...more });
  }

  const { page } = await startProgram({ folder, env: { ...own.env, ...NOBODY, PATH: `${bin}:${process.env.PATH}` } });
  const marks = page.locator('.pull-mark');
  await marks.nth(1).waitFor();
  expect(await marks.evaluateAll((all) => all.map((mark) => mark.getAttribute('aria-label')).sort())).toEqual([
    'Merged pull request 1 for done',
    'Open pull request 3 for open',
  ]);
  await page.getByText('Pull request merged').waitFor();
  const again = await page.evaluate((root) => tarvik.github.branchPulls(root, ['open']), folder);
  expect(again).toMatchObject({ pulls: { open: { number: 3, mine: true, review: 'waiting', checks: 'passing' } } });
  // A GitHub without stacks is asked for them once, and so is whoever may not read the repository.
  expect(own.asked.filter((request) => request.endsWith('stranger'))).toHaveLength(2);
  expect(readFileSync(join(bin, 'asked'), 'utf8').split('\n')).toHaveLength(4);
});

test('whoever signs in sees what waits for them, and checks out what is on GitHub now', async () => {
  const own = await startGitHub();
  const there = own.repository('harbor-dev/harbor');
  execFileSync('git', ['init', '--quiet', '--bare', '--initial-branch=main', there]);
  const { folder, git, commit } = makeProject();
  git('switch', '--quiet', '--create', 'feature/berths');
  const pushed = commit('Show free berths first');
  git('push', '--quiet', there, 'main', 'feature/berths');
  git('switch', '--quiet', 'main');
  git('branch', '--quiet', '-D', 'feature/berths');
  // The clone is one of a fork, which still has the branch as it was once.
  const fork = own.repository('Ada/harbor');
  execFileSync('git', ['init', '--quiet', '--bare', '--initial-branch=main', fork]);
  git('push', '--quiet', fork, 'main', 'main:feature/berths');
  git('remote', 'rename', 'origin', 'upstream');
  git('remote', 'add', 'origin', 'git@github.com:Ada/harbor.git');
  const review = { state: 'APPROVED', author: person('jolind') };
  own.pull(214, 'Show <b>free</b> berths first', {
    headRefName: 'feature/berths',
    lists: ['review-requested', 'reviewed-by'],
    reviewRequests: {
      nodes: [
        { requestedReviewer: person('Ada') },
        { requestedReviewer: { __typename: 'Team', name: 'crew', avatarUrl: '' } },
      ],
    },
    latestReviews: { nodes: [review, { ...review, author: person('Ada') }, { ...review, author: person('mirasato') }] },
  });
  own.pull(209, 'Tide heights in feet', { lists: ['reviewed-by'], headRefName: 'feature/tides' });
  own.pull(7, 'Elsewhere', { repository: { nameWithOwner: 'harbor-dev/pier' } });

  const { page } = await startProgram({ folder, env: { ...own.env, ...NOBODY } });
  const view = page.getByRole('region', { name: 'Pull Requests' });
  await page.locator('.branch-widget .widget').click();
  await page.getByRole('menuitem', { name: 'Pull Requests' }).click();
  await view.getByRole('button', { name: 'Sign in' }).click();
  const token = page.getByLabel('Personal access token');
  await expect.poll(() => token.evaluate((field) => field === document.activeElement)).toBe(true);
  await page.keyboard.type('mistyped');
  await page.keyboard.press('Enter');
  await page.getByText('GitHub did not accept that token.').waitFor();
  expect(await token.inputValue()).toBe('mistyped');
  await token.fill('ada1');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Sign out' }).first().waitFor();
  await page.keyboard.press('Escape');

  const counts = () => view.locator('h3').allTextContents();
  await expect
    .poll(async () => (await counts()).map((text) => text.trim().replace(/\s+/g, ' ')))
    .toEqual(['Review requested 1', 'Reviewed by you 1', 'Created by you 0']);
  await view.getByRole('radio', { name: 'All repos' }).click();
  await view.getByText('Elsewhere').waitFor();
  await view.getByText('Show <b>free</b> berths first').click();
  expect(await view.locator('.reviewer').allInnerTexts()).toEqual([
    'A\nAda\nwaiting',
    'C\n@crew\nwaiting',
    'J\njolind\napproved',
  ]);
  await view.getByRole('button', { name: 'Check out' }).click();
  await view.getByRole('button', { name: 'Checked out' }).waitFor();
  expect(git('rev-parse', 'HEAD')).toBe(pushed);

  // Its author goes on, while the branch as it was lies here.
  const newer = commit('Show the berth of tonight');
  git('push', '--quiet', there, 'feature/berths');
  git('reset', '--quiet', '--hard', pushed);
  git('switch', '--quiet', 'main');
  await view.getByRole('button', { name: 'Check out' }).click();
  await expect.poll(() => git('rev-parse', 'HEAD')).toBe(newer);

  // Nothing is known of what is there now: what was fetched before is no substitute, and the lists stay.
  own.end();
  git('branch', 'feature/tides', 'main');
  await view.getByText('Tide heights in feet').click();
  await view.getByRole('button', { name: 'Check out' }).click();
  await page.locator('.remote.failed').waitFor();
  expect(git('branch', '--show-current')).toBe('feature/berths');
  await view.getByRole('button', { name: 'Refresh pull requests' }).click();
  await view.getByText('Could not reach GitHub: connect ECONNREFUSED').waitFor();
  await view.getByText('Show <b>free</b> berths first').waitFor();
});
