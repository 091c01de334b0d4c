/** Git stopped half-way through something: on with it, or back. */
import type { Notice } from '../frame/notice.svelte.ts';
import type { Folder } from '../state/folder.svelte.ts';
import type { Git } from './git.svelte.ts';

export class Sequencer {
  constructor(
    private notice: Notice,
    private folder: Folder,
    private git: Git,
  ) {}

  async continueOperation(): Promise<void> {
    const { git } = this.folder.here;
    const label = this.git.operation ?? 'operation';
    // The last conflict may have been settled a moment ago.
    if (this.git.hasConflicts) await this.git.refreshGit();
    const conflicted = this.git.git?.conflicted.length ?? 0;
    if (conflicted > 0) {
      return this.notice.flash(`Resolve ${conflicted} conflicted ${conflicted === 1 ? 'file' : 'files'} first.`);
    }
    if (!(await this.git.gitAction('Continue', () => git.continueOperation()))) return;
    this.notice.flash(this.git.operation ? 'Continued' : `Finished the ${label}`);
  }

  async skipCommit(): Promise<void> {
    const { git } = this.folder.here;
    if (!(await this.git.gitAction('Skip', () => git.rebaseSkip()))) return;
    this.notice.flash(this.git.operation ? 'Skipped that commit' : 'Finished the rebase');
  }

  async abortOperation(): Promise<void> {
    const { git } = this.folder.here;
    const label = this.git.operation ?? 'operation';
    if (!(await this.git.gitAction('Abort', () => git.abortOperation()))) return;
    this.notice.flash(`Aborted the ${label}`);
  }
}
