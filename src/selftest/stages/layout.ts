import type { Stage } from '../selftest.ts';

/** The docks and the panel take the size they are dragged to, leave the editor its room, and find back to their own. */
export const layout: Stage = {
  needs: ['folder', 'clean'],
  async run({ evaluate, problems }) {
    const seen = await evaluate('layout resizing', async ({ sleep, find, all, centre, drag }) => {
      const [left, right, ...more] = all('.splitter.x');
      if (!left || !right || more.length > 0)
        return { error: `expected a gutter on each side, saw ${all('.splitter.x').length}` };
      const panelSeam = () => find('.splitter.y');
      if (!panelSeam()) return { error: 'no bottom-panel splitter rendered' };

      const box = (selector: string, index = 0) => all(selector)[index]?.getBoundingClientRect();
      const dock = (index: number) => box('.side-slot', index)?.width ?? 0;
      const height = (selector: string) => box(selector)?.height ?? 0;
      const move = (seam: Element, right: number, down = 0) => {
        const { x, y } = centre(seam);
        return drag(seam, { x: x + right, y: y + down });
      };
      const reset = async (seam: Element) => {
        seam.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }));
        await sleep(200);
      };

      const sideBefore = dock(0);
      await move(left, 120);
      const sideWider = dock(0);
      await move(left, -2_000);
      const sideFloor = dock(0);

      const rightBefore = dock(1);
      await move(right, -120);
      const rightWider = dock(1);
      await move(right, 2_000);
      const rightFloor = dock(1);

      const bottomBefore = height('.bottom-slot');
      await move(panelSeam()!, 0, -90);
      const bottomTaller = height('.bottom-slot');
      await move(panelSeam()!, 0, -4_000);
      const editorLeft = height('.editor-slot');

      const { leftWidth, rightWidth } = JSON.parse(localStorage.getItem('tarvik.layout') ?? '{}');
      await reset(left);
      await reset(right);
      await reset(panelSeam()!);
      return {
        ...{ sideBefore, sideWider, sideFloor, rightBefore, rightWider, rightFloor, bottomBefore, bottomTaller },
        editorLeft,
        storedLeft: leftWidth ?? null,
        storedRight: rightWidth ?? null,
        sideReset: dock(0),
        rightReset: dock(1),
        bottomReset: height('.bottom-slot'),
        canvasHeight: height('.canvas'),
        splitterCursor: getComputedStyle(left).cursor,
      };
    });
    // Where nothing was measured, nothing moved either.
    if (seen.error !== undefined) problems.push(seen.error);
    const moved = (what: string, before: number | undefined, after: number | undefined, by: number) =>
      problems.unless(after! > before! + by, `dragging the ${what} gutter moved it from ${before} to ${after}`);
    const isFloor = (dock: string, width = Infinity) =>
      problems.unless(width >= 180, `the ${dock} dock was draggable below its minimum, down to ${width}`);
    moved('sidebar', seen.sideBefore, seen.sideWider, 100);
    isFloor('left', seen.sideFloor);
    moved('right', seen.rightBefore, seen.rightWider, 100);
    isFloor('right', seen.rightFloor);
    moved('panel', seen.bottomBefore, seen.bottomTaller, 70);
    problems.unless((seen.editorLeft ?? Infinity) >= 100, 'the panel could be dragged over the editor');
    problems.unless(seen.storedLeft === 180, `the left dock's width was not remembered: ${seen.storedLeft}`);
    problems.unless(seen.storedRight === 180, `the right dock's width was not remembered: ${seen.storedRight}`);
    problems.unless(seen.sideReset === 252, `double-click reset the left dock to ${seen.sideReset}, expected 252`);
    problems.unless(seen.rightReset === 280, `double-click reset the right dock to ${seen.rightReset}, expected 280`);
    const half = Math.round((seen.canvasHeight ?? 0) / 2);
    problems.unless(
      Math.abs((seen.bottomReset ?? 0) - half) <= 8,
      `double-click reset the panel to ${seen.bottomReset}, expected about half the workbench (${half})`,
    );
    problems.unless(
      seen.splitterCursor === 'col-resize',
      `the sidebar gutter shows "${seen.splitterCursor}", expected col-resize`,
    );
    return seen;
  },
};
