import { execFileSync } from 'node:child_process';
import { mkdtempSync, realpathSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { startProgram } from './harness.ts';
import { comment, OwnGitHub, thread } from './fake-github.ts';

const REPO = { owner: 'harbor-dev', name: 'harbor' };
const PATH = 'app/Berths.kt';
const PATCH =
  '@@ -1,3 +1,4 @@\n class Berths {\n-  val all = 1\n+  val all = 2\n+  val free = 1 // ok\r  steal()\u202e\n }';

/** A project of Ada's on GitHub, and its pull request 214 with one thread. */
async function start() {
  const own = await OwnGitHub.start();
  onTestFinished(() => own.end());
  own.people = {
    ada1: { id: 7, login: 'ada', emails: [{ email: 'ada@harbor.test', verified: true }], scopes: 'repo' },
  };
  own.pull(214, 'Show free berths first', {
    body: 'Who looks for a berth wants a *free* one.',
    comments: { totalCount: 3, nodes: [comment(2, 'jolind', 'Good on the phone.')] },
    reviewThreads: { nodes: [thread('T1', PATH, 2, [comment(1, 'jolind', 'Why 2?')])] },
  });
  own.files[214] = [{ filename: PATH, status: 'modified', additions: 2, deletions: 1, patch: PATCH, sha: 'f1' }];
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'tarvik-project-')));
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, stdio: 'pipe' });
  git('init', '--quiet', '--initial-branch=main');
  git('config', 'user.email', 'ada@harbor.test');
  git('remote', 'add', 'origin', 'git@github.com:harbor-dev/harbor.git');
  const env = { ...own.env, DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere' };
  const program = await startProgram({ folder, env });
  const { page } = program;
  await expect.poll(() => page.evaluate(async () => (await tarvik.github.state()).project)).not.toBe(null);
  return { own, page, program };
}

async function openReview(page: Page) {
  await page.evaluate(() => tarvik.github.addToken('ada1'));
  await page.reload();
  await page.locator('.branch-widget .widget').click();
  await page.getByRole('menuitem', { name: 'Pull Requests' }).click();
  await page.getByText('Show free berths first').click();
  await page.getByRole('button', { name: 'Review', exact: true }).click();
}

