import '../state/testing.ts';
import { beforeEach, expect, test, vi } from 'vitest';
import type { PullDetail, PullThread } from '../../shared/github.ts';
import { lineField, replyField, Review, TALK } from './review.svelte.ts';

const REPO = { owner: 'octo', name: 'app' };
const thread = { id: 'T1', comments: [{ databaseId: 3_000_000_001 }] } as PullThread;
const detail = (headSha: string, ...lines: string[]) =>
  ({
    headSha,
    files: [{ path: 'a.kt', patch: ['@@ -0,0 +1 @@', ...lines.map((line) => `+${line}`)].join('\n'), sha: headSha }],
  }) as PullDetail;

beforeEach(() => localStorage.clear());

function start(first = detail('1', 'one', 'two')) {
  const takes = async () => ({ ok: true });
  const github = {
    pullDetail: vi.fn(async (): Promise<unknown> => ({ ok: true, detail: first })),
    ...{ comment: vi.fn(takes), reply: vi.fn(takes), inlineComment: vi.fn(takes), review: vi.fn(takes) },
  };
  const refusedUnseen = vi.fn();
  const others = { sent: () => {}, dropped: () => {}, refusedUnseen };
  const make = () => new Review(REPO, 1, { github: github as never, ...others });
  return { github, make, refusedUnseen, review: make() };
}

test('only what was sent goes from a field that somebody types on in', async () => {
  const { github, review } = start();
  await review.refresh();
  const place = { path: 'a.kt', side: 'RIGHT' as const, line: 1, code: 'one' };
  const kinds = [
    [TALK, github.comment, () => review.comment()],
    [replyField(thread), github.reply, () => review.reply(thread)],
    [lineField('a.kt'), github.inlineComment, () => review.commentNow('a.kt')],
    [TALK, github.review, () => review.submit('REQUEST_CHANGES')],
  ] as const;
  for (const [field, sends, send] of kinds) {
    for (const more of ['', ' and more']) {
      review.openBox(place);
      review.write(field, 'Sent');
      sends.mockImplementationOnce(async () => {
        review.write(field, `Sent${more}`);
        expect(await review.comment()).toBe(false);
        return { ok: true };
      });
      expect(await send()).toBe(true);
      expect(review.texts[field]).toBe(more ? 'Sent and more' : undefined);
    }
    sends.mockImplementationOnce(async () => ({ ok: false, error: 'No.' }));
    review.openBox(place);
    review.write(field, 'Refused');
    expect([await send(), review.refusal, review.texts[field]]).toEqual([false, 'No.', 'Refused']);
  }
  expect(github.reply).toHaveBeenCalledWith(REPO, 1, 3_000_000_001, 'Sent');
});

test('comments follow their lines through a push, and what was read is unread again where it changed', async () => {
  const { github, make, review } = start();
  await review.refresh();
  for (const [line, code] of ['one', 'two'].entries()) {
    review.openBox({ path: 'a.kt', side: 'RIGHT', line: line + 1, code });
    review.write(lineField('a.kt'), `About ${code}`);
    review.hold('a.kt');
  }
  review.toggleRead(review.detail!.files[0]!);
  expect([review.isPushed, review.hasRead(review.detail!.files[0]!)]).toEqual([false, true]);

  // The answer about what was there before comes last.
  let answerLate = () => {};
  github.pullDetail.mockImplementationOnce(async () => {
    await new Promise<void>((resolve) => (answerLate = resolve));
    return { ok: true, detail: detail('1', 'one', 'two') };
  });
  const early = review.refresh();
  github.pullDetail.mockImplementation(async () => ({ ok: true, detail: detail('2', 'zero', 'one') }));
  await review.refresh();
  answerLate();
  await early;
  expect([review.detail!.headSha, review.isPushed, review.unreadAgain]).toEqual(['2', true, 1]);
  expect(review.pending.map(({ line, isGone }) => [line, isGone])).toEqual([
    [2, false],
    [2, true],
  ]);

  await review.submit('COMMENT');
  const comments = [{ path: 'a.kt', line: 2, side: 'RIGHT', body: 'About one' }];
  expect(github.review).toHaveBeenCalledWith(REPO, 1, '2', { event: 'COMMENT', body: '', comments });
  // The other one is still there after a restart, and so is the news.
  const again = make();
  await again.refresh();
  expect([again.pending.map(({ body }) => body), again.isPushed]).toEqual([['About two'], true]);
  again.acceptPushed();
  expect(again.isPushed).toBe(false);
});

test('nobody approves what was pushed while they read, and a refusal is heard wherever one is by then', async () => {
  const { github, refusedUnseen, review } = start();
  await review.refresh();
  github.pullDetail.mockImplementation(async () => ({ ok: false, error: 'Away.' }));
  expect(await review.submit('APPROVE')).toBe(false);
  github.pullDetail.mockImplementation(async () => ({ ok: true, detail: detail('2', 'zero') }));
  expect([await review.submit('APPROVE'), review.isPushed]).toEqual([false, true]);
  expect(github.review).not.toHaveBeenCalled();
  expect(refusedUnseen.mock.calls).toEqual([
    [expect.stringMatching(/^Not approved: GitHub did not say/)],
    [expect.stringMatching(/^Not approved: new commits/)],
  ]);
  review.acceptPushed();
  expect(await review.submit('APPROVE')).toBe(true);
  expect(github.review).toHaveBeenCalledWith(REPO, 1, '2', { event: 'APPROVE', body: '', comments: [] });
});

test('a comment that was written before a push goes out on the lines that the next page knows', async () => {
  const { github, make, review } = start();
  await review.refresh();
  review.openBox({ path: 'a.kt', side: 'RIGHT', line: 1, code: 'one' });
  review.write(lineField('a.kt'), 'Why?');
  review.hold('a.kt');
  github.pullDetail.mockImplementation(async () => ({ ok: true, detail: detail('2', 'zero', 'one', 'two') }));
  const next = make();
  await next.refresh();
  await next.submit('COMMENT');
  const comments = [{ path: 'a.kt', line: 2, side: 'RIGHT', body: 'Why?' }];
  expect(github.review).toHaveBeenCalledWith(REPO, 1, '2', { event: 'COMMENT', body: '', comments });
});
