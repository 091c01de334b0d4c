import type { Stage } from '../selftest.ts';

/** The branch menu opens what two branches lack of each other, and the way back to the log. */
export const comparing: Stage = {
  needs: [],
  async run({ evaluate, problems }) {
    const seen = await evaluate(
      'comparing two branches',
      async ({ sleep, until, find, all, text, press, rightClick }) => {
        const folded = (element: Element | null) => text(element).replace(/\s+/g, ' ');
        const widget = await until(() => find('.branch-widget .widget'));
        if (!widget) return { error: 'no branch widget' };
        widget.click();
        await sleep(400);
        const names = () => all('.branch-widget .bname');
        const feature = await until(() => names().find((name) => text(name) === 'feature'), 20);
        if (!feature) return { error: 'the fixture branch is not listed', branches: names().map(text) };
        rightClick(feature, 4, 4);
        const items = () => all('.menu[role="menu"]:not(.branch-popup) button');
        if (!(await until(() => items().length, 20))) return { error: 'no branch menu' };
        const compare = items().find((item) => text(item).startsWith('Compare with feature'));
        if (!compare) {
          press({ code: 'Escape', key: 'Escape' });
          return { error: 'no Compare entry' };
        }
        compare.click();
        const head = await until(() => find('.compare-head'));
        if (!head) return { error: 'the comparison never opened' };
        const opened = {
          heading: folded(head),
          sections: all('.log .list h4').map(folded),
          rows: all('.log .list .commit').length,
        };
        find('.link', head)?.click();
        await sleep(500);
        return { ...opened, closed: Boolean(await until(() => !find('.compare-head'), 20)) };
      },
    );
    if (seen.error !== undefined) {
      problems.push(`branch compare: ${seen.error}`);
      return seen;
    }
    const { sections = [], rows = 0 } = seen;
    const [here = '', there = ''] = sections;
    const listed = JSON.stringify(sections);
    if (sections.length !== 2) problems.push(`comparing showed ${listed}, expected both directions`);
    else {
      const readsRight = here.includes('not here') && there.includes('not on feature');
      problems.unless(readsRight, `the two directions read wrong: ${listed}`);
    }
    problems.unless(rows >= 2, `the comparison listed ${rows} commits, expected at least one in each direction`);
    problems.unless(seen.closed, 'the comparison could not be closed again');
    return seen;
  },
};
