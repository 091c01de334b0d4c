import type { Hand } from '../hand.ts';
import type { Stage } from '../selftest.ts';

const CHOICES = ['No agent', 'Claude Code', 'Codex'];
const BRANCHES = ['feature', 'notes', 'feat/login', 'feat/signup', 'fix/crash-on-open'];

/** A worktree on a branch that git already has, picked from the list of the dialog. */
export const branchWorktree: Stage = {
  needs: ['folder', 'clean'],
  async run({ evaluate, problems }) {
    const seen = await evaluate('worktrees: a worktree for a branch that exists', async (hand) => {
      const { sleep, find, all, text, type } = hand;
      const until = <T>(check: () => T | Promise<T>, tries = 25) => hand.until(check, tries, 200);
      if (!(await hand.show('Workspaces'))) return { error: 'no Workspaces button on the stripe' };
      if (!(await until(() => hand.rows().length))) return { error: 'the Worktrees panel listed nothing at all' };

      const openForm = async () => {
        (await until(() => find('.side-slot .new-worktree.live')))?.click();
        (await until(() => find('.dialog.create .mode[data-mode="existing"]')))?.click();
        return until(() => find('#worktree-search'));
      };
      const offered = () => all('.dialog.create .match-name').map(text);
      const listed = async () => (await tarvik.worktrees.list()).find((row) => row.branch === 'feat/login');

      const search = await openForm();
      if (!search) return { error: 'the panel does not offer a way to start a worktree' };
      await until(() => offered().length);
      const branchWorktreeOffered = offered();
      if (branchWorktreeOffered.length === 0) return { error: 'the create form offered no branches at all' };
      type(search, 'feat/');
      await sleep(250);
      const branchWorktreeNarrowed = offered();
      const match = all('.dialog.create .match').find((one) => text(one).includes('feat/login'));
      if (!match) return { error: 'searching for feat/ did not offer feat/login' };
      match.click();
      await sleep(100);
      const create = find('.dialog.create .primary') as HTMLButtonElement | null;
      if (!create || create.disabled) return { error: 'picking a branch did not enable Create' };
      create.click();
      if (!(await until(() => hand.rowFor('feat/login'), 40))) {
        return { error: 'picking a branch did not open a worktree on it' };
      }
      await until(hand.panelIsSettled, 60);
      await sleep(400);
      const made = await listed();

      const again = await openForm();
      const branchWorktreeStillOffered = again && offered();
      all('.dialog.create .actions button')
        .find((button) => text(button) === 'Cancel')
        ?.click();
      const second = await tarvik.worktrees.create({ branch: 'feat/login', create: false, setup: false });

      const row = await until(() => hand.rowFor('feat/login'));
      await hand.leaveWorktree();
      const old = await listed();
      if (row && old) await tarvik.worktrees.remove(old.path, true);
      const branchWorktreeCleared = Boolean(await until(async () => !(await listed()), 40));
      await sleep(400);
      return {
        branchWorktreeOffered,
        branchWorktreeNarrowed,
        branchWorktreeOpened: made !== undefined,
        branchWorktreeChecked: Boolean(made?.summary),
        branchWorktreeConflicted: made?.summary?.conflicted ?? null,
        branchWorktreeBranch: made?.branch ?? null,
        branchWorktreeMain: made?.main ?? null,
        branchWorktreeStillOffered,
        branchWorktreeSecondRefused: !second.ok,
        branchWorktreeCleared,
      };
    });
    if (seen.error !== undefined) {
      problems.push(seen.error);
      return seen;
    }
    const check = (condition: unknown, problem: string) => problems.unless(condition, problem);
    const { branchWorktreeOffered: offered, branchWorktreeNarrowed: narrowed } = seen;
    for (const branch of BRANCHES) {
      check(offered.includes(branch), `the worktree form does not offer ${branch}: ${JSON.stringify(offered)}`);
    }
    check(!offered.includes('main'), 'the worktree form offers the branch the repository is already on');
    check(
      narrowed.length === 2 && narrowed.every((name) => name.startsWith('feat/')),
      `searching for feat/ left ${JSON.stringify(narrowed)}, expected the two feat branches`,
    );
    check(
      seen.branchWorktreeOpened && seen.branchWorktreeBranch === 'feat/login',
      'picking an existing branch did not produce a worktree on that branch',
    );
    check(!seen.branchWorktreeMain, 'the worktree for an existing branch was reported as the repository itself');
    check(seen.branchWorktreeChecked, 'the worktree for an existing branch is not a checkout git knows about');
    check(
      seen.branchWorktreeConflicted === 0,
      `a fresh worktree came up holding conflicts: ${seen.branchWorktreeConflicted}`,
    );
    check(
      !seen.branchWorktreeStillOffered?.includes('feat/login'),
      'a branch that is live in a worktree is still offered for a second one',
    );
    check(seen.branchWorktreeSecondRefused, 'git allowed the same branch to be checked out in two worktrees at once');
    check(seen.branchWorktreeCleared, 'the worktree for an existing branch could not be discarded again');
    return seen;
  },
};

