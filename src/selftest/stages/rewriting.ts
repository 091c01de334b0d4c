import type { Stage } from '../selftest.ts';

/** An interactive rebase is begun in the log, planned, and run: the commit that the plan drops is gone. */
export const rewriting: Stage = {
  needs: [],
  async run({ evaluate, problems }) {
    const seen = await evaluate(
      'rewriting history from a plan',
      async ({ sleep, until, find, all, text, press, rightClick, show }) => {
        const { git } = tarvik;
        const { ok: stashed } = await git.stash('smoke: before the rebase');
        const subjects = () => all('.log .list .commit .subject').map(text);
        const gaveUp = async <S>(seen: S) => {
          if (stashed) await git.stashPop();
          return seen;
        };
        await show('Git');
        await sleep(600);
        await until(() => subjects().length);
        const before = subjects();
        const target = before.at(-2);
        if (target === undefined) return gaveUp({ stashed, before, error: 'not enough history to rebase' });
        rightClick(
          all('.log .list .commit').find((row) => text(find('.subject', row)) === target)!,
          100,
          12,
        );
        const offered = () => all('.menu button').find((item) => text(item).startsWith('Interactively Rebase'));
        const item = await until(offered, 20);
        if (!item) {
          press({ code: 'Escape', key: 'Escape' });
          return gaveUp({ stashed, before, error: 'the log offered no interactive rebase' });
        }
        item.click();
        const sheet = () => find('.sheet.rebase');
        if (!(await until(sheet))) return gaveUp({ stashed, before, error: 'the rebase plan did not open' });
        const rows = all('.sheet.rebase .step');
        const steps = rows.map((row) => text(find('.subject', row)));
        const dropping = steps.at(-1)!;
        all('.action', rows.at(-1)!)
          .find((button) => text(button) === 'Drop')!
          .click();
        await sleep(200);
        const summary = text(find('.sheet.rebase .summary'));
        all('.sheet.rebase button')
          .find((button) => text(button) === 'Start Rebase')!
          .click();
        const closed = Boolean(await until(() => !sheet(), 60));
        await sleep(1_500);
        // On a busy machine git may still be at it.
        await until(() => subjects().length !== before.length, 60);
        const after = subjects();
        return gaveUp({ stashed, before, steps, oldestFirst: steps[0] === target, dropping, summary, closed, after });
      },
    );
    if (seen.error !== undefined) {
      problems.push(`interactive rebase: ${seen.error}`);
      return seen;
    }
    const check = (condition: unknown, problem: string) => problems.unless(condition, problem);
    const { before = [], after = [], dropping } = seen;
    check(seen.oldestFirst, `the plan listed ${JSON.stringify(seen.steps)} , expected oldest first`);
    check(seen.closed, 'the rebase plan never closed, so the rebase did not run');
    check(!after.includes(dropping!), `the rebase kept "${dropping}", which the plan dropped`);
    check(
      after.length === before.length - 1,
      `history went from ${before.length} commits to ${after.length}, expected one fewer: ${JSON.stringify(after)}`,
    );
    return seen;
  },
};
