/** What is on its way to GitHub, or was when its answer got lost: it may have arrived all the same. */
import type { PullComment, PullDetail, PullThread, ReviewSubmission } from '../../shared/github.ts';
import type { PendingComment } from './written.ts';

type Said = {
  /** Where its text stands. */
  field: string;
  body: string;
} & (
  | { kind: 'comment' }
  | { kind: 'reply'; thread: string }
  | { kind: 'line'; path: string; code: string }
  | { kind: 'review'; event: ReviewSubmission['event']; comments: readonly PendingComment[] }
);

/** `known` are the ids of all that one had said before: the same words may be meant twice. */
export type Unanswered = Said & { known: readonly string[] };
export type { Said };

const VERDICTS = { COMMENT: 'commented', APPROVE: 'approved', REQUEST_CHANGES: 'changes_requested' } as const;

/** GitHub gives line breaks back in its own way. */
const plain = (text: string) => text.replaceAll('\r\n', '\n').trim();

const ownReviews = ({ reviews, viewerLogin }: PullDetail) =>
  reviews.filter(({ author }) => author !== null && author.login === viewerLogin);

/** The ids of all that one has said about a pull request. */
export function saidIn(detail: PullDetail): string[] {
  const comments = [...detail.comments, ...detail.threads.flatMap((thread) => thread.comments)];
  return [...comments.filter((comment) => comment.viewerDidAuthor), ...ownReviews(detail)].map(({ id }) => id);
}

export function hasArrived(sent: Unanswered, detail: PullDetail): boolean {
  const found = new Set(sent.known);
  const isThere = (comments: readonly PullComment[], body: string): boolean => {
    const comment = comments.find(
      (one) => one.viewerDidAuthor && !found.has(one.id) && plain(one.body) === plain(body),
    );
    if (comment) found.add(comment.id);
    return comment !== undefined;
  };
  const on = (path: string) => detail.threads.filter((thread) => thread.path === path).flatMap(commentsOf);
  switch (sent.kind) {
    case 'comment':
      return isThere(detail.comments, sent.body);
    case 'reply':
      return isThere(detail.threads.filter(({ id }) => id === sent.thread).flatMap(commentsOf), sent.body);
    case 'line':
      return isThere(on(sent.path), sent.body);
    case 'review': {
      const isReview = ({ id, state, body }: PullDetail['reviews'][number]) =>
        !found.has(id) && state === VERDICTS[sent.event] && plain(body) === plain(sent.body);
      // Each reply makes a review without words, too.
      return ownReviews(detail).some(isReview) && sent.comments.every(({ path, body }) => isThere(on(path), body));
    }
  }
}

const commentsOf = ({ comments }: PullThread) => comments;

/** What is left to say once something has turned out to have arrived; null: it was that. */
export function without(meant: Said, arrived: Said): Said | null {
  const body = meant.field === arrived.field && meant.body === arrived.body ? '' : meant.body;
  if (meant.kind !== 'review') return body === '' ? null : meant;
  const gone = arrived.kind === 'review' ? arrived.comments.map(({ id }) => id) : [];
  const comments = meant.comments.filter(({ id }) => !gone.includes(id));
  const isSame = arrived.kind === 'review' && arrived.event === meant.event;
  const isLeft = body !== '' || comments.length > 0 || (meant.event !== 'COMMENT' && !isSame);
  return isLeft ? { ...meant, body, comments } : null;
}