/** A worktree that an agent names from a description, also when it will not, and when Create is in a hurry. */
export const describedWorktree: Stage = {
  needs: ['folder', 'clean'],
  async run({ evaluate, problems }) {
    const seen = await evaluate('worktrees: a worktree named from a description', async (hand) => {
      const { sleep, find, all, text, type } = hand;
      const until = <T>(check: () => T | Promise<T>, tries = 25) => hand.until(check, tries, 200);
      if (!(await hand.show('Workspaces'))) return { error: 'no Workspaces button on the stripe' };
      const button = await until(() => find('.side-slot .new-worktree.live'));
      if (!button) return { error: 'the panel does not offer a way to start a worktree' };
      button.click();
      const describe = async () => {
        const tab = await until(() => find('.dialog.create .mode[data-mode="describe"]'));
        tab?.click();
        return tab && until(() => find('#worktree-description'));
      };
      if (!(await until(() => find('.dialog.create .mode[data-mode="describe"]')))) {
        return { error: 'the New worktree dialog has no Describe tab' };
      }
      const field = await describe();
      if (!field) return { error: 'Describe shows no field for what the work is' };
      // The tab hands the keyboard on once it has been clicked.
      await until(() => document.activeElement === field, 5);
      const describeFocused = document.activeElement === field;
      const asked = ['worktree-name', 'worktree-label', 'worktree-task'].map((id) => `#${id}`);
      const describeAsked = asked.filter((selector) => find(selector));
      const describeBased = find('#worktree-base') !== null;

      type(field, 'smoke-fail on purpose');
      const failed = await until(() => find('[data-naming-failed]'));
      const describeFailedText = failed && text(failed).replace(/\s+/g, ' ');
      const create = () => find('.dialog.create .primary') as HTMLButtonElement | null;
      const describeFailedCreateOff = create()?.disabled ?? null;
      all('[data-naming-failed] button')
        .find((one) => text(one) === 'Name it yourself')
        ?.click();
      await sleep(150);
      const describeByHandMode = find('.dialog.create .mode.on')?.dataset.mode ?? null;
      const describeByHandTask = (find('#worktree-task') as HTMLTextAreaElement | null)?.value ?? null;

      const back = await describe();
      if (!back) return { error: 'Describe did not come back after naming by hand' };
      type(back, 'Retry the login when it times out');
      await new Promise((resolve) => setTimeout(resolve, 50));
      create()?.click();
      await new Promise((resolve) => setTimeout(resolve, 30));
      const describeWaitedText = text(create()) || null;
      const describeClosed = Boolean(await until(() => !find('.dialog.create')));
      const listed = async () => (await tarvik.worktrees.list()).find((row) => row.branch === 'smoke/retry-the-login');
      const made = await until(listed, 40);
      const describeLabel = made && (await until(async () => (await listed())?.label));
      if (made) {
        // The window is still on its way there.
        await until(async () => (await listed())?.active, 40);
        await sleep(800);
        await hand.leaveWorktree();
        await tarvik.worktrees.remove(made.path, true);
      }
      const describeCleared = Boolean(await until(async () => !(await listed()), 40));
      await sleep(400);
      return {
        describeFocused,
        describeAsked,
        describeBased,
        describeFailedText,
        describeFailedCreateOff,
        describeByHandMode,
        describeByHandTask,
        describeWaitedText,
        describeClosed,
        describeMade: made !== null,
        describeLabel,
        describeCleared,
      };
    });
    if (seen.error !== undefined) {
      problems.push(seen.error);
      return seen;
    }
    const check = (condition: unknown, problem: string) => problems.unless(condition, problem);
    check(seen.describeFocused, 'Describe did not put the caret in the description');
    check(
      seen.describeAsked.length === 0 && seen.describeBased,
      `Describe asks for more than the work and where it starts: ${JSON.stringify(seen.describeAsked)}`,
    );
    check(
      seen.describeFailedText === 'Stand-in refused. Name it yourself' && seen.describeFailedCreateOff,
      `a naming that failed was not said, or Create stayed on: ${seen.describeFailedText}`,
    );
    check(
      seen.describeByHandMode === 'new' && seen.describeByHandTask === 'smoke-fail on purpose',
      `Name it yourself did not move the work to New branch as its task: ${seen.describeByHandMode}, ${seen.describeByHandTask}`,
    );
    check(
      seen.describeWaitedText === 'Naming…',
      `Create before the name did not wait for it: ${seen.describeWaitedText}`,
    );
    check(
      seen.describeClosed && seen.describeMade,
      'Create on Describe did not make a worktree on the branch the agent named',
    );
    check(seen.describeLabel === 'Stand-in name', `the worktree did not take the agent's name: ${seen.describeLabel}`);
    check(seen.describeCleared, 'the described worktree could not be discarded again');
    return seen;
  },
};

