import type { Stage } from '../selftest.ts';

/** A changed file goes back to its last commit, on disk, in its tab and in the commit window. */
export const rollback: Stage = {
  needs: [],
  async run({ evaluate, problems, folder }) {
    const seen = await evaluate(
      'rolling a change back',
      async ({ sleep, until, find, all, text, rightClick, show }, folder) => {
        const name = 'notes.md';
        const path = `${folder}/${name}`;
        const read = async () => (await tarvik.readFile(path)).content;
        const called = (selector: string) => () => all(selector).find((row) => text(find('.name', row)) === name);
        const committed = await read();
        const edited = (await tarvik.saveFile(path, `${committed}ROLLBACK-ME\n`)).ok;
        await show('Project');
        const row = await until(called('.tree-root .row'), 60);
        if (!row) return { error: 'notes.md is not in the tree' };
        row.click();
        await sleep(600);
        await show('Commit');
        const change = await until(called('.change'), 60);
        if (!change) return { error: 'the edit never reached the commit window' };
        rightClick(change, 40, 8);
        const items = () => all('.menu[role="menu"] button');
        if (!(await until(() => items().length, 20))) return { error: 'no context menu opened on a changed file' };
        const menuItems = items().map(text);
        const back = items().find((item) => text(item).startsWith('Rollback'));
        if (!back) return { error: 'the menu offered no Rollback' };
        back.click();
        const restored = Boolean(await until(async () => (await read()) === committed, 60));
        const isReloaded = () => {
          const tab = called('.tab')();
          return tab && !find('.mark.unsaved', tab);
        };
        const tabReloaded = Boolean(await until(isReloaded, 20));
        const goneFromCommit = Boolean(await until(() => !called('.change')(), 20));
        return { edited, menuItems, restored, tabReloaded, goneFromCommit };
      },
      folder!,
    );
    if (seen.error !== undefined) {
      problems.push(seen.error);
      return seen;
    }
    const check = (condition: unknown, problem: string) => problems.unless(condition, problem);
    check(seen.edited, 'the rollback stage could not make a change to roll back');
    check(
      seen.menuItems?.some((item) => item.startsWith('Commit File')),
      `a changed file's menu is missing Commit: ${JSON.stringify(seen.menuItems)}`,
    );
    check(seen.restored, 'rollback did not put the file back the way it was committed');
    check(seen.tabReloaded, 'the editor kept showing text the rolled-back file no longer has');
    check(seen.goneFromCommit, 'the rolled-back file is still listed as changed');
    return seen;
  },
};
