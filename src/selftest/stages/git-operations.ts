import type { Stage } from '../selftest.ts';

const GREETING = 'function greet(name) {\n\treturn "Hello again, " + name;\n}\n';

/** Everything is staged and taken back with the undo key, and a merge that stops is aborted from its banner. */
export const gitOperations: Stage = {
  needs: ['folder', 'clean'],
  async run({ evaluate, problems, folder }) {
    const seen = await evaluate(
      'selection, undo and the sequencer',
      async ({ sleep, until, find, all, text, press, show, action }, folder, greeting) => {
        const patient = <T>(check: () => T | Promise<T>) => until(check, 60);
        const { git } = tarvik;
        const status = async () => (await git.status())!;
        const showCommit = async () => {
          await show('Commit');
          await sleep(300);
          (await patient(() => find('.tw-action[title="Refresh status"]')))?.click();
          await sleep(400);
        };

        await git.abortOperation();
        const { staged } = await status();
        if (staged.length > 0) await git.unstage(staged.map(({ path }) => path));
        await tarvik.saveFile(`${folder}/app.js`, greeting);
        await showCommit();
        const link = () => find('.select-row .link');
        if (!(await patient(() => text(link()) === 'Select all')))
          return { error: 'the Commit view never offered Select all' };
        const before = await status();
        const diagnosis = {
          sidebarTitle: all('.side-slot .tw-title').map(text).join(' + '),
          rowsBefore: all('.commit-view .change').length,
          beforeStaged: before.staged.length,
          beforeUnstaged: before.unstaged.length,
          beforeConflicted: before.conflicted.length,
          beforeOperation: before.operation ?? null,
        };
        const selectLabel = text(link());
        link()!.click();
        const selected = Boolean(await patient(async () => (await status()).staged.length > 0));
        await sleep(300);
        const stagedCount = (await status()).staged.length;
        const unselectLabel = (await until(() => text(link()) === 'Unselect all', 12)) ? 'Unselect all' : null;

        await action('History Tool Window');
        const listed = () => all('.history .row .label').map(text);
        await patient(() => listed().length);
        const historyRows = listed();
        await show('Commit');
        await sleep(300);
        press({ code: 'KeyZ', key: 'z', primary: true });
        const undone = Boolean(await patient(async () => (await status()).staged.length === 0));
        const stagedAfterUndo = (await status()).staged.length;

        await git.stage(['app.js']);
        await git.commit('Park the working change', false);
        await git.merge('notes');
        await showCommit();
        const operation = (await status()).operation ?? null;
        const what = await until(() => find('.banner .what'), 12);
        const abort = () => all('.banner .actions button').find((button) => text(button) === 'Abort');
        (await until(abort, 12))?.click();
        const afterAbort = (await patient(async () => !(await status()).operation)) ? 'clean' : null;
        return {
          ...diagnosis,
          ...{ selectLabel, selected, stagedCount, unselectLabel, historyRows, undone, stagedAfterUndo },
          ...{ operation, bannerText: what && text(what), afterAbort },
        };
      },
      folder!,
      GREETING,
    );
    const check = (condition: unknown, problem: string) => problems.unless(condition, problem);
    if (seen.error !== undefined) problems.push(seen.error);
    check(seen.selectLabel === 'Select all', `the commit control reads "${seen.selectLabel}", expected "Select all"`);
    check(seen.selected && (seen.stagedCount ?? 0) >= 1, 'Select all staged nothing');
    check(
      seen.unselectLabel === 'Unselect all',
      `after selecting, the control reads "${seen.unselectLabel}", expected "Unselect all"`,
    );
    check(seen.undone && seen.stagedAfterUndo === 0, 'undo did not reverse the staging');
    check(
      seen.historyRows?.includes('Stage'),
      `the History panel listed ${JSON.stringify(seen.historyRows ?? [])}, expected a Stage entry`,
    );
    check(seen.operation === 'merge', `a conflicting merge left operation=${seen.operation}, expected "merge"`);
    check(seen.bannerText === 'Merge in progress', `the banner read ${seen.bannerText}, expected "Merge in progress"`);
    check(seen.afterAbort === 'clean', 'Abort did not end the merge');
    return {};
  },
};
