import type { Desktop } from '../../desktop/desktop.ts';
import type { MessageBox, Quote } from '../../shared/dialogs.ts';

type ConfirmQuestion = Pick<MessageBox, 'message' | 'detail' | 'quotes'> & { yes: string; no: string };
/**
 * Whether the developer agrees; without a window nobody does.
 * @param gone nobody waits for the answer any more: the question goes, too
 */
export type Confirm = (question: ConfirmQuestion, gone?: AbortSignal) => Promise<boolean>;

export const askDeveloper =
  (desktop: Desktop): Confirm =>
  async ({ yes, no, ...question }, gone) => {
    if (!desktop.page || gone?.aborted) return false;
    // Nobody in the window asked for this: whoever works in another program would never see it.
    await desktop.window?.show().catch(() => {});
    const box = { ...question, buttons: [yes, no], standard: 0, cancel: 1, unasked: true };
    return (await desktop.dialogs.message(box, gone)) === 0;
  };

/** One line of what an agent says. */
export function excerpt(text: string, limit = 280): string {
  const line = text.replace(/\s+/g, ' ').trim();
  if (line.length <= limit) return line;
  // Not in the middle of a character.
  const start = line.slice(0, limit - 1).replace(/[\ud800-\udbff]$/, '');
  return `${start.trimEnd()}…`;
}

/** Why an agent asks. Nobody agrees to that, and it leaves the room to what they do agree to. */
export const reasonQuote = (reason: string): Quote => ({ label: 'Its reason', text: excerpt(reason) });
