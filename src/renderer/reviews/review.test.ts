import '../state/testing.ts';
import { beforeEach, expect, test, vi } from 'vitest';
import type {
  LineComment,
  PullComment,
  PullDetail,
  PullReview,
  PullThread,
  ReviewSubmission,
} from '../../shared/github.ts';
import { lineField, replyField, Review, TALK } from './review.svelte.ts';

const REPO = { owner: 'octo', name: 'app' };
const thread = { id: 'T1', comments: [{ databaseId: 3_000_000_001 }] } as PullThread;
const detail = (headSha: string, ...lines: string[]) =>
  ({
    headSha,
    viewerLogin: 'ada',
    comments: [],
    reviews: [],
    threads: [],
    files: [{ path: 'a.kt', patch: ['@@ -0,0 +1 @@', ...lines.map((line) => `+${line}`)].join('\n'), sha: headSha }],
  }) as unknown as PullDetail;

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

/** GitHub with one pull request. It loses the answer to what it is told to, and takes it or not. */
function forgetful() {
  const now = detail('1', 'one', 'two');
  const [comments, reviews, threads] = [[], [], [thread]] as [PullComment[], PullReview[], PullThread[]];
  const next = { isLost: false, isTaken: true, isAway: false };
  let count = 0;
  const said = (body: string) => ({ id: `C${++count}`, databaseId: count, body, viewerDidAuthor: true }) as PullComment;
  const onLine = ({ path, body }: LineComment) =>
    void threads.push({ id: `T${++count}`, path, comments: [said(body)] } as PullThread);
  const taking = <Given extends unknown[]>(take: (...given: Given) => void) =>
    vi.fn(async (...given: Given) => {
      if (next.isTaken) take(...given);
      return next.isLost ? { ok: false, error: 'Could not reach GitHub: lost.' } : { ok: true };
    });
  const github = {
    pullDetail: async () => {
      if (next.isAway) return { ok: false, error: 'Away.' };
      return { ok: true, detail: structuredClone({ ...now, comments, reviews, threads }) };
    },
    comment: taking((_repo, _number, body: string) => void comments.push(said(body))),
    reply: taking((_repo, _number, _to, body: string) => void thread.comments.push(said(body))),
    inlineComment: taking((_repo, _number, comment: LineComment) => onLine(comment)),
    review: taking((_repo, _number, _commit, { body, comments }: ReviewSubmission) => {
      reviews.push({
        id: `R${++count}`,
        body,
        state: 'commented',
        author: { login: 'ada', avatarUrl: '' },
      } as PullReview);
      comments.forEach(onLine);
    }),
  };
  const others = { sent: () => {}, dropped: () => {}, refusedUnseen: () => {} };
  return { github, next, make: () => new Review(REPO, 1, { github: github as never, ...others }) };
}

test('what GitHub took without an answer is said once, also after a restart, and what it never got goes out', async () => {
  thread.comments.length = 1;
  const { github, next, make } = forgetful();
  const place = { path: 'a.kt', side: 'RIGHT' as const, line: 1, code: 'one' };
  const hold = (review: Review) => {
    review.openBox(place);
    review.write(lineField('a.kt'), 'Held');
    review.hold('a.kt');
  };
  const kinds = [
    [TALK, github.comment, (review: Review) => review.comment()],
    [replyField(thread), github.reply, (review: Review) => review.reply(thread)],
    [lineField('a.kt'), github.inlineComment, (review: Review) => review.commentNow('a.kt')],
    [TALK, github.review, (review: Review) => (hold(review), review.submit('COMMENT'))],
  ] as const;
  for (const [field, sends, send] of kinds) {
    const write = (review: Review) => {
      if (field === lineField('a.kt')) review.openBox(place);
      review.write(field, 'Same words');
    };
    const first = make();
    await first.refresh();
    write(first);
    expect(await send(first)).toBe(true);

    // The same is meant once more, and taken.
    write(first);
    Object.assign(next, { isLost: true, isAway: true });
    expect(await send(first)).toBe(false);
    expect([first.texts[field], first.isDone]).toEqual(['Same words', false]);
    // Nobody can say yet whether it is there.
    expect(await first.comment()).toBe(false);
    Object.assign(next, { isLost: false, isAway: false });
    const restarted = make();
    await restarted.refresh();
    expect([restarted.texts[field], restarted.pending, restarted.unanswered]).toEqual([undefined, [], null]);
    expect(sends).toHaveBeenCalledTimes(2);

    // This one never arrives.
    write(restarted);
    Object.assign(next, { isLost: true, isTaken: false });
    expect(await send(restarted)).toBe(false);
    Object.assign(next, { isLost: false, isTaken: true });
    restarted.pending = restarted.pending.slice(0, 0);
    expect([restarted.texts[field], await send(restarted)]).toEqual(['Same words', true]);
    expect(sends).toHaveBeenCalledTimes(4);
    sends.mockClear();
  }
});
