import { rm } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Stage } from '../selftest.ts';

const FILE = 'tarvik-smoke-autosave.txt';
const TYPED = 'autosaved';

/** What is typed into a new file marks its tab at once, is written without a save key, and then the mark goes. */
export const autosave: Stage = {
  needs: ['git', 'clean'],
  async run({ evaluate, problems, page, folder }) {
    await page.focus();
    await sleep(600);
    const opening = await evaluate(
      'autosave: open a file',
      async ({ until, find, text, newFile }, name) => {
        const missing = await newFile(name);
        if (missing) return missing;
        const input = await until(() => {
          const input = find('.pane .slot:not(.hidden) .monaco-editor textarea.inputarea');
          const front = text(find('.tab.active .name')) === name;
          return front && input?.offsetParent ? input : null;
        });
        if (!input) return { error: 'the editor did not come to the front' };
        input.focus();
        return { ready: document.activeElement === input, documentFocused: document.hasFocus() };
      },
      FILE,
    );
    if (opening.ready === true) {
      for (const character of TYPED) {
        await page.type(character);
        await sleep(30);
      }
    }
    const seen = await evaluate(
      'autosave: watch the disk',
      async ({ sleep, until, find, text }, path, typed) => {
        const drawn = () => text(find('.pane .slot:not(.hidden) .view-lines')).includes(typed);
        const mark = () => find('.tab .unsaved') !== null;
        const onDisk = async () => {
          await sleep(250);
          return (await tarvik.readFile(path)).content.includes(typed);
        };
        const inEditor = (await until(drawn, 8)) !== null;
        const marked = inEditor && (await until(mark, 4)) !== null;
        const written = inEditor && (await until(onDisk, 24, 0)) !== null;
        const cleared = written && (await until(() => !mark(), 12)) !== null;
        return { inEditor, marked, written, cleared };
      },
      `${folder}/${FILE}`,
      TYPED,
    );
    await rm(`${folder}/${FILE}`, { force: true });
    if (opening.error) problems.push(opening.error);
    // The page has the keyboard: then it is the editor that does not take it.
    const isDeaf = !seen.inEditor && opening.documentFocused === true;
    problems.unless(!isDeaf, 'the window has the keyboard, but what is typed does not reach the editor');
    if (seen.inEditor) {
      problems.unless(seen.marked, 'typing did not mark the tab dirty');
      problems.unless(seen.written, 'autosave did not write the edit to disk on its own');
      problems.unless(seen.cleared, 'the tab stayed marked dirty after autosave wrote it');
    } else if (!isDeaf && !opening.error) {
      problems.skip('the window never took the keyboard, so autosave was not exercised');
    }
    return { ...opening, ...seen };
  },
};
