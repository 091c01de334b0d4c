/** A review's tab is named after its pull request: enough to open it again. */
import type { GitHubRepo } from '../../shared/github.ts';

export const REVIEW_PREFIX = 'review:';

export const reviewTabId = ({ owner, name }: GitHubRepo, number: number): string =>
  `${REVIEW_PREFIX}${owner}/${name}#${number}`;

export function parseReviewTabId(id: string): { repo: GitHubRepo; number: number } | null {
  const [, owner, name, number] = /^review:([^/]+)\/([^#]+)#(\d+)$/.exec(id) ?? [];
  return owner && name ? { repo: { owner, name }, number: Number(number) } : null;
}
