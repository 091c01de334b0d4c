/** What the list says of a pull request, and in which tone. */
import type { IconName } from '../components/icons.ts';
import type { Tone } from '../components/tones.ts';
import type { PullRequest, PullReviewer } from '../../shared/github.ts';

type Word = { text: string; tone: Tone };

export const DECISIONS: Record<NonNullable<PullRequest['reviewDecision']>, Word> = {
  approved: { text: 'Approved', tone: 'ok' },
  changes_requested: { text: 'Changes requested', tone: 'danger' },
  review_required: { text: 'Review required', tone: 'warn' },
};

export function stateOf({ draft, reviewDecision }: PullRequest): Word | null {
  if (draft) return { text: 'Draft', tone: 'quiet' };
  return reviewDecision && DECISIONS[reviewDecision];
}

export const CHECKS: Record<NonNullable<PullRequest['checks']>, Word & { icon: IconName }> = {
  success: { text: 'Checks passed', tone: 'ok', icon: 'check-pass' },
  failure: { text: 'Checks failed', tone: 'danger', icon: 'check-fail' },
  pending: { text: 'Checks running', tone: 'warn', icon: 'check-pending' },
};

export const REVIEWERS: Record<PullReviewer['state'], Word> = {
  approved: { text: 'approved', tone: 'ok' },
  changes_requested: { text: 'requested changes', tone: 'danger' },
  commented: { text: 'commented', tone: 'quiet' },
  pending: { text: 'review in progress', tone: 'warn' },
  dismissed: { text: 'dismissed', tone: 'quiet' },
  requested: { text: 'waiting', tone: 'warn' },
};

/** How old the lists are; both in milliseconds. */
export function updated(fetchedAt: number, now: number): string {
  const seconds = Math.max(0, Math.round((now - fetchedAt) / 1_000));
  if (seconds < 20) return 'updated now';
  return seconds < 60 ? `updated ${seconds}s ago` : `updated ${Math.round(seconds / 60)}m ago`;
}
