import type { Stage } from '../selftest.ts';

/** A task of the project's tools runs, and its output shows without anybody opening the log. */
export const runTask: Stage = {
  needs: [],
  async run({ evaluate, problems }) {
    const seen = await evaluate('running a task', async ({ sleep, until, find, all, text, show, action }) => {
      await action('Show Tasks');
      const task = await until(() => all('.task').find((row) => text(find('.cmd', row)) === 'npm run build'), 120);
      if (!task) return { found: false, names: all('.task .name').map(text) };
      find('.run', task)?.click();
      await sleep(400);
      const output = () => find('.console .xterm-rows')?.textContent?.replaceAll('\u00a0', ' ') ?? null;
      await until(() => output()?.includes('[exited with code'), 200);
      const taskConsole = output()?.slice(0, 600) ?? null;
      const consoleShown = find('.stripe-button[title="Ledgra"]')?.getAttribute('aria-pressed') === 'true';
      await show('Project');
      await sleep(300);
      return { found: true, consoleShown, taskConsole };
    });
    const { taskConsole: output } = seen;
    if (seen.found !== true) {
      problems.push(`the fixture's npm task never reached the task list: ${JSON.stringify(seen.names)}`);
      return seen;
    }
    problems.unless(seen.consoleShown, 'running a task did not bring its console to the front');
    if (typeof output !== 'string') {
      problems.push('a task ran and its console stayed empty: no output reached the panel');
      return seen;
    }
    problems.unless(output.includes('npm run build'), `the console never said what it was running: ${output}`);
    problems.unless(output.includes('> true'), `the program's own output never reached the panel: ${output}`);
    problems.unless(output.includes('[exited with code 0]'), `the task did not finish cleanly: ${output}`);
    return seen;
  },
};

/** What a build complains of is counted in the status bar and underlined in its file, once for each run. */
export const buildProblems: Stage = {
  needs: [],
  async run({ evaluate, problems }) {
    const seen = await evaluate(
      'a build that complains, and the mark it leaves',
      async ({ sleep, until, find, all, text, show, action }) => {
        await action('Show Tasks');
        const check = () => all('.task').find((row) => text(find('.cmd', row)) === 'npm run check');
        const task = await until(check, 60);
        if (!task) return { error: 'the fixture task that prints a diagnostic was not listed' };
        find('.run', task)?.click();
        const consoleSaw = Boolean(await until(() => text(find('.console .xterm-rows')).includes('E0425'), 80));
        const count = () => find('[data-build-problems]')?.dataset.buildProblems ?? null;
        const statusCount = await until(count, 60);
        await show('Project');
        const row = await until(() => all('.row').find((candidate) => text(find('.name', candidate)) === 'lib.rs'), 60);
        if (!row) return { error: 'lib.rs is not in the tree' };
        row.click();
        await until(() => find('.editor-slot'), 20);
        const underlines = () => all('.editor-slot .squiggly-error').length;
        const squiggle = Boolean(await until(() => underlines() > 0));
        const overview = underlines();
        find('.run', check() ?? task)?.click();
        await sleep(2_500);
        return { consoleSaw, statusCount, squiggle, overview, afterSecondRun: await until(count, 120) };
      },
    );
    if (seen.error !== undefined) {
      problems.push(seen.error);
      return seen;
    }
    problems.unless(
      seen.statusCount === '1 error',
      `the build's diagnostic did not reach the status bar: ${seen.statusCount}`,
    );
    problems.unless(seen.squiggle, 'the build marked nothing in the editor');
    problems.unless(
      seen.afterSecondRun === '1 error',
      `running the build again did not supersede its last diagnostics: ${seen.afterSecondRun}`,
    );
    return seen;
  },
};
