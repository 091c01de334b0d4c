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

      await show('Git');
      await sleep(500);
      const commits = all('.log .list .commit');
      const sofar = { ...room, ...listed, collapsedBy, reopenedTo, ...remote, remoteDismissed };
      if (commits.length === 0) return { ...sofar, error: 'no commits in the log' };
      const inDetail = (selector: string) => all(`.log .detail ${selector}`);
      const fileRows = () => inDetail('.files .file').length;
      let commit = null;
      // Found by looking: the stages before this one have rewritten the history.
      for (const row of commits) {
        const commitSubject = text(find('.subject', row));
        row.click();
        const isThere = () => text(inDetail('h3')[0]) === commitSubject && fileRows() > 0;
        if (!(await until(isThere, 15))) continue;
        commit = {
          commitSubject,
          commitDirs: inDetail('.fdir .dirname').map(text),
          commitMarks: inDetail('.files .file .mark').map(text),
          commitFiles: fileRows(),
          commitHeading: text(inDetail('h4')[0]),
        };
        if (commit.commitDirs.some((name) => name !== '/' && name !== '')) break;
      }
      if (!commit) return { ...sofar, error: 'no commit listed any files' };
      const indents = inDetail('.fdir').map((row) => Math.round(parseFloat(getComputedStyle(row).paddingLeft)));
      const commitDepths = [...new Set(indents)].sort((a, b) => a - b);
      const commitFilesBeforeFold = fileRows();
      const commitFolderHeld = Number(text(inDetail('.fdir .fcount')[0]));
      inDetail('.fdir')[0]?.click();
      await sleep(250);
      const commitFoldedBy = commitFilesBeforeFold - fileRows();
      inDetail('.fdir')[0]?.click();
      await sleep(250);
      const folding = {
        ...{ commitDepths, commitFilesBeforeFold, commitFolderHeld, commitFoldedBy },
        commitUnfoldedTo: fileRows(),
      };

      const detail = find('.log .detail');
      const marked = () => detail?.hasAttribute('data-scrolling') ?? null;
      const barBeforeScroll = marked();
      detail?.dispatchEvent(new Event('scroll'));
      await sleep(60);
      const barWhileScrolling = marked();
      await sleep(1_200);
      const scrollbar = { scrollerFound: detail !== null, barBeforeScroll, barWhileScrolling, barAfterQuiet: marked() };

      const shellOpened = await hand.shell();
      await show('Ledgra');
      await sleep(600);
      return {
        ...sofar,
        ...commit,
        ...folding,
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
    const { commitDirs, commitMarks, commitFiles, commitSubject, commitHeading } = seen;
    const dirs = JSON.stringify(commitDirs);
    check(commitDirs.length > 0, 'the commit detail did not group its files by directory');
    check(
      commitDirs.some((name) => name !== '/' && name !== ''),
      `the commit detail grouped nothing below the root: ${dirs}`,
    );
    check(
      seen.commitDepths.length >= 2,
      `the commit detail drew every directory at one indent, so it is not a tree: ${JSON.stringify(seen.commitDepths)}`,
    );
    check(
      seen.commitFoldedBy === seen.commitFolderHeld,
      `folding a directory hid ${seen.commitFoldedBy} files, and it holds ${seen.commitFolderHeld}`,
    );
    check(seen.commitUnfoldedTo === seen.commitFilesBeforeFold, 'unfolding a directory did not bring its files back');
    check(
      commitFiles >= 2,
      `the commit used for grouping ("${commitSubject}") touched ${commitFiles} files, which cannot show a grouping`,
    );
    check(commitMarks.length === commitFiles, 'not every file in the commit detail carries a status mark');
    check(commitMarks.some(Boolean), 'the commit detail status marks are blank');
    check(
      commitSubject !== 'Initial commit' || commitMarks.every((mark) => mark === 'A'),
      `the initial commit reports files as something other than added: ${JSON.stringify([...new Set(commitMarks)])}`,
    );
    check(commitHeading.includes('+'), `the commit detail heading carries no totals: "${commitHeading}"`);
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
    check(seen.scrollerFound, 'nothing scrollable to check the scrollbars against');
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
