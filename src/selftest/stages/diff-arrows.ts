import type { Stage } from '../selftest.ts';

/** One change of a diff is staged with its arrow: the file is then listed once, half ticked. */
export const diffArrows: Stage = {
  needs: [],
  async run({ evaluate, problems, folder }) {
    const seen = await evaluate(
      'staging one change with the diff arrow',
      async ({ sleep, until, find, all, text, show, centre }, folder) => {
        const patient = <T>(check: () => T | Promise<T>) => until(check, 60);
        const name = 'hunks.txt';
        const path = `${folder}/${name}`;
        const { content } = await tarvik.readFile(path);
        const lines = content.split('\n');
        lines[1] = 'line 2, changed near the top';
        lines[17] = 'line 18, changed near the bottom';
        const arrowEdited = (await tarvik.saveFile(path, lines.join('\n'))).ok;
        await show('Commit');
        const rows = () => all('.changes .change').filter((row) => text(find('.name', row)) === name);
        const listed = await patient(() => rows()[0]);
        if (!listed) return { arrowEdited, error: 'the edit never reached the commit window' };
        find('.open', listed)!.click();

        const diff = () => all('.diff').find((candidate) => text(find('.bar .path', candidate)).endsWith(name));
        const inDiff = (selector: string) => (diff() ? all(selector, diff()) : []);
        const arrow = () => inDiff('.tarvik-diff-take-right')[0];
        if (!(await until(arrow))) return { arrowEdited, error: 'the diff drew no stage arrow' };
        const arrowsDrawn = inDiff('.tarvik-diff-arrow').length;
        const choose = (label: string) =>
          inDiff('.mode')
            .find((button) => text(button) === label)
            ?.click();
        const drawn = { arrowEdited, arrowsDrawn };
        choose('Inline');
        const removed = () => inDiff('.editor.modified .view-lines.line-delete')[0];
        const hasRemoved = await patient(removed);
        if (inDiff('.tarvik-diff-arrow').length > 0)
          return { ...drawn, error: 'inline mode kept the stage or revert arrows' };
        if (!hasRemoved || inDiff('.editor.modified .line-insert').length === 0)
          return { ...drawn, error: 'inline mode lost the removed or added line highlights' };
        choose('Split');
        const back = await patient(arrow);
        if (!back) return { ...drawn, error: 'Split did not restore the stage arrow' };

        const { x, y } = centre(back);
        const press = { bubbles: true, cancelable: true, clientX: x, clientY: y, button: 0 };
        const pointer = { ...press, pointerId: 1, isPrimary: true, pointerType: 'mouse' };
        back.dispatchEvent(new PointerEvent('pointerdown', { ...pointer, buttons: 1 }));
        back.dispatchEvent(new MouseEvent('mousedown', { ...press, buttons: 1 }));
        back.dispatchEvent(new PointerEvent('pointerup', { ...pointer, buttons: 0 }));
        back.dispatchEvent(new MouseEvent('mouseup', { ...press, buttons: 0 }));
        await sleep(1_500);

        await show('Commit');
        const isPartly = () => {
          const [row, ...others] = rows();
          const box = row && find('input[type="checkbox"]', row);
          return others.length === 0 && box instanceof HTMLInputElement && box.indeterminate;
        };
        const arrowPartly = Boolean(await until(isPartly));
        const sections = all('.changes section').filter((section) =>
          all('.name', section).some((label) => text(label) === name),
        );
        const arrowSections = sections.map((section) => text(find('h3', section)).split(' (')[0]!);
        await tarvik.saveFile(path, content);
        await tarvik.git.unstage([name]);
        return { ...drawn, arrowSections, arrowPartly };
      },
      folder!,
    );
    if (seen.error !== undefined) {
      problems.push(`diff arrows: ${seen.error}`);
      return seen;
    }
    const sections = JSON.stringify(seen.arrowSections ?? []);
    problems.unless(
      seen.arrowPartly && sections === '["Changes"]',
      `staging one change with the arrow did not leave the file half staged: it is in ${sections}, expected once, under Changes, half ticked`,
    );
    return seen;
  },
};