/** A worktree from its name to its end: made without an agent, looked into, and discarded from its own menu. */
export const worktreeWork: Stage = {
  needs: ['folder', 'clean'],
  async run({ evaluate, problems }) {
    const seen = await evaluate('worktrees: create, open, discard', workOnWorktree);
    if (seen.error !== undefined) {
      problems.push(seen.error);
      return seen;
    }
    const check = (condition: unknown, problem: string) => problems.unless(condition, problem);
    const shells = { before: seen.worktreeShellsBefore, after: seen.worktreeShellsAfterCreate };
    const { worktreeTaskIdsBefore: before, worktreeTaskIdsInTree: inWorktree } = seen;
    check(
      seen.worktreeAgentId === 'claude',
      `a project that has configured nothing has no default agent: ${JSON.stringify(seen.worktreeAgentId)}`,
    );
    const choices = seen.worktreeAgentChoices;
    for (const choice of CHOICES) {
      check(choices.includes(choice), `the agent menu does not offer ${choice}: ${JSON.stringify(choices)}`);
    }
    check(
      seen.worktreeAgentDefault.includes('Claude Code'),
      `a new worktree does not start from the project default agent: ${JSON.stringify(seen.worktreeAgentDefault)}`,
    );
    check(
      shells.after <= shells.before + 1,
      `a worktree created with no agent opened more than its own shell: ${JSON.stringify(shells)}`,
    );
    check(
      seen.worktreeShellsAfterOpen > shells.before,
      `selecting a worktree did not attach a terminal to it: ${JSON.stringify({
        afterCreate: shells.after,
        afterOpen: seen.worktreeShellsAfterOpen,
      })}`,
    );
    check(
      seen.worktreeCountBefore === 1,
      `a repository with no worktrees listed ${seen.worktreeCountBefore} worktrees, expected only itself`,
    );
    check(seen.worktreeCountAfterCreate === 2, 'creating a worktree did not add a row to the panel');
    check(
      seen.worktreeFiles.includes('app.js'),
      `the new worktree does not hold the project: ${JSON.stringify(seen.worktreeFiles)}`,
    );
    check(seen.worktreeOpened, 'creating a worktree did not move the workspace to it');
    check(
      seen.worktreeProjectLabel && seen.worktreeProjectLabel !== 'smoke-worktree',
      `opening a worktree renamed the project in the toolbar: ${JSON.stringify(seen.worktreeProjectLabel)}`,
    );
    if (before.length === 0 || inWorktree.length === 0) {
      problems.push('no tasks were detected, so worktree-scoped task ids proved nothing');
    } else {
      check(
        !before.some((id) => inWorktree.includes(id)),
        `two worktrees share a task id, so one worktree building would refuse the other: ${JSON.stringify({ before, inWorktree })}`,
      );
    }
    check(seen.worktreeDiscarded, 'discarding a worktree left its row in the panel');
    check(seen.worktreeCountAfterDiscard === 1, 'the discarded worktree is still listed');
    check(seen.branchWorktreeKept, 'discarding a worktree deleted its branch, taking the commits with it');
    check(
      seen.worktreeActiveAfter === seen.worktreeMainPath,
      `discarding the open worktree left the workspace pointed at ${seen.worktreeActiveAfter}`,
    );
    return seen;
  },
};

