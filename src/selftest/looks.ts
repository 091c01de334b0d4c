import { type Hand, scriptOf } from './hand.ts';
import type { SelfTest } from './selftest.ts';

/** One state of the window that a picture is taken of. */
export interface Look {
  stage: string;
  /** The name of the picture. */
  shot?: string;
  /** The colours from here on. The window begins with dark ones. */
  theme?: 'light' | 'dark';
  /** Runs in the page; `computer` is what this system calls itself in menus. */
  script?: (hand: Hand, computer: string) => Promise<Record<string, unknown>>;
}

/**
 * Goes from look to look, each beginning where the one before has stopped, and answers what all of them saw. A fault
 * ends them, and is told as `looksError`.
 *
 * Settings says once that the window follows the desktop, and then it is the desktop that changes: the shells and the
 * log change along, and no menu or drag ends for it.
 */
export async function looks(test: SelfTest, steps: readonly Look[]): Promise<Record<string, unknown>> {
  const { evaluate, page } = test;
  const all: Record<string, unknown> = {};
  if (steps.length === 0 || !test.focus.covers(steps[0]!.stage)) return all;
  await page.setScheme('dark');
  const before = await pickTheme(test, 'System');
  try {
    for (const { stage, shot, theme, script = nothing } of steps) {
      if (theme) await page.setScheme(theme);
      const seen: Record<string, unknown> = await evaluate(stage, script, test.computer);
      if (typeof seen['error'] === 'string') return { ...all, looksError: `${stage}: ${seen['error']}` };
      Object.assign(all, seen);
      if (shot) await test.shot(shot);
    }
    return all;
  } finally {
    if (before) await pickTheme(test, before);
    await page.setScheme(null);
  }
}

const pickTheme = ({ page }: SelfTest, label: string) =>
  page.run<string | null>(
    scriptOf(async (hand, label) => {
      const before = await hand.pickTheme(label);
      await hand.leaveSettings();
      return before;
    }, label),
  );

const nothing = async ({ sleep }: Hand) => {
  await sleep(300);
  return {};
};
