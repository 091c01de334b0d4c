/** The pull requests that are being reviewed, each in a tab among the files. */
import type { GitHubRepo } from '../../shared/github.ts';
import type { Documents } from '../editor/documents.svelte.ts';
import type { DocumentTab } from '../editor/documents.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { GitHub } from '../github/github.svelte.ts';
import type { Panes } from '../panes/panes.svelte.ts';
import { NO_ROOT } from '../panes/stored-layout.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import type { OperationHistory } from '../state/operation-history.svelte.ts';
import { parseReviewTabId, REVIEW_PREFIX, reviewTabId } from './review-id.ts';
import { Review } from './review.svelte.ts';

export class Reviews {
  /** By tab. One with something unsent stays when its tab is closed. */
  readonly #open = new Map<string, Review>();
  /** The folder in which each was opened. */
  readonly #folders = new Map<string, string>();

  constructor(
    private notice: Notice,
    private history: OperationHistory,
    private sections: Sections,
    private github: GitHub,
    private panes: Panes,
    private documents: Documents,
  ) {
    documents.kinds.push({
      prefix: REVIEW_PREFIX,
      label: nameOf,
      read: async (id) => tabFor(id),
      closed: ({ id }) => {
        if (this.#open.get(id)?.isDone) this.#open.delete(id);
      },
    });
  }

  /** Whoever clicks a pull request asks what it says now. */
  open(repo: GitHubRepo, number: number): void {
    const id = reviewTabId(repo, number);
    this.documents.revealEditor();
    this.panes.placeItem(null, { kind: 'file', id });
    void this.documents.ensureTab(id);
    void this.#openAnew(id);
  }

  async #openAnew(id: string): Promise<void> {
    // Somebody may have removed the worktree in which it was begun: from there nothing can be sent any more.
    if (this.#open.has(id) && !(await this.#canAsk(id))) this.#folders.set(id, this.sections.activeRoot);
    await this.#reviewOf(id)?.refresh();
  }

  #canAsk(id: string): Promise<boolean> {
    const state = this.#githubOf(id).state();
    return state.then(
      () => true,
      () => false,
    );
  }

  /** The requests about the folder of a review: who speaks hangs on it. */
  #githubOf(id: string): typeof tarvik.github {
    const { byRoot, activeRoot } = this.sections;
    const known = this.#folders.get(id);
    const root = known !== undefined && byRoot.has(known) ? known : activeRoot;
    this.#folders.set(id, root);
    return (root === NO_ROOT ? tarvik : tarvik.at(root)).github;
  }

  /** For a tab that is drawn: after a restart there is nothing to show yet. */
  attach(id: string): Review | null {
    const review = this.#reviewOf(id);
    if (review && !review.detail && !review.loading) void review.refresh();
    return review;
  }

  #reviewOf(id: string): Review | null {
    const named = parseReviewTabId(id);
    const known = this.#open.get(id);
    if (known || !named) return known ?? null;
    // The folder whose tabs are on screen: the window itself may still be on its way there.
    const { activeRoot } = this.sections;
    this.#folders.set(id, activeRoot);
    const github = () => this.#githubOf(id);
    const review = new Review(named.repo, named.number, {
      get github() {
        return github();
      },
      sent: () => void this.github.refreshPulls(),
      dropped: (undo) => void this.history.record({ label: 'Discard comment', folder: activeRoot || null, undo }),
      refusedUnseen: (why) => this.notice.refuse(`${nameOf(id)}: ${why}`),
    });
    this.#open.set(id, review);
    return review;
  }
}

function nameOf(id: string): string {
  const named = parseReviewTabId(id);
  return named ? `${named.repo.name} #${named.number}` : 'Review';
}

function tabFor(id: string): DocumentTab {
  const tab = { id, path: id, kind: 'review' as const, name: nameOf(id), language: 'markdown' };
  const error = parseReviewTabId(id) ? {} : { error: 'This tab does not name a pull request.' };
  return { ...tab, content: '', baseline: '', dirty: false, ...error };
}
