/** The report in the window's corner: how git fared, in one line, with all that it said behind it. */
import type { Folder } from '../state/folder.svelte.ts';
import { shortGitError } from './git-messages.ts';

const REPORT_MS = 2_800;

/** Something to do about a failure, offered beside it. */
export type OfferedAction = { label: string; danger: boolean; run: () => unknown };

export type GitReport = {
  text: string;
  failed: boolean;
  /** All that git said, where that is more than the text. */
  detail?: string;
  offered: OfferedAction[];
};

export class Reports {
  current = $state.raw<GitReport | null>(null);
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private folder: Folder) {
    folder.moved.add(() => this.clear());
  }

  /**
   * A success goes by itself; a failure stays until it is dismissed or replaced.
   * @param about of another folder than the one on screen, it says which
   */
  show(text: string, failed: boolean, detail = '', offered: OfferedAction[] = [], about = this.folder.here): void {
    this.hold();
    const said = this.folder.said(text, about);
    const more = detail.trim();
    this.current = { text: said, failed, ...(more && more !== said && { detail: more }), offered };
    if (!failed) this.#timer = setTimeout(() => this.clear(), REPORT_MS);
  }

  /** @param label the action as the page names it while it goes on: "Pushing", "Commit" */
  fail(label: string, error: string, offered?: OfferedAction[], about?: typeof tarvik): void {
    this.show(shortGitError(error, label), true, error, offered, about);
  }

  /** Keeps a report up that is being read. */
  hold(): void {
    clearTimeout(this.#timer);
  }

  clear(): void {
    this.hold();
    this.current = null;
  }

  /** What is offered takes the place of the report. */
  async run(action: OfferedAction): Promise<void> {
    this.clear();
    await action.run();
  }
}
