import type { Desktop } from '../../desktop/desktop.ts';
import type { RemovalQuestion } from './removal-text.ts';

/** Asks the developer whether worktrees may be removed. */
export class RemovalQuestions {
  /** The one asked last: the self-test reads its words. */
  last: RemovalQuestion | null = null;

  constructor(private desktop: Pick<Desktop, 'dialogs' | 'page'>) {}

  /** @param isLate it was wanted a while ago, and comes up by itself now */
  async ask(question: RemovalQuestion, isLate: boolean): Promise<boolean> {
    this.last = question;
    if (!this.desktop.page) return false;
    // The self-test has nobody to answer.
    if (process.env['TARVIK_SMOKE'] === '1') return true;
    const { message, detail, confirm } = question;
    const buttons = ['Cancel', confirm];
    const unasked = isLate && 'late';
    const box = { kind: 'warning', message, detail, buttons, standard: 0, cancel: 0, unasked } as const;
    return (await this.desktop.dialogs.message(box)) === 1;
  }
}
