import type { Stage } from '../selftest.ts';

const NAME = 'Smoke name';

/** A name that a person gives a checkout stands in for its branch, and the branch comes back. */
export const worktreeNaming: Stage = {
  needs: ['folder', 'clean'],
  async run({ evaluate, problems }) {
    const seen = await evaluate(
      'worktrees: a name stands in for the branch',
      async (hand, given) => {
        const { find, text, show, press, type, menuOn } = hand;
        const until = <T>(check: () => T | Promise<T>) => hand.until(check, 30, 200);
        if (!(await show('Workspaces'))) return { error: 'no Workspaces button on the stripe' };
        const row = () => find('.side-slot .worktree[data-main="true"]');
        if (!(await until(row))) return { error: 'the Worktrees panel has no row for the repository' };
        const name = () => text(find('.name', row()!));
        const main = async () => (await tarvik.worktrees.list()).find((listed) => listed.main);

        const worktreeNameShownBefore = name();
        if (!(await menuOn(row()!, 'Rename…'))) return { error: 'the row menu offers no Rename' };
        const field = await until(() => find('#prompt-field'));
        if (!field) return { error: 'Rename did not ask for a name' };
        type(field, given);
        press({ code: 'Enter', key: 'Enter' }, field);
        const worktreeNamed = Boolean(await until(() => text(find('.name', row()!)?.firstElementChild) === given));
        const listed = await main();
        const renamed = {
          worktreeNamed,
          worktreeNameAside: text(find('.name .aside', row()!)),
          worktreeNameTitle: find('.open', row()!)?.title.split('\n')[0] ?? '',
          worktreeNamePersisted: listed?.label ?? null,
          worktreeNameGitBranch: listed?.branch ?? null,
        };
        const offered = await menuOn(row()!, 'Show Branch Name');
        const worktreeNameCleared = offered && Boolean(await until(() => name() === worktreeNameShownBefore));
        return { ...renamed, worktreeNameCleared, worktreeNameShownBefore };
      },
      NAME,
    );
    if (seen.error !== undefined) {
      problems.push(seen.error);
      return seen;
    }
    const check = (condition: unknown, problem: string) => problems.unless(condition, problem);
    const title = seen.worktreeNameGitBranch ?? 'Detached HEAD';
    check(seen.worktreeNamed, 'renaming a worktree through the dialog did not change its row');
    check(seen.worktreeNamePersisted === NAME, `the name was not saved: ${JSON.stringify(seen.worktreeNamePersisted)}`);
    check(
      seen.worktreeNameAside === String(seen.worktreeNameShownBefore).split('/').at(-1),
      `a named row does not carry its branch: ${JSON.stringify(seen.worktreeNameAside)}`,
    );
    check(
      seen.worktreeNameTitle === title,
      `a named row's tooltip does not lead with ${title}: ${JSON.stringify(seen.worktreeNameTitle)}`,
    );
    check(seen.worktreeNameCleared, 'Show Branch Name did not put the branch back');
    return seen;
  },
};
