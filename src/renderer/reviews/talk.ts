/** What was said about a pull request, in the order in which it was said. */
import type { PullComment, PullDetail, PullReview, PullThread } from '../../shared/github.ts';

type ConversationEntry =
  | { kind: 'comment'; at: number; comment: PullComment }
  | { kind: 'review'; at: number; review: PullReview }
  | { kind: 'thread'; at: number; thread: PullThread };

const isSaid = ({ body }: { body: string }): boolean => body.trim() !== '';

export function conversation({ comments, reviews, threads }: PullDetail): ConversationEntry[] {
  const time = (text: string | undefined) => Date.parse(text ?? '') || 0;
  // One that only carried comments on lines is seen in these.
  const speaks = (review: PullReview) =>
    isSaid(review) || review.state === 'approved' || review.state === 'changes_requested';
  const entries: ConversationEntry[] = [
    ...comments.map((comment) => ({ kind: 'comment' as const, at: time(comment.createdAt), comment })),
    ...reviews.filter(speaks).map((review) => ({ kind: 'review' as const, at: time(review.submittedAt), review })),
    ...threads.map((thread) => ({ kind: 'thread' as const, at: time(thread.comments[0]?.createdAt), thread })),
  ];
  return entries.sort((one, other) => one.at - other.at);
}

export function commentCount({ comments, reviews, threads }: PullDetail): number {
  const inThreads = threads.reduce((sum, thread) => sum + thread.comments.length, 0);
  return comments.length + inThreads + reviews.filter(isSaid).length;
}
