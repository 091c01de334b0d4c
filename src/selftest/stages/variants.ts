import type { Stage } from '../selftest.ts';

const VARIANTS = ['freeDebug', 'freeRelease', 'paidDebug', 'paidRelease'];
const CHOSEN = 'paidRelease';

/** A build variant is chosen in the toolbar, and the project's tasks follow it. */
export const variants: Stage = {
  needs: ['folder', 'clean'],
  async run({ evaluate, problems }) {
    const seen = await evaluate(
      'build variants',
      async ({ sleep, until, find, all, text, show, action }, wanted) => {
        const widget = await until(() => find('.variant-menu .widget'));
        if (!widget) return { present: false, enumerated: (await tarvik.getVariants()).length };
        widget.click();
        const rows = () => all('.variant-menu .popup .row');
        if (!(await until(() => rows().length > 0))) return { error: 'the variant menu opened with nothing in it' };
        const nameOf = (row: Element) => text(find('.label', row));
        const names = rows()
          .map(nameOf)
          .filter((name) => name && name !== 'Reread build files');
        const row = rows().find((candidate) => nameOf(candidate) === wanted);
        if (!row) return { error: `the variant menu did not offer ${wanted}`, names };
        row.click();
        const named = Boolean(await until(() => text(find('.variant-menu .widget-label')) === wanted));
        await action('Show Tasks');
        const assemble = `assemble${wanted[0]!.toUpperCase()}${wanted.slice(1)}`;
        const task = await until(() =>
          all('.task .cmd')
            .map(text)
            .find((command) => command.includes(assemble)),
        );
        await show('Project');
        await sleep(400);
        return { present: true, names, named, task };
      },
      CHOSEN,
    );
    if (seen.error) problems.push(seen.error);
    problems.unless(
      seen.present !== false,
      `the fixture declares build variants but the picker never appeared (${seen.enumerated} enumerated)`,
    );
    if (seen.present) {
      problems.unless(
        VARIANTS.every((name) => seen.names?.includes(name)),
        `the variant picker did not offer the fixture's flavours: ${JSON.stringify(seen.names)}`,
      );
      problems.unless(seen.named, 'choosing a variant did not change what the toolbar widget names');
      problems.unless(typeof seen.task === 'string', 'the chosen variant did not reach the task list');
    }
    return seen;
  },
};