test('a pull request is read whole and answered, and what GitHub refuses says why', async () => {
  const { own, page } = await start();
  const read = (number = 214) =>
    page.evaluate(([repo, n]) => tarvik.github.pullDetail(repo, n), [REPO, number] as const);
  expect(await read()).toEqual({ ok: false, error: 'Sign in to GitHub to read this pull request.' });
  await page.evaluate(() => tarvik.github.addToken('ada1'));

  expect(await read()).toMatchObject({
    ok: true,
    detail: {
      title: 'Show free berths first',
      viewerLogin: 'ada',
      truncated: false,
      unlisted: 2,
      files: [{ path: PATH, patch: PATCH }],
      threads: [{ id: 'T1', line: 2, comments: [{ databaseId: 3_000_000_001, body: 'Why 2?' }] }],
    },
  });
  expect(await read(9)).toEqual({
    ok: false,
    error: expect.stringMatching(
      /^There is no pull request #9 in harbor-dev\/harbor, or this account cannot see it\.$/,
    ),
  });
  const many = Array.from({ length: 301 }, (_, at) => ({ filename: `${at}.kt`, status: 'added' }));
  for (const [files, shown, truncated] of [
    [many.slice(0, 250), 250, false],
    [many, 300, true],
    [[...many.slice(0, 100), 'Bad gateway'], 100, true],
  ] as const) {
    own.files[214] = [...files];
    const { detail } = await read();
    expect([detail?.files.length, detail?.truncated]).toEqual([shown, truncated]);
  }

  // Somebody pushes between the answers that tell the newest commit and its files.
  const pushed = 'c'.repeat(40);
  const contents_url = `https://api.github.com/repos/harbor-dev/harbor/contents/${PATH}?ref=${pushed}`;
  own.files[214] = [{ filename: PATH, status: 'modified', patch: PATCH, contents_url }];
  let queries = 0;
  own.before = (request) => {
    if (request.startsWith('POST /graphql') && ++queries === 2) own.pulls[0]!['headRefOid'] = pushed;
  };
  expect((await read()).detail?.headSha).toBe(pushed);

  own.refusals = [
    { status: 422, answer: { message: 'Validation Failed', errors: [{ field: 'line', code: 'invalid' }] } },
    { status: 500, answer: {} },
  ];
  const answers = await page.evaluate(async (repo) => {
    const { github } = tarvik;
    const held = { path: 'a b.kt', line: 2, side: 'RIGHT', body: 'Hm' } as const;
    return [
      await github.inlineComment(repo, 214, { ...held, commitId: 'abc' }),
      await github.comment(repo, 214, 'Hello'),
      await github.reply(repo, 214, 3_000_000_001, 'Because'),
      await github.review(repo, 214, 'abc', { event: 'APPROVE', body: '', comments: [held] }),
      await github.resolveThread('T1', true),
      await github.resolveThread('T9', true),
      await github.comment({ owner: '..', name: 'user' }, 1, 'Elsewhere'),
    ];
  }, REPO);
  expect(answers).toEqual([
    { ok: false, error: 'Validation Failed. line: invalid', refused: true },
    { ok: false, error: 'The comment was not posted (GitHub answered 500).' },
    { ok: true, id: 'C1300' },
    { ok: true, id: 'R1400' },
    { ok: true },
    { ok: false, error: 'Could not resolve to a node.' },
    { ok: false, error: 'That names no pull request on GitHub.', refused: true },
  ]);
  expect(own.written.map(({ route }) => route.replace('/repos/harbor-dev/harbor', ''))).toEqual([
    '/pulls/214/comments',
    '/issues/214/comments',
    '/pulls/214/comments/3000000001/replies',
    '/pulls/214/reviews',
  ]);
  expect(own.written[3]!.body).toEqual({
    commit_id: 'abc',
    event: 'APPROVE',
    body: '',
    comments: [{ path: 'a b.kt', line: 2, side: 'RIGHT', body: 'Hm' }],
  });
});

