import type { Stage } from '../selftest.ts';

/** A shell that prints more than can be drawn at once is held back, let go again, and shown to its last line. */
export const flood: Stage = {
  needs: [],
  async run({ evaluate, problems }) {
    const seen = await evaluate('a shell that outruns the terminal', async ({ until, find, all, shell }) => {
      const id = await shell();
      if (!id) return { ran: false };
      const began = performance.now();
      // The command as it is typed does not hold the words that it prints in the end.
      tarvik.terminal.write(id, 'head -c 1000000 /dev/urandom | base64; echo FLOW-$((6*7))-DONE\n');
      const rows = () => find('.terminal .xterm-rows')?.textContent ?? null;
      const finished = Boolean(await until(() => rows()?.includes('FLOW-42-DONE'), 120));
      const tookMs = Math.round(performance.now() - began);
      if (finished) return { ran: true, finished, tookMs };
      const screens = all('.terminal .xterm-screen').length;
      return {
        ran: true,
        finished,
        tookMs,
        rowsFound: rows() !== null,
        shells: 1,
        panes: screens,
        tail: rows()?.slice(-300) ?? null,
      };
    });
    problems.unless(seen.ran, 'no shell was available to test flow control against');
    problems.unless(
      !seen.ran || seen.finished,
      `a shell that outran the terminal never came back: the flood did not finish within ${seen.tookMs}ms`,
    );
    return seen;
  },
};
