import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { Stage } from '../selftest.ts';

const NAMES = ['diff-mode-a.txt', 'diff-mode-b.txt'];

/** One column or two is one choice for every diff, and it is remembered. */
export const diffMode: Stage = {
  needs: ['git', 'clean'],
  async run({ evaluate, problems, folder }) {
    const seen = await evaluate(
      'diffs remember inline or side by side',
      async ({ sleep, until, find, all, text, show }, folder, names) => {
        for (const name of names) await tarvik.saveFile(`${folder}/${name}`, 'Opened as a diff by smoke.\n');
        if (!(await show('Commit'))) return { error: 'no Commit button on the stripe' };
        find('.tw-action[title="Refresh status"]')?.click();
        const rows = () =>
          names.flatMap((name) => {
            const opens = all('.side-slot .change .open');
            return opens.find(({ title }) => title === name || title.endsWith(`/${name}`)) ?? [];
          });
        const both = await until(() => (rows().length === names.length ? rows() : null), 30, 200);
        if (!both) return { error: 'two new files never reached the Commit panel' };

        const shown = (title: string) => () =>
          all('.diff').find((diff) => text(find('.bar .path', diff)) === title && find('.modes', diff)) ?? null;
        const open = async (row: HTMLElement) => {
          const { title } = row;
          row.click();
          const diff = await until(shown(title), 30, 200);
          await sleep(300);
          return diff;
        };
        const mode = (diff: HTMLElement) => text(find('.mode.on', diff)) || null;
        const split = (diff: HTMLElement) =>
          find('.monaco-diff-editor', diff)?.classList.contains('side-by-side') ?? null;
        const layout = (diff: HTMLElement) => {
          const [original, modified] = [find('.editor.original', diff), find('.editor.modified', diff)];
          return {
            originalWidth: original?.getBoundingClientRect().width ?? null,
            modifiedLeft: modified?.offsetLeft ?? null,
            lineNumbers: modified ? all('.line-numbers', modified).some(text) : false,
            arrows: all('.tarvik-diff-arrow', diff).length,
            originalLabel: find('.side.left', diff) !== null,
          };
        };
        const choose = async (diff: HTMLElement, label: string) => {
          all('.mode', diff)
            .find((button) => text(button) === label)
            ?.click();
          await sleep(300);
        };
        const stored = () => localStorage.getItem('tarvik.diff.inline');

        const first = await open(both[0]!);
        if (!first) return { error: 'a changed file would not open its diff' };
        const diffFirstMode = mode(first);
        await choose(first, 'Inline');
        const switched = {
          diffSwitchedMode: mode(first),
          diffSwitchedSplit: split(first),
          diffSwitchedLayout: layout(first),
          diffStored: stored(),
        };
        const next = await open(both[1]!);
        if (!next) return { error: 'a second changed file would not open its diff' };
        const followed = { diffNextMode: mode(next), diffNextSplit: split(next), diffNextLayout: layout(next) };
        await choose(next, 'Split');
        const restored = {
          diffRestoredSplit: split(next),
          diffRestoredOriginalWidth: layout(next).originalWidth ?? 0,
        };
        for (let attempt = 0; attempt < 4; attempt++) {
          const tab = all('.tab').find((candidate) => names.some((name) => text(candidate).includes(name)));
          if (!tab) break;
          find('[title="Close"]', tab)?.click();
          await sleep(200);
        }
        return { diffFirstMode, ...switched, ...followed, ...restored, diffRestored: stored() };
      },
      folder!,
      NAMES,
    );
    for (const name of NAMES) await rm(join(folder!, name), { force: true });
    if (seen.error !== undefined) {
      problems.push(seen.error);
      return seen;
    }
    for (const layout of [seen.diffSwitchedLayout, seen.diffNextLayout]) {
      const { originalWidth, modifiedLeft, lineNumbers, arrows, originalLabel } = layout ?? {};
      const isInline = originalWidth === 0 && modifiedLeft === 0 && lineNumbers && arrows === 0 && !originalLabel;
      const told = `inline diff kept original-file chrome or lost its line numbers: ${JSON.stringify(layout)}`;
      problems.unless(isInline, told);
    }
    const check = (condition: unknown, problem: string) => problems.unless(condition, problem);
    check(
      seen.diffSwitchedMode === 'Inline' && seen.diffSwitchedSplit === false,
      'the Inline button did not put the diff in one column',
    );
    check(seen.diffStored === 'yes', 'choosing Inline was not remembered');
    check(
      seen.diffNextMode === 'Inline' && seen.diffNextSplit === false,
      'the next diff opened side by side after Inline was chosen',
    );
    check(
      seen.diffRestored === 'no' && seen.diffRestoredSplit === true,
      'the Split button did not go back to side by side',
    );
    check(seen.diffRestoredOriginalWidth > 0, 'the Split button did not restore the original file');
    return seen;
  },
};