async function workOnWorktree(hand: Hand) {
  const { sleep, find, all, text, type } = hand;
  const until = <T>(check: () => T | Promise<T>, tries = 25) => hand.until(check, tries, 200);
  const listed = () => tarvik.worktrees.list();
  const ours = async () => (await listed()).find((row) => row.branch === 'smoke-worktree');
  const countShells = async () => (await tarvik.terminal.list()).length;
  const taskIds = async () => {
    await until(async () => (await tarvik.getTasks()).length > 0);
    return (await tarvik.getTasks()).map((task) => task.id);
  };

  if (!(await hand.show('Workspaces'))) return { error: 'no Workspaces button on the stripe' };
  if (!(await until(() => hand.rows().length))) return { error: 'the Worktrees panel listed nothing at all' };
  await until(() => hand.rows().length === 1, 90);
  const worktreeCountBefore = hand.rows().length;
  const worktreeTaskIdsBefore = await taskIds();
  const worktreeAgentId = (await tarvik.worktrees.config()).agent;
  const worktreeShellsBefore = await countShells();

  const button = await until(() => find('.side-slot .new-worktree.live'));
  if (!button) return { error: 'the panel does not offer New worktree' };
  button.click();
  const field = await until(() => find('.dialog.create .field'));
  if (!field) return { error: 'no branch field appeared' };
  type(field, 'smoke-worktree');
  await sleep(200);
  // Until git has done with a worktree that is just being removed, nothing can be chosen.
  const widget = await until(() => find('.dialog.create .agent-menu .widget:enabled'), 90);
  if (!widget) return { error: 'the create form offers no agent choice' };
  const worktreeAgentDefault = text(widget);
  widget.click();
  const choices = () => all('.agent-menu .popup .row');
  const isOpen = () => until(() => choices().length);
  // Again, as a person does whose click did nothing.
  if (!(await isOpen())) widget.click();
  if (!(await isOpen())) return { error: 'the agent menu did not open' };
  const labelOf = (row: HTMLElement) => text(find('.label', row));
  const worktreeAgentChoices = choices().map(labelOf);
  const none = choices().find((row) => labelOf(row) === 'No agent');
  if (!none) return { error: 'the agent menu does not offer no agent' };
  none.click();
  await sleep(200);
  const create = find('.dialog.create .primary');
  if (!create) return { error: 'the create form has no confirm button' };
  create.click();
  if (!(await until(() => hand.rowFor('smoke-worktree')))) return { error: 'the worktree never appeared in the panel' };
  const worktreeCountAfterCreate = hand.rows().length;
  const made = await ours();
  const worktreeOpened = Boolean(await until(async () => (await ours())?.active, 60));
  await until(hand.panelIsSettled, 40);
  await until(async () => (await countShells()) > worktreeShellsBefore);
  await sleep(600);
  const shells = await countShells();
  const worktreeTaskIdsInTree = await taskIds();

  await hand.show('Workspaces');
  const worktreeProjectLabel = text(await until(() => find('.workspace.current .head-name')));
  const worktreeFiles = made ? (await tarvik.listDirectory(made.path)).map((entry) => entry.name) : [];

  const row = await until(() => hand.rowFor('smoke-worktree'));
  if (!row) return { error: 'the worktree vanished before it could be discarded' };
  const more = find('.row-more[aria-label^="More for"]', row);
  if (!more) return { error: 'a worktree row offers no menu' };
  more.click();
  const entry = await hand.until(
    () => all('.menu button').find((item) => text(item).startsWith('Remove Worktree')),
    20,
    200,
  );
  if (!entry) return { error: 'the row menu does not offer to remove the worktree' };
  entry.click();
  const worktreeDiscarded = Boolean(await until(async () => !(await ours()), 40));
  await until(() => hand.rows().length === 1, 40);
  const worktreeCountAfterDiscard = hand.rows().length;
  await sleep(400);
  const after = await listed();
  return {
    worktreeAgentId,
    worktreeAgentDefault,
    worktreeAgentChoices,
    worktreeShellsBefore,
    worktreeShellsAfterCreate: shells,
    worktreeShellsAfterOpen: shells,
    worktreeCountBefore,
    worktreeCountAfterCreate,
    worktreeCountAfterDiscard,
    worktreeFiles,
    worktreeOpened,
    worktreeProjectLabel,
    worktreeTaskIdsBefore,
    worktreeTaskIdsInTree,
    worktreeDiscarded,
    branchWorktreeKept: (await tarvik.git.branches()).some((branch) => branch.name === 'smoke-worktree'),
    worktreeActiveAfter: after.find((one) => one.active)?.path ?? null,
    worktreeMainPath: after.find((one) => one.main)?.path ?? null,
  };
}
