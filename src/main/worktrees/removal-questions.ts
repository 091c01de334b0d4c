import type { Desktop } from '../../desktop/desktop.ts';
import type { RemovalQuestion } from './removal-text.ts';

/** Asks the developer whether worktrees may be removed. */
export class RemovalQuestions {
  /** The one asked last: the self-test reads its words. */
  last: RemovalQuestion | null = null;

  constructor(private desktop: Pick<Desktop, 'dialogs' | 'page'>) {}

  async ask(question: RemovalQuestion): Promise<boolean> {
    this.last = question;
    if (!this.desktop.page) return false;
    // The self-test has nobody to answer.
    if (process.env['TARVIK_SMOKE'] === '1') return true;
    const { message, detail, confirm } = question;
    const buttons = ['Cancel', confirm];
    return (
      (await this.desktop.dialogs.message({ kind: 'warning', message, detail, buttons, standard: 0, cancel: 0 })) === 1
    );
  }
}
