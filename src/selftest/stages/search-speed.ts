import type { Stage } from '../selftest.ts';

/** The longest that a search may keep the page from painting, in milliseconds. */
const FRAME_BUDGET = 750;
/** The most rows that the list may have in the page, however much was found. */
const DRAWN_CEILING = 400;

interface Variant {
  summary: string | null;
  elapsed: number;
  worstFrame: number;
  drawn: number;
}

/** A search that finds more than it can list keeps the window alive, whatever is asked and however it is typed. */
export const searchSpeed: Stage = {
  needs: ['folder', 'clean'],
  async run({ evaluate, problems }) {
    const seen = await evaluate('search performance: a wide query and its variants', async (hand) => {
      const { sleep, until, find, all, text, press, type } = hand;
      const poll = <T>(check: () => T) => until(check, 80, 125);
      const popupField = () => find('.dialog[aria-label="Find in Files"] .query input');
      press({ code: 'KeyF', key: 'f', primary: true, shift: true });
      const opened = await poll(popupField);
      if (opened) press({ code: 'Enter', key: 'Enter', primary: true }, opened);
      await poll(() => !popupField());
      const field = opened && ((await poll(() => find('.bottom-slot .find input'))) as HTMLInputElement | null);
      if (!field) return { error: 'Find in Files did not open for the performance stage' };

      const mask = find('.find .mask')!;
      const summary = () => text(find('.find .summary'));
      const drawn = () => all('.find .match, .find .file').length;
      const toggle = (title: string) => find(`.find .toggle[title="${title}"]`)!.click();
      const settled = (before: string) =>
        poll(() => {
          const now = summary();
          const busy = find('.find .results')?.getAttribute('aria-busy') === 'true';
          return !busy && now && now !== 'Searching…' && now !== before ? now : null;
        });
      const clear = async () => {
        all('.find .toggle[aria-pressed="true"]').forEach((button) => button.click());
        type(mask, '');
        type(field, '');
        await sleep(300);
      };

      async function measure<T>(action: () => Promise<T>) {
        const started = performance.now();
        let [last, worst, watching] = [started, 0, true];
        requestAnimationFrame(function next() {
          const now = performance.now();
          worst = Math.max(worst, now - last);
          last = now;
          if (watching) requestAnimationFrame(next);
        });
        const value = await action();
        watching = false;
        return { value, elapsed: Math.round(performance.now() - started), worstFrame: Math.round(worst) };
      }

      const changes: Record<string, () => void> = {
        broad: () => type(field, 'widescan'),
        caseSensitive: () => (type(field, 'widescan'), toggle('Match case')),
        wholeWord: () => (type(field, 'widescan'), toggle('Words')),
        regex: () => (type(field, 'wide(scan|scanner)[0-9]*'), toggle('Regular expression')),
        masked: () => (type(field, 'widescan'), type(mask, '*.json')),
        narrow: () => type(field, 'widescanner13'),
      };
      const variants: Record<string, Variant> = {};
      for (const [name, change] of Object.entries(changes)) {
        await clear();
        const before = summary();
        const { value, ...times } = await measure(() => (change(), settled(before)));
        variants[name] = { summary: value, ...times, drawn: drawn() };
      }

      await clear();
      const typing = await measure(async () => {
        for (const letter of 'widescan') {
          type(field, field.value + letter);
          await sleep(120);
        }
        return settled('');
      });

      const selectedLine = () => find('.find .match.selected .line')?.textContent ?? null;
      field.focus();
      const firstSelected = selectedLine();
      for (let time = 0; time < 60; time++) press({ code: 'ArrowDown', key: 'ArrowDown' }, field);
      await sleep(250);
      const seen = {
        variants,
        typingElapsed: typing.elapsed,
        typingWorstFrame: typing.worstFrame,
        typingSummary: typing.value,
        firstSelected,
        afterArrowing: selectedLine(),
        arrowingDrew: drawn(),
      };
      // So much on hand would slow down whatever comes next.
      await clear();
      return seen;
    });

    if (seen.error !== undefined) {
      problems.push(seen.error);
      return seen;
    }
    const { variants = {}, typingElapsed, typingWorstFrame = 0, afterArrowing = null } = seen;
    for (const [name, { summary, elapsed, worstFrame, drawn }] of Object.entries(variants)) {
      if (summary === null) {
        problems.push(`the ${name} search never settled`);
        continue;
      }
      problems.note(`  ${name}: ${elapsed}ms, worst frame ${worstFrame}ms, ${drawn} rows drawn, "${summary}"`);
      problems.unless(worstFrame <= FRAME_BUDGET, `the ${name} search blocked the window for ${worstFrame}ms`);
      problems.unless(drawn <= DRAWN_CEILING, `the ${name} search drew ${drawn} rows, so the list is not windowed`);
    }
    const broad = variants.broad;
    problems.unless(
      !broad || Boolean(broad.summary?.includes('limited')),
      `the broad query did not reach the result cap, so this stage is not measuring the worst case: "${broad?.summary}"`,
    );
    problems.note(`  typing: ${typingElapsed}ms, worst frame ${typingWorstFrame}ms`);
    problems.unless(typingWorstFrame <= FRAME_BUDGET, `typing a query blocked the window for ${typingWorstFrame}ms`);
    problems.unless(
      afterArrowing !== null && afterArrowing !== seen.firstSelected,
      'arrowing through the results stopped at the drawn window',
    );
    problems.unless((seen.arrowingDrew ?? 0) <= DRAWN_CEILING, 'arrowing through the results drew the whole list');
    return seen;
  },
};
