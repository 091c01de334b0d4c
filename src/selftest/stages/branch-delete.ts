import type { Stage } from '../selftest.ts';

/** Git refuses to delete a branch with work of its own, and the refusal offers to do it all the same. */
export const branchDelete: Stage = {
  needs: ['folder', 'clean'],
  async run({ evaluate, problems }) {
    const seen = await evaluate('branches: a refused delete offers Force Delete', async (hand) => {
      const { sleep, find, all, text } = hand;
      const until = <T>(check: () => T | Promise<T>, tries = 30) => hand.until(check, tries, 200);
      const isThere = async () =>
        (await tarvik.git.branches()).some(({ name, remote }) => name === 'unmerged' && !remote);
      if (!(await isThere())) return { error: 'the fixture has no unmerged branch to delete' };
      find('.remote .dismiss')?.click();
      await sleep(200);
      const widget = await until(() => find('.branch-widget .widget'));
      if (!widget) return { error: 'no branch widget' };
      widget.click();
      const entry = await until(() =>
        all('.branch-widget .entry').find((row) => text(find('.bname', row)) === 'unmerged'),
      );
      if (!entry) return { error: 'the branch list does not show the unmerged branch' };
      entry.click();
      const item = await until(() =>
        all('[role="menu"] .item').find((candidate) => text(find('.label', candidate)) === 'Delete'),
      );
      if (!item) return { error: 'the branch menu offers no Delete' };
      item.click();
      const force = await until(() => all('.remote .link').find((link) => text(link) === 'Force Delete'), 40);
      const deleteRefusal = text(find('.remote .what'));
      const deleteKeptAfterRefusal = await isThere();
      const closePopup = () => find('.branch-widget .scrim')?.click();
      if (!force) {
        closePopup();
        return { deleteRefusal, error: 'a refused delete did not offer Force Delete' };
      }
      force.click();
      const forceDeleted = Boolean(await until(async () => !(await isThere()), 40));
      closePopup();
      await sleep(200);
      return { deleteRefusal, deleteKeptAfterRefusal, forceDeleted, forceReportCleared: !find('.remote.failed') };
    });
    if (seen.error !== undefined) {
      problems.push(seen.error);
      return seen;
    }
    problems.unless(seen.deleteKeptAfterRefusal, 'a plain delete removed a branch git calls unmerged');
    problems.unless(seen.forceDeleted, 'Force Delete did not delete the unmerged branch');
    problems.unless(seen.forceReportCleared, 'the refusal stayed in the corner after Force Delete succeeded');
    return seen;
  },
};
