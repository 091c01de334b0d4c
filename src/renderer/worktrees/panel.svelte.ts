/** What the panel has open beside its cards: one menu, one card of a pull request, one picker at a time. */
import type { ContextMenuItem } from '../components/ContextMenu.svelte';
import type { WorktreeRow } from '../../shared/worktrees.ts';
import { app } from '../state/app.ts';
import { readJson, writeText } from '../state/storage.ts';
import { MERGED_DISMISSED_KEY, type MergedAnswers, mergedUnanswered, readAnswered } from './merged-pulls.ts';
import type { RowPull, OpenProject } from './worktrees.svelte.ts';

const PULL_POPOVER_DELAY = 250;

type Point = { x: number; y: number };

export class Panel {
  menu = $state.raw<(Point & { items: ContextMenuItem[] }) | null>(null);
  renaming = $state.raw<WorktreeRow | null>(null);
  markFor = $state.raw<{ row: WorktreeRow; at: Point } | null>(null);
  history = $state.raw<{ row: WorktreeRow; anchor: DOMRect } | null>(null);
  pullShown = $state.raw<{ pull: RowPull; mark: HTMLElement; at: DOMRect } | null>(null);
  /** The questions that stand above or below what one sees of the list, in its order. */
  unseen = $state.raw<readonly Element[]>([]);
  readonly #sight = new IntersectionObserver((entries) => {
    const changed = new Set(entries.map(({ target }) => target));
    const hidden = entries.filter(({ isIntersecting }) => !isIntersecting).map(({ target }) => target);
    this.unseen = [...this.unseen.filter((other) => !changed.has(other)), ...hidden].sort((one, other) =>
      one.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING ? -1 : 1,
    );
  });
  /** Rows whose subagents are all listed, however many. */
  expanded = $state.raw<ReadonlySet<string>>(new Set());
  /** The pull requests that were merged and answered about. */
  #answers = $state.raw<MergedAnswers>(readAnswered(readJson(MERGED_DISMISSED_KEY)));
  #pullTimer: ReturnType<typeof setTimeout> | undefined;

  openMenu(event: MouseEvent, items: ContextMenuItem[]): void {
    event.preventDefault();
    event.stopPropagation();
    this.menu = { x: event.clientX, y: event.clientY, items };
  }

  /** Attach to a question, so that nobody has to look for it. */
  keepInMind = (question: Element) => {
    this.#sight.observe(question);
    return () => {
      this.#sight.unobserve(question);
      this.unseen = this.unseen.filter((other) => other !== question);
    };
  };

  expand(path: string): void {
    this.expanded = new Set([...this.expanded, path]);
  }

  showPull(pull: RowPull, mark: HTMLElement, delay = PULL_POPOVER_DELAY): void {
    clearTimeout(this.#pullTimer);
    const show = () => (this.pullShown = { pull, mark, at: mark.getBoundingClientRect() });
    if (delay === 0) show();
    else this.#pullTimer = setTimeout(show, delay);
  }

  hidePull(): void {
    clearTimeout(this.#pullTimer);
    this.pullShown = null;
  }

  /** The merged worktrees of a project that are still to be asked about, the one with the question first. */
  mergedIn(group: OpenProject): string[] {
    if (!group.live || app.agentMoves.asked) return [];
    return mergedUnanswered(group.rows, app.worktrees.pulls, this.#answers, app.removals.removing);
  }

  /** Not asked again until another pull request is merged there. */
  answerMerged(paths: string[]): void {
    const numbers = paths.flatMap((path) => {
      const pull = app.worktrees.pulls.get(path);
      return pull ? [[path, pull.number]] : [];
    });
    this.#answers = { ...this.#answers, ...Object.fromEntries(numbers) };
    writeText(MERGED_DISMISSED_KEY, JSON.stringify(this.#answers));
  }
}
