import type { Desktop } from '../../desktop/desktop.ts';

export type ConfirmQuestion = { message: string; detail: string; yes: string; no: string };
/** Whether the developer agrees; without a window nobody does. */
export type Confirm = (question: ConfirmQuestion) => Promise<boolean>;

export const askDeveloper =
  (desktop: Desktop): Confirm =>
  async ({ message, detail, yes, no }) => {
    if (!desktop.page) return false;
    // Nobody in the window asked for this: whoever works in another program would never see it.
    await desktop.window?.show().catch(() => {});
    const box = { message, detail, buttons: [yes, no], standard: 0, cancel: 1, unasked: true };
    return (await desktop.dialogs.message(box)) === 0;
  };
