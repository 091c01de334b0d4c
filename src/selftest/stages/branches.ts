import type { Stage } from '../selftest.ts';

/** Branches stand in their folders, git reports in the corner, and the console leaves the shells where they are. */
export const branches: Stage = {
  needs: ['folder', 'clean'],
  async run({ evaluate, problems }) {
    const seen = await evaluate('grouped branches, grouped commit, pinned console', async (hand) => {
      const { sleep, find, all, text, show } = hand;
      const until = <T>(check: () => T, tries = 40) => hand.until(check, tries, 200);
      const widget = await until(() => find('.branch-widget .widget'));
      if (!widget) return { error: 'no branch widget' };
      const room = {
        searchWidth: Math.round(find('header.toolbar .search')?.getBoundingClientRect().width ?? 0),
        branchRoom: Math.round(parseFloat(getComputedStyle(widget).maxWidth)),
      };

      const inMenu = (selector: string) => all(`.branch-widget .menu ${selector}`);
      const entries = () => inMenu('.entry').length;
      widget.click();
      await until(entries);
      const listed = {
        folders: inMenu('.folder .fname').map(text),
        leaves: inMenu('.entry .bname').map(text),
        nested: inMenu('.entry.nested').length,
        entriesBefore: entries(),
        collapsedFolder: text(inMenu('.folder .fname')[0]),
        collapsedFolderHeld: Number(text(inMenu('.folder .fcount')[0])),
      };
      inMenu('.folder')[0]?.click();
      await sleep(250);
      const collapsedBy = listed.entriesBefore - entries();
      inMenu('.folder')[0]?.click();
      await sleep(200);
      const reopenedTo = entries();

      const pull = inMenu('.menu-actions button').find((button) => text(button) === 'Pull');
      pull?.click();
      const branchShowedProgress = Boolean(await until(() => find('.branch-widget .spinner'), 20));
      const branchProgressText = text(find('.branch-widget .name.working'));
      const report = await until(() => find('.remote .dismiss') && find('.remote'), 60);
      const remote = {
        pullOffered: pull !== undefined,
        branchShowedProgress,
        branchProgressText,
        remoteReported: report !== null,
        remoteText: text(report),
        remoteFailed: report?.classList.contains('failed') ?? false,
        remotePassesClicks: report && getComputedStyle(report).pointerEvents === 'none',
      };
      find('.remote .dismiss')?.click();
      await sleep(300);
      const remoteDismissed = !find('.remote');

      const tree = find('.tree-root');
      const marked = () => tree?.hasAttribute('data-scrolling') ?? null;
      const barBeforeScroll = marked();
      tree?.dispatchEvent(new Event('scroll'));
      await sleep(60);
      const barWhileScrolling = marked();
      await sleep(1_200);
      const scrollbar = { barBeforeScroll, barWhileScrolling, barAfterQuiet: marked() };

      const shellOpened = await hand.shell();
      await show('Ledgra');
      await sleep(600);
      return {
        ...room,
        ...listed,
        ...{ collapsedBy, reopenedTo },
        ...remote,
        remoteDismissed,
        ...scrollbar,
        shellOpened,
        runConsoleShown: find('.bottom-slot .log .console') !== null,
        shellStillShown: find('[data-pane-group] .terminal') !== null,
        terminalStripeGone: !find('.stripe-button[title="Terminal"]'),
      };
    });
    if (seen.error !== undefined) {
      problems.push(seen.error);
      return seen;
    }
    const check = (condition: unknown, problem: string) => problems.unless(condition, problem);
    const { folders, leaves, branchProgressText, remoteText } = seen;
    const [allFolders, allLeaves] = [JSON.stringify(folders), JSON.stringify(leaves)];
    check(
      seen.searchWidth > 0 && seen.searchWidth <= 300,
      `the toolbar search is ${seen.searchWidth}px wide, and it is capped at 300`,
    );
    check(seen.branchRoom === 260, `the branch widget may grow to ${seen.branchRoom}px, expected 260`);
    for (const folder of ['feat', 'fix'])
      check(folders.includes(folder), `branches are not grouped under ${folder}: ${allFolders}`);
    for (const leaf of ['login', 'signup', 'crash-on-open'])
      check(leaves.includes(leaf), `a grouped branch is not shown by its leaf name: ${allLeaves}`);
    check(leaves.includes('main'), `an unprefixed branch went missing: ${allLeaves}`);
    check(seen.nested >= 3, 'grouped branches are not indented under their folder');
    check(
      seen.collapsedBy === seen.collapsedFolderHeld,
      `collapsing ${seen.collapsedFolder} hid ${seen.collapsedBy} branches, and it holds ${seen.collapsedFolderHeld}`,
    );
    check(
      seen.reopenedTo === seen.entriesBefore,
      `reopening the folder restored ${seen.reopenedTo} branches, and there were ${seen.entriesBefore} before it was collapsed`,
    );
    check(seen.pullOffered, 'the branch popup no longer offers Pull');
    check(seen.branchShowedProgress, 'the branch widget said nothing while a remote command ran');
    check(branchProgressText.startsWith('Pulling'), `the branch widget showed "${branchProgressText}" while pulling`);
    check(seen.remoteReported, 'a remote command finished without reporting anything');
    check(seen.remoteFailed, `a pull with no remote was not reported as a failure: "${remoteText}"`);
    check(
      !remoteText.includes('git pull <remote>') && remoteText.length <= 140,
      `git's own wall of prose reached the corner: "${remoteText}"`,
    );
    check(seen.remotePassesClicks, 'the corner report swallows clicks meant for the window');
    check(seen.remoteDismissed, 'the corner report could not be dismissed');
    check(seen.barBeforeScroll === false, 'a scrollbar was marked visible before anything scrolled');
    check(seen.barWhileScrolling, 'scrolling did not bring the scrollbar back');
    check(seen.barAfterQuiet === false, 'the scrollbar stayed up after the scrolling stopped');
    check(seen.shellOpened, 'a shell could not be opened in a pane');
    check(seen.runConsoleShown, 'the Run tool window did not show the build console');
    check(seen.shellStillShown, 'opening the build console took the shell off the screen');
    check(seen.terminalStripeGone, 'the tool stripe still offers a Terminal tool window');
    return seen;
  },
};
