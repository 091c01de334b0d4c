import type { Stage } from '../selftest.ts';

/** A merge that stopped is settled in three panes, the log lists commits with their files, and a shell answers. */
export const versionControl: Stage = {
  needs: ['git', 'clean'],
  async run({ evaluate, problems, folder }) {
    const seen = await evaluate(
      'git, terminal and merge',
      async (hand, folder) => {
        const { sleep, until, find, all, text, show } = hand;
        const folded = (element: Element | null) => text(element).replace(/\s+/g, ' ');
        await show('Commit');
        await sleep(1_200);
        const conflict = await until(() => find('.change.conflict'));

        await tarvik.saveFile(`${folder}/unversioned-by-smoke.txt`, 'A file git has never been told about.\n');
        find('.tw-action[title="Refresh status"]')?.click();
        const untracked = () => all('.commit-view .name.untracked');
        await until(() => untracked().length);
        const heads = all('.commit-view h3').map(folded);
        const listed = {
          conflictText: conflict && folded(conflict),
          unversionedHead: heads.find((head) => head.startsWith('Unversioned')) ?? null,
          unversionedNames: untracked().map(text),
          addAll: all('.commit-view .head-link').some((link) => text(link) === 'Add all'),
        };

        find('.change.conflict .resolve')?.click();
        const panes = () => all('.merge .pane');
        const mergePanes = (await until(() => panes().length === 3)) ? 3 : 0;
        const editors = () => all('.merge .code > .monaco-editor').length;
        await until(() => editors() >= 3);
        const merge = {
          mergePanes,
          paneTitles: mergePanes ? all('.merge .pane-title').map((title) => text(title).split('\n')[0]!) : [],
          mergeEditors: editors(),
          conflictCountText: find('.merge .count') && text(find('.merge .count')),
        };
        find('.merge .accept.left')?.click();
        const done = await until(() => find('.merge .done'));
        const applyEnabled = !(find('.merge .apply') as HTMLButtonElement | null)?.disabled;

        await show('Git');
        const subjects = () => all('.log .commit .subject');
        await until(() => subjects().length);
        await sleep(1_500);
        const commitRows = subjects().map(text);
        find('.log .commit')?.click();
        const files = () => all('.log .files .fname');
        await until(() => files().length);
        await sleep(900);
        const detailFiles = files().map(text);

        const terminalTab = await hand.shell();
        await sleep(1_200);
        let terminalEchoed = false;
        if (terminalTab) {
          const drawn = () => text(find('.terminal .xterm-rows'));
          await until(drawn, 80);
          for (let attempt = 0; attempt < 12 && !terminalEchoed; attempt++) {
            tarvik.terminal.write(terminalTab, 'echo TARVIK_TERM_OK\r');
            const echoed = () => drawn().split('TARVIK_TERM_OK').length > 2;
            terminalEchoed = Boolean(await until(echoed, 10, 200));
          }
        }
        const branch = find('.branch-widget .name');
        return {
          branch: branch && text(branch),
          ...listed,
          ...merge,
          resolvedLabel: done && text(done),
          ...{ applyEnabled, commitRows, detailFiles, terminalTab },
          terminalSessions: terminalTab ? 1 : 0,
          terminalEchoed,
        };
      },
      folder!,
    );
    const check = (condition: unknown, problem: string) => problems.unless(condition, problem);
    check(seen.branch !== null, 'branch widget did not render');
    check(seen.conflictText !== null, 'conflict not listed in Commit view');
    check(seen.unversionedHead, 'the Commit view has no section for unversioned files');
    check(seen.unversionedNames.length > 0, 'the unversioned section listed no files');
    check(seen.addAll, 'the unversioned section has no way to add all of them');
    check(seen.mergePanes === 3, `merge editor showed ${seen.mergePanes} panes, expected 3`);
    check(seen.mergeEditors >= 3, 'merge editor did not mount three editors');
    check(seen.resolvedLabel !== null, 'accepting a side did not resolve the conflict');
    check(seen.applyEnabled, 'Mark Resolved stayed disabled after resolving');
    check(seen.commitRows.length > 0, 'git log listed no commits');
    check(seen.detailFiles.length > 0, 'commit details listed no files');
    check(seen.terminalSessions !== 0, 'no terminal session started');
    check(seen.terminalEchoed, 'terminal did not echo a command');
    return seen;
  },
};