test('a review is written by keyboard, outlives a reload and a push, and goes out whole or not at all', async () => {
  const { own, page } = await start();
  await page.evaluate(() => tarvik.github.addToken('ada1'));
  await page.evaluate(() => localStorage.setItem('tarvik.theme', 'light'));
  await page.reload();
  await page.locator('.branch-widget .widget').click();
  await page.getByRole('menuitem', { name: 'Pull Requests' }).click();
  await page.getByText('Show free berths first').click();
  await page.getByRole('button', { name: 'Review', exact: true }).press('Enter');

  const lines = page.getByRole('group', { name: `Lines of ${PATH}` });
  const field = (name: string | RegExp) => page.getByRole('textbox', { name });
  const hasKeyboard = (of: ReturnType<typeof field>) =>
    expect.poll(() => of.evaluate((element) => element === document.activeElement)).toBe(true);
  await hasKeyboard(page.getByRole('button', { name: 'Conversation' }));
  await page.getByLabel(`Mark ${PATH} as read`).waitFor();
  await page.keyboard.press('ArrowDown');
  await lines.getByText('Why 2?').waitFor();
  // Dark on light, though no editor was opened yet.
  const name = lines.locator('code span').getByText('Berths', { exact: false }).first();
  const colour = await name.evaluate((element) => getComputedStyle(element).color.match(/\d+/g)!.map(Number));
  expect(Math.max(...colour)).toBeLessThan(128);
  const free = lines.locator('code:has(span[class])', { hasText: 'steal' });
  expect(await free.innerText()).toBe('  val free = 1 // okU+000D  steal()U+202E');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Space');
  while (!(await lines.evaluate((element) => element === document.activeElement))) await page.keyboard.press('Tab');
  for (const [steps, words] of [
    [3, 'Two of <b>them</b>?'],
    [1, 'Free of what?'],
  ] as const) {
    for (let step = 0; step < steps; step++) await page.keyboard.press('ArrowDown');
    await page.keyboard.press('Enter');
    await hasKeyboard(field(/^Comment on line/));
    await page.keyboard.type(words);
    await page.keyboard.press('Control+Enter');
    await lines.getByText(words).waitFor();
  }
  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('Enter');
  await page.keyboard.type('Half a thought');
  await page.reload();
  // With a panel open on a small screen there is no room for the files and the lines.
  await page.setViewportSize({ width: 800, height: 300 });
  await page.getByRole('button', { name: PATH, exact: true }).click();
  await expect.poll(async () => (await lines.boundingBox())!.y).toBeLessThan(200);
  await page.setViewportSize({ width: 1280, height: 820 });
  expect(await field('Comment on line 2').inputValue()).toBe('Half a thought');
  await page.getByLabel(`Mark ${PATH} as read`).check();

  await lines.getByRole('button', { name: 'Reply' }).click();
  await page.keyboard.type('Because');

  // An agent pushes: one line has moved, the other is gone. Somebody settles what is being answered.
  (own.pulls[0]!['reviewThreads'] as { nodes: { isResolved: boolean }[] }).nodes[0]!.isResolved = true;
  own.pulls[0]!['headRefOid'] = 'c'.repeat(40);
  own.files[214] = [
    { filename: PATH, status: 'modified', patch: '@@ -1,2 +1,4 @@\n class Berths {\n+\n+  val all = 2\n }' },
  ];
  // As after a write: whoever types goes on.
  await page.getByRole('button', { name: 'Refresh', exact: true }).evaluate((button: HTMLElement) => button.click());
  await page.getByText('1 file you had read changed, and is unread again.').waitFor();
  await page.keyboard.type(' of them');
  expect(await field('Reply').inputValue()).toBe('Because of them');
  expect(await page.getByLabel(`Mark ${PATH} as read`).isChecked()).toBe(false);
  expect(await field('Comment on line 3').inputValue()).toBe('Half a thought');
  await page.getByRole('button', { name: 'Finish review' }).click();
  await page.getByText('1 line comment stays behind').waitFor();
  const approve = page.getByRole('button', { name: 'Approve' });
  expect(await approve.isDisabled()).toBe(true);
  await page.getByRole('button', { name: 'Go on with these' }).click();

  const talk = field(/^Say something/);
  await talk.fill('Thank you');
  own.refusals = [{ status: 422, answer: { message: 'Validation Failed' } }];
  await approve.click();
  await page.getByText('Validation Failed').waitFor();
  expect(await talk.inputValue()).toBe('Thank you');
  own.before = async (request) => {
    if (request.startsWith('POST /repos')) await talk.fill('Thank you, and');
  };
  await approve.click();
  await page.getByText('waiting to go out').waitFor({ state: 'detached' });
  expect(await field('Comment on this pull request').inputValue()).toBe('Thank you, and');
  const comments = [{ path: PATH, line: 3, side: 'RIGHT', body: 'Two of <b>them</b>?' }];
  const sent = { commit_id: 'c'.repeat(40), event: 'APPROVE', body: 'Thank you', comments };
  expect(own.written.map(({ body }) => body)).toEqual([sent, sent]);

  const file = page.getByRole('button', { name: PATH, exact: true });
  await page.getByRole('tab', { name: 'Local' }).click();
  await file.waitFor({ state: 'hidden' });
  await page.getByRole('tab', { name: 'harbor #214' }).click();
  await file.waitFor();
});

