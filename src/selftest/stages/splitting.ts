import type { Stage } from '../selftest.ts';

/** Files and shells are dragged from pane to pane, and one pane in the end holds all of them. */
export const splitting: Stage = {
  needs: ['folder', 'clean'],
  async run({ evaluate, problems }) {
    const seen = await evaluate('splitting panes', async ({ sleep, until, find, all, text, centre, drag, show }) => {
      const panes = () => all('[data-pane-group]');
      const tabsOf = (index: number) => (panes()[index] ? all('.tab .name', panes()[index]).map(text) : []);
      const shellsOf = (index: number) =>
        panes()[index] ? all('.tab', panes()[index]).filter((tab) => find('.mark.terminal', tab)) : [];
      const drawsShell = (index: number) => Boolean(panes()[index] && find('.terminal .xterm-screen', panes()[index]));
      const openPicker = async () => {
        find('.layout-menu .icon-button')?.click();
        await sleep(180);
        return all('.choice');
      };

      const startPanes = panes().length;
      if (!find('.layout-menu .icon-button')) return { error: 'no layout picker in the toolbar' };
      const presets = await openPicker();
      const grid = presets.find((choice) => choice.title.includes('2 by 2'));
      if (!grid) return { error: 'the layout picker has no 2x2 preset' };
      grid.click();
      await sleep(400);
      const boxes = panes().map((pane) => pane.getBoundingClientRect());
      const distinct = (edges: number[]) => new Set(edges.map(Math.round)).size;
      const overlap = (a: DOMRect, b: DOMRect) =>
        Math.min(a.right, b.right) - Math.max(a.left, b.left) > 1 &&
        Math.min(a.bottom, b.bottom) - Math.max(a.top, b.top) > 1;
      const laidOut = {
        startPanes,
        presets: presets.length,
        gridPanes: boxes.length,
        gridColumns: distinct(boxes.map(({ left }) => left)),
        gridRows: distinct(boxes.map(({ top }) => top)),
        gridOverlap: boxes.some((box, index) => boxes.slice(index + 1).some((other) => overlap(box, other))),
        gridEmpty: tabsOf(3).length,
      };

      await show('Project');
      const file = all('.side-slot .row').find((row) => find('.twisty.empty', row));
      if (!file) return { error: 'no file row in the project tree to drag' };
      const dragged = text(find('.name', file));
      const previewShown = await drag(file, centre(panes()[3]!));
      const dropped = { dragged, previewShown, droppedInto: tabsOf(3), ghostGone: !find('.ghost') };

      const tab = find('.tab .select', panes()[3]);
      if (!tab) return { error: 'the dropped file did not become a tab' };
      await drag(tab, centre(panes()[2]!));
      const moved = { panesAfterMove: panes().length, movedInto: tabsOf(2) };

      const newShell = find('.new-tab', panes()[1]);
      if (!newShell) return { error: 'no New Terminal action on a pane strip' };
      // Two, for a pane that loses its last tab would close.
      for (const count of [1, 2]) {
        newShell.click();
        await until(() => shellsOf(1).length === count, 80, 100);
      }
      const started = { terminalInPane: drawsShell(1), shellTabs: shellsOf(1).length };
      const shell = shellsOf(1)[0];
      const strip = panes()[2] && find('[data-pane-tabs]', panes()[2]);
      if (!shell || !strip) return { error: 'no shell tab to drag between panes' };
      await drag(find('.select', shell)!, centre(strip));
      await sleep(400);
      const shellsMoved = {
        panesAfterShellMove: panes().length,
        shellMoved: shellsOf(2).length,
        shellLeft: shellsOf(1).length,
        shellRenders: drawsShell(2),
      };

      const seam = find('.editor-slot .splitter.x');
      if (!seam) return { error: 'no gutter between the panes' };
      const width = () => Math.round(panes()[0]!.getBoundingClientRect().width);
      const paneBefore = width();
      const { x, y } = centre(seam);
      await drag(seam, { x: x + 90, y });
      const paneAfter = width();

      (await openPicker()).find((choice) => choice.title.includes('Single'))!.click();
      await sleep(400);
      const end = { paneBefore, paneAfter, finalPanes: panes().length, finalTabs: tabsOf(0) };
      return { ...laidOut, ...dropped, ...moved, ...started, ...shellsMoved, ...end };
    });
    // What was not reached is missing too.
    if (seen.error !== undefined) problems.push(seen.error);
    const { dragged = '', droppedInto = [], movedInto = [], finalTabs = [], paneBefore = 0, paneAfter = 0 } = seen;
    const expect = (holds: unknown, problem: string) => problems.unless(holds, problem);
    expect(seen.startPanes === 1, `the editor area started as ${seen.startPanes} panes, expected 1`);
    expect(seen.gridPanes === 4, `the 2x2 preset produced ${seen.gridPanes} panes`);
    expect(
      seen.gridColumns === 2 && seen.gridRows === 2,
      `the grid laid out ${seen.gridColumns} columns and ${seen.gridRows} rows`,
    );
    expect(!seen.gridOverlap, 'two panes overlapped on screen');
    expect(seen.gridEmpty === 0, 'a preset pane opened with tabs in it');
    expect(seen.previewShown, 'no drop preview was drawn while a file was dragged over a pane');
    expect(
      droppedInto.includes(dragged),
      `dragging ${dragged} into a pane left it holding ${JSON.stringify(droppedInto)}`,
    );
    expect(seen.ghostGone, 'the drag ghost outlived the drop');
    expect(seen.panesAfterMove === 3, `a pane that lost its last tab left ${seen.panesAfterMove} panes, expected 3`);
    expect(movedInto.includes(dragged), 'dragging a tab between panes lost it');
    expect(seen.terminalInPane, 'a shell started in a pane did not render there');
    expect(seen.shellTabs === 2, `a pane asked for two shells holds ${seen.shellTabs} of them`);
    expect(seen.shellMoved === 1, "a shell dragged onto another pane's strip did not join it");
    expect(seen.shellLeft === 1, 'dragging one of two shells out of a pane took the other with it');
    expect(seen.shellRenders, 'a shell dragged into another pane stopped rendering');
    expect(
      seen.panesAfterShellMove === 3,
      `moving a shell between panes left ${seen.panesAfterShellMove} panes, expected 3`,
    );
    expect(paneAfter > paneBefore + 60, `the pane gutter moved the pane from ${paneBefore} to ${paneAfter}`);
    expect(seen.finalPanes === 1, `unsplitting left ${seen.finalPanes} panes`);
    expect(finalTabs.includes(dragged), 'unsplitting lost a file that was open in another pane');
    return seen;
  },
};
