import type { Stage } from '../selftest.ts';

/** The commit window lists files flat or in their folders, and says what is not pushed yet. */
export const commitPanel: Stage = {
  needs: ['git', 'clean'],
  async run({ evaluate, problems }) {
    const seen = await evaluate('the commit panel: flat files, and what is unpushed', async (hand) => {
      const { sleep, find, all, text, show } = hand;
      if (!(await show('Commit'))) return { error: 'no Commit button on the stripe' };
      const changes = () => all('.side-slot .change');
      if (!(await hand.until(() => changes().length, 30, 200)))
        return { error: 'the Commit panel listed no changes at all' };
      const count = () => {
        const files = changes().filter((row) => !row.matches('.folder, .conflict'));
        return {
          folders: changes().filter((row) => row.matches('.folder')).length,
          withDirectory: files.filter((row) => find('.dir', row)).length,
        };
      };
      const flat = count();
      const isCut = (name: HTMLElement) => Math.round(name.scrollWidth - name.clientWidth) > 0;
      const commitNameOverflow = all('.side-slot .change .name').filter(isCut).length;
      const arrange = find('.side-slot .arrange');
      if (!arrange) return { error: 'the Commit panel offers no way to group the files' };
      arrange.click();
      await sleep(300);
      const grouped = count();
      find('.side-slot .arrange')?.click();
      await sleep(300);
      const outgoing = find('.side-slot .outgoing');
      return {
        commitFlatFolders: flat.folders,
        commitFlatWithDirectory: flat.withDirectory,
        commitNameOverflow,
        commitGroupedFolders: grouped.folders,
        commitGroupedWithDirectory: grouped.withDirectory,
        commitOutgoing: outgoing && text(outgoing).replace(/\s+/g, ' '),
        commitBackToFlat: count().folders,
      };
    });
    if (seen.error !== undefined) {
      problems.push(seen.error);
      return seen;
    }
    const check = (condition: unknown, problem: string) => problems.unless(condition, problem);
    const { commitOutgoing: outgoing, commitNameOverflow: cut } = seen;
    check(seen.commitFlatFolders === 0, `the Commit panel opened with folder rows in it: ${seen.commitFlatFolders}`);
    check(seen.commitFlatWithDirectory !== 0, 'no file in the flat list shows the directory it is in');
    check(cut === 0, `${cut} file names are truncated while the path beside them is not`);
    check(seen.commitGroupedFolders !== 0, 'grouping the files produced no folder rows');
    check(seen.commitGroupedWithDirectory === 0, 'a grouped file repeats the directory its folder row already shows');
    check(seen.commitBackToFlat === 0, 'the arrangement toggle does not go back');
    if (!outgoing) problems.push('the Commit panel says nothing about commits that are not pushed');
    else {
      const told = outgoing.includes('Not pushed') && outgoing.includes('Push');
      check(told, `the outgoing section reads "${outgoing}"`);
    }
    return seen;
  },
};
