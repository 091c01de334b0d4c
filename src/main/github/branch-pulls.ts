import type { BranchPull, BranchPulls as Answer } from '../../shared/github.ts';

/** The newest pull request of each branch. Nobody asks GitHub yet: there are only those that the self-test lends. */
export class BranchPulls {
  lent: Record<string, BranchPull> | null = null;

  of(branches: readonly string[]): Answer {
    const { lent } = this;
    if (!lent) return { repo: null, pulls: {}, error: null };
    const known = Object.entries(lent).filter(([branch]) => branches.includes(branch));
    return { repo: { owner: 'example', name: 'fixture' }, pulls: Object.fromEntries(known), error: null };
  }
}