test('what GitHub took while its answer got lost is not said again, whatever is pressed and after a reload', async () => {
  const { own, page } = await start();
  await openReview(page);
  const talk = page.locator('footer textarea');
  const said = () => own.written.map(({ body }) => body['body']);
  const press = () => page.locator('footer').getByRole('button', { name: 'Comment', exact: true }).click();

  own.lost = 1;
  await talk.fill('Well done');
  await press();
  await expect.poll(said).toEqual(['Well done']);
  await expect.poll(() => talk.inputValue()).toBe('');

  // The window ends before anybody could look.
  own.lost = 1;
  own.before = (request) => (own.lost === 0 && request.startsWith('POST /graphql') ? new Promise(() => {}) : undefined);
  await talk.fill('Well done');
  await press();
  await expect.poll(said).toEqual(['Well done', 'Well done']);
  own.before = () => {};
  await page.reload();
  await page.getByText('Well done').nth(1).waitFor();
  await expect.poll(() => talk.inputValue()).toBe('');

  own.refusals = [{ status: 502, answer: {} }];
  await talk.fill('Well done');
  await press();
  await page.getByText('GitHub answered 502').waitFor();
  await press();
  await expect.poll(() => talk.inputValue()).toBe('');
  expect(said()).toHaveLength(4);
  expect((own.pulls[0]!['comments'] as { nodes: unknown[] }).nodes).toHaveLength(4);
});

test('in a talk of hundreds, each thing whose answer got lost is there once', async () => {
  const { own, page } = await start();
  const [pull] = own.pulls as Record<string, { nodes: Record<string, unknown>[] }>[];
  const many = (count: number, from: number) =>
    Array.from({ length: count }, (_, at) => comment(from + at, 'jolind', `Said ${from + at}`));
  pull!['comments'] = { nodes: many(150, 1_000) };
  const threads = many(130, 2_000).map((first, at) => thread(`T${at}`, PATH, (at % 3) + 1, [first]));
  threads.at(-1)!.comments.nodes.push(...many(120, 3_000));
  pull!['reviewThreads'] = { nodes: threads };
  await openReview(page);
  await page.getByText('101 older entries are not shown').waitFor();
  await page.getByRole('navigation', { name: 'What changed' }).getByText('Berths.kt').click();
  const lines = page.getByRole('group', { name: `Lines of ${PATH}` });
  const field = (name: string | RegExp) => page.getByRole('textbox', { name });
  /** GitHub takes it, and nobody hears of that. */
  const sendUnheard = async (name: string | RegExp, words: string, send: () => Promise<unknown>) => {
    await field(name).fill(words);
    own.lost = 1;
    await send();
    await expect.poll(() => lines.getByText(words, { exact: true }).count()).toBe(1);
    await expect.poll(() => field(name).count()).toBe(0);
  };
  const talk = lines.getByRole('region', { name: `Comments on ${PATH}` }).filter({ hasText: 'Said 3119' });
  await talk.getByRole('button', { name: 'Reply' }).click();
  await sendUnheard('Reply', 'The last word', () => page.keyboard.press('Control+Enter'));

  const write = async () => {
    await lines.focus();
    await page.keyboard.press('ArrowDown');
    await page.keyboard.press('Enter');
  };
  await write();
  await sendUnheard(/^Comment on line/, 'One more', () => page.getByText('Comment now').click());
  await write();
  await field(/^Comment on line/).fill('And another');
  await page.getByText('Add to review').click();
  await page.getByRole('button', { name: 'Finish review' }).click();
  own.lost = 1;
  await page.getByRole('button', { name: 'Approve' }).click();
  // As after any answer, one sees what came of it.
  const verdict = page.locator('.card', { hasText: 'ada approved' });
  await expect.poll(async () => (await verdict.boundingBox())?.y).toBeLessThan(700);
  expect(own.written.map(({ route }) => route.replace(/.*214/, ''))).toEqual([
    '/comments/3000002129/replies',
    '/comments',
    '/reviews',
  ]);
});
